// Reads rows: by going over the table, or by the ids of those that were chosen before the first one came.
//
// First hold, then choose. Opening a reader only prepares its statements: others may write until its first row is
// wanted. From then on ids say where to look, and no more. As soon as others have written again, the condition decides
// once more which of the chosen rows still come.
//
// Who only searches gets them as they stood at one moment. A file with a log keeps that state for its readers; who has to
// let go of it takes the rest of his rows along, on disk when it is much. Without a log, as files are between uses, readers
// keep writers out. There up to 32 MB of rows are taken along with the first one when they come by their ids, and in each
// file where the caller is slow; the same holds for 1 MB of what a box finds. Who needs the file for more looks at times
// whether somebody waits, and lets go then.
//
// Who changes rows goes on with the newest ones, as does a search of a file without a log once its own program has written.
// Others may have put new rows in the place of those that were to come: that is told at the end.
#include "platform/geodatabase/sqlite/rowaccess.h"

#include <chrono>
#include <exception>

#include "platform/geodatabase/renewedrows.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/sqlite/rowsalong.h"
#include "platform/geodatabase/sqlite/rowstatements.h"
#include "platform/geodatabase/store/chosenrows.h"

namespace qiro::store {
namespace {

// Finding so many rows by an index, one after the other, costs no more than reading the whole table.
constexpr std::size_t kFewRows = 10'000;
constexpr std::size_t kMostInMemory = 32 << 20;
// Who searches in a box mostly finds few rows, and works on each for longer than it takes to copy them.
constexpr std::size_t kMostNearby = 1 << 20;

// Where the next row comes from, when none was taken along: those come first.
enum class From {
  table,     // it is gone over
  chosen,    // each is found by its id, as it is by now; behind the end of the table none is left
  ofMoment,  // the same, as all were with the first one: in a file without a log, until its own program writes
};

// Reading row by row, a clock costs more than the rows. Who works on each for long looks at it behind each.
class Pause {
 public:
  bool isOver(bool isSlow) {
    constexpr std::chrono::milliseconds kLength{20};
    constexpr unsigned kMostRows = 16;
    if (!isSlow && ++rows_ < betweenClocks_) return false;
    rows_ = 0;
    const auto now = std::chrono::steady_clock::now();
    if (now < end_) return betweenClocks_ = std::min(2 * betweenClocks_, kMostRows), false;
    end_ = now + kLength, betweenClocks_ = 1;
    return true;
  }

 private:
  unsigned rows_ = 0, betweenClocks_ = 1;
  std::chrono::steady_clock::time_point end_;
};

class Reader final : public RowReader, public OpenReader {
 public:
  Reader(GeoPackageTable& table, const RowQuery& query)
      : store_(table.store().shared_from_this()),
        table_(table.weak_from_this()),
        statements_(table, query),
        hasBox_(query.box),
        isStable_(query.stable),
        isListed_(query.inOrderOfIds) {
    const bool areChosen =
        statements_.hasKey() && (isListed_ || isStable_ || statements_.useAttributes(table));
    if (areChosen) from_ = From::chosen;
    if (isListed_) chosen_ = ChosenRows(*query.ids), others_ = query.asOf.value_or(others_);
    isOfView_ = statements_.table().isView;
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
    if (rests_) rests_ = mayFollow_ = false;
    const bool isFound = findOne(isSlow);
    cameWith_ = others_;
    if (isFound && isSlow) {
      if (holds_ || along_.inHand().empty()) keepInHand();  // else it is one that was taken along, and stays
      if (isStable_ && from_ != From::table) rows_.reset(), holds_ = false;  // nobody needs to wait for it
      rests_ = !isStable_, mayFollow_ = rests_ && from_ != From::table;
      // A notebook may stand at its row for days, and the log of others would stay as long.
      if (rests_ && isFirst && !holds_) store_->database().rest();
      if (rests_ && isFirst && holds_) store_->lookAfterReaders();
    }
    return isFound;
  }
  std::int64_t id() override {
    const Lock lock = guardOfStatements();
    if (!statements_.hasKey()) return noId;
    return along_.inHand().empty() ? rows_.integer(0) : along_.inHand()[0].integer;
  }
  Cell cell(std::int32_t field) override {
    const Lock lock = guardOfStatements();
    const int column = statements_.columnOf(field);
    if (column < 0) return {};
    const std::span<const Cell> inHand = along_.inHand();
    return statements_.asRead(column,
                              inHand.empty() ? rows_.cell(column) : inHand[static_cast<std::size_t>(column)]);
  }

  // Nobody else writes as long as the transaction lasts.
  std::shared_ptr<void> hold(std::vector<std::int64_t>& rows) override {
    const auto turn = store_->beginWriting();
    leaveMoment();
    if (learnTable()) letGo(), rows_ = {};
    if (store_->database().rowState().others == cameWith_) return nullptr;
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
    from_ = isStable_ || !statements_.hasKey() ? From::chosen : From::ofMoment;
    letGoOfFile();
    holds_ = false;
  }

 private:
  using Lock = GeoPackageStore::Lock;

  // The row in hand is a copy. But another thread that finds the rows behind it may find their table changed.
  Lock guardOfStatements() { return mayFollow_ ? store_->database().guard() : Lock(); }

  bool findOne(bool isSlow) {
    thread_.store(workingThread(), std::memory_order_relaxed);
    if (asked_.load(std::memory_order_relaxed) || areOthersWaiting(isSlow)) {
      asked_ = false;
      letGo();
    }
    if (holds_ && isSorted() && hasWritten()) letGo(), along_.beLive();
    along_.leaveInHand();
    if (!keepsState_) state_ = {};
    try {
      if (takeAlong()) return true;
      beginToRead();
      const bool isFound = findNext();
      holds_ = isFound && (along_.inHand().empty() || state_);
      return isFound;
    } catch (...) {
      // Who goes on all the same would get rows of another state, or take it for the end.
      failure_ = std::current_exception();
      along_.drop();
      holds_ = false;
      throw;
    }
  }
  // Without a log others can commit nothing as long as a statement stands at a row. Meanwhile `Watch` looks where it can.
  bool areOthersWaiting(bool isSlow) {
    if (!holds_ || !betweenLooks_.isOver(isSlow && isStable_)) return false;
    Database& database = store_->database();
    return isInFile() && !database.inTransaction() && !database.keepsLog() && database.isAwaited();
  }
  // By SQLite, which has read all rows before the first one.
  bool isSorted() const {
    return from_ == From::table && !isStable_ && statements_.isOrdered() && statements_.hasKey();
  }
  bool isInFile() const { return store_->type() != qiroInMemoryWorkspace; }

  // Reads nothing yet, but tells that a condition is wrong.
  void prepare() {
    if (from_ == From::table)
      rows_ = statements_.scan();
    else if (!isListed_)
      choice_ = statements_.choice();
  }

  void letGoOfFile() { rows_ = {}, choice_ = {}, state_ = {}; }

  // Whoever needs the file without readers has the connection: nobody begins to read meanwhile.
  void beginToRead() {
    if (holds_) return;
    const auto lock = store_->database().guard();
    store_->noteState();
    holds_ = true;
  }

  bool findNext() {
    if (!isBegun_) begin();
    if (takeAlong()) return true;
    if (failure_) std::rethrow_exception(failure_);
    const bool isFound = from_ == From::table ? goOn() : findChosen();
    if (state_ && !(isFound && keepsState_)) state_ = {};
    if (isFound && from_ != From::table && keepsOut_)
      keepInHand(), rows_.reset();  // it would keep others out
    return isFound;
  }

  // All that is read until the first row has come is of one state of the file.
  void begin() {
    isBegun_ = true;
    Database& database = store_->database();
    if (hasBox_) store_->settle();  // the spatial index may wait to be written
    if (!database.inTransaction()) keepState();
    if (learnTable()) prepare();
    if (!isListed_) others_ = database.rowState().others;
    begunWith_ = others_;
    noteOwn();
    if (choice_) choose();
    const bool isSlow = !isStable_ && statements_.hasKey() && SlowCaller::isHere();
    const bool isNearby = !isStable_ && statements_.hasKey() && hasBox_ && statements_.table().index &&
                          !database.inTransaction();
    if (from_ == From::table && !isSlow && !isNearby) return;
    const bool mayStand = database.keepsLog() && !isSlow;  // at a row, without keeping others out
    keepsOut_ = !mayStand && isInFile();
    if (keepsOut_ && from_ == From::table) keepAll(isSlow ? kMostInMemory : kMostNearby);
    if (from_ == From::ofMoment) state_ = {};
    if (from_ != From::chosen) return;
    keepState();  // a transaction may end before the rows do
    if (chosen_.size() > 1 && (isStable_ || keepsOut_)) last_ = lastRow(database, statements_.table());
    // Those who search read on in it, where that keeps nobody from writing.
    keepsState_ = state_ && mayStand && !isStable_;
    if (!isStable_ && !mayStand && chosen_.size() > 1) keepMoment();
    // Else others may begin to read in the same one, until the second row.
    if (isSlow && keepsOut_ && !keepsState_ && !along_.isEmpty()) state_ = {};
    if ((isListed_ || statements_.isOrdered()) && chosen_.size() > kFewRows) pages_ = database.keepAllPages();
  }

  // Who changes rows does so in a transaction, in which nobody else writes.
  void keepState() {
    if (state_ || (isStable_ && store_->database().inTransaction())) return;
    state_ = store_->database().prepare("SELECT 1 FROM sqlite_schema");
    state_.step();
  }

  // Where nobody waits for all rows and an index finds many, the whole table is gone over instead.
  void choose() {
    const std::size_t most = isStable_ || statements_.isOrdered() ? std::string::npos : kFewRows;
    while (chosen_.size() <= most && choice_.step()) chosen_.add(choice_.integer(0));
    choice_ = {};
    if (chosen_.size() > most) {
      chosen_ = {};
      from_ = From::table;
      rows_ = statements_.scan(" NOT INDEXED");
    } else if (!statements_.isOrdered()) {
      chosen_.sort();  // as they lie in the file
    }
  }

  bool goOn() {
    if (rows_.step()) return true;
    from_ = From::chosen;
    if (!store_->database().isAsOpened()) refuseChanged(*store_);
    return false;
  }

  bool findChosen() {
    while (!chosen_.isAtEnd()) {
      if (learnTable()) rows_ = {};
      leaveOutChanged();
      prepareById();
      const bool isThere = chosen_.next() != noId && rows_.bind(1, chosen_.next()).step();  // else it is gone
      if ((isThere || from_ == From::ofMoment) && haveOthersWritten()) continue;
      if (isThere) return chosen_.take(), true;
      chosen_.miss();
    }
    rows_.reset();
    if (!areRenewed()) return false;
    if (!isStable_) refuseChanged(*store_);
    RenewedRows::tell(statements_.table().info.name);
    return false;
  }
  void prepareById() {
    if (!rows_) rows_ = statements_.byId();
    rows_.reset();  // others may write here
  }

  // When others have written since the rows were chosen, those that are not what was asked for any more do not come.
  // Who writes himself asks for all of them at once: what he changes on the way does not count.
  void leaveOutChanged() {
    const Database& database = store_->database();
    const std::int64_t now = database.rowState().others;
    if (from_ == From::ofMoment && now != others_) refuseChanged(*store_);
    if (std::exchange(others_, now) != now) chosen_.doubt();
    if (chosen_.isSure() || !statements_.selection().hasCondition()) return;
    keepState();
    const std::span<const std::int64_t> asked = chosen_.toAsk(database.inTransaction());
    chosen_.keepOnly(stillMeant(asked), asked.size());
  }
  std::vector<std::int64_t> stillMeant(std::span<const std::int64_t> ids) {
    if (hasBox_) store_->settle();
    return statements_.selection().among(ids, store_->database(), statements_.table());
  }

  // Whether others have put new rows in the place of some that were to come: it would look as if there were no more.
  bool areRenewed() const {
    Database& database = store_->database();
    const RowSelection& selection = statements_.selection();
    const bool mayBe = !chosen_.missed().empty() && last_ != noId && database.rowState().others != begunWith_;
    return mayBe && !selection.areThere(chosen_.missed(), database, statements_.table()) &&
           selection.hasRowsBehind(last_, database, statements_.table());
  }

  bool haveOthersWritten() {
    store_->generation();  // looks at the file
    return store_->database().rowState().others != others_;
  }

  // Whether it has another name by now: another table may have its old one. Ids are good for the table alone in which
  // they were found.
  bool learnTable() {
    const std::uint64_t generation = store_->generation();
    if (generation == generation_) return false;
    const auto table = table_.lock();
    if (!table) return false;
    const bool areIdsKnown = chosen_.size() > 0 || statements_.selection().hasIds();
    const bool isRenamed = statements_.follow(areIdsKnown ? table->schemaOfRows() : table->schema());
    generation_ = generation;  // only now: who was refused is refused again
    // The spatial index was asked by the old name, and so may be the table itself.
    if (isRenamed && (hasBox_ || statements_.selection().namesTables())) refuseChanged(*store_);
    return isRenamed;
  }

  // The row at which the reader stands is kept, and those that follow. Who changes rows has their ids.
  void keepRest() {
    keepInHand();
    if (isStable_ && statements_.hasKey()) return;
    if (from_ == From::table)
      while (rows_.step()) keepScanned();
    else
      while (findChosen()) keepRow();
    if (from_ != From::ofMoment && !isSorted()) noteOwn();  // they are the newest
  }
  void keepInHand() { along_.keepInHand(rows_, statements_.columns()); }
  void keepScanned() {
    if (statements_.hasKey()) chosen_.add(rows_.integer(0)), chosen_.take();
    keepRow();
  }
  void keepRow() { along_.add(rows_, statements_.columns(), chosen_.place()); }

  void keepMoment() {
    try {
      while (along_.size() < kMostInMemory && findChosen()) keepRow();
    } catch (...) {
      failure_ = std::current_exception();  // told when its turn comes
    }
    rows_.reset();
    keepsState_ = !failure_ && !chosen_.isAtEnd();  // for the others, until somebody waits
    if (!keepsState_) rows_ = {};
    from_ = From::ofMoment;
  }
  // Of a table that is gone over. Where it has no room, others have to wait.
  void keepAll(std::size_t most) {
    constexpr std::size_t kSome = 1024;
    try {
      while (rows_.step()) {
        if (along_.size() >= most || (chosen_.size() == kSome && areTooMany()))
          return along_.drop(), chosen_ = {}, rows_.reset();
        keepScanned();
      }
      if (!store_->database().isAsOpened()) refuseChanged(*store_);
    } catch (...) {
      failure_ = std::current_exception();
    }
    from_ = From::ofMoment;
    rows_ = {};
  }
  // To take many megabytes along and find that they were not all costs more than most scripts read. So it is asked how many
  // of the ids between the first and the last one are taken, at some of them.
  bool areTooMany() {
    constexpr int kLooks = 64;
    const RowSelection& selection = statements_.selection();
    if (selection.hasCondition() || selection.hasIds() || statements_.isOrdered()) return false;
    Database& database = store_->database();
    const TableSchema& table = statements_.table();
    const std::int64_t first = chosen_.first(), last = lastRow(database, table);
    const long double behind = static_cast<long double>(last);  // exact, also where the ids are far apart
    const long double step = (behind - static_cast<long double>(first)) / kLooks;
    std::string ids;
    for (int i = 1; i <= kLooks; ++i)
      ids += (i > 1 ? ", " : "") + std::to_string(static_cast<std::int64_t>(behind - (i - 0.5L) * step));
    Statement taken = database.prepare("SELECT count(*) FROM " + identifier(table.name) + " WHERE " +
                                       table.key + " IN (" + ids + ")");
    taken.step();
    const double rows = static_cast<double>(taken.integer(0) * step);
    return rows * static_cast<double>(along_.size()) / static_cast<double>(chosen_.size()) > kMostInMemory;
  }

  // Who writes himself sees what he has written, in rows that are still as he has taken them along, or are gone by him. Once
  // others have written, too, only those that he has are of one state.
  bool takeAlong() {
    if (from_ == From::ofMoment && hasWritten()) along_.beLive();
    if (along_.needsToRenew()) renewSome();
    return along_.next();
  }
  // Since it was asked last, or the rows were read.
  bool hasWritten() {
    if (store_->database().rowState().own == own_) return false;
    const auto table = table_.lock();
    const bool mayBeHere =  // else only other tables were written
        !table || table->writes() != writes_ || store_->hasTriggers() || along_.isLive();
    noteOwn();
    return mayBeHere;
  }
  void noteOwn() {
    own_ = store_->database().rowState().own;
    if (const auto table = table_.lock()) writes_ = table->writes();
  }
  void renewSome() {
    Statement state = store_->database().prepare("SELECT 1 FROM sqlite_schema");
    state.step();
    while (along_.needsToRenew()) {
      if (haveOthersWritten()) return along_.beAsTheyWere();
      if (learnTable()) rows_ = {};
      prepareById();
      along_.renewSome(rows_);
    }
  }
  // Who changes the row in hand goes on with the newest ones, by their ids.
  void leaveMoment() {
    if (from_ != From::ofMoment) return;
    from_ = From::chosen;
    if (along_.isEmpty()) return;
    if (!along_.inHand().empty()) keepInHand();
    chosen_.go(along_.nextChosen());
    along_.drop();
  }

  std::shared_ptr<GeoPackageStore> store_;
  std::weak_ptr<GeoPackageTable> table_;  // that is open; its readers may outlive it
  std::uint64_t generation_ = 0;          // of the store, when the table was the one that the statements know
  RowStatements statements_;
  const bool hasBox_;
  const bool isStable_;  // rows are changed on the way
  const bool isListed_;  // they come as the caller has listed them

  bool isBegun_ = false;
  bool mayFollow_ = false;  // another thread may have `statements_` follow their table
  From from_ = From::table;
  Statement rows_;               // stands at the one in hand, where along_ has none
  Statement choice_;             // finds the ids of those to choose
  Statement state_;              // keeps the state of the file that is read
  bool keepsState_ = false;      // from row to row
  bool keepsOut_ = false;        // others, as long as a statement stands at a row; or their log in the file
  std::shared_ptr<void> pages_;  // stay in memory for rows that come in another order than they lie in
  Pause betweenLooks_;           // for others who wait

  ChosenRows chosen_;
  std::int64_t others_ = -1;     // what others had written when it was asked last which of them still come
  std::int64_t begunWith_ = -1;  // the same for the first row
  std::int64_t cameWith_ = -1;   // and for the one in hand, which may be refused more than once
  std::int64_t last_ = noId;     // of all rows then, where some may be missed later

  RowsAlong along_;
  std::int64_t own_ = -1;       // what this program had written when they were taken
  std::uint64_t writes_ = 0;    // the same for their table alone
  std::exception_ptr failure_;  // that comes after them, and again for who goes on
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
