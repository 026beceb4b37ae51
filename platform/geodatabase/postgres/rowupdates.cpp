/*
 * Gathers changed rows into a batch and writes it with one UPDATE that takes its values as arrays,
 * one for each written column. The add method encodes a row and appends it, or first settles the
 * session and begins a new batch when the row cannot go along. The send method takes the batch off
 * the session, has sendRows write it, then empties it. Where a value is refused, sendRows halves
 * the range, so that the other rows still get their turn, and the first refusal is thrown at the
 * end. The SQL keeps a stored value where the given one merely repeats what was read.
 */
#include "platform/geodatabase/postgres/rowupdates.h"

#include <algorithm>
#include <exception>

#include "platform/geodatabase/postgres/changedvalues.h"
#include "platform/geodatabase/postgres/shapecolumn.h"

namespace qiro::store::postgres {
namespace {

// Both limits are looked at before a row is added: a batch ends at 10'000 rows at most, but its
// last row may carry it past 1'048'576 bytes.
constexpr std::size_t bytesAtOnce = 1 << 20, rowsAtOnce = 10'000;

// In the hour that comes twice a clock shows two moments: without a zone it is the one that was read.
std::string unlessSameMoment(const ServerColumn& column, const std::string& value) {
  // Only the length counts, 23 characters: a value that long or shorter is taken for a clock time
  // without a zone. With "+02" behind it, it has 26 and is compared as a moment.
  constexpr std::string_view clock = "2024-07-01T10:00:00.000";
  const std::string old = "changed." + column.name, given = column.fromSent(value);
  const auto areSame = [](const std::string& before, const std::string& now) {
    return "pg_catalog.date_trunc('milliseconds', " + before + ") OPERATOR(pg_catalog.=) " + now;
  };
  // Say 02:30:00.123456 is stored, from the second pass of the hour, and 02:30:00.123 is given.
  // Cut to milliseconds both clocks show the same, so the stored moment stays, with its pass and
  // its microseconds.
  return "CASE WHEN CASE WHEN pg_catalog.length(" + value + ") OPERATOR(pg_catalog.<=) " +
         std::to_string(clock.size()) + " THEN " +
         areSame(old + "::pg_catalog.timestamp", value + "::pg_catalog.timestamp") + " ELSE " +
         areSame(old, given) + " END THEN " + old + " ELSE " + given + " END";
}

std::string unlessSameValue(const ServerColumn& column, const std::string& value) {
  if (column.form == Form::zoned) return unlessSameMoment(column, value);
  if (column.isExact && column.form != Form::moment) return column.fromSent(value);
  const std::string old = "changed." + column.name;
  const auto asRead = [&](const std::string& each) {
    return !column.isExact ? each + "::pg_catalog.float8"
                           : "pg_catalog.date_trunc('milliseconds', " + each + ")";
  };
  // A numeric 0.12345678901234567890 is read as the double nearest to it. When that double comes
  // back, the old value cast to float8 equals it, and all the stored digits stay. A null makes the
  // comparison null, which leads to ELSE, so nulls are still written.
  return "CASE WHEN " + asRead(column.asSent(old)) + " OPERATOR(pg_catalog.=) " + asRead(value) + " THEN " +
         old + " ELSE " + column.fromSent(value) + " END";
}

// The server's numbers and times are finer than ours, and its calendar goes on where ours ends: "infinity" comes as no
// value, and so does "NaN" where whole numbers stand. Whoever writes back what was read changes nothing.
std::string unlessSame(const ServerColumn& column, const std::string& value) {
  const std::string given = unlessSameValue(column, value), old = "changed." + column.name;
  const bool isDate = column.form == Form::day || column.form == Form::moment || column.form == Form::zoned,
             isLongWhole = column.form == Form::decimal && column.isExact;
  if (!isDate && !isLongWhole) return given;
  // "-infinity" lies below the first bound and "infinity" above the second, so two comparisons
  // find them along with the far dates. PostgreSQL holds NaN equal to itself, so a plain = finds
  // it.
  const std::string isUnread = isDate ? old + " OPERATOR(pg_catalog.<) '0001-01-01' OR " + old +
                                            " OPERATOR(pg_catalog.>=) '10000-01-01'"
                                      : old + " OPERATOR(pg_catalog.=) 'NaN'";
  return "CASE WHEN " + value + " IS NULL AND (" + isUnread + ") THEN " + old + " ELSE " + given + " END";
}

}  // namespace

void RowUpdates::add(const std::shared_ptr<Author>& author, const std::shared_ptr<const ServerSchema>& schema,
                     std::int64_t id, std::span<const std::int32_t> fields, std::span<const Cell> values) {
  std::vector<std::string> row(fields.size());  // all of it or nothing
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const auto at = static_cast<std::size_t>(fields[i]);
    appendValue(row[i], values[i], schema->columns[at].form, schema->shapeForm);
    countChange(values[i], schema->columns[at], schema->info.fields[at].name);
  }
  // An id may stand in a batch only once: an UPDATE changes a row once, even if two given rows
  // match it, and does not say which of them wins. A second change of the same row therefore has
  // to wait for the next statement.
  const bool goesAlong = schema == schema_ && author == author_ && std::ranges::equal(fields, fields_) &&
                         !known_.contains(id) && bytes_ < bytesAtOnce && ids_.size() < rowsAtOnce;
  if (!ids_.empty() && !goesAlong) session_.settle();
  if (ids_.empty()) {
    author_ = author;
    schema_ = schema;
    fields_.assign(fields.begin(), fields.end());
    columns_.assign(fields.size(), {});
    session_.enlist(*this);
  }
  for (std::size_t i = 0; i < row.size(); ++i) {
    bytes_ += row[i].size();
    // Each end is the offset behind the row's bytes. Values of 8, 12 and 8 bytes give the ends 8,
    // 20 and 28.
    columns_[i].ends.push_back(columns_[i].values.append(row[i]).size());
  }
  ids_.push_back(id);
  known_.insert(id);
}

void RowUpdates::send() {
  // From here on the session no longer has this batch on its list while the statements run through
  // it.
  session_.leave(*this);
  std::exception_ptr refusal;
  sendRows(0, ids_.size(), refusal);
  abandon();
  if (refusal) std::rethrow_exception(refusal);
}

// The author and the fields may stay: add sets them anew whenever it finds no ids.
void RowUpdates::abandon() noexcept {
  ids_.clear();
  known_.clear();
  columns_.clear();
  schema_.reset();
  bytes_ = 0;
}

// Some of the rows, as arrays beside one statement. Empty where no field can be written.
std::string RowUpdates::statementFor(std::size_t first, std::size_t count,
                                     std::vector<Parameter>& parameters) const {
  const RowKey& key = schema_->key;
  const std::string type = key.isWhole() ? "pg_catalog.int8" : "pg_catalog.text";
  std::string set, lists = unnested(1, type), names = "id", ids;
  for (std::size_t i = 0; i < count; ++i) key.appendTo(ids, ids_[first + i]);
  parameters = {Parameter::bytes(arrayOf(key.isWhole() ? kInt8Type : kTextType, count, ids))};
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    const ServerColumn& column = schema_->columns[static_cast<std::size_t>(fields_[i])];
    // Names count the fields, parameters only those written. If the second of three is skipped, v0
    // is parameter 2 and v2 is parameter 3, behind the ids in parameter 1.
    if (!column.isWritten) continue;
    const auto& [values, ends] = columns_[i];
    // With the ends 8, 20 and 28, the last two rows start at 8 and take 28 - 8 = 20 bytes.
    const std::size_t start = first == 0 ? 0 : ends[first - 1];
    parameters.push_back(Parameter::bytes(arrayOf(
        column.sentId(), count, std::string_view(values).substr(start, ends[first + count - 1] - start))));
    const std::string name = "v" + std::to_string(i);
    const std::string value = "given." + name;
    set += (set.empty() ? "" : ", ") + column.name + " = " +
           (fields_[i] == schema_->info.shape ? inSystemOfRow(*schema_, "changed", value)
                                              : unlessSame(column, value));
    lists += ", " + unnested(parameters.size(), column.sentType());
    names += ", " + name;
  }
  if (set.empty()) return {};
  // ROWS FROM sets the arrays side by side, the n-th elements forming one row, so all of them must
  // hold count elements in the order of the ids.
  return "UPDATE " + schema_->name.quoted() + " AS changed SET " + set + " FROM ROWS FROM (" + lists +
         ") AS given (" + names + ") WHERE " + key.isSame("changed", "given.id") +
         (schema_->returnsRows ? " RETURNING given.id" + (key.isWhole() ? "" : ", " + key.of("changed"))
                               : "");
}

// Half by half around the rows that the server refuses.
void RowUpdates::sendRows(std::size_t first, std::size_t count, std::exception_ptr& refusal) {
  const RowKey& key = schema_->key;
  std::vector<Parameter> parameters;
  const std::string sql = count == 0 ? std::string() : statementFor(first, count, parameters);
  if (sql.empty()) return;
  std::vector<std::pair<std::int64_t, std::string>> renamed;
  try {
    session_.together(
        [&] {
          const Answer changed = session_.connection().ask(sql, parameters);
          requireSameTable(session_, *schema_);
          if (!schema_->returnsRows) {
            // Without returned rows only the number is known: 5 sent and 3 changed means that 2
            // were kept, but not which.
            if (schema_->keepsRows && !refusal)
              refusal = keptOf(static_cast<std::int64_t>(count) - changed.changed());
            return;
          }
          // An id that matches two rows of the table comes back twice, so 4 answers to 3 ids show
          // that ids are not unique there.
          if (static_cast<std::size_t>(changed.size()) > count) refuseTwins(*schema_);
          if (static_cast<std::size_t>(changed.size()) < count && !refusal)
            refusal = missingOf(first, count, changed);
          // Rows keep their numbers when they hold something else.
          for (const AnswerRow row : changed)
            if (!key.isWhole()) renamed.emplace_back(key.numbers->numberOf(row.bytes(0)), row.utf8(1));
        },
        Session::Names::users);
    // Only once the whole statement has succeeded: after a refusal the halves must still look for
    // the rows under their old names.
    for (const auto& [number, name] : renamed) key.numbers->rename(number, name);
  } catch (const RefusedValue&) {
    if (count > 1) {
      // One bad row among 10'000 is alone after at most 14 halvings. An odd count of 5 splits into
      // 2 and 3.
      sendRows(first, count / 2, refusal);
      sendRows(first + count / 2, count - count / 2, refusal);
    } else if (!refusal) {
      refusal = std::current_exception();
    }
  } catch (const Failure&) {
    explainFailure(session_.connection(), *schema_);
    throw;
  }
}

std::exception_ptr RowUpdates::keptOf(std::int64_t rows) const {
  if (rows <= 0) return nullptr;
  return std::make_exception_ptr(
      Failure{E_ACCESSDENIED, std::to_wstring(rows) + L" of the rows to change in '" + schema_->info.name +
                                  L"' stay as they were: a rule of the table keeps them."});
}

std::exception_ptr RowUpdates::missingOf(std::size_t first, std::size_t count, const Answer& changed) const {
  // The set is sorted, so the message names the smallest id: of 7, 3 and 9 with only 9 returned,
  // it is 3.
  std::set<std::int64_t> missing(ids_.begin() + static_cast<std::ptrdiff_t>(first),
                                 ids_.begin() + static_cast<std::ptrdiff_t>(first + count));
  for (const AnswerRow row : changed) missing.erase(schema_->key.idInText(row.bytes(0)));
  if (missing.empty()) return nullptr;
  return std::make_exception_ptr(
      Failure{E_FAIL, L"The row " + std::to_wstring(*missing.begin()) + L" of '" + schema_->info.name +
                          L"' does not exist any more, or you may not change it."});
}

}  // namespace qiro::store::postgres
