#include "platform/geodatabase/postgres/rowupdates.h"

#include <algorithm>
#include <exception>

namespace qiro::store::postgres {
namespace {

constexpr std::size_t bytesAtOnce = 1 << 20, rowsAtOnce = 10'000;
constexpr std::uint32_t textType = 25, idType = 20;  // as the server numbers them

// An array of the server: dimensions, whether some are null, the type, the length, where it begins.
Parameter arrayOf(std::uint32_t type, std::size_t count, std::string_view values) {
  std::string array;
  for (const std::uint32_t word : {1U, 1U, type, static_cast<std::uint32_t>(count), 1U})
    appendNumber(array, word);
  return Parameter::bytes(array.append(values));
}

}  // namespace

void RowUpdates::begin(const std::shared_ptr<const ServerSchema>& schema,
                       std::span<const std::int32_t> fields) {
  schema_ = schema;
  fields_.assign(fields.begin(), fields.end());
  columns_.assign(fields.size(), {});
}

void RowUpdates::add(const std::shared_ptr<const ServerSchema>& schema, std::int64_t id,
                     std::span<const std::int32_t> fields, std::span<const Cell> values) {
  const bool goesAlong = schema == schema_ && std::ranges::equal(fields, fields_) && !known_.contains(id) &&
                         bytes_ < bytesAtOnce && ids_.size() < rowsAtOnce;
  if (!ids_.empty() && !goesAlong) send();
  if (ids_.empty()) begin(schema, fields), session_.enlist(*this);
  std::vector<std::string> row(fields.size());  // all of it or nothing
  for (std::size_t i = 0; i < fields.size(); ++i) {
    const Form form = schema->columns[static_cast<std::size_t>(fields[i])].form;
    appendValue(row[i], values[i], form == Form::other ? Form::text : form, schema->shapeForm);
  }
  for (std::size_t i = 0; i < row.size(); ++i) {
    bytes_ += row[i].size();
    columns_[i].ends.push_back(columns_[i].values.append(row[i]).size());
  }
  ids_.push_back(id);
  known_.insert(id);
}

void RowUpdates::send() {
  session_.leave(*this);
  std::exception_ptr refusal;
  try {
    sendRows(0, ids_.size(), refusal);
  } catch (...) {
    abandon();
    throw;
  }
  abandon();
  if (refusal) std::rethrow_exception(refusal);
}

void RowUpdates::abandon() noexcept {
  ids_.clear();
  known_.clear();
  columns_.clear();
  schema_.reset();
  bytes_ = 0;
}

// Half by half around the rows that the server refuses.
void RowUpdates::sendRows(std::size_t first, std::size_t count, std::exception_ptr& refusal) {
  if (count == 0) return;
  std::string set, types = "$1::bigint[]", names = "id", ids;
  for (std::size_t i = 0; i < count; ++i)
    appendNumber(ids, std::int32_t{8}), appendNumber(ids, ids_[first + i]);
  std::vector<Parameter> parameters = {arrayOf(idType, count, ids)};
  for (std::size_t i = 0; i < fields_.size(); ++i) {
    const ServerColumn& column = schema_->columns[static_cast<std::size_t>(fields_[i])];
    if (!column.isWritten) continue;
    const auto& [values, ends] = columns_[i];
    const std::size_t start = first == 0 ? 0 : ends[first - 1];
    const bool isOther = column.form == Form::other;  // the server reads any type from text
    parameters.push_back(arrayOf(isOther ? textType : column.typeId, count,
                                 std::string_view(values).substr(start, ends[first + count - 1] - start)));
    const std::string name = "v" + std::to_string(i);
    set += (set.empty() ? "" : ", ") + column.name + " = given." + name + (isOther ? "::" + column.type : "");
    types += ", $" + std::to_string(parameters.size()) + "::" + (isOther ? "text" : column.type) + "[]";
    names += ", " + name;
  }
  if (set.empty()) return;
  try {
    session_.together([&] {
      const Answer changed = session_.connection().ask(
          "UPDATE " + schema_->name.quoted() + " AS changed SET " + set + " FROM unnest(" + types +
              ") AS given (" + names + ") WHERE changed." + schema_->key() + " = given.id RETURNING given.id",
          parameters);
      if (static_cast<std::size_t>(changed.size()) == count) return;
      std::set<std::int64_t> missing(ids_.begin() + static_cast<std::ptrdiff_t>(first),
                                     ids_.begin() + static_cast<std::ptrdiff_t>(first + count));
      for (const AnswerRow row : changed) missing.erase(row.integer(0));
      if (!refusal && !missing.empty()) {
        refusal = std::make_exception_ptr(Failure{E_FAIL, L"The row " + std::to_wstring(*missing.begin()) +
                                                              L" of '" + schema_->info.name +
                                                              L"' does not exist any more."});
      }
    });
  } catch (...) {
    if (!session_.connection().hasRefusedValue()) throw;
    if (count > 1) {
      sendRows(first, count / 2, refusal);
      sendRows(first + count / 2, count - count / 2, refusal);
    } else if (!refusal) {
      refusal = std::current_exception();
    }
  }
}

}  // namespace qiro::store::postgres
