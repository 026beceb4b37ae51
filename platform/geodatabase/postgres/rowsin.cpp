// Appends rows with COPY, many at a time. A refused row does not take the others with it.
#include <algorithm>
#include <exception>
#include <sstream>

#include "platform/geodatabase/postgres/rowaccess.h"

namespace qiro::store::postgres {
namespace {

// Rows are kept until the server has taken them: it may refuse some. Many go piece by piece.
constexpr std::size_t bytesAtOnce = 4 << 20, bytesOfPiece = 1 << 16;
// The server gives ids in blocks that grow: few are left over when few rows come.
constexpr std::int64_t growth = 8, mostIds = 32'768;

class Writer final : public RowWriter, public UnsentRows {
 public:
  explicit Writer(std::shared_ptr<ServerTable> table)
      : UnsentRows(true), table_(std::move(table)), schema_(table_->schema()) {
    for (const ServerColumn& column : schema_->columns) isSent_.push_back(column.isWritten);
    beginColumns();
  }
  ~Writer() override {
    try {
      flush();
    } catch (...) {
      // Whoever must know calls flush.
    }
    if (isCopying_) session_->connection().forget();
  }

  std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t> id) override {
    chooseColumns(row);
    if (!isWaiting_) wait();
    const TableInfo& info = schema_->info;
    const std::int64_t newId = info.oid < 0 ? noId : id ? *id : nextId();
    const std::size_t start = rows_.size();
    try {
      appendNumber(rows_, columns_);
      for (std::size_t i = 0; i < row.size(); ++i) {
        const bool isId = static_cast<std::int32_t>(i) == info.oid;
        if (isSent_[i])
          appendValue(rows_, isId ? Cell::of(newId) : row[i], schema_->columns[i].form, schema_->shapeForm);
      }
    } catch (...) {
      rows_.resize(start);
      throw;
    }
    if (id) largestGiven_ = std::max(largestGiven_, *id);
    ends_.push_back(rows_.size());
    if (rows_.size() - sent_ > bytesOfPiece) sendPiece();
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
    if (!isCopying_ && !ends_.empty()) beginCopy();
    if (isCopying_) session_->connection().settle();
    keepSequenceAhead();
    if (refusal_) std::rethrow_exception(std::exchange(refusal_, nullptr));
  }
  void abandon() noexcept override {
    isWaiting_ = false;
    clear();
  }

 private:
  void beginColumns() {
    std::string columns;
    columns_ = 0;
    for (std::size_t i = 0; i < isSent_.size(); ++i) {
      if (isSent_[i]) ++columns_, columns += (columns.empty() ? "" : ", ") + schema_->columns[i].name;
    }
    copy_ = "COPY " + schema_->name.quoted() + " (" + columns + ") FROM STDIN (FORMAT binary)";
  }

  // The server fills in a column that is left out, for all rows that go together. A field that may have no
  // value is left out only where nobody has chosen that.
  void chooseColumns(std::span<const Cell> row) {
    const auto isWanted = [&](std::size_t i) {
      const bool isId = static_cast<std::int32_t>(i) == schema_->info.oid;
      const bool isFilled = row[i].isUnset || (row[i].isNull() && schema_->info.fields[i].filledByStore);
      return isId || !schema_->columns[i].hasDefault || !isFilled;
    };
    bool isOther = false;
    for (std::size_t i = 0; i < row.size() && !isOther; ++i)
      isOther = schema_->columns[i].isWritten && isSent_[i] != isWanted(i);
    if (!isOther) return;
    if (isWaiting_) session_->settle();
    for (std::size_t i = 0; i < row.size(); ++i) isSent_[i] = schema_->columns[i].isWritten && isWanted(i);
    beginColumns();
  }

  void clear() noexcept {
    rows_.clear();
    ends_.clear();
    sent_ = 0;
  }

  void wait() {
    session_ = table_->store().writing();
    session_->enlist(*this);
    isWaiting_ = true;
  }

  void beginCopy() {
    session_->push();
    try {
      session_->connection().beginCopy(copy_, [this] { endCopy(); });
    } catch (...) {
      session_->undo();
      clear();
      throw;
    }
    isCopying_ = true;
  }

  void sendPiece() {
    if (!isCopying_) {
      table_->store().postponeIndexes(*session_, schema_->name);
      beginCopy();
    }
    session_->connection().put(std::string_view(rows_).substr(sent_));
    sent_ = rows_.size();
    if (sent_ > bytesAtOnce) session_->settle();
  }

  // Also when somebody else needs the connection: what is refused then is told to who writes.
  void endCopy() {
    isCopying_ = false;
    session_->connection().put(std::string_view(rows_).substr(sent_));
    try {
      session_->connection().endCopy();
      session_->keep();
    } catch (...) {
      const bool isOfRows = session_->connection().hasRefusedValue();
      session_->undo();
      if (isOfRows) sendHalves(0, ends_.size());
      clear();
      if (!isOfRows) throw;
    }
    clear();
  }

  // The server has refused one of these rows at least.
  void sendHalves(std::size_t first, std::size_t count) {
    if (count == 1) {
      if (!refusal_) refusal_ = std::current_exception();
      return;
    }
    for (const auto& [start, size] :
         {std::pair(first, count / 2), std::pair(first + count / 2, count - count / 2)}) {
      if (size == 0) continue;
      const std::size_t from = start == 0 ? 0 : ends_[start - 1];
      try {
        session_->together([&] {
          session_->connection().beginCopy(copy_, nullptr);
          session_->connection().put(std::string_view(rows_).substr(from, ends_[start + size - 1] - from));
          session_->connection().endCopy();
        });
      } catch (...) {
        if (!session_->connection().hasRefusedValue()) throw;
        sendHalves(start, size);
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
  std::vector<bool> isSent_;  // the columns of the rows that wait
  std::string copy_;
  std::int16_t columns_ = 0;
  std::shared_ptr<Session> session_;  // since the last flush
  bool isWaiting_ = false, isCopying_ = false;
  std::exception_ptr refusal_;     // that was not told yet
  std::string rows_;               // in binary form
  std::size_t sent_ = 0;           // bytes of them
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
