// Schema locks and relationships in the tables of a geodatabase.
#include <pwd.h>
#include <unistd.h>

#include <fstream>
#include <sstream>

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/utf8.h"

namespace qiro::store {
namespace {

// The effective user counts here. A user id without an entry in the user database still gets a
// name: for id 1000, "user 1000".
std::wstring userName() {
  const passwd* user = getpwuid(geteuid());
  return user ? fromUtf8(user->pw_name) : L"user " + std::to_wstring(geteuid());
}
std::wstring hostName() {
  // The array starts as zeros and the call may fill 255 of its 256 bytes, so a name that is cut
  // short still ends with a zero.
  char name[256] = {};
  gethostname(name, sizeof name - 1);
  return fromUtf8(name);
}

// When a process started, in the kernel's ticks; 0 when there is no such process. With the number it
// names a process for good, as numbers are used again.
std::int64_t startOf(std::int64_t process) {
  // For a process that is gone the file does not open, the text stays empty and the search for the
  // bracket ends in 0.
  std::ifstream file("/proc/" + std::to_string(process) + "/stat");
  std::string text;
  std::getline(file, text);
  // A program's name stands in brackets and may itself hold blanks and brackets, as in "4242 (a b)
  // c) S 1". Only behind the last bracket can fields be counted by blanks: "S", the third of the
  // line, is the first here.
  const std::size_t behindName = text.rfind(')');
  if (behindName == std::string::npos) return 0;
  std::istringstream fields(text.substr(behindName + 1));
  std::string field;
  constexpr int startField = 20;  // the 22nd of the line, the 20th behind the name
  for (int i = 0; i < startField; ++i) fields >> field;
  return std::atoll(field.c_str());
}

// Who holds a lock, as the row in qiro_locks tells it. Number and start belong together; either
// alone could mean another process.
struct Holder {
  std::wstring user, host;
  std::int64_t process, start;

  // Processes of another host cannot be looked up here, so their locks count until they are
  // removed. On this host a stored start of 0 must not count as alive: a process that is gone
  // gives 0 too, and the two would be equal.
  bool isAlive() const { return host != hostName() || (start != 0 && startOf(process) == start); }
  bool isThisProcess() const {
    return host == hostName() && process == getpid() && start == startOf(getpid());
  }
};
// The places are those of the query in `locks`, where 0 is the table's name.
Holder holderOf(const Statement& row) { return {row.text(1), row.text(2), row.integer(3), row.integer(4)}; }

}  // namespace

// Rows whose process has ended are left out of the answer but stay in the table; reading removes
// nothing.
std::vector<LockInfo> GeoPackageStore::locks() {
  std::vector<LockInfo> result;
  if (!hasOwnTables()) return result;
  Statement rows =
      database_.prepare("SELECT table_name, user_name, host, process, process_start FROM qiro_locks");
  while (rows.step()) {
    const Holder holder = holderOf(rows);
    if (holder.isAlive()) result.push_back({holder.user, rows.text(0), holder.isThisProcess()});
  }
  return result;
}

// Looks for the locks of others inside the same change that writes the own one. A lock this
// process already holds is passed over, so asking again is no failure.
void GeoPackageStore::lock(std::wstring_view table) {
  change([&] {
    needOwnTables();
    for (const LockInfo& lock : locks()) {
      if (lock.own || !equalNoCase(lock.table, table)) continue;
      throw Failure{HRESULT_FROM_WIN32(33),
                    L"The schema of '" + std::wstring(table) + L"' is locked by " + lock.user + L"."};
    }
    database_.prepare("INSERT OR REPLACE INTO qiro_locks VALUES (?, ?, ?, ?, ?)")
        .bind(1, table)
        .bind(2, userName())
        .bind(3, hostName())
        .bind(4, std::int64_t{getpid()})
        .bind(5, startOf(getpid()))
        .run();
  });
}

// Looks for an own row first, so that no change begins when there is nothing to give back.
void GeoPackageStore::unlock(std::wstring_view table) {
  if (!hasOwnTables()) return;
  Statement own = database_.prepare("SELECT 1 FROM qiro_locks WHERE table_name = ? AND process = ?");
  if (!own.bind(1, table).bind(2, std::int64_t{getpid()}).step()) return;
  // Ends the reading statement, which would otherwise still be open on the table while its row is
  // deleted.
  own.reset();
  change([&] {
    database_.prepare("DELETE FROM qiro_locks WHERE table_name = ? AND process = ?")
        .bind(1, table)
        .bind(2, std::int64_t{getpid()})
        .run();
  });
}

// The same test as in `lock`, but nothing is written: it returns when the table is free or locked
// by this process, and throws otherwise.
void GeoPackageStore::refuseLocked(std::wstring_view table) {
  for (const LockInfo& lock : locks()) {
    if (!lock.own && equalNoCase(lock.table, table)) {
      throw Failure{HRESULT_FROM_WIN32(33),
                    L"The schema of '" + std::wstring(table) + L"' is locked by " + lock.user + L"."};
    }
  }
}

std::vector<RelationshipInfo> GeoPackageStore::relationships() {
  std::vector<RelationshipInfo> result;
  if (!hasOwnTables()) return result;
  Statement rows = database_.prepare(
      "SELECT name, origin, destination, cardinality, primary_key, foreign_key, forward_label, "
      "backward_label, "
      "attachments FROM qiro_relationships ORDER BY name");
  while (rows.step()) {
    // Filled by place: the order of the columns in the query must stay that of the members of
    // RelationshipInfo.
    result.push_back({rows.text(0), rows.text(1), rows.text(2), static_cast<std::int32_t>(rows.integer(3)),
                      rows.text(4), rows.text(5), rows.text(6), rows.text(7), rows.integer(8) != 0});
  }
  return result;
}

// Name and fields are checked before the change begins, so a refused relationship leaves no row
// behind.
void GeoPackageStore::createRelationship(const RelationshipInfo& relationship) {
  for (const DatasetInfo& present : datasets()) {
    if (equalNoCase(present.name, relationship.name)) {
      throw Failure{E_INVALIDARG, L"There is a dataset '" + relationship.name + L"' already."};
    }
  }
  const auto needField = [&](const std::wstring& table, const std::wstring& field) {
    if (openTable(table)->info()->find(field) < 0) {
      throw Failure{E_INVALIDARG, L"The table '" + table + L"' has no field '" + field + L"'."};
    }
  };
  // The primary key is looked for in the origin, the foreign key in the destination.
  needField(relationship.origin, relationship.primaryKey);
  needField(relationship.destination, relationship.foreignKey);
  change([&] {
    needOwnTables();
    database_.prepare("INSERT INTO qiro_relationships VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)")
        .bind(1, relationship.name)
        .bind(2, relationship.origin)
        .bind(3, relationship.destination)
        .bind(4, std::int64_t{relationship.cardinality})
        .bind(5, relationship.primaryKey)
        .bind(6, relationship.foreignKey)
        .bind(7, relationship.forwardLabel)
        .bind(8, relationship.backwardLabel)
        .bind(9, std::int64_t{relationship.attachments})
        .run();
  });
}

}  // namespace qiro::store
