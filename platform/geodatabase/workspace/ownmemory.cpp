/*
 * Gives callers the in_memory workspace that belongs to them. An OwnMemory puts its thread into
 * the space of a process number, and callers outside of one share the space of this process.
 * Spaces of other numbers live as long as somebody holds them, and the map knows them by weak
 * pointers. beginAs() fills a new space with a copy of the parent's data.
 */
#include "platform/geodatabase/ownmemory.h"

#include <map>

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

struct OwnMemory::Space {
  DWORD process = 0;  // 0: this one
  ComPtr<IWorkspace> workspace;
};

namespace {

const OfCaller<OwnMemory::Space> spaceOfThread;

// Under the lock of the workspaces that are open.
std::map<DWORD, std::weak_ptr<OwnMemory::Space>>& spaces() {
  // Never deleted, so a space that is released while the process ends still finds the map.
  static auto& all = *new std::map<DWORD, std::weak_ptr<OwnMemory::Space>>;
  return all;
}
OwnMemory::Space& ofThisProcess() {
  static auto& space = *new OwnMemory::Space;  // as long as the process
  return space;
}
OwnMemory::Space& current() {
  OwnMemory::Space* const own = spaceOfThread.get();
  return own ? *own : ofThisProcess();
}

void release(OwnMemory::Space* space) {
  // Declared before the lock, so the workspace is closed after the mutex is free again.
  const std::unique_ptr<OwnMemory::Space> ended(space);
  const std::lock_guard lock(sharedObjectsMutex());
  // spaceOf() may have put a new space under this number since the last holder let go, and that
  // one must stay.
  if (spaces()[space->process].expired()) spaces().erase(space->process);
}

std::shared_ptr<OwnMemory::Space> spaceOf(DWORD process) {
  const std::lock_guard lock(sharedObjectsMutex());
  auto& known = spaces()[process];
  auto space = known.lock();
  if (!space) known = space = {new OwnMemory::Space{.process = process, .workspace = {}}, release};
  return space;
}

store::GeoPackageStore* storeOf(const ComPtr<IWorkspace>& workspace) {
  auto* const object = dynamic_cast<WorkspaceObject*>(workspace.get());
  return object ? dynamic_cast<store::GeoPackageStore*>(&object->store()) : nullptr;
}

}  // namespace

OwnMemory::OwnMemory(DWORD process) : scope_(spaceOfThread, spaceOf(process)) {}

void OwnMemory::beginAs(DWORD parent) {
  const std::lock_guard lock(sharedObjectsMutex());
  Space* const own = spaceOfThread.get();
  // A space that has its workspace already is not filled again.
  if (!own || own->workspace) return;
  const auto known = spaces().find(parent);
  // A parent without a living space of its own has worked in that of this process.
  const auto space = known == spaces().end() ? nullptr : known->second.lock();
  auto* const source = storeOf((space ? *space : ofThisProcess()).workspace);
  // Where the parent has no such memory open, there is nothing to copy and the space stays without
  // a workspace.
  if (!source) return;
  const auto copy = std::make_shared<store::GeoPackageStore>(
      L"in_memory", L"in_memory", store::Database::Mode::memory, CLSID_InMemoryWorkspaceFactory);
  copy->database().fillFrom(source->database());
  own->workspace = openWorkspace(keyOfMemory(), [&] { return copy; });
}

std::wstring keyOfMemory() {
  // Process 4711 gets "in_memory of 4711", so its workspace is not taken for that of this process.
  const DWORD process = current().process;
  return process == 0 ? L"in_memory" : L"in_memory of " + std::to_wstring(process);
}
ComPtr<IWorkspace>& memoryOfThread() { return current().workspace; }

}  // namespace qiro
