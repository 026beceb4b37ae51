#include "platform/raster/rasterengine.h"

#include "platform/com/answer.h"
#include "platform/os/module.h"
#include "platform/text/filesystempath.h"

namespace qiro::raster {
namespace {

// Beside this library. Its name begins unlike those of components, which are all loaded to look for classes.
constexpr const wchar_t* kLibrary = L"rasterengine.so";

Engine& load() {
  FileSystemPath path(modulePath(moduleOf(reinterpret_cast<const void*>(&load))));
  path = path.GetPath();
  path.AppendFile(kLibrary);
  std::wstring reason;
  const auto make = reinterpret_cast<MakeEngine>(functionIn(loadModule(path.str(), &reason), kMakeEngine));
  if (!make) throw Failure{TYPE_E_CANTLOADLIBRARY, L"Rasters cannot be opened: " + reason};
  return *make();  // it stays for as long as the process runs
}

}  // namespace

Engine& engine() {
  static Engine& loaded = load();
  return loaded;
}

}  // namespace qiro::raster
