// Rasters in memory: files that the library below keeps for itself. They go with their workspace.
#include <atomic>
#include <map>
#include <mutex>

#include "platform/raster/rasterengine.h"
#include "platform/raster/rasterpart.h"

namespace qiro {
namespace {

// Maps names to paths, comparing names without regard to case. A raster comes in through two
// calls: begin hands out a path to write to, and keep enters that path under its name. Until then
// names and pathOf do not know it.
class RastersInMemory final : public RasterStore {
 public:
  ~RastersInMemory() override {
    for (const auto& [name, path] : paths_) drop(path);
  }

  std::vector<std::wstring> names() override {
    const std::lock_guard lock(mutex_);
    std::vector<std::wstring> found;
    for (const auto& [name, path] : paths_) found.push_back(name.str());
    return found;
  }
  std::wstring pathOf(std::wstring_view name) override {
    const std::lock_guard lock(mutex_);
    return find(name)->second;
  }
  // No path is used twice, so whoever reads an old raster is not disturbed.
  std::wstring begin(std::wstring_view, const RasterFormat&) override {
    // One counter serves all stores of the process, so no two of them hand out the same path. It
    // is atomic because begin takes no lock.
    static std::atomic<int> number = 0;
    return L"/vsimem/qiro/" + std::to_wstring(++number);
  }
  std::wstring keep(std::wstring_view name, const std::wstring& path) override {
    const std::lock_guard lock(mutex_);
    std::wstring& known = paths_[String(name)];
    // An empty path means that the line above has just made the entry; otherwise the raster that
    // had this name is replaced and its file goes.
    if (!known.empty()) drop(known);
    known = path;
    return std::wstring(name);
  }
  // Takes no lock itself: keep and remove call it while they hold the mutex, which one thread may
  // not take twice.
  void drop(const std::wstring& path) noexcept override {
    answer([&] { raster::engine().removeFromMemory(path); });
  }
  void remove(std::wstring_view name) override {
    const std::lock_guard lock(mutex_);
    const auto known = find(name);
    drop(known->second);
    paths_.erase(known);
  }
  std::wstring rename(std::wstring_view name, std::wstring_view newName) override {
    const std::lock_guard lock(mutex_);
    // A change of case only, such as 'dem' to 'DEM', finds its own entry here and must pass.
    if (paths_.contains(String(newName)) && !equalNoCase(name, newName))
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + std::wstring(newName) + L"' exists already."};
    // A key may change only while its node is out of the map. The insert then finds its place
    // free, as the check above ran under the same lock.
    auto known = paths_.extract(find(name));
    known.key() = String(newName);
    paths_.insert(std::move(known));
    return std::wstring(newName);
  }

 private:
  using Paths = std::map<String, std::wstring, LessNoCase>;
  Paths::iterator find(std::wstring_view name) {  // with the lock taken
    const auto known = paths_.find(String(name));
    if (known == paths_.end())
      throw Failure{STG_E_FILENOTFOUND, L"There is no raster '" + std::wstring(name) + L"' in memory."};
    return known;
  }

  std::mutex mutex_;
  Paths paths_;
};

}  // namespace

std::unique_ptr<RasterStore> rastersInMemory() { return std::make_unique<RastersInMemory>(); }

}  // namespace qiro
