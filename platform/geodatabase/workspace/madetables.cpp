#include "platform/geodatabase/madetables.h"

#include <map>
#include <mutex>

#include "platform/geodatabase/store/tablestates.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/utf8.h"
#include "platform/os/workingthread.h"

namespace qiro {
namespace {

std::mutex mutex;
std::map<std::thread::id, MadeTables*>& records = *new std::map<std::thread::id, MadeTables*>;

MadeTables* exchangeRecord(std::thread::id thread, MadeTables* record) {
  const std::lock_guard lock(mutex);
  MadeTables* const before = std::exchange(records[thread], record);
  if (!record) records.erase(thread);
  return before;
}

bool isKept() {
  const std::lock_guard lock(mutex);
  return records.contains(workingThread());
}

// Empty for tables of files, whose places say nothing about who has made them.
std::wstring numberOf(ITable& table) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  if (!own) return {};
  store::WorkspaceStore& database = own->workspace().store();
  auto* const numbers = database.server() ? dynamic_cast<store::TableStates*>(&database) : nullptr;
  const std::string number = numbers ? numbers->stateOf(own->info()->name) : std::string();
  return number.empty() ? L"" : database.identity() + L"/" + fromUtf8(number);
}

}  // namespace

MadeTables::MadeTables() : thread_(std::this_thread::get_id()), outer_(exchangeRecord(thread_, this)) {}
MadeTables::~MadeTables() { exchangeRecord(thread_, outer_); }

void MadeTables::note(ITable& table) {
  if (!isKept()) return;
  const std::wstring number = numberOf(table);
  const std::lock_guard lock(mutex);
  const auto record = records.find(workingThread());
  if (record != records.end() && !number.empty()) record->second->tables_.insert(number);
}

bool MadeTables::has(ITable& table) {
  const std::wstring number = numberOf(table);
  const std::lock_guard lock(mutex);
  const auto record = records.find(workingThread());
  return record != records.end() && record->second->tables_.contains(number);
}

}  // namespace qiro
