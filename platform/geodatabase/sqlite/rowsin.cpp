// Appends rows. In a long run of them many go with one statement: that takes half the time.
#include <algorithm>
#include <cmath>
#include <exception>

#include "platform/com/losses.h"
#include "platform/geodatabase/refusedrows.h"
#include "platform/geodatabase/sqlite/rowaccess.h"
#include "platform/geodatabase/sqlite/schemaofrows.h"
#include "platform/geodatabase/sqlite/shapefitter.h"
#include "platform/geodatabase/store/shapeblob.h"

namespace qiro::store {
namespace {

constexpr std::size_t kRowsAtOnce = 16, kMostValues = 4096;
// So many rows come one by one before the writer asks whether others can wait.
constexpr std::size_t kRowsAlone = 100;

// Rows with their ids, and the bytes of their values.
class RowBatch {
 public:
  // False when there is no room.
  bool add(std::span<const Cell> row, std::int64_t id, const Box& box) {
    std::size_t size = 0;
    for (const Cell& cell : row) size += cell.data.size();
    if (size > kBytes - bytes_.size()) return false;
    bytes_.reserve(kBytes);  // the cells point into it
    for (const Cell& cell : row) {
      cells_.push_back(cell);
      cells_.back().data = {bytes_.data() + bytes_.size(), cell.data.size()};
      bytes_ += cell.data;
    }
    rows_.push_back({id, box});
    return true;
  }
  void clear() { cells_.clear(), rows_.clear(), bytes_.clear(); }
  bool empty() const { return rows_.empty(); }

  struct Row {
    std::int64_t id;
    Box box;
  };
  const std::vector<Row>& rows() const { return rows_; }
  std::span<const Cell> cells() const { return cells_; }

 private:
  static constexpr std::size_t kBytes = 1 << 16;
  std::vector<Cell> cells_;
  std::vector<Row> rows_;
  std::string bytes_;
};

// SQLite keeps what is no number as no value.
bool becomesNull(const Cell& value) {
  return value.isNull() || (value.kind == Cell::Kind::real && std::isnan(value.real));
}

class Writer final : public RowWriter, public HeldRows {
 public:
  Writer(std::shared_ptr<GeoPackageTable> table, const TableInfo* told)
      : table_(std::move(table)), database_(table_->store().database()), now_(table_->schema()) {
    schema_ = told ? withFieldsOf(*told, now_) : now_;
    prepare({});
  }
  ~Writer() override {
    try {
      flush();
    } catch (...) {
      // Whoever must know calls flush.
    }
    const auto lock = database_.guard();
    if (database_.holds(*this)) database_.dropHeldRows();
  }

  std::int64_t insert(std::span<const Cell> row, std::optional<std::int64_t> id) override {
    KeptCells kept;
    const auto turn = table_->store().beginWriting(row, kept);
    table_->countWrite();
    tellFailure();
    if (table_->store().generationOfWriters() != generation_) {
      followTable(table_->schemaToWrite());
      generation_ = table_->store().generationOfWriters();
    }
    if (!id) id = table_->idBehindDeleted(*schema_, lastId_);
    if (fills_) leaveToTable(row);
    const Box box = takeValues(row, id);
    if (database_.holds(*this) && follows(id)) return insertLater(id.value_or(lastId_ + 1), box);
    return insertAlone(id, box);
  }

  void flush() override {
    {
      const auto lock = database_.guard();
      tellFailure();
      if (database_.holds(*this)) writeBatch();
    }
    table_->flush();
  }

  // Others may ask for that, and then the failure is this writer's too.
  void write() override {
    try {
      writeBatch();
    } catch (...) {
      failure_ = std::current_exception();
      throw;
    }
  }
  void drop() noexcept override { batch_.clear(); }

 private:
  // The parameters keep the numbers of their fields, also when some of these are left to the table.
  void prepare(std::vector<bool> left) {
    left_ = std::move(left);
    std::string columns, values;
    for (std::size_t i = 0; i < schema_->columns.size(); ++i) {
      const FieldInfo& field = schema_->info.fields[i];
      fills_ = fills_ || field.filledByStore || field.computed;
      if (field.computed || (!left_.empty() && left_[i])) continue;
      columns += (columns.empty() ? "" : ", ") + schema_->columns[i];
      values += (values.empty() ? "?" : ", ?") + std::to_string(i + 1);
    }
    const std::string what =
        columns.empty() ? " DEFAULT VALUES" : " (" + columns + ") VALUES (" + values + ")";
    statement_ = database_.prepare("INSERT INTO " + identifier(schema_->name) + what);
  }

  // Another table may have its old name by now. Rows come with the fields that it had.
  void followTable(const std::shared_ptr<const TableSchema>& now) {
    if (now == now_) return;
    auto schema = withFieldsOf(schema_->info, now);
    database_.writeHeldRows();  // which are of the schema before
    schema_ = std::move(schema);
    now_ = now;
    many_ = {};
    fitter_.reset();
    prepare(std::exchange(left_, {}));
  }

  // What nobody has put, and the table works out by itself.
  void leaveToTable(std::span<const Cell> row) {
    std::vector<bool> left(row.size());
    for (std::size_t i = 0; i < row.size(); ++i) {
      const FieldInfo& field = schema_->info.fields[i];
      left[i] = field.computed || (field.filledByStore && row[i].isUnset);
    }
    if (left != left_) prepare(std::move(left));
  }

  // The row as the table's columns have it, and the box of its shape.
  Box takeValues(std::span<const Cell> row, std::optional<std::int64_t> id) {
    const TableInfo& info = schema_->info;
    Box box;
    values_.resize(row.size());
    rooms_.resize(row.size());
    for (std::int32_t i = 0; i < static_cast<std::int32_t>(row.size()); ++i) {
      const Cell& cell = row[static_cast<std::size_t>(i)];
      Cell& value = values_[static_cast<std::size_t>(i)];
      if (i == info.oid)
        value = id ? Cell::of(*id) : Cell{};
      else if (i == info.shape && !cell.isNull())
        value = storedShape(cell, box);
      else
        value = schema_->asStored(i, cell, rooms_[static_cast<std::size_t>(i)]);
    }
    return box;
  }

  // Shapes from elsewhere carry the id that their reference had there.
  Cell storedShape(const Cell& cell, Box& box) {
    if (!fitter_) fitter_.emplace(table_->store(), *schema_);
    return fitter_->stored(cell, box);
  }

  std::int64_t insertAlone(std::optional<std::int64_t> id, const Box& box) {
    database_.writeHeldRows();  // also another writer's
    const std::int64_t before = database_.rowState().own;
    runAlone(values_);
    // A trigger or a constraint may have it that the row is ignored. Those of views are counted nowhere.
    if (database_.changes() == 0 && !schema_->isView) {
      leftOut(database_.rowState().own == before);
      return noId;
    }
    lastId_ = database_.lastId();
    table_->inserted(*schema_, lastId_, box);
    if (++alone_ % kRowsAlone == 0 && canWait()) waitFromNowOn(!id);
    return lastId_;
  }
  // It is lost unless a trigger has written something in its place.
  void leftOut(bool isLost) const {
    if (isLost && !Losses::areHeard())
      throw Failure{E_ACCESSDENIED, L"The row was not put into '" + schema_->info.name +
                                        L"': a trigger or rule of its own has decided so."};
    Losses::countRow(L"passed over by the database");
    if (isLost) RefusedRows::addLost(1);
  }
  void runAlone(std::span<const Cell> values) {
    for (std::size_t i = 0; i < values.size(); ++i) {
      if (left_.empty() || !left_[i]) statement_.bind(static_cast<int>(i) + 1, values[i]);
    }
    table_->write(statement_);
  }

  // Rows can wait when the table takes each of them, with the id that it is told here: whoever inserts one
  // hears at once that it is refused.
  bool canWait() {
    const TableInfo& info = schema_->info;
    if (schema_->isView || info.oid < 0 || fills_ || values_.size() * kRowsAtOnce > kMostValues) return false;
    if (schema_->index && !schema_->index->isLoading()) return false;
    return takesAll() && isLastId();
  }
  bool takesAll() {
    const std::int64_t now = database_.schemaVersion();
    if (std::exchange(askedVersion_, now) == now) return takesAll_;
    Statement rules = database_.prepare(
        "SELECT 1 FROM (SELECT * FROM sqlite_schema UNION ALL SELECT * FROM sqlite_temp_schema) "
        "WHERE lower(tbl_name) = lower(?1) AND "
        "(type = 'trigger' OR (type = 'table' AND (sql LIKE '%CHECK%' OR sql LIKE '%STRICT%'))) "
        "UNION ALL SELECT 1 FROM pragma_index_list(?1) i WHERE i.\"unique\" OR i.partial OR "
        "EXISTS (SELECT 1 FROM pragma_index_xinfo(i.name) WHERE cid = -2)");
    return takesAll_ = !rules.bind(1, Cell::text(schema_->name)).step();
  }
  bool isLastId() {
    Statement last = database_.prepare("SELECT max(" + schema_->key + ") FROM " + identifier(schema_->name));
    return last.step() && last.integer(0) == lastId_;
  }

  void waitFromNowOn(bool isCounting) {
    if (!many_) {
      std::string columns, values;
      for (const std::string& column : schema_->columns) {
        columns += (columns.empty() ? "" : ", ") + column;
        values += values.empty() ? "?" : ", ?";
      }
      std::string rows = "(" + values + ")";
      for (std::size_t i = 1; i < kRowsAtOnce; ++i) rows += ", (" + values + ")";
      many_ = database_.prepare("INSERT OR FAIL INTO " + identifier(schema_->name) + " (" + columns +
                                ") VALUES " + rows);
    }
    isCounting_ = isCounting;
    database_.hold(*this);
  }

  // Whether the row can wait behind the last one.
  bool follows(std::optional<std::int64_t> id) {
    if (id ? *id <= lastId_ : !isCounting_ || lastId_ == std::numeric_limits<std::int64_t>::max())
      return false;
    for (std::size_t i = 0; i < values_.size(); ++i) {
      if (becomesNull(values_[i]) && !schema_->info.fields[i].nullable &&
          static_cast<std::int32_t>(i) != schema_->info.oid)
        return false;
    }
    return true;
  }

  std::int64_t insertLater(std::int64_t id, const Box& box) {
    values_[static_cast<std::size_t>(schema_->info.oid)] = Cell::of(id);
    if (!batch_.add(values_, id, box)) {
      writeBatch();
      if (!batch_.add(values_, id, box)) {  // a large one
        runAlone(values_);
        table_->inserted(*schema_, id, box);
      }
    }
    lastId_ = id;
    if (batch_.rows().size() == kRowsAtOnce) writeBatch();
    return id;
  }

  void writeBatch() {
    if (batch_.empty()) return;
    const std::unique_ptr<RowBatch, void (*)(RowBatch*)> end(&batch_,
                                                             [](RowBatch* batch) { batch->clear(); });
    try {
      if (!database_.inTransaction())
        throw Failure{STG_E_MEDIUMFULL, L"The changes to '" + database_.file() + L"' were undone."};
      runBatch();
    } catch (const Failure& failure) {
      // Not the last row alone is missing. The code says so: nobody may leave that one out and go on.
      constexpr std::uint32_t storage = 3;
      const bool isOfStorage = (static_cast<std::uint32_t>(failure.code) >> 16 & 0x7FF) == storage;
      throw Failure{isOfStorage || failure.code == E_ABORT ? failure.code : STG_E_WRITEFAULT, failure.words};
    }
    for (const auto& [id, box] : batch_.rows()) table_->inserted(*schema_, id, box);
  }
  void runBatch() {
    const std::span<const Cell> cells = batch_.cells();
    const std::size_t width = values_.size();
    if (batch_.rows().size() < kRowsAtOnce) {
      for (std::size_t i = 0; i < cells.size(); i += width) runAlone(cells.subspan(i, width));
      return;
    }
    for (std::size_t i = 0; i < cells.size(); ++i) many_.bind(static_cast<int>(i) + 1, cells[i]);
    many_.run();
    if (database_.changes() != static_cast<int>(kRowsAtOnce))
      throw Failure{E_FAIL,
                    L"Rows of '" + schema_->info.name + L"' are missing in '" + database_.file() + L"'."};
  }

  void tellFailure() {
    if (failure_) std::rethrow_exception(std::exchange(failure_, nullptr));
  }

  std::shared_ptr<GeoPackageTable> table_;
  Database& database_;
  std::shared_ptr<const TableSchema> now_, schema_;  // the table's, and the same with the fields of the rows
  std::uint64_t generation_ = 0;  // of the store, when the table was the one that was opened
  Statement statement_, many_;    // for one row, and for kRowsAtOnce
  std::vector<bool> left_;        // by their fields: which the statement leaves to the table; empty for none
  bool fills_ = false;            // the table has such fields
  std::vector<Cell> values_;      // of the row that comes
  std::vector<std::string> rooms_;  // for values that are stored in other words
  std::optional<ShapeFitter> fitter_;

  RowBatch batch_;
  std::int64_t lastId_ = noId;
  bool isCounting_ = false;  // the table gave the last id, and the next one follows it
  std::size_t alone_ = 0;
  std::int64_t askedVersion_ = -1;  // of the schema, when takesAll_ was asked
  bool takesAll_ = false;
  std::exception_ptr failure_;  // that only others have heard of
};

}  // namespace

std::unique_ptr<RowWriter> openWriter(std::shared_ptr<GeoPackageTable> table, const TableInfo* told) {
  return std::make_unique<Writer>(std::move(table), told);
}

}  // namespace qiro::store
