/*
 * Remembers which server tables the caller has made, so that has() can tell them from those of
 * others. A table is known by the state that the store gives for its name, put behind the identity
 * of the database. note() adds this number and forget() takes it away, while replacing() marks
 * names whose old table was not in the record. has() wants the number known and the name unmarked.
 * All of them work on the record that the constructor has set for the caller, and without one they
 * change nothing and has() is false.
 */
#include "platform/geodatabase/madetables.h"

#include "platform/geodatabase/store/tablestates.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

const OfCaller<MadeTables::Record> recordOfThread;

// Empty for tables of files, whose places say nothing about who has made them.
std::wstring numberOf(store::WorkspaceStore& database, const std::wstring& name) {
  auto* const numbers = database.server() ? dynamic_cast<store::TableStates*>(&database) : nullptr;
  const std::string number = numbers ? numbers->stateOf(name) : std::string();
  // The identity in front keeps equal numbers of two databases apart.
  return number.empty() ? L"" : database.identity() + L"/" + fromUtf8(number);
}
std::wstring numberOf(ITable& table) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  return own ? numberOf(own->workspace().store(), own->info()->name) : std::wstring();
}
std::wstring nameOf(ITable& table) {
  // The cast holds because has() gets here after it has found the number, which is empty for other
  // kinds of tables, and note() takes in no empty one.
  auto& own = static_cast<TableObject&>(table);
  return own.workspace().store().identity() + L"/" + own.info()->name;
}

}  // namespace

MadeTables::MadeTables() : record_(recordOfThread, std::make_shared<Record>()) {}

void MadeTables::note(ITable& table) {
  Record* const record = recordOfThread.get();
  const std::wstring number = record ? numberOf(table) : std::wstring();
  if (number.empty()) return;
  const std::lock_guard lock(record->mutex);
  record->tables.insert(number);
}

bool MadeTables::has(ITable& table) {
  Record* const record = recordOfThread.get();
  const std::wstring number = numberOf(table);
  if (!record) return false;
  const std::lock_guard lock(record->mutex);
  return record->tables.contains(number) && !record->othersNames.contains(nameOf(table));
}

void MadeTables::replacing(IWorkspace& workspace, const std::wstring& old) {
  Record* const record = recordOfThread.get();
  auto* const own = record ? dynamic_cast<WorkspaceObject*>(&workspace) : nullptr;
  const std::wstring number = own ? numberOf(own->store(), old) : std::wstring();
  if (number.empty()) return;
  const std::lock_guard lock(record->mutex);
  // An own table that is replaced again leaves its name unmarked.
  if (!record->tables.contains(number)) record->othersNames.insert(own->store().identity() + L"/" + old);
}

void MadeTables::forget(ITable& table) {
  Record* const record = recordOfThread.get();
  const std::wstring number = numberOf(table);
  if (!record) return;
  const std::lock_guard lock(record->mutex);
  record->tables.erase(number);
}

}  // namespace qiro
