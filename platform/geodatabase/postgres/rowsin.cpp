// Appends rows with COPY, many at a time. A refused row does not take the others with it.
#include <algorithm>
#include <exception>
#include <sstream>

#include "platform/geodatabase/postgres/rowaccess.h"

namespace qiro::store::postgres {
namespace {

constexpr std::size_t bytesAtOnce = 1 << 20;
// The server gives ids in blocks that grow: few are left over when few rows come.
constexpr std::int64_t growth = 8, mostIds = 32'768;

class Writer final : public RowWriter, public UnsentRows {
 public:
  explicit Writer(std::shared_ptr<ServerTable> table)
      : UnsentRows(true), table_(std::move(table)), schema_(table_->schema()) {
    std::string columns;
    for (const ServerColumn& column : schema_->columns) {
      if (column.isWritten) ++columns_, columns += (columns.empty() ? "" : ", ") + column.name;
    }
    copy_ = "COPY " + schema_->name.quoted() + " (" + columns + ") FROM STDIN (FORMAT binary)";
  }
  ~Writer() override {
    try {
      flush();
    } catch (...) {
      // Whoever must know calls flush.
    }
  }

  std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t> id) override {
    if (!isWaiting_) wait();
    const TableInfo& info = schema_->info;
    const std::int64_t newId = info.oid < 0 ? noId : id ? *id : nextId();
    const std::size_t start = rows_.size();
    try {
      appendNumber(rows_, columns_);
      for (std::size_t i = 0; i < row.size(); ++i) {
        const ServerColumn& column = schema_->columns[i];
        const bool isId = static_cast<std::int32_t>(i) == info.oid;
        if (column.isWritten)
          appendValue(rows_, isId ? Cell::of(newId) : row[i], column.form, schema_->shapeForm);
      }
    } catch (...) {
      rows_.resize(start);
      throw;
    }
    if (id) largestGiven_ = std::max(largestGiven_, *id);
    ends_.push_back(rows_.size());
    if (rows_.size() > bytesAtOnce) {
      table_->store().postponeIndexes(*session_, schema_->name);
      session_->settle();
    }
    return newId;
  }

  void flush() override {
    if (session_) session_->flush();
    session_.reset();
    table_->flush();
  }

  void send() override {
    session_->leave(*this);
    isWaiting_ = false;
    const std::string rows = std::exchange(rows_, {});
    const std::vector<std::size_t> ends = std::exchange(ends_, {});
    std::exception_ptr refusal;
    sendRows(rows, ends, 0, refusal);
    keepSequenceAhead();
    if (refusal) std::rethrow_exception(refusal);
  }
  void abandon() noexcept override {
    isWaiting_ = false;
    rows_.clear();
    ends_.clear();
  }

 private:
  void wait() {
    session_ = table_->store().writing();
    session_->enlist(*this);
    isWaiting_ = true;
  }

  // Half by half around the rows that the server refuses. `start` is where the first one begins.
  void sendRows(std::string_view rows, std::span<const std::size_t> ends, std::size_t start,
                std::exception_ptr& refusal) {
    if (ends.empty()) return;
    try {
      session_->together(
          [&] { session_->connection().copy(copy_, rows.substr(start, ends.back() - start)); });
    } catch (...) {
      if (!session_->connection().hasRefusedValue()) throw;
      const std::size_t half = ends.size() / 2;
      if (half > 0) {
        sendRows(rows, ends.first(half), start, refusal);
        sendRows(rows, ends.subspan(half), ends[half - 1], refusal);
      } else if (!refusal) {
        refusal = std::current_exception();
      }
    }
  }

  std::int64_t nextId() {
    while (!ids_.empty() && ids_.back() <= largestGiven_) ids_.pop_back();
    if (ids_.empty()) takeIds();
    const std::int64_t id = ids_.back();
    ids_.pop_back();
    return id;
  }

  // Others may take some in between.
  void takeIds() {
    keepSequenceAhead();
    const std::string& sequence = schema_->columns[static_cast<std::size_t>(schema_->info.oid)].sequence;
    Connection& connection = session_->connection();
    if (sequence.empty()) {
      const std::int64_t last = std::max(
          lastId_,
          connection.ask("SELECT max(" + schema_->key() + ") FROM " + schema_->name.quoted())[0].integer(0));
      ids_ = {lastId_ = std::max(last, largestGiven_) + 1};
      return;
    }
    const Answer found = connection.ask(
        "SELECT min(id), max(id), CASE WHEN max(id) - min(id) + 1 <> count(*) THEN "
        "array_to_string(array_agg(id), "
        "' ') END FROM (SELECT nextval($1) AS id FROM generate_series(1, $2)) taken",
        {sequence, idsAtOnce_});
    idsAtOnce_ = std::min(idsAtOnce_ * growth, mostIds);
    if (found[0].isNull(2)) {
      for (std::int64_t id = found[0].integer(1); id >= found[0].integer(0); --id) ids_.push_back(id);
    } else {
      std::istringstream list(found[0].utf8(2));
      for (std::int64_t id = 0; list >> id;) ids_.push_back(id);
      std::ranges::reverse(ids_);
    }
  }

  // Ids that callers give are not given again.
  void keepSequenceAhead() {
    if (largestGiven_ <= keptAhead_ || schema_->info.oid < 0) return;
    const std::string& sequence = schema_->columns[static_cast<std::size_t>(schema_->info.oid)].sequence;
    if (!sequence.empty())
      session_->connection().ask("SELECT setval($1, $2) FROM " + sequence + " WHERE last_value < $2",
                                 {sequence, largestGiven_});
    keptAhead_ = largestGiven_;
  }

  std::shared_ptr<ServerTable> table_;
  std::shared_ptr<const ServerSchema> schema_;
  std::string copy_;
  std::int16_t columns_ = 0;
  std::shared_ptr<Session> session_;  // since the last flush
  bool isWaiting_ = false;
  std::string rows_;               // in binary form
  std::vector<std::size_t> ends_;  // of each of them
  std::vector<std::int64_t> ids_;  // taken from the sequence; the next is the last
  std::int64_t idsAtOnce_ = 1;
  std::int64_t lastId_ = 0;  // without a sequence
  std::int64_t largestGiven_ = 0, keptAhead_ = 0;
};

}  // namespace

std::unique_ptr<RowWriter> openWriter(const std::shared_ptr<ServerTable>& table) {
  return std::make_unique<Writer>(table);
}

}  // namespace qiro::store::postgres
