#include "platform/geodatabase/sqlite/rowaccess.h"
#include "platform/geodatabase/store/searchbox.h"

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

std::string listOf(std::span<const std::int64_t> ids) {
  std::string list = "[";
  for (const std::int64_t id : ids) list += (list.size() > 1 ? "," : "") + std::to_string(id);
  return list + "]";
}

// The part of a statement from WHERE on, and the values in it.
class Selection {
 public:
  Selection(GeoPackageTable& table, const TableSchema& schema, const RowQuery& query) {
    const std::string condition = sqliteCondition(query.where, schema.info, tablesOf(table.store()));
    if (!condition.empty()) add("(" + condition + ")");
    if (query.box) addBox(schema, SearchBox(schema.info, *query.box));
    condition_ = text_;
    conditionValues_ = values_.size();
    if (query.ids) addIds(schema, *query.ids);
  }

  void add(const std::string& condition) { text_ += (text_.empty() ? " WHERE " : " AND ") + condition; }
  void add(const std::string& condition, std::int64_t value) {
    add(condition);
    values_.push_back(Cell::of(value));
  }
  // Which of the rows in `ids`, a list in JSON that must stay, fulfil the condition.
  bool hasCondition() const { return !condition_.empty(); }
  Statement prepareAmong(Database& database, const std::string& head, const std::string& key,
                         std::string_view ids) const {
    Statement statement =
        database.prepareReading(head + condition_ + " AND " + key + " IN (SELECT value FROM json_each(?))");
    int parameter = 0;
    for (const Cell& value : std::span(values_).first(conditionValues_)) statement.bind(++parameter, value);
    statement.bind(++parameter, Cell::text(ids));
    return statement;
  }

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
  void addBox(const TableSchema& schema, const SearchBox& box) {
    if (schema.index) {
      const BoxCondition meets = schema.index->meets(box);
      add(meets.text);
      values_.insert(values_.end(), meets.values.begin(), meets.values.end());
    } else if (schema.info.shape >= 0) {
      const std::string meets =
          "qiro_meets(" + schema.columns[static_cast<std::size_t>(schema.info.shape)] + ", ?, ?, ?, ?)";
      const auto bind = [&](const Box& sides) {
        for (const double side : {sides.XMin, sides.YMin, sides.XMax, sides.YMax})
          values_.push_back(Cell::of(side));
      };
      add(box.around ? "(" + meets + " OR " + meets + ")" : meets);
      bind(box);
      if (box.around) bind(*box.around);
    }
  }

  void addIds(const TableSchema& schema, const std::vector<std::int64_t>& ids) {
    ids_ = listOf(ids);
    add(schema.key + " IN (SELECT value FROM json_each(?))");
    values_.push_back(Cell::text(ids_));
  }

  std::string text_, condition_;  // all, and what says nothing of ids
  std::size_t conditionValues_ = 0;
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
    columns_ = hasKey() ? schema_->key : "0";
    positions_.assign(schema_->columns.size(), -1);
    const auto want = [&](std::size_t field) {
      if (positions_[field] >= 0) return;
      positions_[field] = ++wanted_;
      columns_ += ", " + schema_->columns[field];
    };
    if (query.fields.empty())
      for (std::size_t i = 0; i < positions_.size(); ++i) want(i);
    for (const std::int32_t field : query.fields) want(static_cast<std::size_t>(field));

    where_ = query.where;
    order_ = query.order.empty() ? "" : "\n" + sqliteOrder(query.order, schema_->info, tablesOf(*store_));
    others_ = store_->database().rowState().others;
    isStable_ = query.stable;
    isMixed_ = query.inOrderOfIds || !order_.empty();
    if (query.inOrderOfIds) chosen_ = *query.ids;
    isAged_ = query.inOrderOfIds && !where_.empty();  // the ids were found before
    byId_ = hasKey() && (query.inOrderOfIds || isStable_ || isFoundByAttribute(table, query));
    if (!byId_)
      prepareScan();
    else if (!query.inOrderOfIds)
      prepareChoice();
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
    isHeld_ = false;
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
    const Cell cell = kept_ ? kept_->cells()[static_cast<std::size_t>(position)] : statement_.cell(position);
    if (schema_->info.fields[static_cast<std::size_t>(field)].column < ColumnKind::moment) return cell;
    rooms_.resize(positions_.size());
    return schema_->asRead(field, cell, rooms_[static_cast<std::size_t>(field)]);
  }

  void holdRow() override {
    const auto turn = store_->beginWriting();
    if (isHeld_ || !hasKey()) return;
    isHeld_ = true;  // what is written to it now does not count
    if (store_->database().rowState().others == others_ || !selection_.hasCondition()) return;
    const std::int64_t row = id();
    Statement there = store_->database().prepare("SELECT 1" + from() + " WHERE " + schema_->key + " = " +
                                                 std::to_string(row));
    if (there.step() && stillMeant({&row, 1}).empty())  // who writes to one that is gone hears of that
      throw Failure{E_FAIL, L"Others have changed the row " + std::to_wstring(row) + L" of '" +
                                schema_->info.name +
                                L"' meanwhile: it is none of those that were asked for."};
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
    state_ = {};
    isScanOver_ = true;
    holds_ = false;
  }

 private:
  bool hasKey() const { return !schema_->key.empty(); }

  std::string from() const { return " FROM " + identifier(schema_->name); }

  // A scan would meet the rows that are appended while it runs, without end when a table is copied into itself. The
  // last one is found in the state that the scan reads.
  void prepareScan(const std::string& how = "") {
    const bool goesBack = order_ == "\nORDER BY " + schema_->key + " DESC NULLS LAST";  // and meets none
    if (hasKey() && !goesBack)
      selection_.add((where_.empty() ? "" : "+") + schema_->key + " <= (SELECT max(" + schema_->key + ")" +
                     from() + ")");
    statement_ = selection_.prepare(store_->database(), "SELECT " + columns_ + from() + how, order_, where_);
  }
  void prepareChoice() {
    choice_ = selection_.prepare(store_->database(), "SELECT " + schema_->key + from(), order_, where_);
  }

  // Others may write until the first row is wanted: only then it is asked which ones there are.
  void begin() {
    isBegun_ = true;
    if (!byId_) return;
    const std::string name = schema_->name;
    learnTable();
    if (choice_ && name != schema_->name) prepareChoice();
    Database& database = store_->database();
    others_ = database.rowState().others;
    if (!database.inTransaction()) {
      state_ = database.prepare("SELECT 1" + from() + " LIMIT 1");
      state_.step();
      keepsState_ = !isStable_ && database.keepsLog();
    }
    if (choice_) choose();
    if (isMixed_ && chosen_.size() > kFewRows) database.keepManyPages();  // each is met again and again
  }

  // Takes the ids first where the rows need that. Where nobody waits for them and an index finds many, all rows
  // are gone over instead.
  void choose() {
    const std::size_t most = isStable_ || !order_.empty() ? std::string::npos : kFewRows;
    while (chosen_.size() <= most && choice_.step()) chosen_.push_back(choice_.integer(0));
    choice_ = {};
    if (chosen_.size() > most) {
      chosen_.clear();
      byId_ = false;
      prepareScan(" NOT INDEXED");
    } else if (order_.empty()) {
      std::ranges::sort(chosen_);  // as they lie in the file
    }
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
    if (!isBegun_) begin();
    if (!byId_ && !isScanOver_) {
      isScanOver_ = !statement_.step();
      if (isScanOver_ && !store_->database().isAsOpened())
        throw Failure{E_FAIL, L"'" + store_->path() + L"' was changed while it was read; read it again."};
      return !isScanOver_;
    }
    if (nextChosen_ < chosen_.size()) learnTable(), leaveOutChanged();
    if (!statement_ && nextChosen_ < chosen_.size())
      statement_ = store_->database().prepare("SELECT " + columns_ + " FROM " + identifier(schema_->name) +
                                              " WHERE " + schema_->key + " = ?");
    while (nextChosen_ < chosen_.size()) {
      statement_.reset();
      if (!statement_.bind(1, chosen_[nextChosen_++]).step()) continue;  // deleted meanwhile
      if (!keepsState_) state_ = {};
      return true;
    }
    statement_.reset();
    state_ = {};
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

  // Others may have written since the rows were chosen. Those that are no longer what was asked for do not come.
  // Whoever writes by now asks for all of them at once: what he changes on the way does not count.
  void leaveOutChanged() {
    Database& database = store_->database();
    const std::int64_t others = database.rowState().others;
    if (others != std::exchange(others_, others)) isAged_ = true, sure_ = nextChosen_, atOnce_ = 1;
    if (!isAged_ || nextChosen_ < sure_ || !selection_.hasCondition()) return;
    constexpr std::size_t kMostAtOnce = 1024;
    const std::size_t left = chosen_.size() - nextChosen_;
    const std::size_t count = database.inTransaction() ? left : std::min(left, atOnce_);
    atOnce_ = std::min(atOnce_ * 2, kMostAtOnce);
    sure_ = nextChosen_ + count;
    const std::vector<std::int64_t> meant = stillMeant(std::span(chosen_).subspan(nextChosen_, count));
    for (std::size_t i = nextChosen_; i < sure_; ++i)
      if (!std::ranges::binary_search(meant, chosen_[i])) chosen_[i] = noId;
  }
  std::vector<std::int64_t> stillMeant(std::span<const std::int64_t> ids) {
    const std::string list = listOf(ids);
    Statement found =
        selection_.prepareAmong(store_->database(), "SELECT " + schema_->key + from(), schema_->key, list);
    std::vector<std::int64_t> meant;
    while (found.step()) meant.push_back(found.integer(0));
    std::ranges::sort(meant);
    return meant;
  }

  std::unique_ptr<KeptCells> keptRow() const {
    auto row = std::make_unique<KeptCells>();
    for (int column = 0; column <= wanted_; ++column) row->add(statement_.cell(column));
    return row;
  }

  // Rows that are found by an index of attributes change their places in it when they are written on the way,
  // and would come again.
  bool isFoundByAttribute(GeoPackageTable& table, const RowQuery& query) {
    if ((query.where.empty() && order_.empty()) || table.attributeIndexes().empty()) return false;
    Statement plan = selection_.prepare(
        store_->database(), "EXPLAIN QUERY PLAN SELECT " + schema_->key + from(), order_, query.where);
    constexpr int detail = 3;
    while (plan.step()) {
      const std::string_view step = plan.cell(detail).data;
      if (step.find(" USING INDEX ") != step.npos || step.find(" USING COVERING INDEX ") != step.npos)
        return true;
    }
    return false;
  }

  std::shared_ptr<GeoPackageStore> store_;
  std::weak_ptr<GeoPackageTable> table_;  // that is open; its readers may outlive it
  std::shared_ptr<const TableSchema> schema_;
  Selection selection_;
  std::wstring where_;
  std::string order_;
  Statement statement_, choice_;
  Statement state_;                 // keeps the state of the file in which the rows were chosen
  bool keepsState_ = false;         // to the end: nobody has to wait for that
  std::string columns_;             // as statements name them
  std::vector<int> positions_;      // of fields among the statement's columns; the first is the key
  std::vector<std::string> rooms_;  // for cells that are read in other words
  int wanted_ = 0;
  bool isStable_ = false, isMixed_ = false;
  bool isBegun_ = false;
  bool isHeld_ = false;  // the row at which it stands
  bool byId_ = false;
  bool isScanOver_ = false;
  std::vector<std::int64_t> chosen_;
  std::size_t nextChosen_ = 0;
  std::int64_t others_ = 0;  // the state that others had written when the rows were asked for
  bool isAged_ = false;      // it was another one since
  std::size_t sure_ = 0;     // up to here the chosen ones are still meant
  std::size_t atOnce_ = 1;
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
