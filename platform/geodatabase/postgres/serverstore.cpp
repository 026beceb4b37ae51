#include "platform/geodatabase/postgres/serverstore.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/geodatabase/postgres/exchangerows.h"
#include "platform/geodatabase/postgres/overviews.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/servertable.h"
#include "platform/geodatabase/postgres/standins.h"
#include "platform/geodatabase/postgres/tablecomments.h"
#include "platform/os/files.h"
#include "platform/os/workingthread.h"

namespace qiro::store::postgres {
namespace {

// Tables of the system are not the user's data: those of the server, of its extensions, and ours.
constexpr const char* isUserTable =
    "c.relkind IN ('r', 'v', 'm', 'p', 'f') AND n.nspname NOT IN ('pg_catalog', 'information_schema', "
    "'qiro_catalog') AND n.nspname NOT LIKE 'pg\\_%' AND NOT EXISTS (SELECT FROM pg_depend d WHERE "
    "d.classid = 'pg_class'::regclass AND d.objid = c.oid AND d.deptype = 'e')";

// What somebody calls a table: "table", "owner.table" or "database.owner.table".
constexpr const char* names =
    "(c.relname, n.nspname || '.' || c.relname, current_database() || '.' || n.nspname || '.' || c.relname)";
// Names of the server are folded as letters of the alphabet alone, unless they are told to be texts.
constexpr const char* lowerNames =
    "(lower(c.relname::text COLLATE \"default\"), lower((n.nspname || '.' || c.relname) COLLATE "
    "\"default\"), lower((current_database() || '.' || n.nspname || '.' || c.relname) COLLATE \"default\"))";

const std::string selectTables =
    std::string(
        "SELECT c.oid, n.nspname, c.relname, CASE c.relkind WHEN 'v' THEN 'VIEW' WHEN 'm' THEN "
        "'MATERIALIZED VIEW' WHEN 'f' THEN 'FOREIGN TABLE' ELSE 'TABLE' END FROM pg_class c JOIN "
        "pg_namespace n ON n.oid = c.relnamespace WHERE ") +
    isUserTable + " AND ";

TableName nameIn(const AnswerRow& row) {
  return {static_cast<std::uint32_t>(row.integer(0)), row.utf8(1), row.utf8(2), row.utf8(3)};
}

std::string small(const std::string& text) {
  String result(fromUtf8(text));
  result.MakeLower();
  return toUtf8(result.view());
}

// What "city.public.roads" may call a table: all of it, "public.roads" or "roads".
std::vector<std::string> lastPartsOf(const std::string& name) {
  std::vector<std::string> parts = {name};
  for (std::size_t dot = name.find('.'); dot != std::string::npos; dot = name.find('.', dot + 1))
    parts.push_back(name.substr(dot + 1));
  return parts;
}

// The names of tables and of what else there is that are like some in small letters. There is no index for
// that: all names are looked at, before anything else is known of their tables.
std::string anyCaseOf(const std::string& wanted) {
  return "ARRAY(SELECT relname FROM pg_class WHERE relkind IN ('r', 'v', 'm', 'p', 'f') AND "
         "lower(relname::text COLLATE \"default\") = ANY (" +
         wanted + "::text[]))";
}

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

ServerStore::ServerStore(ServerLogin login)
    : login_(std::move(login)), connectionFile_(identityOf(login_.path)), locks_(login_) {
  auto session = std::make_unique<Session>(login_);
  Connection& connection = session->connection();
  info_ = {DbmsKind::postgresql, connection.database(), connection.user(), fromUtf8(connection.schema()),
           login_.connection};
  identity_ = fromUtf8(connection.identity());
  free_.push_back(std::move(session));
}

// Whoever must know whether it was kept flushes before.
ServerStore::~ServerStore() {
  for (const auto& [thread, session] : sessions_) {
    try {
      if (session->depth() == 0) session->flush();
    } catch (...) {
    }
  }
}

NameRules ServerStore::nameRules() const {
  constexpr std::size_t longest = 63;  // bytes: the server cuts off what is longer
  NameRules rules;
  rules.fieldLength = rules.fieldBytes = rules.tableLength = longest;
  // Every table has these already.
  rules.featureFields = rules.rowFields = {L"tableoid", L"xmin", L"cmin", L"xmax", L"cmax", L"ctid"};
  return rules;
}

std::shared_ptr<Session> ServerStore::ownSession() const {
  const std::lock_guard lock(mutex_);
  const auto own = sessions_.find(workingThread());
  return own == sessions_.end() || !own->second->inTransaction() ? nullptr : own->second;
}

std::shared_ptr<Session> ServerStore::session() {
  if (auto own = ownSession()) {
    if (own->depth() > 0 || !own->connection().hasEnded()) return own;
    own->forget();  // what cursors had begun is gone with its connection
    keep(own);
  }
  std::unique_ptr<Session> session = takeFree();
  while (session && !session->connection().wake()) session = takeFree();
  if (!session) session = std::make_unique<Session>(login_);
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
  if (session->inTransaction() || session->connection().isLost()) return;
  if (FAILED(answer([&] { session->connection().restoreSettings(); }))) return;
  const std::lock_guard lock(mutex_);
  if (free_.size() < mostFree) free_.push_back(std::move(session));
}

void ServerStore::keep(const std::shared_ptr<Session>& session) {
  std::shared_ptr<Session> before;  // is given back behind the lock
  const std::lock_guard lock(mutex_);
  const auto place = sessions_.try_emplace(workingThread()).first;
  before = std::move(place->second);
  if (session->inTransaction())
    place->second = session;
  else
    sessions_.erase(place);
}

std::shared_ptr<Session> ServerStore::writing() {
  auto session = this->session();
  session->beginWriting();
  keep(session);
  return session;
}

// This thread's session, for steps that may begin or end its transaction.
class ServerStore::Turn {
 public:
  explicit Turn(ServerStore& store) : store_(store), session_(store.session()) {}
  ~Turn() {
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

void ServerStore::begin() { Turn(*this)->begin(); }
void ServerStore::commit() {
  Turn(*this)->commit();
  MomentaryTruth::forgetAll();
}
void ServerStore::rollback() {
  Turn(*this)->rollback();
  references_.forget();
  unfollowTables();
  ++generation_;
}
std::string ServerStore::awaitedKey(std::uint32_t table) const {
  const auto own = ownSession();
  return own ? own->awaitedKey(table) : "";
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
  if (ownSession()) Turn(*this)->flush();
}

void ServerStore::change(const std::function<void(Connection&)>& steps) {
  try {
    Turn(*this).together(steps);
  } catch (...) {
    unfollowTables();
    throw;
  }
  ++generation_;
}

// Open tables were told new names that they do not have after all.
void ServerStore::unfollowTables() {
  std::vector<std::shared_ptr<ServerTable>> tables;
  {
    const std::lock_guard lock(mutex_);
    for (const auto& [id, table] : tables_) tables.push_back(table.lock());
  }
  for (const auto& table : tables)
    if (table) table->unfollow();
}

// The server has a limited number of connections for everybody: the reader that was opened first gives its
// own back.
void ServerStore::enter(OpenRows& rows) {
  constexpr std::ptrdiff_t mostConnections = 8;  // for the readers of a thread
  const auto isCounted = [](const OpenRows* each) {
    return each->isOfThisThread() && each->hasOwnConnection();
  };
  OpenRows* first = nullptr;
  {
    const std::lock_guard lock(mutex_);
    readers_.push_back(&rows);
    if (std::ranges::count_if(readers_, isCounted) > mostConnections)
      first = *std::ranges::find_if(readers_, isCounted);
  }
  if (first) first->letGo();
}
void ServerStore::leave(OpenRows& rows) {
  const std::lock_guard lock(mutex_);
  std::erase(readers_, &rows);
}
void ServerStore::stopReaders(std::uint32_t table) {
  std::vector<OpenRows*> readers;
  {
    const std::lock_guard lock(mutex_);
    std::ranges::copy_if(readers_, std::back_inserter(readers), [&](const OpenRows* rows) {
      return rows->table() == table && rows->isOfThisThread();
    });
  }
  for (OpenRows* rows : readers) rows->letGo();
}

// One connection stays for the next call, and one for its locks, if that comes soon.
bool ServerStore::rest() {
  const std::lock_guard lock(mutex_);
  if (!sessions_.empty() || !readers_.empty() || !locks_.isFree()) return false;
  free_.resize(std::min<std::size_t>(free_.size(), 1));
  return SUCCEEDED(answer([&] {
    for (const auto& session : free_) session->connection().rest();
    locks_.rest();
  }));
}
bool ServerStore::isInPlace() const { return identityOf(login_.path) == connectionFile_; }

void ServerStore::execute(std::wstring_view sql) {
  const std::string text = toUtf8(sql);
  if (const std::string name = StandIns::on(identity_).nameIn(text); !name.empty())
    throw Failure{E_INVALIDARG, L"SQL cannot name '" + fromUtf8(name) +
                                    L"' until the tool that writes it has ended: the old rows are there."};
  change([&](Connection& connection) { connection.runForCaller(text); });
}

void ServerStore::compact() {
  if (depth() > 0) throw Failure{E_UNEXPECTED, L"A geodatabase that is edited cannot be compacted."};
  flush();
  change([](Connection& connection) {
    if (hasOwnTables(connection)) forgetDroppedTables(connection);
  });
  session()->connection().run("VACUUM (ANALYZE)");
}

// An empty name stands for the whole workspace.
std::vector<LockInfo> ServerStore::locks(std::wstring_view name) {
  return locks_.holders(name.empty() ? 0 : tableNamed(session()->connection(), name).id, name);
}
void ServerStore::lock(std::wstring_view name, bool exclusive) {
  const std::uint32_t table = name.empty() ? 0 : tableNamed(session()->connection(), name).id;
  if (exclusive)
    locks_.exclude(table, name);
  else
    locks_.share(table, name);
}

std::wstring ServerStore::fullNameOnServer(std::string_view owner, std::string_view name) const {
  return info_.database + L"." + fromUtf8(owner) + L"." + fromUtf8(name);
}

std::wstring ServerStore::fullName(std::string_view owner, std::string_view name) const {
  const auto shown = StandIns::on(identity_).nameFor(owner, name);
  return fullNameOnServer(owner, shown ? *shown : name);
}

bool ServerStore::isHidden(std::string_view owner, std::string_view name) const {
  return StandIns::on(identity_).hide(owner, name);
}

std::shared_ptr<void> ServerStore::nameDraft(std::wstring_view draft, std::wstring_view name) {
  const auto session = this->session();
  const TableName place = placeFor(session->connection(), name);
  const std::string own = placeFor(session->connection(), draft).table;
  auto begun = StandIns::begin(identity_, {place.owner, place.table, own});
  ++generation_;
  void* const standing = begun.get();
  return {standing, [begun, store = weak_from_this(), own](void*) mutable {
            begun.reset();
            const auto alive = store.lock();
            if (!alive) return;
            ++alive->generation_;
            const std::lock_guard lock(alive->mutex_);
            alive->awaited_.erase(own);
          }};
}

std::optional<TableName> ServerStore::findTable(Connection& connection, std::wstring_view name) const {
  const std::optional<TableName> found = findOnServer(connection, name);
  const StandIns standIns = StandIns::on(identity_);
  if (standIns.areNone()) return found;
  const auto draftAt = [&](const TableName& place) {
    const auto draft = standIns.draftFor(place.owner, place.table);
    return draft ? findOnServer(connection, fullNameOnServer(place.owner, *draft)) : std::nullopt;
  };
  if (found && standIns.hide(found->owner, found->table)) return draftAt(*found);
  // Without an owner a name means a new table of the user's before an old one of others.
  std::optional<TableName> place;
  const KeptError quiet;
  answer([&] { place = placeFor(connection, name); });
  const auto made = place && (!found || found->owner != place->owner) ? draftAt(*place) : std::nullopt;
  return made ? made : found;
}

std::optional<TableName> ServerStore::findOnServer(Connection& connection, std::wstring_view name) const {
  static const std::string order =
      " AND (n.nspname = ANY ($2::name[]) OR lower($1::text) <> lower(c.relname)) ORDER BY array_position($2::name[], n.nspname), n.nspname, c.relname LIMIT 1";
  static const std::string find =
      selectTables + "c.relname = ANY ($3::name[]) AND $1::text IN " + names + order;
  static const std::string findAnyCase =
      selectTables + "c.relname = ANY (" + anyCaseOf("$3") + ") AND $1 IN " + lowerNames + order;
  const auto ask = [&](const std::string& sql, const std::string& whole) {
    return connection.ask(sql, {whole, connection.schemas(), arrayText(lastPartsOf(whole))});
  };
  const std::string written = toUtf8(name), inSmall = small(written);
  Answer found = ask(find, written);
  if (found.empty() && inSmall != written) found = ask(find, inSmall);
  if (found.empty()) found = ask(findAnyCase, inSmall);
  return found.empty() ? std::nullopt : std::optional(nameIn(found[0]));
}

TableName ServerStore::tableNamed(Connection& connection, std::wstring_view name) const {
  if (auto found = findTable(connection, name)) return *found;
  throw Failure{STG_E_FILENOTFOUND,
                L"There is no table '" + std::wstring(name) + L"' in '" + login_.path + L"'."};
}

TableName ServerStore::tableNumbered(Connection& connection, std::uint32_t id, std::wstring_view name) const {
  const Answer found = connection.ask(selectTables + "c.oid = $1", {id});
  if (!found.empty()) return nameIn(found[0]);
  if (const auto other = name.empty() ? std::nullopt : findTable(connection, name)) return *other;
  throw Failure{STG_E_FILENOTFOUND, L"A table of the " + connection.server() + L" does not exist any more."};
}

TableName ServerStore::checkedName(Connection& connection, std::wstring_view name) const {
  TableName place = placeFor(connection, name);
  if (auto draft = StandIns::on(identity_).draftFor(place.owner, place.table))
    place.table = std::move(*draft);
  return place;
}

TableName ServerStore::placeFor(Connection& connection, std::wstring_view name) const {
  const auto refuse = [&](const std::wstring& reason) {
    throw Failure{E_INVALIDARG, L"A dataset cannot be called '" + std::wstring(name) + L"': " + reason};
  };
  // The database's own name may have dots.
  const std::wstring database = info_.database + L".";
  std::wstring_view rest = name;
  if (equalNoCase(rest.substr(0, database.size()), database) &&
      rest.find(L'.', database.size()) != std::wstring::npos)
    rest.remove_prefix(database.size());
  const std::size_t dot = rest.rfind(L'.');
  const std::wstring_view owner = dot == std::wstring_view::npos ? std::wstring_view() : rest.substr(0, dot);
  if (owner.find(L'.') != std::wstring_view::npos) refuse(L"the database is '" + info_.database + L"'.");
  const std::string wanted = owner.empty() ? connection.schema() : toUtf8(owner);
  const Answer owners = connection.ask(
      "SELECT nspname FROM pg_namespace WHERE lower(nspname::text COLLATE \"default\") = lower($1::text) "
      "AND nspname <> 'qiro_catalog' ORDER BY nspname <> $1",
      {wanted});
  if (owners.empty()) refuse(L"there is no owner '" + std::wstring(owner) + L"'.");
  TableName result{0, owners[0].utf8(0), toUtf8(rest.substr(dot + 1))};
  constexpr std::size_t longest = 63;
  if (result.table.empty()) refuse(L"it has no name.");
  if (result.table.size() > longest) refuse(L"it is longer than the server's names.");
  return result;
}

void ServerStore::testNewName(std::wstring_view name) { checkedName(session()->connection(), name); }

// Sequences, indexes and types share their names with tables.
bool ServerStore::isNameTaken(std::wstring_view name) {
  const auto session = this->session();
  const TableName place = checkedName(session->connection(), name);
  constexpr const char* find =
      "SELECT FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace WHERE nspname = $1 AND relname = "
      "$2 UNION ALL SELECT FROM pg_type t JOIN pg_namespace n ON n.oid = typnamespace WHERE nspname = $1 "
      "AND typname = $2 AND typelem = 0 LIMIT 1";  // types of arrays make room by themselves
  return !session->connection().ask(find, {place.owner, place.table}).empty();
}

bool ServerStore::isView(std::wstring_view name) {
  const auto found = findTable(session()->connection(), name);
  return found && found->kind != "TABLE";
}

std::wstring ServerStore::readerOf(std::wstring_view name) {
  const auto session = this->session();
  const auto found = findTable(session->connection(), name);
  if (!found) return {};
  const Answer guarded =
      session->connection().ask("SELECT FROM pg_class WHERE oid = $1 AND relrowsecurity", {found->id});
  return guarded.empty() ? std::wstring() : info_.user;
}

namespace {

// Or waits to do that: readers come behind him.
bool hasLockOfOthers(Connection& connection, std::uint32_t table) {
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
  const auto found = findTable(session->connection(), name);
  return found && hasLockOfOthers(session->connection(), found->id);
}

void ServerStore::reading(const TableName& table, const std::function<void()>& steps) {
  const auto refuseIfLocked = [&] {
    if (!hasLockOfOthers(session()->connection(), table.id)) return;
    const std::lock_guard lock(mutex_);
    awaitedInVain_.insert(table.id);
    throw Failure{HRESULT_FROM_WIN32(33),
                  L"'" + fullName(table.owner, table.table) +
                      L"' cannot be read: somebody is changing the table. Try again when he "
                      L"has finished."};
  };
  bool wasInVain = false;
  {
    const std::lock_guard lock(mutex_);
    wasInVain = awaitedInVain_.erase(table.id) > 0;
  }
  if (wasInVain) refuseIfLocked();
  try {
    steps();
  } catch (const Failure& failure) {
    if (failure.code == HRESULT_FROM_WIN32(33)) refuseIfLocked();
    throw;
  }
}

TableName ServerStore::newName(Connection& connection, std::wstring_view name) const {
  const TableName result = checkedName(connection, name);
  std::string present =
      "SELECT relname FROM pg_class c JOIN pg_namespace n ON n.oid = relnamespace WHERE relkind IN ('r', "
      "'v', 'm', 'p', 'f') AND nspname = $1::text AND lower(relname::text COLLATE \"default\") = "
      "lower($2::text)";
  for (const char* const list : {"feature_datasets", "relationships"}) {
    if (hasOwnTables(connection))
      present += std::string(" UNION ALL SELECT name FROM qiro_catalog.") + list +
                 " WHERE lower(owner) = lower($1::text) AND lower(name) = lower($2::text)";
  }
  const Answer found = connection.ask(present, {result.owner, result.table});
  if (!found.empty()) {
    throw Failure{HRESULT_FROM_WIN32(80),
                  L"There is a dataset '" + fullName(result.owner, found[0].bytes(0)) + L"' already."};
  }
  return result;
}

std::vector<DatasetInfo> ServerStore::datasets() { return readDatasets(session()->connection()); }

// The database and the owner may be missing: then those of the connection are meant. A table's name may have
// dots of its own.
std::vector<DatasetInfo> ServerStore::datasetsNamed(std::wstring_view name) {
  const std::wstring database = info_.database + L".";
  const std::wstring meant[] = {std::wstring(name), database + std::wstring(name),
                                database + info_.owner + L"." + std::wstring(name)};
  const auto session = this->session();
  const std::string written = toUtf8(name), inSmall = small(written);
  std::vector<DatasetInfo> result;
  for (const bool isInAnyCase : {false, true}) {
    Called called{lastPartsOf(inSmall), isInAnyCase};
    if (!isInAnyCase && written != inSmall)
      std::ranges::move(lastPartsOf(written), std::back_inserter(called.names));
    const std::vector<DatasetInfo> found = readDatasets(session->connection(), &called);
    for (const std::wstring& full : meant)
      std::ranges::move(onlyNamed(found, full), std::back_inserter(result));
    if (!result.empty()) break;
  }
  return result;
}

std::wstring ServerStore::featureDatasetNumbered(Connection& connection, std::int32_t id) const {
  if (id == 0 || !hasOwnTables(connection)) return {};
  const Answer found =
      connection.ask("SELECT owner, name FROM qiro_catalog.feature_datasets WHERE id = $1", {id});
  return found.empty() ? std::wstring() : fullName(found[0].bytes(0), found[0].bytes(1));
}

namespace {

std::vector<std::uint32_t> tablesInFeatureDataset(Connection& connection, std::int32_t id) {
  std::vector<std::uint32_t> result;
  for (const auto& [table, known] : findKnown(connection, "\"dataset\"")) {
    std::int32_t own = 0;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (SUCCEEDED(known->GetLong(L"dataset", &own, &found)) && own == id) result.push_back(table);
  }
  return result;
}

}  // namespace

std::vector<DatasetInfo> ServerStore::readDatasets(Connection& connection, const Called* called) const {
  static const std::string tables =
      "WITH RECURSIVE shape_types (id, base, modifier) AS (SELECT oid, oid, -1 FROM pg_type WHERE typname "
      "IN ('geometry', 'geography') UNION ALL SELECT t.oid, base, greatest(modifier, t.typtypmod) FROM "
      "shape_types s JOIN pg_type t ON t.typbasetype = s.id AND t.typtype = 'd') SELECT n.nspname, "
      "c.relname, g.attname, coalesce(g.type, 'GEOMETRY'), obj_description(c.oid, 'pg_class'), "
      "col_description(c.oid, g.attnum), EXISTS (SELECT FROM pg_constraint k WHERE k.conrelid = c.oid AND "
      "starts_with(k.conname, 'enforce_same_alignment_'))";  // which tables of tiles have
  static const std::string from =
      " FROM pg_class c JOIN pg_namespace n ON n.oid = c.relnamespace LEFT JOIN LATERAL (SELECT a.attname, "
      "a.attnum, substring(format_type(t.base, greatest(a.atttypmod, t.modifier)) FROM '\\((\\w+)') AS type "
      "FROM pg_attribute a JOIN shape_types t ON t.id = a.atttypid WHERE a.attrelid = c.oid AND a.attnum > "
      "0 AND NOT a.attisdropped ORDER BY a.attnum LIMIT 1) g ON true ";
  const bool isInAnyCase = called && called->isInAnyCase;
  const std::string inLists = !called       ? ""
                              : isInAnyCase ? " WHERE lower(name) = ANY ($1::text[])"
                                            : " WHERE name = ANY ($1::text[])";
  const std::string amongTables =
      called ? " AND c.relname = ANY (" + (isInAnyCase ? anyCaseOf("$1") : "$1::name[]") + ")" : "";
  std::vector<Parameter> parameters;
  const StandIns standIns = StandIns::on(identity_);
  if (called) {
    std::vector<std::string> names = called->names;
    for (const std::string& name : called->names)
      std::ranges::move(standIns.draftsFor(name), std::back_inserter(names));
    parameters.emplace_back(arrayText(names));
  }
  std::vector<DatasetInfo> result, relationships;
  if (hasOwnTables(connection)) {
    for (const AnswerRow row :
         connection.ask("SELECT owner, name, false FROM qiro_catalog.feature_datasets" + inLists +
                            " UNION ALL SELECT owner, name, true FROM qiro_catalog.relationships" + inLists +
                            " ORDER BY 3, 1, 2",
                        parameters)) {
      if (standIns.hide(row.bytes(0), row.bytes(1))) continue;
      const std::wstring name = fullName(row.bytes(0), row.bytes(1));
      if (row.truth(2))
        relationships.push_back({name, qiroDTRelationshipClass, L""});
      else
        result.push_back({name, qiroDTFeatureDataset, L""});
    }
  }
  // Who may only add rows to a table knows its name; lists are for readers.
  const std::string mayUse =
      called ? "has_any_column_privilege(c.oid, 'SELECT, INSERT')" : "has_table_privilege(c.oid, 'SELECT')";
  const std::string sql = tables + from + "WHERE " + isUserTable + " AND " + mayUse + " AND " + isNoOverview +
                          amongTables + " ORDER BY n.nspname, c.relname";
  std::map<std::int32_t, std::wstring> featureDatasets;
  const auto featureDataset = [&](std::int32_t id) {
    const auto [known, isNew] = featureDatasets.try_emplace(id);
    if (isNew) known->second = featureDatasetNumbered(connection, id);
    return known->second;
  };
  for (const AnswerRow row : connection.ask(sql, parameters)) {
    DatasetInfo dataset;
    if (standIns.hide(row.bytes(0), row.bytes(1))) continue;
    dataset.name = fullName(row.bytes(0), row.bytes(1));
    const auto ofTable = knownIn(row.bytes(4)), ofShape = knownIn(row.bytes(5));
    if (VARIANT_BOOL isHidden = VARIANT_FALSE, found = VARIANT_FALSE;
        row.truth(6) && ofTable && SUCCEEDED(ofTable->GetBoolean(kOfRow, &isHidden, &found)) && isHidden)
      continue;
    const auto whole = [](const ComPtr<IJSONObject>& known, const wchar_t* name) {
      std::int32_t value = 0;
      VARIANT_BOOL found = VARIANT_FALSE;
      if (known) known->GetLong(name, &value, &found);
      return value;
    };
    dataset.featureDataset = featureDataset(whole(ofTable, L"dataset"));
    if (!row.isNull(2)) {
      dataset.type = qiroDTFeatureClass;
      dataset.shapeField = row.text(2);
      const std::int32_t shapes = whole(ofShape, L"shapes"), features = whole(ofTable, L"featureType");
      dataset.shapeType = shapes ? static_cast<qiroGeometryType>(shapes) : shapeTypeNamed(row.bytes(3));
      if (features) dataset.featureType = static_cast<qiroFeatureType>(features);
    } else if (row.truth(6)) {
      dataset.type = qiroDTRasterDataset;
    }
    result.push_back(std::move(dataset));
  }
  std::ranges::move(relationships, std::back_inserter(result));
  return result;
}

std::shared_ptr<TableStore> ServerStore::openTable(std::wstring_view name) {
  const TableName found = tableNamed(session()->connection(), name);
  if (const auto known = openTable(found.id); known && known->isInPlace()) return known;
  std::shared_ptr<ServerTable> table;
  reading(found, [&] { table = std::make_shared<ServerTable>(shared_from_this(), found); });
  const std::lock_guard lock(mutex_);
  tables_[found.id] = table;
  return table;
}

std::shared_ptr<ServerTable> ServerStore::openTable(std::uint32_t id) const {
  const std::lock_guard lock(mutex_);
  const auto known = tables_.find(id);
  return known == tables_.end() ? nullptr : known->second.lock();
}

void ServerStore::createTable(const TableInfo& given) {
  TableInfo info = withIdField(given);
  const Turn turn(*this);
  const bool isKept = turn->depth() == 0;
  NewIndexes indexes;
  turn.together([&](Connection& connection) {
    if (!hasCleared_.exchange(true) && hasOwnTables(connection))
      changeAtOnce(connection, {"metadata", "objects", "relationships"}, forgetDroppedTables);
    TableName name = newName(connection, info.name);
    const auto old = awaitedFor(name);
    if (old) keepDates(info, old->info);
    indexes = writeTableSchema(*this, connection, name, info);
    turn->defer(indexes);
    if (old) RowExchange(*session(), *old, readTableSchema(*this, connection, name)).refuseChanges();
  });
  {
    const std::lock_guard lock(mutex_);
    made_.insert(indexes.table);
  }
  if (!isKept) return;
  for (const AnswerRow row :
       turn->connection().ask("SELECT indexrelid FROM pg_index WHERE indrelid = $1", {indexes.table}))
    indexes.made.push_back(row.utf8(0));
  const std::lock_guard lock(mutex_);
  empty_[indexes.table] = indexes;
}

void ServerStore::postponeIndexes(Session& session, const TableName& table) {
  NewIndexes indexes;
  {
    const std::lock_guard lock(mutex_);
    const auto found = empty_.find(table.id);
    if (found == empty_.end()) return;
    indexes = found->second;
    empty_.erase(found);
  }
  try {
    session.together([&] {
      Connection& connection = session.connection();
      connection.run("LOCK TABLE " + table.quoted() + " IN ACCESS EXCLUSIVE MODE NOWAIT");
      if (!connection.ask("SELECT FROM " + table.quoted() + " LIMIT 1").empty()) return;
      // Only those that were made with the table: nobody makes others again.
      const Answer made = connection.ask(
          "SELECT c.relname, i.indisprimary FROM pg_index i JOIN pg_class c ON c.oid = i.indexrelid WHERE "
          "i.indexrelid = ANY ($1::oid[])",
          {arrayText(indexes.made)});
      for (const AnswerRow row : made) {
        connection.run(row.truth(1)
                           ? "ALTER TABLE " + table.quoted() + " DROP CONSTRAINT " + identifier(row.bytes(0))
                           : "DROP INDEX " + identifier(table.owner) + "." + identifier(row.bytes(0)));
      }
      session.defer(indexes);
    });
  } catch (const Failure&) {
    // Somebody looks at it, or other tables need its key: then the indexes grow with the rows.
  }
}

bool ServerStore::takeAnyShapes(Session& session, const ServerSchema& schema) {
  {
    const std::lock_guard lock(mutex_);
    if (!made_.contains(schema.name.id)) return false;
  }
  const auto at = static_cast<std::size_t>(schema.info.shape);
  ShapeColumn any = schema.shape;
  any.type = qiroGeometryAny;
  try {
    session.settle();
    session.together([&] {
      Connection& connection = session.connection();
      connection.run("ALTER TABLE " + schema.name.quoted() + " ALTER COLUMN " + schema.columns[at].name +
                     " TYPE " + connection.postgis() +
                     declaredType(schema.info.fields[at], any, schema.shapeForm.reference));
    });
    return true;
  } catch (const Failure&) {
    if (session.connection().isLost()) throw;
    return false;  // somebody looks at it, or has made a view of it
  }
}

// They go with what they are attached to.
void ServerStore::dropAttachments(Connection& connection, const TableName& table) {
  for (const std::uint32_t attachments : attachmentsOf(connection, table.id)) {
    stopReaders(attachments);
    const TableName own = tableNumbered(connection, attachments);
    lockInTries(*session(), own, "ACCESS EXCLUSIVE");  // others may be looking at photos
    connection.run("DROP TABLE " + own.quoted());
    forgetTable(connection, attachments);
  }
}

void ServerStore::dropTable(Connection& connection, const TableName& table, std::wstring_view name) {
  locks_.refuseExcluded(table.id, name);
  stopReaders(table.id);
  dropAttachments(connection, table);
  for (const Overview& overview : overviewsOf(connection, table)) dropTable(connection, overview.table, name);
  connection.run("DROP " + table.kind + " " + table.quoted());
  if (hasOwnTables(connection)) forgetTable(connection, table.id);
}

void ServerStore::remove(std::wstring_view name, qiroDatasetType type) {
  change([&](Connection& connection) {
    if (type == qiroDTRelationshipClass) {
      connection.ask("DELETE FROM qiro_catalog.relationships WHERE id = $1",
                     {relationshipId(connection, name)});
    } else if (type == qiroDTFeatureDataset) {
      const Parameter id = featureDatasetId(connection, name);
      for (const std::uint32_t table : tablesInFeatureDataset(connection, std::stoi(id.value().value())))
        dropTable(connection, tableNumbered(connection, table), name);
      connection.ask("DELETE FROM qiro_catalog.feature_datasets WHERE id = $1", {id});
    } else {
      dropTable(connection, tableNamed(connection, name), name);
    }
  });
}

}  // namespace qiro::store::postgres
