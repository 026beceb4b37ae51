#include "platform/geodatabase/sqlite/rowaccess.h"

#include <algorithm>
#include <deque>
#include <exception>

#include "platform/geodatabase/sqlite/condition.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

// Finding so many rows by an index, one after the other, costs no more than reading the whole table.
constexpr std::size_t kFewRows = 10'000;

TableCalled tablesOf(GeoPackageStore& store) {
  return [&store](const std::vector<std::wstring>& name) -> std::shared_ptr<const TableInfo> {
    const GeoPackageStore::ListedTable* const listed = store.findListed(name.back());
    if (!listed || listed->isSystem) return nullptr;
    const auto schema = store.schemaOf(name.back());
    return {schema, &schema->info};
  };
}

// The part of a statement from WHERE on, and the values in it.
class Selection {
 public:
  Selection(GeoPackageTable& table, const TableSchema& schema, const RowQuery& query) {
    const std::string condition = sqliteCondition(query.where, schema.info, tablesOf(table.store()));
    if (!condition.empty()) add("(" + condition + ")");
    if (query.box) addBox(schema, *query.box);
    if (query.ids) addIds(schema, *query.ids);
  }

  void add(const std::string& condition) { text_ += (text_.empty() ? " WHERE " : " AND ") + condition; }
  void add(const std::string& condition, std::int64_t value) {
    add(condition);
    values_.push_back(Cell::of(value));
  }
  const std::string& text() const { return text_; }

  Statement prepare(Database& database, const std::string& head, const std::string& tail,
                    std::wstring_view where) {
    try {
      Statement statement = database.prepareReading(head + text_ + tail);
      int parameter = 0;
      for (const Cell& value : values_) statement.bind(++parameter, value);
      return statement;
    } catch (const Failure& failure) {
      if (where.empty()) throw;
      throw Failure{E_INVALIDARG,
                    L"The condition '" + std::wstring(where) + L"' is not valid: " + failure.words};
    }
  }

 private:
  void addBox(const TableSchema& schema, const Box& box) {
    if (schema.index) {
      const BoxCondition meets = schema.index->meets(box);
      add(meets.text);
      values_.insert(values_.end(), meets.values.begin(), meets.values.end());
    } else if (schema.info.shape >= 0) {
      add("qiro_meets(" + schema.columns[static_cast<std::size_t>(schema.info.shape)] + ", ?, ?, ?, ?)");
      for (const double side : {box.XMin, box.YMin, box.XMax, box.YMax}) values_.push_back(Cell::of(side));
    }
  }

  void addIds(const TableSchema& schema, const std::vector<std::int64_t>& ids) {
    ids_ = "[";
    for (const std::int64_t id : ids) ids_ += (ids_.size() > 1 ? "," : "") + std::to_string(id);
    ids_ += "]";
    add(schema.key + " IN (SELECT value FROM json_each(?))");
    values_.push_back(Cell::text(ids_));
  }

  std::string text_;
  std::string ids_;
  std::vector<Cell> values_;
};

class Reader final : public RowReader, public OpenReader {
 public:
  Reader(GeoPackageTable& table, const RowQuery& query)
      : store_(table.store().shared_from_this()),
        table_(table.weak_from_this()),
        schema_(table.schema()),
        selection_(table, *schema_, query) {
    std::string columns = hasKey() ? schema_->key : "0";
    positions_.assign(schema_->columns.size(), -1);
    const auto want = [&](std::size_t field) {
      if (positions_[field] >= 0) return;
      positions_[field] = ++wanted_;
      columns += ", " + schema_->columns[field];
    };
    if (query.fields.empty())
      for (std::size_t i = 0; i < positions_.size(); ++i) want(i);
    for (const std::int32_t field : query.fields) want(static_cast<std::size_t>(field));

    Database& database = store_->database();
    std::string from = " FROM " + identifier(schema_->name);
    const std::string order =
        query.order.empty() ? "" : "\n" + sqliteOrder(query.order, schema_->info, tablesOf(*store_));
    columns_ = columns;
    if (hasKey()) choose(table, query, from, order);
    if (!byId_) {
      const bool goesBack = order == "\nORDER BY " + schema_->key + " DESC NULLS LAST";  // and meets none
      if (hasKey() && !goesBack) leaveOutLaterRows(database, from, !query.where.empty());
      statement_ = selection_.prepare(database, "SELECT " + columns + from, order, query.where);
    }
    store_->enter(*this);
  }
  ~Reader() {
    statement_ = {};  // whoever finds no reader must find no statement either
    store_->leave(*this);
  }

  bool next() override {
    thread_.store(workingThread(), std::memory_order_relaxed);
    if (asked_.load(std::memory_order_relaxed)) {
      asked_ = false;
      letGo();
    }
    kept_.reset();
    if (!rest_.empty()) {
      kept_ = std::move(rest_.front());
      rest_.pop_front();
      return true;
    }
    hold();
    try {
      return holds_ = findNext();
    } catch (...) {
      holds_ = false;
      throw;
    }
  }
  std::int64_t id() override {
    return !hasKey() ? noId : kept_ ? kept_->cells()[0].integer : statement_.integer(0);
  }
  Cell cell(std::int32_t field) override {
    const int position = positions_[static_cast<std::size_t>(field)];
    if (position < 0) return {};
    return kept_ ? kept_->cells()[static_cast<std::size_t>(position)] : statement_.cell(position);
  }

  // Where reading fails, whoever reads on hears of it when he comes there.
  void letGo() noexcept override {
    if (!holds_) return;
    try {
      keepRest();
    } catch (...) {
      failure_ = std::current_exception();
    }
    byId_ = hasKey();
    statement_ = {};
    isScanOver_ = true;
    holds_ = false;
  }

 private:
  bool hasKey() const { return !schema_->key.empty(); }

  // Takes the ids first where the rows need that. Where nobody waits for them and an index finds many, all rows
  // are gone over instead.
  void choose(GeoPackageTable& table, const RowQuery& query, std::string& from, const std::string& order) {
    Database& database = store_->database();
    if (query.inOrderOfIds) {
      chosen_ = *query.ids;
    } else if (query.stable || isFoundByAttribute(table, query, from, order)) {
      const std::size_t most = query.stable || !order.empty() ? std::string::npos : kFewRows;
      Statement ids = selection_.prepare(database, "SELECT " + schema_->key + from, order, query.where);
      while (chosen_.size() <= most && ids.step()) chosen_.push_back(ids.integer(0));
      if (chosen_.size() > most) {
        chosen_.clear();
        from += " NOT INDEXED";
        return;
      }
      if (order.empty()) std::ranges::sort(chosen_);  // as they lie in the file
    } else {
      return;
    }
    byId_ = true;
    const bool isMixed = query.inOrderOfIds || !order.empty();
    if (isMixed && chosen_.size() > kFewRows) database.keepManyPages();  // each is met again and again
  }

  // Whoever needs the file without readers has the connection: nobody begins to read meanwhile.
  void hold() {
    if (holds_) return;
    const auto lock = store_->database().guard();
    holds_ = true;
  }

  // The row at which the reader stands is kept, and the ids of those that follow. Rows that have none are
  // all kept.
  void keepRest() {
    kept_ = keptRow();
    while (!byId_ && statement_.step()) {
      if (hasKey())
        chosen_.push_back(statement_.integer(0));
      else
        rest_.push_back(keptRow());
    }
  }

  bool findNext() {
    if (!byId_ && !isScanOver_) {
      isScanOver_ = !statement_.step();
      if (isScanOver_ && !store_->database().isAsOpened())
        throw Failure{E_FAIL, L"'" + store_->path() + L"' was changed while it was read; read it again."};
      return !isScanOver_;
    }
    if (nextChosen_ < chosen_.size()) learnTable();
    if (!statement_ && nextChosen_ < chosen_.size())
      statement_ = store_->database().prepare("SELECT " + columns_ + " FROM " + identifier(schema_->name) +
                                              " WHERE " + schema_->key + " = ?");
    while (nextChosen_ < chosen_.size()) {
      statement_.reset();
      if (statement_.bind(1, chosen_[nextChosen_++]).step()) return true;  // else deleted meanwhile
    }
    statement_.reset();
    if (failure_) std::rethrow_exception(failure_);
    return false;
  }

  // It may have another name by now, and another table its old one.
  void learnTable() {
    const std::uint64_t generation = store_->generation();
    if (generation == std::exchange(generation_, generation)) return;
    const auto table = table_.lock();
    const auto now = table ? table->schemaOfRows() : schema_;
    if (now->name == schema_->name) return;
    schema_ = now;
    statement_ = {};
  }

  std::unique_ptr<KeptCells> keptRow() const {
    auto row = std::make_unique<KeptCells>();
    for (int column = 0; column <= wanted_; ++column) row->add(statement_.cell(column));
    return row;
  }

  // Rows that are found by an index of attributes change their places in it when they are written on the way,
  // and would come again.
  bool isFoundByAttribute(GeoPackageTable& table, const RowQuery& query, const std::string& from,
                          const std::string& order) {
    if ((query.where.empty() && order.empty()) || table.attributeIndexes().empty()) return false;
    Statement plan = selection_.prepare(
        store_->database(), "EXPLAIN QUERY PLAN SELECT " + schema_->key + from, order, query.where);
    constexpr int detail = 3;
    while (plan.step()) {
      const std::string_view step = plan.cell(detail).data;
      if (step.find(" USING INDEX ") != step.npos || step.find(" USING COVERING INDEX ") != step.npos)
        return true;
    }
    return false;
  }

  // A scan would meet the rows that are appended while it runs, without end when a table is copied
  // into itself.
  void leaveOutLaterRows(Database& database, const std::string& from, bool conditional) {
    Statement last = database.prepare("SELECT max(" + schema_->key + ")" + from);
    if (last.step() && !last.isNull(0))
      selection_.add((conditional ? "+" : "") + schema_->key + " <= ?", last.integer(0));
  }

  std::shared_ptr<GeoPackageStore> store_;
  std::weak_ptr<GeoPackageTable> table_;  // that is open; its readers may outlive it
  std::shared_ptr<const TableSchema> schema_;
  Selection selection_;
  Statement statement_;
  std::string columns_;         // as statements name them
  std::vector<int> positions_;  // of fields among the statement's columns; the first is the key
  int wanted_ = 0;
  bool byId_ = false;
  bool isScanOver_ = false;
  std::vector<std::int64_t> chosen_;
  std::size_t nextChosen_ = 0;
  std::uint64_t generation_ = 0;     // of the store, when the table was the one that it began with
  std::unique_ptr<KeptCells> kept_;  // the row of a reader that has let go
  std::deque<std::unique_ptr<KeptCells>> rest_;  // rows behind it that have no id
  std::exception_ptr failure_;                   // that comes after them
};

}  // namespace

std::unique_ptr<RowReader> openReader(GeoPackageTable& table, const RowQuery& query) {
  return std::make_unique<Reader>(table, query);
}

std::int64_t countRows(GeoPackageTable& table, const RowQuery& query) {
  const auto schema = table.schema();
  Selection selection(table, *schema, query);
  Statement count = selection.prepare(table.store().database(),
                                      "SELECT count(*) FROM " + identifier(schema->name), "", query.where);
  return count.step() ? count.integer(0) : 0;
}

}  // namespace qiro::store
