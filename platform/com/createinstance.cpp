/*
 * Keeps one process-wide table from class ids to factories, and creates objects, translates
 * programmatic names and walks categories out of it. ClassRegistration objects fill the table and
 * empty it again as they come and go. A lookup that misses loads the component libraries, then
 * runs the callbacks left by ClassSource objects, and looks again after each step. One mutex
 * guards the lists; it is free while libraries load and callbacks or factories run, because those
 * come back here to register or create.
 */
#include "platform/com/createinstance.h"

#include <dlfcn.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <filesystem>
#include <functional>
#include <mutex>
#include <sstream>
#include <string>
#include <unordered_map>

#include "platform/base/characters.h"
#include "platform/com/moreclasses.h"

namespace qiro {
namespace {

struct RegisteredClass {
  std::wstring progId;
  ClassRegistration::Factory factory;
  // Tells registrations of one class id apart, so that a destructor takes out its own entry and no
  // other.
  const ClassRegistration* by;
};

struct Registry {
  std::mutex mutex;
  std::unordered_map<CLSID, RegisteredClass> classes;
  std::vector<std::pair<CLSID, RegisteredClass>> covered;  // by later registrations, until those end
  std::vector<std::pair<CATID, CLSID>> categories;         // in order of registration
  std::vector<void (*)()> sources;
  std::once_flag componentsLoaded;
};

// Never destroyed: libraries unregister their classes while the process ends.
Registry& registry() {
  // Made on first use, so static registrations in any library find it whatever the order of
  // initialization.
  static auto* const instance = new Registry;
  return *instance;
}

// The result is dropped: a library that fails to load is passed over, and a loaded one is never
// closed from here.
void loadComponent(const std::filesystem::path& file) { dlopen(file.c_str(), RTLD_NOW | RTLD_GLOBAL); }

// The component libraries beside this one, in the order of their names, then those named by the
// user. Loading one that is loaded already does nothing.
void loadComponents() {
  Dl_info self{};
  // The address of a function in this library leads to the library's own path, and so to its
  // folder.
  if (dladdr(reinterpret_cast<const void*>(&loadComponents), &self) && self.dli_fname) {
    std::vector<std::filesystem::path> files;
    std::error_code ignored;
    const auto folder = std::filesystem::absolute(self.dli_fname).parent_path();
    for (const auto& entry : std::filesystem::directory_iterator(folder, ignored)) {
      const std::string name = entry.path().filename();
      if (name.starts_with("libqiro") && name.ends_with(".so")) files.push_back(entry.path());
    }
    // A directory lists its files in no fixed order. Sorting fixes the order of registration,
    // which decides who wins when two libraries register the same class id.
    std::sort(files.begin(), files.end());
    std::for_each(files.begin(), files.end(), loadComponent);
  }
  if (const char* named = std::getenv("QIRO_COMPONENTS")) {
    std::istringstream paths(named);
    for (std::string path; std::getline(paths, path, ':');) loadComponent(path);
  }
}

// Looks a class up: the second time with all components loaded, the third time with what those load late.
template <class Find>
auto findClass(Find find) {
  Registry& all = registry();
  const auto look = [&] {
    const std::lock_guard lock(all.mutex);
    return find(all);
  };
  // A miss is whatever tests false: a null factory, a null name or false.
  if (auto found = look()) return found;
  std::call_once(all.componentsLoaded, loadComponents);
  if (auto found = look()) return found;
  loadMoreClasses();
  return look();
}

}  // namespace

// The callback stays listed for good and runs at every loadMoreClasses(), so it must stay callable
// and bear being called again.
ClassSource::ClassSource(void (*load)()) {
  Registry& all = registry();
  const std::lock_guard lock(all.mutex);
  all.sources.push_back(load);
}

void loadMoreClasses() {
  Registry& all = registry();
  std::call_once(all.componentsLoaded, loadComponents);
  std::vector<void (*)()> sources;
  {
    const std::lock_guard lock(all.mutex);
    // Copied because a callback may register classes or add sources, which locks the mutex and can
    // move the list.
    sources = all.sources;
  }
  for (void (*const load)() : sources) load();
}

ClassRegistration::ClassRegistration(REFCLSID classId, const wchar_t* progId, Factory factory,
                                     std::initializer_list<CATID> categories)
    : classId_(classId) {
  Registry& all = registry();
  const std::lock_guard lock(all.mutex);
  // The newest registration wins and the one before it is set aside. After A, B and C register one
  // id, C is current and A, B are covered; when C ends, B is current again.
  if (const auto known = all.classes.find(classId); known != all.classes.end())
    all.covered.emplace_back(classId, known->second);
  all.classes[classId] = {progId ? progId : L"", factory, this};
  for (const CATID& category : categories) {
    // A class registered again keeps its first place in the category and is not listed twice.
    if (std::ranges::find(all.categories, std::pair(category, classId)) == all.categories.end())
      all.categories.emplace_back(category, classId);
  }
}

ClassRegistration::~ClassRegistration() {
  Registry& all = registry();
  const std::lock_guard lock(all.mutex);
  std::erase_if(all.covered, [this](const auto& each) { return each.second.by == this; });
  const auto current = all.classes.find(classId_);
  // A registration that was covered has nothing more to undo: the current entry belongs to
  // another.
  if (current == all.classes.end() || current->second.by != this) return;
  const auto before = std::find_if(all.covered.rbegin(), all.covered.rend(),
                                   [this](const auto& each) { return each.first == classId_; });
  if (before != all.covered.rend()) {
    current->second = before->second;
    // Turns the reverse iterator into a forward one to the same element; base() alone would point
    // one past it.
    all.covered.erase(std::next(before).base());
    return;
  }
  all.classes.erase(current);
  // Reached when no registration of the class is left; until then its category entries stay.
  std::erase_if(all.categories, [this](const auto& entry) { return entry.second == classId_; });
}

HRESULT KelCreateInstance(REFCLSID classId, IUnknown* outer, DWORD, REFIID id, void** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (outer) return CLASS_E_NOAGGREGATION;
  const auto factory = findClass([&](Registry& all) -> ClassRegistration::Factory {
    const auto found = all.classes.find(classId);
    return found == all.classes.end() ? nullptr : found->second.factory;
  });
  return factory ? factory(id, out) : REGDB_E_CLASSNOTREG;
}

HRESULT OleRun(IUnknown* object) { return object ? S_OK : E_POINTER; }

HRESULT ProgIDFromCLSID(REFCLSID classId, wchar_t** progId) {
  if (!progId) return E_POINTER;
  *progId = findClass([&](Registry& all) -> wchar_t* {
    const auto found = all.classes.find(classId);
    // Copied under the lock, since the registration may end right after. wcsdup allocates with
    // malloc, which matches the free in CoTaskMemFree. A class without a name is answered like an
    // unknown one.
    return found == all.classes.end() || found->second.progId.empty() ? nullptr
                                                                      : wcsdup(found->second.progId.c_str());
  });
  return *progId ? S_OK : REGDB_E_CLASSNOTREG;
}

HRESULT CLSIDFromProgID(const wchar_t* progId, CLSID* classId) {
  if (!progId || !classId) return E_POINTER;
  *classId = CLSID_NULL;
  return findClass([&](Registry& all) {
    for (const auto& [id, entry] : all.classes) {
      // Nameless classes are skipped, so an empty text finds nothing.
      if (!entry.progId.empty() && equalNoCase(entry.progId, progId)) {
        *classId = id;
        return true;
      }
    }
    return false;
  })
             ? S_OK
             : REGDB_E_CLASSNOTREG;
}

std::vector<CLSID> registeredClasses() {
  Registry& all = registry();
  // Must come before the lock, which it takes itself.
  loadMoreClasses();
  const std::lock_guard lock(all.mutex);
  std::vector<CLSID> ids;
  for (const auto& [id, entry] : all.classes) ids.push_back(id);
  // Makes the answer independent of the hash order. Bytes are compared as they lie in memory, so
  // on a little-endian machine Data1 0x100 sorts before 0x1.
  std::sort(ids.begin(), ids.end(), [](REFCLSID a, REFCLSID b) { return std::memcmp(&a, &b, sizeof a) < 0; });
  return ids;
}

void CoTaskMemFree(void* memory) { std::free(memory); }

CategoryMgr::CategoryMgr(CATID category) {
  Registry& all = registry();
  std::call_once(all.componentsLoaded, loadComponents);
  const std::lock_guard lock(all.mutex);
  // A snapshot: classes registered later do not appear in this enumeration.
  for (const auto& [listed, classId] : all.categories) {
    if (listed == category) classes_.push_back(classId);
  }
}

bool CategoryMgr::CreateNext(REFIID id, void** out) {
  if (!out) return false;
  *out = nullptr;
  while (next_ < classes_.size()) {
    // The position moves on before the attempt, so a class that fails is skipped and not tried
    // again.
    if (SUCCEEDED(KelCreateInstance(classes_[next_++], nullptr, CLSCTX_SERVER, id, out))) return true;
  }
  return false;
}

}  // namespace qiro
