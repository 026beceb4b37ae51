/*
 * Serves a geodatabase from server sessions that threads borrow. A thread in a transaction is tied
 * to its session through `sessions_`, so that all its calls meet on one connection; other calls
 * borrow from `free_`, and the session goes back when its last holder lets go. Schema changes such
 * as renaming and removing run through `change`, where `Turn` does the steps as a whole and
 * `generation_` then counts up. Names become table numbers by way of `names_`, and these numbers
 * lead to locks and open tables. `mutex_` guards the sessions and `awaitedInVain_`; code that
 * holds it must not call what takes it again, such as `session()`.
 */
#include "platform/geodatabase/postgres/serverstore.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/geodatabase/postgres/datasetlist.h"
#include "platform/geodatabase/postgres/exchangerows.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/rowaccess.h"
#include "platform/geodatabase/postgres/tablecomments.h"
#include "platform/geodatabase/postgres/takeplace.h"
#include "platform/os/files.h"
#include "platform/os/workingthread.h"

namespace qiro::store::postgres {
namespace {

// Device, inode, size and time of writing: 120 bytes in inode 42 of device 5, written at second 7
// and nanosecond 9, give "5/42/120/7.9". The text serves for comparing alone. No path, or a file
// that cannot be reached, gives an empty one.
std::string identityOf(const std::wstring& file) {
  struct stat found;
  if (file.empty() || stat(toSystemPath(file).c_str(), &found) != 0) return {};
  return std::to_string(found.st_dev) + "/" + std::to_string(found.st_ino) + "/" +
         std::to_string(found.st_size) + "/" + std::to_string(found.st_mtim.tv_sec) + "." +
         std::to_string(found.st_mtim.tv_nsec);
}

// So many connections wait for their next use.
constexpr std::size_t mostFree = 4;

}  // namespace

// `locks_` keeps a reference to `login_`, and `connectionFile_` is made from its path: so `login_`
// must stay declared before both.
ServerStore::ServerStore(ServerLogin login)
    : login_(std::move(login)), connectionFile_(identityOf(login_.path)), locks_(login_) {
  auto session = std::make_unique<Session>(login_);
  Connection& connection = session->connection();
  info_ = {DbmsKind::postgresql, connection.database(), connection.user(), fromUtf8(connection.schema()),
           login_.connection};
  identity_ = fromUtf8(connection.identity());
  names_ = DatasetNames(info_.database, identity_, login_.path);
  // The session that answered these questions becomes the first free one.
  free_.push_back(std::move(session));
}

// Whoever must know whether it was kept flushes before.
ServerStore::~ServerStore() {
  for (const auto& [thread, session] : sessions_) {
    try {
      // At depth 0 only writing that began by itself can be open, and it is flushed here. A
      // transaction that a caller began is left as it is. No exception may leave a destructor, and
      // a failure of one session must not keep the next from its turn.
      if (session->depth() == 0) session->flush();
    } catch (...) {
    }
  }
}

NameRules ServerStore::nameRules() const {
  // A limit in letters would not do for fields: 40 letters of two bytes each in UTF-8 are 80
  // bytes, and too long.
  constexpr std::size_t longest = 63;  // bytes: the server cuts off what is longer
  NameRules rules;
  rules.fieldLength = rules.fieldBytes = rules.tableLength = longest;
  // Every table has these already.
  rules.featureFields = rules.rowFields = {L"tableoid", L"xmin", L"cmin", L"xmax", L"cmax", L"ctid"};
  return rules;
}

// An entry whose transaction has ended counts as none, even before `keep` takes it out of the map.
std::shared_ptr<Session> ServerStore::ownSession() const {
  const std::lock_guard lock(mutex_);
  const auto own = sessions_.find(workingThread());
  return own == sessions_.end() || !own->second->inTransaction() ? nullptr : own->second;
}

// Outside of a transaction two calls may give two connections: whoever asks several things of the
// same one holds on to the result.
std::shared_ptr<Session> ServerStore::session() {
  if (auto own = ownSession()) {
    // In a transaction that the caller began, even a connection that has ended is handed out. A
    // new one would go on without the earlier steps, and nobody would notice.
    if (own->depth() > 0 || !own->connection().hasEnded()) return own;
    own->forget();  // what cursors had begun is gone with its connection
    keep(own);
  }
  // Free sessions whose connection does not wake are dropped one after the other; a new one is
  // made when none is left.
  std::unique_ptr<Session> session = takeFree();
  while (session && !session->connection().wake()) session = takeFree();
  if (!session) session = std::make_unique<Session>(login_);
  // The weak pointer lets the store end while a session is lent out; the session is then simply
  // destroyed. It needs a store that a `shared_ptr` owns, for otherwise no session would ever come
  // back.
  return {session.release(), [store = weak_from_this()](Session* used) {
            std::unique_ptr<Session> back(used);
            if (const auto alive = store.lock()) alive->giveBack(std::move(back));
          }};
}

std::unique_ptr<Session> ServerStore::takeFree() {
  const std::lock_guard lock(mutex_);
  if (free_.empty()) return nullptr;
  auto session = std::move(free_.back());
  free_.pop_back();
  return session;
}

void ServerStore::giveBack(std::unique_ptr<Session> session) {
  // Returning early destroys the session: one with an open transaction or a lost connection must
  // not reach the next caller.
  if (session->inTransaction() || session->connection().isLost()) return;
  // This runs when a `shared_ptr` lets go, where nothing may be thrown, so a failure comes as a
  // code. The server is asked before the mutex is taken, and other threads need not wait for it.
  if (FAILED(answer([&] { session->connection().restoreSettings(); }))) return;
  const std::lock_guard lock(mutex_);
  // With four waiting already, a fifth is destroyed.
  if (free_.size() < mostFree) free_.push_back(std::move(session));
}

void ServerStore::keep(const std::shared_ptr<Session>& session) {
  // Declared before the guard, it is destroyed after it. Letting go of the last reference calls
  // `giveBack`, which takes the same mutex: in the other order the thread would wait for itself.
  std::shared_ptr<Session> before;  // is given back behind the lock
  const std::lock_guard lock(mutex_);
  const auto place = sessions_.try_emplace(workingThread()).first;
  before = std::move(place->second);
  // Only sessions in a transaction stay in the map. `rest` relies on that when it takes an empty
  // map for idleness.
  if (session->inTransaction())
    place->second = session;
  else
    sessions_.erase(place);
}

std::shared_ptr<Session> ServerStore::writing() {
  auto session = this->session();
  // The transaction must have begun before `keep`, which would otherwise drop the session instead
  // of tying it to the thread.
  session->beginWriting();
  keep(session);
  return session;
}

// This thread's session, for steps that may begin or end its transaction.
class ServerStore::Turn {
 public:
  explicit Turn(ServerStore& store) : store_(store), session_(store.session()) {}
  ~Turn() {
    // Forgetting comes first, because `keep` decides by whether the session is still in a
    // transaction.
    if (session_->depth() == 0 && session_->connection().isLost()) session_->forget();
    store_.keep(session_);
  }
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

  Session* operator->() const { return session_.get(); }
  // What the steps call finds the session as this thread's.
  void together(const std::function<void(Connection&)>& steps) const {
    session_->flush();
    session_->together([&] {
      // This has to happen inside of `together`, when the transaction is open: before it, `keep`
      // would not enter the session.
      store_.keep(session_);
      steps(session_->connection());
    });
    session_->beginLockPeriod();
    MomentaryTruth::forgetAll();
  }

 private:
  ServerStore& store_;
  const std::shared_ptr<Session> session_;
};

// The temporary `Turn` lives to the end of the statement. Its destructor therefore runs after
// `begin` and ties the session to the thread; after the last `commit` or `rollback` it unties it
// in the same way.
void ServerStore::begin() { Turn(*this)->begin(); }
void ServerStore::commit() {
  Turn(*this)->commit();
  MomentaryTruth::forgetAll();
}
void ServerStore::rollback() {
  Turn(*this)->rollback();
  // What was remembered of references and new names may come from steps that are now undone. The
  // new generation tells those who compare it to look again.
  references_.forget();
  open_.unfollow();
  ++generation_;
}
int ServerStore::depth() const {
  const auto own = ownSession();
  return own ? own->depth() : 0;
}
std::uint64_t ServerStore::lockPeriod() const {
  const auto own = ownSession();
  return own ? own->lockPeriod() : 0;
}
void ServerStore::flush() {
  // Without a transaction there is nothing to flush, and no connection is borrowed for it.
  if (ownSession()) Turn(*this)->flush();
}

// Runs the steps through `Turn`, so calls of `session()` within them get the same connection. The
// generation counts up only once they have succeeded.
void ServerStore::change(const std::function<void(Connection&)>& steps) {
  try {
    Turn(*this).together(steps);
  } catch (...) {
    // `rename` may have let an open table follow a name that the failure has undone.
    open_.unfollow();
    throw;
  }
  ++generation_;
}

// One connection stays for the next call, and one for its locks, if that comes soon.
bool ServerStore::rest() {
  const std::lock_guard lock(mutex_);
  // A transaction, an open reader or a held lock each keep the store awake.
  if (!sessions_.empty() || !readers_.areNone() || !locks_.isFree()) return false;
  // Of three free sessions two are closed. The minimum matters for an empty pool, where a plain
  // resize to 1 would add a null pointer.
  free_.resize(std::min<std::size_t>(free_.size(), 1));
  return SUCCEEDED(answer([&] {
    for (const auto& session : free_) session->connection().rest();
    locks_.rest();
  }));
}
// A login without a path has an empty identity both times, and so stays in place.
bool ServerStore::isInPlace() const { return identityOf(login_.path) == connectionFile_; }

void ServerStore::execute(std::wstring_view sql) {
  const std::string text = toUtf8(sql);
  // Tested before the transaction begins, so refused SQL has changed nothing.
  if (const std::string name = names_.standIns().nameIn(text); !name.empty())
    throw Failure{E_INVALIDARG, L"SQL cannot name '" + fromUtf8(name) +
                                    L"' until the tool that writes it has ended: the old rows are there."};
  change([&](Connection& connection) { connection.runForCaller(text); });
}

void ServerStore::compact() {
  // VACUUM cannot run inside a transaction. One that a caller began is therefore refused, and
  // writing that began by itself is flushed.
  if (depth() > 0) throw Failure{E_UNEXPECTED, L"A geodatabase that is edited cannot be compacted."};
  flush();
  change([](Connection& connection) {
    if (hasOwnTables(connection)) forgetDroppedTables(connection);
  });
  // It stands behind `change` for the same reason: by now that transaction has ended.
  session()->connection().run("VACUUM (ANALYZE)");
}

// What is locked: 0 stands for the whole workspace. None for a feature dataset, whose classes are locked one by one.
std::optional<std::uint32_t> ServerStore::numberToLock(std::wstring_view name) {
  // Zero is a real number to lock, unlike the empty optional, for which `lock` does nothing and
  // `locks` finds nobody.
  if (name.empty()) return 0;
  const auto session = this->session();
  if (const auto table = names_.find(session->connection(), name)) return table->id;
  if (!datasetsNamed(name).empty()) return {};
  return names_.table(session->connection(), name).id;
}
std::vector<LockInfo> ServerStore::locks(std::wstring_view name) {
  const auto number = numberToLock(name);
  return number ? locks_.holders(*number, name) : std::vector<LockInfo>();
}
void ServerStore::lock(std::wstring_view name, bool exclusive) {
  const auto number = numberToLock(name);
  if (!number) return;
  if (exclusive)
    locks_.exclude(*number, name);
  else
    locks_.share(*number, name);
}

// The draft stands for the name as long as somebody holds the returned handle. Its deleter ends
// that, and also drops the old schema that `awaitedFor` left in place for a draft made again.
std::shared_ptr<void> ServerStore::nameDraft(std::wstring_view draft, std::wstring_view name) {
  const auto session = this->session();
  const TableName place = names_.placeFor(session->connection(), name);
  const std::string own = names_.placeFor(session->connection(), draft).table;
  auto begun = StandIns::begin(identity_, {place.owner, place.table, own});
  ++generation_;
  void* const standing = begun.get();
  return {standing, [begun, store = weak_from_this(), own](void*) mutable {
            // The standing ends even when the store is gone. With a live store it must end before
            // the generation counts up, or a reader could see the new number with the old names.
            begun.reset();
            const auto alive = store.lock();
            if (!alive) return;
            ++alive->generation_;
            alive->awaited_.remove(own);
          }};
}

std::vector<DatasetInfo> ServerStore::datasets() { return allDatasets(session()->connection(), names_); }
std::vector<DatasetInfo> ServerStore::datasetsNamed(std::wstring_view name) {
  // The qualifier is needed: the member of the same name hides the free function.
  return postgres::datasetsNamed(session()->connection(), names_, info_, name);
}

void ServerStore::testNewName(std::wstring_view name) { names_.checked(session()->connection(), name); }

// Sequences, indexes and types share their names with tables.
bool ServerStore::isNameTaken(std::wstring_view name) {
  const auto session = this->session();
  const TableName place = names_.checked(session->connection(), name);
  // A new table brings a row type of its own name, so a type is in its way as much as a table is.
  // No columns are selected, since only the coming of a row counts.
  constexpr const char* find =
      "SELECT FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace WHERE nspname = $1 AND relname = "
      "$2 UNION ALL SELECT FROM pg_type t JOIN pg_namespace n ON n.oid = typnamespace WHERE nspname = $1 "
      "AND typname = $2 AND typelem = 0 LIMIT 1";  // types of arrays make room by themselves
  return !session->connection().ask(find, {place.owner, place.table}).empty();
}

bool ServerStore::isView(std::wstring_view name) {
  const auto found = names_.find(session()->connection(), name);
  // Whatever is found and is not a plain table counts as a view; an unknown name does not.
  return found && found->kind != "TABLE";
}

// Under row security the rows that are seen can depend on the user, so his name is returned; it is
// empty where all see the same table or none is found.
std::wstring ServerStore::readerOf(std::wstring_view name) {
  const auto session = this->session();
  const auto found = names_.find(session->connection(), name);
  if (!found) return {};
  const Answer guarded =
      session->connection().ask("SELECT FROM pg_class WHERE oid = $1 AND relrowsecurity", {found->id});
  return guarded.empty() ? std::wstring() : info_.user;
}

namespace {

// Or waits to do that: readers come behind him.
bool hasLockOfOthers(Connection& connection, std::uint32_t table) {
  // Locks of the own connection do not count, but those of this program's other connections do.
  // Table numbers are unique only within one database, hence the last condition.
  return !connection
              .ask(
                  "SELECT FROM pg_locks WHERE locktype = 'relation' AND relation = $1 AND mode = "
                  "'AccessExclusiveLock' AND pid <> pg_backend_pid() AND database = (SELECT oid FROM pg_database "
                  "WHERE datname = current_database())",
                  {table})
              .empty();
}

}  // namespace

bool ServerStore::isBeingChanged(std::wstring_view name) {
  const auto session = this->session();
  const auto found = names_.find(session->connection(), name);
  return found && hasLockOfOthers(session->connection(), found->id);
}

// The first reader waits until its steps fail with code 33; if somebody is changing the table, its
// number is noted. The next call takes the note away and asks before it reads: still locked, it
// fails at once and notes the number again; otherwise it reads as usual.
void ServerStore::reading(const TableName& table, const std::function<void()>& steps) {
  const auto refuseIfLocked = [&] {
    // `session()` takes `mutex_` too, so the question comes before the guard.
    if (!hasLockOfOthers(session()->connection(), table.id)) return;
    const std::lock_guard lock(mutex_);
    awaitedInVain_.insert(table.id);
    throw Failure{HRESULT_FROM_WIN32(33),
                  L"'" + names_.full(table.owner, table.table) +
                      L"' cannot be read: somebody is changing the table. Try again when he "
                      L"has finished."};
  };
  bool wasInVain = false;
  {
    // The block lets go of the mutex before `refuseIfLocked` takes it again.
    const std::lock_guard lock(mutex_);
    wasInVain = awaitedInVain_.erase(table.id) > 0;
  }
  if (wasInVain) refuseIfLocked();
  try {
    steps();
  } catch (const Failure& failure) {
    // When no such lock is found, the failure goes on as it came.
    if (failure.code == HRESULT_FROM_WIN32(33)) refuseIfLocked();
    throw;
  }
}

namespace {

std::vector<std::uint32_t> tablesInFeatureDataset(Connection& connection, std::int32_t id) {
  std::vector<std::uint32_t> result;
  // Membership is noted with each table and not with the feature dataset, so the tables' notes are
  // searched and their numbers compared.
  for (const auto& [table, known] : findKnown(connection, "\"dataset\"")) {
    std::int32_t own = 0;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (SUCCEEDED(known->GetLong(L"dataset", &own, &found)) && own == id) result.push_back(table);
  }
  return result;
}

}  // namespace

std::shared_ptr<TableStore> ServerStore::openTable(std::wstring_view name) {
  const TableName found = names_.table(session()->connection(), name);
  // Callers share one object for each table number, until it is no longer in place and a new one
  // takes over its entry.
  if (const auto known = open_.find(found.id); known && known->isInPlace()) return known;
  std::shared_ptr<ServerTable> table;
  reading(found, [&] { table = std::make_shared<ServerTable>(shared_from_this(), found); });
  open_.keep(found.id, table);
  return table;
}

// The old table itself is left alone: others would wait for the end of the transaction. A tool may delete a draft
// that stands for a name, and make it again.
std::shared_ptr<const ServerSchema> ServerStore::awaitedFor(const TableName& draft) {
  // An ordinary draft gets its old schema once, and a second call finds null. One that stands for
  // a name finds it again until the handle from `nameDraft` ends.
  const bool mayComeAgain = names_.standIns().nameFor(draft.owner, draft.table).has_value();
  auto old = awaited_.find(draft.table);
  if (old && !mayComeAgain) awaited_.remove(draft.table);
  return old;
}

void ServerStore::createTable(const TableInfo& given) {
  TableInfo info = withIdField(given);
  const Turn turn(*this);
  // Asked before the steps: at depth 0 the table is there for good once `together` returns, while
  // a caller's transaction may still undo it.
  const bool isKept = turn->depth() == 0;
  NewIndexes indexes;
  turn.together([&](Connection& connection) {
    // `exchange` lets a single call through for the life of this store, even when several threads
    // create tables at once.
    if (!hasCleared_.exchange(true) && hasOwnTables(connection))
      changeAtOnce(connection, {"metadata", "objects", "relationships"}, forgetDroppedTables);
    TableName name = names_.forNew(connection, info.name);
    const auto old = awaitedFor(name);
    if (old) keepDates(info, old->info);
    indexes = writeTableSchema(connection, names_, references_, name, info);
    turn->defer(indexes);
    if (!old) return;
    // The new table is read back as the server has it, for comparison with the one that it will
    // replace. A refusal here undoes its creation, before any rows have been written to it.
    const ServerSchema made = readTableSchema(*session(), names_, references_, name);
    if (const RowExchange exchange(*session(), *old, made); !exchange.losesKey()) exchange.refuseChanges();
  });
  // Reached only when the steps have succeeded, so a failed creation leaves no entry.
  new_.add(indexes.table);
  if (isKept) new_.addEmpty(turn->connection(), indexes);
}

WholeTables ServerStore::wholeTables(Session& session) { return {session, locks_, readers_}; }

void ServerStore::remove(std::wstring_view name, qiroDatasetType type) {
  change([&](Connection& connection) {
    // Within `change` this is the session of the running transaction, not another connection.
    const auto session = this->session();
    const WholeTables tables = wholeTables(*session);
    if (type == qiroDTRelationshipClass) {
      connection.ask("DELETE FROM qiro_catalog.relationships WHERE id = $1",
                     {names_.relationship(connection, name)});
    } else if (type == qiroDTFeatureDataset) {
      const Parameter id = names_.featureDataset(connection, name);
      // The tables go before the entry of their feature dataset, and all in one transaction: a
      // failure at the third leaves the first two in place.
      for (const std::uint32_t table : tablesInFeatureDataset(connection, std::stoi(id.value().value())))
        tables.drop(tableNumbered(connection, table), name);
      connection.ask("DELETE FROM qiro_catalog.feature_datasets WHERE id = $1", {id});
    } else {
      tables.drop(names_.table(connection, name), name);
    }
  });
}

void ServerStore::rename(std::wstring_view name, qiroDatasetType type, std::wstring_view newName) {
  change([&](Connection& connection) {
    const TableName place = names_.placeFor(connection, newName);
    // From "roads" to "Roads" the name is taken by the table itself, so it is checked for its form
    // alone and not as a new one.
    const bool isSame =
        equalNoCase(name, newName) || equalNoCase(name, names_.full(place.owner, place.table));
    const TableName wanted = isSame ? TableName{} : names_.forNew(connection, newName);
    const std::string last = isSame ? names_.checked(connection, newName).table : wanted.table;
    if (type == qiroDTRelationshipClass || type == qiroDTFeatureDataset) {
      const bool isRelationship = type == qiroDTRelationshipClass;
      // A table's name cannot be a parameter of SQL, so it is chosen from two fixed words; the
      // values are passed as parameters.
      connection.ask(std::string("UPDATE qiro_catalog.") +
                         (isRelationship ? "relationships" : "feature_datasets") +
                         " SET name = $1 WHERE id = $2",
                     {last, isRelationship ? names_.relationship(connection, name)
                                           : names_.featureDataset(connection, name)});
      return;
    }
    TableName table = names_.table(connection, name);
    // Only a new name with a dot can ask for another owner: a table of "a" may become "lakes", but
    // not "b.lakes".
    if (newName.find(L'.') != std::wstring_view::npos && place.owner != table.owner)
      throw Failure{E_INVALIDARG, L"'" + names_.full(table.owner, table.table) +
                                      L"' keeps its schema under another name. Copy it to '" +
                                      std::wstring(newName) + L"'."};
    if (table.table == last) return;  // a draft, which has no letters of its own
    wholeTables(*session()).rename(table, last);
    table.table = last;
    // An open table goes on under its new name. If the transaction fails or is rolled back,
    // `unfollow` takes that back.
    if (const auto open = open_.find(table.id)) open->follow(table);
  });
}

PlaceTaking ServerStore::placeTaking(Session& session) {
  return {session, names_, references_, wholeTables(session), open_};
}

void ServerStore::testReplacing(std::wstring_view name, std::wstring_view draft) {
  const auto session = this->session();
  // The key is the bare name, as `awaitedFor` looks it up: "db.own.draft" gives "draft". Without a
  // dot `npos + 1` is 0, and the whole name remains.
  if (auto old = placeTaking(*session).test(name))
    awaited_.add(toUtf8(draft.substr(draft.rfind(L'.') + 1)), std::move(old));
}

void ServerStore::takePlace(std::wstring_view draft, std::wstring_view name, std::wstring_view aside) {
  std::optional<TableName> place;
  std::shared_ptr<ServerTable> open;
  change([&](Connection& connection) {
    const TableName made = names_.table(connection, draft);
    place = placeTaking(*session()).take(made, name, aside);
    // Looked up by the draft's number, under which it was opened; the object is moved only after
    // the change has succeeded.
    if (place) open = open_.find(made.id);
  });
  ++replacementsHere();
  // `open` is only looked up when there is a place, so `place` has a value below.
  if (!open) return;
  // From here on, whoever opens the replaced name finds the object that had the draft open.
  open_.keep(place->id, open);
  open->moveTo(*place);
}

void ServerStore::takeName(std::wstring_view draft, std::wstring_view name) {
  change([&](Connection& connection) {
    placeTaking(*session()).takeName(names_.table(connection, draft), name);
  });
}

}  // namespace qiro::store::postgres
