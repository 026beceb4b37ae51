// Transactions of a geodatabase: those that callers begin, and those that writing begins by itself.
#include <algorithm>
#include <chrono>

#include "platform/geodatabase/onestate.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/sqlite/fileusers.h"
#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/sqlite/geopackagetable.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

using namespace std::chrono_literals;
// A reader of another thread that does not come to its next row keeps what it holds.
constexpr auto patienceWithReaders = 1s;
// So long others wait for a call that looks. It may go on for minutes, for a server or because it waits for them itself.
constexpr auto longestLook = 2s;

}  // namespace

bool GeoPackageStore::isOwnTurn() const {
  return (depth_ == 0 && !isBeginning_) || owner_ == workingThread();
}

GeoPackageStore::Lock GeoPackageStore::turn() {
  Lock lock = database_.guard();
  if (isOwnTurn()) {
    ++turns_, database_.goOn();
    return lock;
  }
  // The other thread may need the file without readers, and could not ask those of one that waits.
  for (OpenReader* reader : readers_)
    if (reader->isOfThisThread()) reader->letGo();
  std::uint64_t seen = turns_;
  auto deadline = std::chrono::steady_clock::now() + FileUsers::kPatience;
  while (!isOwnTurn()) {
    database_.stepAside(FileUsers::kBetweenLooks);
    const auto now = std::chrono::steady_clock::now();
    if (std::exchange(seen, turns_) != turns_) deadline = now + FileUsers::kPatience;
    if (now > deadline) {
      throw Failure{HRESULT_FROM_WIN32(33),
                    L"The geodatabase '" + path_ + L"' is being edited by another part of this program."};
    }
  }
  return lock;
}

GeoPackageStore::Lock GeoPackageStore::beginWriting() {
  Lock lock = turn();
  refuseLostRows();
  if (!database_.inTransaction()) {
    refuseLostTransaction();
    beginTransaction();
  }
  for (OpenReader* reader : readers_)
    if (reader->seesAllWritten()) reader->letGo();
  noteRows();
  return lock;
}

GeoPackageStore::Lock GeoPackageStore::beginWriting(std::span<const Cell>& cells, KeptCells& kept) {
  if (Lock lock = database_.guard(); database_.inTransaction() && isOwnTurn() &&
                                     std::ranges::none_of(readers_, &OpenReader::seesAllWritten)) {
    refuseLostRows();
    noteRows();
    return lock;
  }
  for (const Cell& cell : cells) kept.add(cell);
  cells = kept.cells();
  return beginWriting();
}

// SQLite waits for other writers, but not while a reader of this connection holds an older state: then it refuses at once.
void GeoPackageStore::beginTransaction() {
  leaveState();
  const auto deadline = std::chrono::steady_clock::now() + FileUsers::kPatience;
  // Nobody else may begin while this waits for readers.
  owner_ = workingThread();
  isBeginning_ = true;
  const std::unique_ptr<bool, void (*)(bool*)> end(&isBeginning_,
                                                   [](bool* beginning) { *beginning = false; });
  database_.writeHeldRows();  // which are of a transaction before
  while (!database_.tryRun("BEGIN IMMEDIATE")) {
    if (!isRead() || std::chrono::steady_clock::now() > deadline) database_.refuse();
    stopReaders();
    database_.stepAside();
  }
  written_.erase(lastWriter_);  // who has heard already
  ++begun_;
  isAlone_ = hasNewVersion_ = false;
  generation();
  schemaBefore_ = database_.schemaVersion();
  givenIds_.countOn(database_);
  isAlone_ = true;
}

void GeoPackageStore::enter(OpenReader& reader) {
  const auto lock = database_.guard();
  readers_.push_back(&reader);
}
void GeoPackageStore::leave(OpenReader& reader) {
  const auto lock = database_.guard();
  std::erase(readers_, &reader);
}
bool GeoPackageStore::isRead() const { return std::ranges::any_of(readers_, &OpenReader::holds); }

void GeoPackageStore::letReadersGo() {
  for (OpenReader* reader : readers_) {
    if (reader->canLetGo())
      reader->letGo();
    else
      reader->askToLetGo();
  }
}

void GeoPackageStore::lookAfterReaders() {
  if (type_ != qiroInMemoryWorkspace) Watch::begin(*this);
}

// Who has the connection just now does not stand still.
bool GeoPackageStore::look() noexcept {
  const Lock lock = database_.tryGuard();
  if (!lock || database_.inTransaction()) return true;
  if (database_.isAwaited()) {
    letReadersGo();
    if (std::chrono::steady_clock::now() - looksSince_ > longestLook) leaveState();
  }
  return isRead() || database_.isLooking();
}

// All readers of a connection read one state.
void GeoPackageStore::noteState() {
  if (!isRead() && !database_.isLooking()) database_.noteState();
}
void GeoPackageStore::leaveOldState() {
  const auto lock = database_.guard();
  if (isRead() && !database_.inTransaction() && database_.isBehind()) letReadersGo();
}

void GeoPackageStore::stopReaders() {
  const auto lock = database_.guard();
  leaveState();
  letReadersGo();
  const auto deadline = std::chrono::steady_clock::now() + patienceWithReaders;
  while (isRead() && std::chrono::steady_clock::now() < deadline) database_.stepAside();
}

// SQLite undoes a transaction by itself when the disk is full, or a trigger says so. Whoever thinks to be in
// one must hear of it, or the rest of the work would be kept without its beginning.
void GeoPackageStore::refuseLostTransaction() {
  if (database_.inTransaction()) return;
  abandonPending();
  if (depth_ == 0) return;
  throw Failure{STG_E_MEDIUMFULL, L"The changes to '" + path_ +
                                      L"' were undone: the disk was full, or a rule of the table wants it."};
}

void GeoPackageStore::noteRows() {
  database_.goOn();
  if (depth_ == 0) written_[lastWriter_ = workingThread()] = begun_;
}

void GeoPackageStore::refuseLostRows() {
  const auto own = written_.find(workingThread());
  if (depth_ > 0 || own == written_.end()) return;
  const bool isLast = own->second == begun_;
  if (isLast && database_.inTransaction()) return;
  const bool hasHeard = isLast && own->first == lastWriter_;
  written_.erase(own);
  if (!hasHeard)
    throw Failure{STG_E_MEDIUMFULL,
                  L"What was just written to '" + path_ +
                      L"' was undone, as another part of this program could not write there."};
}

void GeoPackageStore::flush() {
  const auto lock = database_.guard();
  if (depth_ > 0) return;
  refuseLostRows();
  if (!database_.inTransaction()) return;
  lastWriter_ = workingThread();
  settle();
  try {
    database_.commit();
  } catch (...) {  // somebody reads on; who was refused must not find his rows there later
    undo();
    throw;
  }
  std::erase_if(written_, [&](const auto& each) { return each.second == begun_; });
}

void GeoPackageStore::undo() {
  abandonPending();
  undoBy("ROLLBACK");
}
// SQLite brings those who are reading back to their place, unless tables have changed. A full disk may have undone all already.
void GeoPackageStore::undoBy(const std::string& statement) {
  bool haveTablesChanged = true;
  // Whatever cannot be read or written now, the transaction ends.
  const auto attempt = [](const auto& step) {
    try {
      step();
    } catch (...) {
    }
  };
  attempt([&] { haveTablesChanged = database_.schemaVersion() != schemaBefore_; });
  if (haveTablesChanged) stopReaders();
  attempt([&] { givenIds_.note(database_); });
  for (const auto& table : openTables()) attempt([&] { table->noteGivenIds(); });
  database_.dropHeldRows();
  if (database_.inTransaction()) database_.run(statement);
  givenIds_.areUndone();
  database_.noteUndone();
  hasNewVersion_ = false;
  touchSchema();
  references_.clear();
  for (const auto& table : openTables()) table->hasChanged();
  if (!haveTablesChanged) return;
  attempt([&] { followNames(); });
  schemaBefore_ = -1;  // for SQLite they are others until the whole transaction ends
}
// Renames may have been undone, too.
void GeoPackageStore::followNames() {
  if (!database_.hasTable("gpkg_contents")) return;
  Statement name = database_.prepare("SELECT table_name FROM gpkg_contents WHERE rowid = ?");
  for (const auto& table : openTables()) {
    if (name.bind(1, table->entry()).step()) table->follow(fromUtf8(name.cell(0).data));
    name.reset();
  }
  std::map<String, std::weak_ptr<GeoPackageTable>, LessLikeSqlite> now;
  for (const auto& table : openTables()) now[String(table->name())] = table;
  tables_ = std::move(now);
}
std::vector<std::shared_ptr<GeoPackageTable>> GeoPackageStore::openTables() const {
  std::vector<std::shared_ptr<GeoPackageTable>> open;
  for (const auto& [name, each] : tables_)
    if (auto table = each.lock()) open.push_back(std::move(table));
  return open;
}

void GeoPackageStore::begin() {
  const Lock lock = turn();
  database_.writeHeldRows();
  flush();
  refuseLostTransaction();
  if (depth_ == 0) {
    beginTransaction();
  } else {
    for (const auto& pending : std::vector(pending_)) pending->beginLevel();
    database_.run("SAVEPOINT level" + std::to_string(depth_));
  }
  owner_ = workingThread();
  ++depth_;
}

void GeoPackageStore::endsWithRun() {
  const auto lock = database_.guard();
  if (depthOfRun_ == 0) depthOfRun_ = depth_;
  database_.comeToEnd(true);
}
void GeoPackageStore::leaveLevel() {
  if (--depth_ < depthOfRun_) {
    depthOfRun_ = 0;
    if (depth_ > 0) database_.comeToEnd(false);  // else another thread may write by now
  }
  database_.passOn();
}

void GeoPackageStore::commit() {
  const auto lock = database_.guard();
  if (depth_ == 0) throw Failure{E_UNEXPECTED, L"There is no transaction to commit."};
  refuseLostTransaction();
  if (depth_ == 1) {
    settle();
    database_.commit();
  } else {
    database_.run("RELEASE level" + std::to_string(depth_ - 1));
  }
  leaveLevel();
  if (depth_ == 0) endReplacing();
}

void GeoPackageStore::rollback() {
  const auto lock = database_.guard();
  if (depth_ == 0) throw Failure{E_UNEXPECTED, L"There is no transaction to undo."};
  leaveLevel();
  if (depth_ == 0) abandonPending();
  const bool isThere = database_.inTransaction();  // else a full disk has undone it already
  const std::string level = "level" + std::to_string(depth_);
  undoBy(depth_ == 0 ? "ROLLBACK" : "ROLLBACK TO " + level + "; RELEASE " + level);
  if (isThere && depth_ == 0) return endReplacing();
  if (!database_.inTransaction()) return abandonPending();
  givenIds_.countOn(database_);
  for (const auto& pending : pending_) pending->levelUndone();
  settle();  // what waited before the level
}

void GeoPackageStore::change(const std::function<void()>& steps, const std::function<void()>& forget) {
  keepSchemaInMemory();
  together([&] {
    settle();
    const std::int64_t before = hasNewVersion_ ? 0 : database_.schemaVersion();
    steps();
    // What stands in tables of ours is read again by other processes too when the schema has a new version.
    // Writing that number would make SQLite read the whole schema anew, here as well.
    if (!hasNewVersion_ && database_.schemaVersion() == before)
      database_.run("CREATE VIEW qiro_changed AS SELECT 1; DROP VIEW qiro_changed");
    noteNewVersion();
    if (!forget) return touchSchema();
    ++generation_;
    forget();
  });
}

void GeoPackageStore::settle() {
  const auto lock = database_.guard();
  database_.writeHeldRows();
  if (!database_.inTransaction()) return refuseLostTransaction();
  for (const auto& pending : std::vector(pending_)) pending->settle();
  // What a level has settled waits again when the level is undone.
  if (depth_ <= 1) abandonPending();
}
void GeoPackageStore::abandonPending() {
  for (const auto& pending : std::exchange(pending_, {})) pending->abandon();
}
void GeoPackageStore::enlist(std::shared_ptr<Pending> pending) {
  const auto lock = database_.guard();
  if (std::ranges::find(pending_, pending) == pending_.end()) pending_.push_back(std::move(pending));
}

std::uint64_t GeoPackageStore::generation() {
  const auto lock = database_.guard();
  if (isAlone_ && database_.inTransaction()) return generation_;
  learnChanges();
  holdState();
  return generation_;
}
void GeoPackageStore::learnChanges() {
  const Database::Changes changes = database_.changesOfOthers();
  // Other programs write titles, rules and systems as mere rows. Who has a table open goes on with what it was.
  if (changes.rows) known_.rowsChanged();
  if (changes.tables) {
    touchSchema();
    references_.clear();
  }
}

// As long as a look goes on. Others may have written before it holds.
void GeoPackageStore::holdState() {
  const auto self = weak_from_this().lock();
  if (!OneState::isKept() || !self || type_ == qiroInMemoryWorkspace || database_.inTransaction() ||
      database_.isLooking())
    return;
  noteState();
  database_.beginLook();
  looksSince_ = std::chrono::steady_clock::now();
  lookAfterReaders();
  OneState::keep({this, [store = weak_from_this()](void*) {
                    if (const auto held = store.lock()) held->leaveState();
                  }});
  learnChanges();
}
void GeoPackageStore::leaveState() {
  const auto lock = database_.guard();
  database_.endLook();
}
void GeoPackageStore::noteNewVersion() {
  hasNewVersion_ = true;
  database_.forgetTables();
}
void GeoPackageStore::touchSchema() {
  const auto lock = database_.guard();
  ++generation_;
  known_ = {};
}

}  // namespace qiro::store
