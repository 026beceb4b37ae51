// Reads rows: by going over the table, or by the ids of those that were chosen before the first one came.
//
// First hold, then choose. Opening a reader only prepares its statements: others may write until its first row is
// wanted. From then on ids say where to look, and no more. As soon as others have written again, the condition decides
// once more which of the chosen rows still come.
//
// Who only searches gets them as they stood at one moment. A file with a log keeps that state for its readers; who has to
// let go of it takes the rest of his rows along, on disk when it is much. Without a log, as files are between uses, readers
// keep writers out. There up to 32 MB of rows are taken along with the first one when they come by their ids, and in each
// file where the caller is slow. Who needs the file for more looks at times whether somebody waits, and lets go then.
//
// Who changes rows goes on with the newest ones, as does a search of a file without a log once its own program has written.
// Others may have put new rows in the place of those that were to come: that is told at the end.
#include "platform/geodatabase/sqlite/rowaccess.h"

#include <algorithm>
#include <chrono>
#include <exception>

#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/sqlite/condition.h"
#include "platform/geodatabase/sqlite/rowselection.h"
#include "platform/geodatabase/sqlite/toldfields.h"
#include "platform/geodatabase/store/keptrows.h"

namespace qiro::store {
namespace {

// Finding so many rows by an index, one after the other, costs no more than reading the whole table.
constexpr std::size_t kFewRows = 10'000;
constexpr std::size_t kMostInMemory = 32 << 20;

// Where the next row comes from:
//   not begun     nowhere yet: statement_ or choice_ is prepared            !isBegun_
//   going over    statement_, row by row                                    until isScanOver_
//   by ids        chosen_ from nextChosen_ on, each found by statement_     byId_
//   taken along   rest_, before all others. Without a log (isOfOneMoment_)
//                 until its own program writes, and then by ids             rest_ has rows
// The row in hand is where statement_ stands; or row_ has its cells, which lie in rest_ or kept_.
class Reader final : public RowReader, public OpenReader {
 public:
  Reader(GeoPackageTable& table, const RowQuery& query)
      : store_(table.store().shared_from_this()),
        table_(table.weak_from_this()),
        schema_(table.schema()),
        selection_(table, *schema_, query),
        hasBox_(query.box),
        isStable_(query.stable),
        isListed_(query.inOrderOfIds) {
    wantFields(query.fields, query.table ? *query.table : schema_->info);
    if (!query.order.empty()) order_ = "\n" + sqliteOrder(query.order, schema_->info, tablesOf(*store_));
    byId_ = hasKey() && (isListed_ || isStable_ || isFoundByAttribute(table));
    if (isListed_) chosen_ = *query.ids, others_ = query.asOf.value_or(others_);
    prepare();
    store_->enter(*this);
  }
  ~Reader() {
    const auto lock = store_->database().guard();  // another thread may just have it let go
    letGoOfFile();
    store_->leave(*this);
  }

  // A slow caller has a copy of the row: meanwhile other threads may have the reader let go.
  bool next() override {
    const bool isSlow = SlowCaller::isHere(), isFirst = !isBegun_;
    Lock lock;
    if (isSlow || rests_) lock = store_->database().guard();  // one that rests may just be made to let go
    if (rests_) rests_ = false;
    const bool isFound = findOne(isSlow);
    if (isFound && isSlow) {
      keepInHand();
      if (isStable_ && byId_) statement_.reset(), holds_ = false;  // nobody needs to wait for it
      rests_ = !isStable_;
      // A notebook may stand at its row for days, and the log of others would stay as long.
      if (rests_ && isFirst && !holds_) store_->restFile();
      if (rests_ && isFirst && holds_) store_->lookAfterReaders();
    }
    stands_ = isFound && isSlow;
    return isFound;
  }
  std::int64_t id() override {
    return !hasKey() ? noId : row_.empty() ? statement_.integer(0) : row_[0].integer;
  }
  Cell cell(std::int32_t field) override {
    Lock lock;
    if (rests_) lock = store_->database().guard();
    const int position = positions_[static_cast<std::size_t>(field)];
    if (position < 0) return {};
    const Cell cell = row_.empty() ? statement_.cell(position) : row_[static_cast<std::size_t>(position)];
    const std::int32_t own = read_[static_cast<std::size_t>(position) - 1];
    if (schema_->info.fields[static_cast<std::size_t>(own)].column < ColumnKind::moment) return cell;
    rooms_.resize(positions_.size());
    return schema_->asRead(own, cell, rooms_[static_cast<std::size_t>(field)]);
  }

  // Nobody else writes as long as the transaction lasts.
  std::shared_ptr<void> hold(std::vector<std::int64_t>& rows) override {
    const auto turn = store_->beginWriting();
    leaveMoment();
    if (learnTable()) letGo(), statement_ = {};
    if (store_->database().rowState().others == others_ || !selection_.hasCondition()) return nullptr;
    rows = stillMeant(rows);
    leaveOutChanged();  // before the caller changes anything
    return nullptr;
  }

  // Where reading fails, whoever reads on hears of it when he comes there.
  void letGo() noexcept override {
    if (!holds_) return;
    try {
      keepRest();
    } catch (...) {
      failure_ = std::current_exception();
    }
    if (!isStable_) forgetChosen();  // all are kept
    byId_ = hasKey();
    letGoOfFile();
    isScanOver_ = true;
    holds_ = false;
  }

 private:
  using Lock = GeoPackageStore::Lock;

  bool findOne(bool isSlow) {
    thread_.store(workingThread(), std::memory_order_relaxed);
    if (asked_.load(std::memory_order_relaxed) || areOthersWaiting(isSlow)) {
      asked_ = false;
      letGo();
    }
    kept_.reset();
    row_ = {};
    if (!keepsState_) state_ = {};
    if (takeKept()) return true;
    beginToRead();
    try {
      const bool isFound = findNext();
      holds_ = isFound && (row_.empty() || state_);
      return isFound;
    } catch (...) {
      holds_ = false;
      throw;
    }
  }
  // Without a log others can commit nothing as long as a statement stands at a row.
  bool areOthersWaiting(bool isSlow) {
    constexpr std::chrono::milliseconds betweenLooks{20};
    constexpr unsigned rowsBetweenClocks = 16;
    if (!holds_ || (!isSlow && ++sinceLook_ % rowsBetweenClocks != 0)) return false;
    const auto now = std::chrono::steady_clock::now();
    if (now < nextLook_) return false;
    nextLook_ = now + betweenLooks;
    Database& database = store_->database();
    return store_->type() != qiroInMemoryWorkspace && !database.inTransaction() && !database.keepsLog() &&
           database.isAwaited();
  }
  bool hasKey() const { return !schema_->key.empty(); }

  // The numbers are those of the fields as the caller knows the table.
  void wantFields(const std::vector<std::int32_t>& fields, const TableInfo& known) {
    columns_ = hasKey() ? schema_->key : "0";
    positions_.assign(known.fields.size(), -1);
    const bool hasNumbers = schema_->info.hasNumbersOf(known);
    const auto want = [&](std::size_t field) {
      if (positions_[field] >= 0) return;
      read_.push_back(hasNumbers ? static_cast<std::int32_t>(field)
                                 : find(known.fields[field], schema_->info));
      positions_[field] = ++wanted_;
      columns_ += ", " + schema_->columns[static_cast<std::size_t>(read_.back())];
    };
    if (fields.empty())
      for (std::size_t i = 0; i < positions_.size(); ++i) want(i);
    for (const std::int32_t field : fields) want(static_cast<std::size_t>(field));
  }

  // Where it lies by now. Values of another type would not be what the caller has been told to get.
  std::int32_t find(const FieldInfo& field, const TableInfo& now) const {
    const std::int32_t found = placeNow(field, now);
    if (found < 0) refuseChanged();
    return found;
  }

  std::string from() const { return " FROM " + identifier(schema_->name); }

  // Reads nothing yet, but tells that a condition is wrong.
  void prepare() {
    if (!byId_)
      statement_ = scan();
    else if (!isListed_)
      choice_ = selection_.prepare(store_->database(), "SELECT " + schema_->key + from(), "", order_);
  }

  // It would meet rows that are appended while it runs, without end when a table is copied into itself. Which one is
  // the last is found in the state that it reads.
  Statement scan(const std::string& how = "") const {
    const bool goesBack = order_ == "\nORDER BY " + schema_->key + " DESC NULLS LAST";  // and meets none
    const std::string last = !hasKey() || goesBack
                                 ? ""
                                 : (selection_.hasCondition() ? "+" : "") + schema_->key +
                                       " <= (SELECT max(" + schema_->key + ")" + from() + ")";
    return selection_.prepare(store_->database(), "SELECT " + columns_ + from() + how, last, order_);
  }

  // Rows that are found by an index of attributes change their places in it when they are written on the way,
  // and would come again.
  bool isFoundByAttribute(GeoPackageTable& table) const {
    if ((!selection_.hasCondition() && order_.empty()) || table.attributeIndexes().empty()) return false;
    Statement plan = selection_.prepare(store_->database(),
                                        "EXPLAIN QUERY PLAN SELECT " + schema_->key + from(), "", order_);
    constexpr int detail = 3;
    while (plan.step()) {
      const std::string_view step = plan.cell(detail).data;
      if (step.find(" USING INDEX ") != step.npos || step.find(" USING COVERING INDEX ") != step.npos)
        return true;
    }
    return false;
  }

  void letGoOfFile() { statement_ = {}, choice_ = {}, state_ = {}; }

  // Whoever needs the file without readers has the connection: nobody begins to read meanwhile.
  void beginToRead() {
    if (holds_) return;
    const auto lock = store_->database().guard();
    store_->noteState();
    holds_ = true;
  }

  // The row at which the reader stands is kept, and those that follow. Who changes rows has their ids.
  void keepRest() {
    keepInHand();
    if (isStable_ && hasKey()) return;
    while (byId_ ? findChosen() : !isScanOver_ && statement_.step()) keepRow();
  }
  void keepInHand() {
    if (kept_) return;
    kept_ = std::make_unique<KeptCells>();
    for (int column = 0; column <= wanted_; ++column)
      kept_->add(row_.empty() ? statement_.cell(column) : row_[static_cast<std::size_t>(column)]);
    row_ = kept_->cells();
  }
  // Who writes himself sees what he has written, in rows that are still as he has taken them along, or are gone by him. Once
  // others have written, too, only those that he has are of one state.
  bool takeKept() {
    if (isOfOneMoment_ && store_->database().rowState().own != own_) {
      const auto table = table_.lock();
      isLive_ = isLive_ || !table || table->writes() != writes_;
      noteOwn();  // or other tables were written
      if (isLive_) dropRenewed();
    }
    if (isLive_ && renewed_.empty()) renewSome();
    KeptRows& from = renewed_.empty() ? rest_ : renewed_;
    if (from.empty()) return row_ = {}, false;
    row_ = from.next();
    nextGiven_ = static_cast<std::size_t>(row_.back().integer);
    ++given_;
    return true;
  }
  // Each look locks the file. So many are read again at once, and ever more as long as the caller writes nothing.
  void renewSome() {
    constexpr std::size_t kMostAtOnce = 1024;
    renewed_ = {}, places_.clear(), given_ = 0;
    Statement state = store_->database().prepare("SELECT 1 FROM sqlite_schema");
    state.step();
    while (places_.empty() && !rest_.empty()) {
      if (haveOthersWritten()) return void(isLive_ = false);
      if (learnTable()) statement_ = {};
      prepareById();
      for (std::size_t i = 0; i < renewing_ && !rest_.empty(); ++i) {
        const std::span<const Cell> old = rest_.next();
        if (statement_.bind(1, old[0].integer).step()) {
          for (int column = 0; column <= wanted_; ++column) renewed_.add(statement_.cell(column));
          renewed_.add(old.back());
          renewed_.endRow();
          places_.push_back(rest_.place());
        }
        statement_.reset();
      }
    }
    renewing_ = std::min(renewing_ * 2, kMostAtOnce);
  }
  // He has written since: those that have not come yet are read again, once more.
  void dropRenewed() {
    if (!renewed_.empty() && given_ > 0) rest_.go(places_[given_ - 1]);
    renewed_ = {}, renewing_ = 1;
  }
  void prepareById() {
    if (!statement_)
      statement_ =
          store_->database().prepare("SELECT " + columns_ + from() + " WHERE " + schema_->key + " = ?");
    statement_.reset();  // others may write here
  }
  // Who changes the row in hand goes on with the newest ones, by their ids.
  void leaveMoment() {
    if (!std::exchange(isOfOneMoment_, false) || (rest_.empty() && renewed_.empty())) return;
    if (!row_.empty()) keepInHand();
    nextChosen_ = nextGiven_;
    rest_ = {}, renewed_ = {};
  }
  void forgetChosen() { chosen_.clear(), missed_.clear(), nextChosen_ = 0, isOfOneMoment_ = false; }
  void noteOwn() {
    own_ = store_->database().rowState().own;
    if (const auto table = table_.lock()) writes_ = table->writes();
  }
  void keepMoment() {
    nextGiven_ = nextChosen_;
    while (rest_.size() < kMostInMemory && findChosen()) keepRow();
    statement_.reset();
    keepsState_ = nextChosen_ < chosen_.size();  // for the others, until somebody waits
    if (!keepsState_) statement_ = {};
    noteOwn();
    isOfOneMoment_ = true;
  }
  // Of a table that is gone over. Where it has no room, others have to wait.
  void keepAll() {
    constexpr std::size_t kSome = 1024;
    while (statement_.step()) {
      if (rest_.size() >= kMostInMemory || (chosen_.size() == kSome && areTooMany()))
        return rest_ = {}, chosen_.clear(), nextChosen_ = 0, statement_.reset();
      chosen_.push_back(statement_.integer(0));
      ++nextChosen_;
      keepRow();
    }
    noteOwn();
    byId_ = isOfOneMoment_ = true;
    statement_ = {};
  }
  // To take many megabytes along and find that they were not all costs more than most scripts read. So it is asked how many
  // of the ids between the first and the last one are taken, at some of them.
  bool areTooMany() {
    constexpr int kLooks = 64;
    if (selection_.hasCondition() || selection_.hasIds() || !order_.empty()) return false;
    Database& database = store_->database();
    const std::int64_t first = chosen_.front(), last = lastRow(database, *schema_);
    const long double behind = static_cast<long double>(last);  // exact, also where the ids are far apart
    const long double step = (behind - static_cast<long double>(first)) / kLooks;
    std::string ids;
    for (int i = 1; i <= kLooks; ++i)
      ids += (i > 1 ? ", " : "") + std::to_string(static_cast<std::int64_t>(behind - (i - 0.5L) * step));
    Statement taken =
        database.prepare("SELECT count(*)" + from() + " WHERE " + schema_->key + " IN (" + ids + ")");
    taken.step();
    const double rows = static_cast<double>(taken.integer(0) * step);
    return rows * static_cast<double>(rest_.size()) / static_cast<double>(chosen_.size()) > kMostInMemory;
  }
  void keepRow() {
    for (int column = 0; column <= wanted_; ++column) rest_.add(statement_.cell(column));
    rest_.add(Cell::of(static_cast<std::int64_t>(nextChosen_)));
    rest_.endRow();
  }

  bool findNext() {
    if (!isBegun_) begin();
    if (takeKept()) {
      if (isSlow_ && !keepsState_)
        state_ = {};  // else others may begin to read in the same one, until the second row
      return true;
    }
    const bool isFound = byId_ || isScanOver_ ? findChosen() : scanOn();
    if (state_ && !(isFound && keepsState_)) state_ = {};
    if (isFound && byId_ && keepsOut_) keepInHand(), statement_.reset();  // it would keep others out
    return isFound;
  }

  // All that is read until the first row has come is of one state of the file.
  void begin() {
    isBegun_ = true;
    if (!store_->database().inTransaction()) keepState();
    if (learnTable()) prepare();
    Database& database = store_->database();
    if (!isListed_) others_ = database.rowState().others;
    begunWith_ = others_;
    if (choice_) choose();
    const bool isSlow = !isStable_ && hasKey() && SlowCaller::isHere();
    if (!byId_ && !isSlow) return;
    const bool keepsLog = database.keepsLog() && !isSlow;
    keepsOut_ = !keepsLog && store_->type() != qiroInMemoryWorkspace;
    isSlow_ = isSlow && keepsOut_;
    if (isSlow_ && !byId_) keepAll();
    if (!byId_) return;
    keepState();  // a transaction may end before the rows do
    if (chosen_.size() > 1 && (isStable_ || keepsOut_)) last_ = lastRow(database, *schema_);
    // Those who search read on in it, where that keeps nobody from writing.
    keepsState_ = state_ && keepsLog && !isStable_;
    if (!isStable_ && !keepsLog && chosen_.size() > 1 && !isOfOneMoment_) keepMoment();
    if ((isListed_ || !order_.empty()) && chosen_.size() > kFewRows)
      pages_ = store_->database().keepAllPages();
  }

  // Who changes rows does so in a transaction, in which nobody else writes.
  void keepState() {
    if (state_ || (isStable_ && store_->database().inTransaction())) return;
    state_ = store_->database().prepare("SELECT 1 FROM sqlite_schema");
    state_.step();
  }

  // Where nobody waits for all rows and an index finds many, the whole table is gone over instead.
  void choose() {
    const std::size_t most = isStable_ || !order_.empty() ? std::string::npos : kFewRows;
    while (chosen_.size() <= most && choice_.step()) chosen_.push_back(choice_.integer(0));
    choice_ = {};
    if (chosen_.size() > most) {
      chosen_.clear();
      byId_ = false;
      statement_ = scan(" NOT INDEXED");
    } else if (order_.empty()) {
      std::ranges::sort(chosen_);  // as they lie in the file
    }
  }

  bool scanOn() {
    isScanOver_ = !statement_.step();
    if (isScanOver_ && !store_->database().isAsOpened()) refuseChanged();
    return !isScanOver_;
  }
  [[noreturn]] void refuseChanged() const {
    throw Failure{E_FAIL, L"'" + store_->path() + L"' was changed while it was read; read it again."};
  }

  bool findChosen() {
    while (nextChosen_ < chosen_.size()) {
      if (learnTable()) statement_ = {};
      leaveOutChanged();
      prepareById();
      const std::int64_t id = chosen_[nextChosen_];
      const bool isThere = id != noId && statement_.bind(1, id).step();  // else it is gone
      if ((isThere || isOfOneMoment_) && haveOthersWritten()) continue;
      ++nextChosen_;
      if (isThere) return true;
      if (id != noId) missed_.push_back(id);
    }
    statement_.reset();
    if (failure_) std::rethrow_exception(failure_);
    if (!areRenewed()) return false;
    if (!isStable_) refuseChanged();
    RenewedRows::tell(schema_->info.name);
    return false;
  }

  // Whether others have put new rows in the place of some that were to come: it would look as if there were no more.
  bool areRenewed() const {
    Database& database = store_->database();
    const bool mayBe = !missed_.empty() && last_ != noId && database.rowState().others != begunWith_;
    return mayBe && !selection_.areThere(missed_, database, *schema_) &&
           selection_.hasRowsBehind(last_, database, *schema_);
  }

  bool haveOthersWritten() {
    store_->generation();  // looks at the file
    return store_->database().rowState().others != others_;
  }

  // Whether it has another name by now: another table may have its old one. Ids are good for the table alone in which
  // they were found.
  bool learnTable() {
    const std::uint64_t generation = store_->generation();
    if (generation == std::exchange(generation_, generation)) return false;
    const auto table = table_.lock();
    if (!table) return false;
    const auto now = chosen_.empty() && !selection_.hasIds() ? table->schema() : table->schemaOfRows();
    if (now == schema_) return false;
    // Its rows are to be those of the table that the caller knows, column by column.
    std::vector<std::int32_t> read;
    for (const std::int32_t field : read_)
      read.push_back(find(schema_->info.fields[static_cast<std::size_t>(field)], now->info));
    if (now->name == schema_->name) return false;
    schema_ = now, read_ = std::move(read);
    return true;
  }

  // When others have written since the rows were chosen, those that are not what was asked for any more do not come.
  // Who writes himself asks for all of them at once: what he changes on the way does not count.
  void leaveOutChanged() {
    constexpr std::size_t kMostAtOnce = 1024;
    Database& database = store_->database();
    const std::int64_t now = database.rowState().others;
    if (isOfOneMoment_ && now != others_) refuseChanged();
    if (std::exchange(others_, now) != now) sure_ = nextChosen_, atOnce_ = 1;
    if (nextChosen_ < sure_ || !selection_.hasCondition()) return;
    keepState();
    const std::size_t left = chosen_.size() - nextChosen_;
    const auto asked =
        std::span(chosen_).subspan(nextChosen_, database.inTransaction() ? left : std::min(left, atOnce_));
    const std::vector<std::int64_t> fitting = stillMeant(asked);
    for (std::int64_t& id : asked)
      if (id != noId && !std::ranges::binary_search(fitting, id)) missed_.push_back(std::exchange(id, noId));
    sure_ = nextChosen_ + asked.size();
    atOnce_ = std::min(atOnce_ * 2, kMostAtOnce);
  }

  std::vector<std::int64_t> stillMeant(std::span<const std::int64_t> ids) {
    if (hasBox_) store_->settle();  // the spatial index may wait to be written
    return selection_.among(ids, store_->database(), *schema_);
  }

  std::shared_ptr<GeoPackageStore> store_;
  std::weak_ptr<GeoPackageTable> table_;  // that is open; its readers may outlive it
  std::shared_ptr<const TableSchema> schema_;
  std::uint64_t generation_ = 0;  // of the store, when the table was the one that the schema tells
  const RowSelection selection_;
  std::string order_;
  std::string columns_;         // as statements name them
  std::vector<int> positions_;  // of the caller's fields among the statement's columns; the first is the key
  std::vector<std::int32_t> read_;  // those fields in schema_, in the order of the columns behind the key
  std::vector<std::string> rooms_;  // for cells that are read in other words
  int wanted_ = 0;

  std::shared_ptr<void> pages_;  // stay in memory for rows that come in another order than they lie in
  Statement statement_;          // has the rows
  Statement choice_;             // finds their ids
  Statement state_;              // keeps the state of the file that is read
  bool keepsState_ = false;
  unsigned sinceLook_ = 0;
  std::chrono::steady_clock::time_point nextLook_;
  bool keepsOut_ = false;  // others, as long as a statement stands at a row; or their log in the file
  bool isSlow_ = false;    // and the caller may stand there for long
  const bool hasBox_;
  const bool isStable_;  // rows are changed on the way
  const bool isListed_;  // they come as the caller has listed them
  bool isBegun_ = false;
  bool isScanOver_ = false;
  bool byId_ = false;
  std::vector<std::int64_t> chosen_;  // noId for those that do not come any more
  std::size_t nextChosen_ = 0;
  std::int64_t others_ = -1;              // what others had written when they were chosen
  std::size_t sure_ = std::string::npos;  // up to here they still are what was asked for
  std::size_t atOnce_ = 1;
  std::int64_t begunWith_ = -1;       // the same, and stays
  std::int64_t last_ = noId;          // of all rows then, where some may be missed later
  std::vector<std::int64_t> missed_;  // chosen ones that are gone, or are not what was asked for any more

  std::span<const Cell> row_;          // the one in hand, where no statement stands at it
  std::unique_ptr<KeptCells> kept_;    // has its cells where `rest_` has not
  KeptRows rest_;                      // those behind it; the last cell: which of the chosen ones follows
  std::size_t nextGiven_ = 0;          // of the chosen ones, behind the row in hand
  bool isOfOneMoment_ = false;         // without a log
  std::int64_t own_ = -1;              // what this program had written when they were kept
  bool isLive_ = false;                // it has written to their table since
  KeptRows renewed_;                   // of `rest_`, read again for that
  std::vector<std::uint64_t> places_;  // in `rest_`, behind each of them
  std::size_t given_ = 0, renewing_ = 1;
  std::uint64_t writes_ = 0;    // the same for the table alone
  std::exception_ptr failure_;  // that comes after them
};

}  // namespace

std::int64_t lastRow(Database& database, const TableSchema& table) {
  if (table.key.empty()) return noId;
  Statement last = database.prepare("SELECT max(" + table.key + ") FROM " + identifier(table.name));
  return last.step() && !last.isNull(0) ? last.integer(0) : noId;
}

std::unique_ptr<RowReader> openReader(GeoPackageTable& table, const RowQuery& query) {
  return std::make_unique<Reader>(table, query);
}

std::int64_t countRows(GeoPackageTable& table, const RowQuery& query) {
  const auto schema = table.schema();
  const RowSelection selection(table, *schema, query);
  Statement count =
      selection.prepare(table.store().database(), "SELECT count(*) FROM " + identifier(schema->name));
  return count.step() ? count.integer(0) : 0;
}

}  // namespace qiro::store
