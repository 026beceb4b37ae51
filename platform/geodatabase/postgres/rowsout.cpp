// Reads rows through a cursor of the server, some at a time. While the caller looks at some, the next ones
// come.
#include <algorithm>
#include <charconv>
#include <cstring>

#include "platform/geodatabase/postgres/comparedtypes.h"
#include "platform/geodatabase/postgres/rowaccess.h"
#include "platform/os/scratchfile.h"

namespace qiro::store::postgres {
namespace {

// So many bytes come at once, give or take a row; as many wait on the way.
constexpr std::size_t bytesAtOnce = 2 << 20;
constexpr int firstRows = 100, mostRows = 50'000;

std::string numberText(double value) {
  // An endless box reaches as far as boxes on the server do.
  constexpr double farthest = 1e300;
  char digits[32];
  return {digits, std::to_chars(digits, std::end(digits), std::clamp(value, -farthest, farthest)).ptr};
}

std::string listOf(const std::vector<std::int64_t>& ids) {
  std::string list = "'{";
  for (const std::int64_t id : ids) list += (list.size() > 2 ? "," : "") + std::to_string(id);
  return list + "}'::bigint[]";
}

// Rows that had to come before they were wanted; on disk when they are many.
class KeptRows {
 public:
  void add(const Answer& rows, int columns) {
    const auto append = [&](const auto* bytes, std::size_t count) {
      bytes_.append({reinterpret_cast<const char*>(bytes), count});
    };
    for (const AnswerRow row : rows) {
      for (int column = 0; column < columns; ++column) {
        const std::string_view value = row.bytes(column);
        const std::int32_t size = row.isNull(column) ? -1 : static_cast<std::int32_t>(value.size());
        append(&size, sizeof size);
        append(value.data(), value.size());
      }
    }
    row_.resize(static_cast<std::size_t>(columns));
  }

  bool next() {
    const std::span<const char> all = bytes_.read();
    if (at_ == all.size()) return false;
    for (std::string_view& value : row_) {
      std::int32_t size = 0;
      std::memcpy(&size, &all[at_], sizeof size);
      at_ += sizeof size;
      value =
          size < 0 ? std::string_view() : std::string_view(all.data() + at_, static_cast<std::size_t>(size));
      at_ += value.size();
    }
    return true;
  }
  std::string_view value(int column) const {
    return row_[static_cast<std::size_t>(column)];
  }  // no data: null

 private:
  ScratchArray<char> bytes_;
  std::size_t at_ = 0;
  std::vector<std::string_view> row_;
};

class Reader final : public RowReader, public OpenRows {
 public:
  Reader(std::shared_ptr<ServerTable> table, const RowQuery& query)
      : OpenRows(table->schema()->name.id),
        table_(std::move(table)),
        schema_(table_->schema()),
        session_(table_->store().session()) {
    static std::atomic<std::uint64_t> cursors = 0;
    cursor_ = "rows" + std::to_string(++cursors);
    session_->settle();
    open(query);
  }
  ~Reader() override {
    try {
      end();
    } catch (...) {
      // The connection is gone, and the rows with it.
    }
  }

  bool next() override {
    if (++row_ < rows_.size()) return true;
    if (!next_ && session_) session_->connection().settle();
    if (!next_) {
      rows_ = {};
      return kept_.next();
    }
    rows_ = std::move(*next_);
    next_.reset();
    row_ = 0;
    if (session_) ask();
    return rows_.size() > 0;
  }

  std::int64_t id() override {
    std::string unused;
    return hasKey() ? cellOf(valueAt(0), Form::int8, {}, unused).integer : noId;
  }

  Cell cell(std::int32_t field) override {
    const auto at = static_cast<std::size_t>(field);
    const std::string_view value = positions_[at] < 0 ? std::string_view() : valueAt(positions_[at]);
    if (!value.data()) return {};
    return cellOf(value, schema_->columns[at].form, schema_->shapeForm, buffers_[at]);
  }

  // The rest comes now.
  void letGo() override {
    if (!session_) return;
    session_->connection().settle();
    while (hasMore_) {
      session_->connection().send(fetch(), nullptr);
      const Answer rows = receive();
      kept_.add(rows, wanted_ + 1);
    }
    close();
  }

 private:
  bool hasKey() const { return schema_->info.oid >= 0; }
  std::string_view valueAt(int column) const {
    if (rows_.empty()) return kept_.value(column);
    return rows_[row_].isNull(column) ? std::string_view() : rows_[row_].bytes(column);
  }

  std::string statement(const RowQuery& query) {
    std::string columns = hasKey() ? schema_->key() + "::bigint" : "0";
    positions_.assign(schema_->columns.size(), -1);
    buffers_.resize(schema_->columns.size());
    const auto want = [&](std::size_t field) {
      if (positions_[field] >= 0) return;
      positions_[field] = ++wanted_;
      columns += ", " + schema_->columns[field].read;
    };
    if (query.fields.empty())
      for (std::size_t i = 0; i < positions_.size(); ++i) want(i);
    for (const std::int32_t field : query.fields) want(static_cast<std::size_t>(field));

    std::string sql = "SELECT " + columns + " FROM " + schema_->name.quoted() + " AS " + kSearched;
    std::string order = sqlOf(parsedOrder(query.order), ServerDialect(table_->store(), *schema_));
    if (query.inOrderOfIds && query.ids) {
      sql += " JOIN unnest(" + listOf(*query.ids) +
             ") WITH ORDINALITY AS wanted (wanted_id, wanted_place) ON wanted_id = " + schema_->key();
      order = "ORDER BY wanted_place";
    }
    return sql + selectionOf(table_->store(), *schema_, query) + " " + order;
  }

  // A failure must leave the transaction that the rows are read in.
  std::string fetch(const std::string& before = "") const {
    const std::string fetch = before + "FETCH " + std::to_string(asked_) + " FROM " + cursor_;
    return isOwn_ ? fetch : "SAVEPOINT fetching; " + fetch + "; RELEASE fetching";
  }

  void open(const RowQuery& query) {
    const std::string declare =
        "DECLARE " + cursor_ + " BINARY NO SCROLL CURSOR FOR " + statement(query) + "; ";
    isOwn_ = !session_->inTransaction();
    asked_ = firstRows;
    const auto session = session_;  // a failure leaves it
    try {
      session_->connection().send((isOwn_ ? "BEGIN READ ONLY; " : "") + fetch(declare), nullptr);
      next_ = receive();
    } catch (const Failure& failure) {
      if (query.where.empty() || session->connection().isLost()) throw;
      throw Failure{E_INVALIDARG, L"The condition '" + query.where + L"' is not valid: " + failure.words};
    }
    session_->enter(*this);
    table_->store().enter(*this);
  }

  // Sends for the next rows. They are taken when somebody wants them, or the connection for something else.
  void ask() {
    if (!hasMore_) return close();
    const std::size_t each =
        std::max<std::size_t>(rows_.memory() / static_cast<std::size_t>(rows_.size()), 1);
    asked_ = static_cast<int>(std::clamp<std::size_t>(bytesAtOnce / each, 1, mostRows));
    session_->connection().send(fetch(), [this] { next_ = receive(); });
  }

  Answer receive() {
    try {
      Answer rows = session_->connection().receive();
      hasMore_ = rows.size() == asked_;
      return rows;
    } catch (...) {
      const auto session = leave();
      if (!session->connection().isLost())
        session->connection().run(isOwn_ ? "ROLLBACK" : "ROLLBACK TO fetching; RELEASE fetching");
      throw;
    }
  }

  void end() {
    if (!session_) return;
    session_->connection().settle();
    close();
  }

  // While a cursor is open its table cannot change.
  void close() {
    if (!session_) return;
    const auto session = leave();
    Connection& connection = session->connection();
    if (isOwn_)
      connection.run("COMMIT");
    else
      connection.send("CLOSE " + cursor_, [&connection] { connection.receive(); });
  }

  std::shared_ptr<Session> leave() {
    session_->leave(*this);
    table_->store().leave(*this);
    return std::exchange(session_, nullptr);
  }

  std::shared_ptr<ServerTable> table_;
  std::shared_ptr<const ServerSchema> schema_;
  std::shared_ptr<Session> session_;  // until all rows have come
  bool isOwn_ = false;                // the session serves this reader alone
  std::string cursor_;
  std::vector<int> positions_;  // of fields among the cursor's columns; the first is the key
  std::vector<std::string> buffers_;
  int asked_ = 0;
  bool hasMore_ = true;
  int wanted_ = 0;  // fields
  Answer rows_;
  int row_ = 0;
  std::optional<Answer> next_;  // that have come meanwhile
  KeptRows kept_;
};

}  // namespace

std::string selectionOf(ServerStore& store, const ServerSchema& schema, const RowQuery& query) {
  std::string text;
  const auto add = [&](const std::string& condition) {
    text += (text.empty() ? " WHERE " : " AND ") + condition;
  };
  const ServerDialect dialect(store, schema);
  const Expression condition = withComparableTypes(parsedCondition(query.where), dialect);
  if (!condition.isEmpty()) add("(" + sqlOf(condition, dialect) + ")");
  if (query.box && schema.info.shape >= 0) {
    const Box& box = *query.box;
    if (box.IsEmpty()) return " WHERE false";
    add(schema.shapeValue + " && ST_MakeEnvelope(" + numberText(box.XMin) + ", " + numberText(box.YMin) +
        ", " + numberText(box.XMax) + ", " + numberText(box.YMax) + ", " +
        std::to_string(schema.shapeForm.reference) + ")");
  }
  if (query.ids && !query.inOrderOfIds) add(schema.key() + " = ANY (" + listOf(*query.ids) + ")");
  return text;
}

std::unique_ptr<RowReader> openReader(const std::shared_ptr<ServerTable>& table, const RowQuery& query) {
  return std::make_unique<Reader>(table, query);
}

}  // namespace qiro::store::postgres
