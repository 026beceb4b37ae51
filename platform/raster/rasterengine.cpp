#include "platform/raster/rasterengine.h"

#include "platform/com/answer.h"
#include "platform/os/module.h"

namespace qiro::raster {
namespace {

Engine& load() {
  std::wstring reason;
  const auto make = reinterpret_cast<MakeEngine>(functionBeside(L"rasterengine.so", kMakeEngine, reason));
  if (!make) throw Failure{TYPE_E_CANTLOADLIBRARY, L"Rasters cannot be opened: " + reason};
  return *make();  // it stays for as long as the process runs
}

}  // namespace

Engine& engine() {
  static Engine& loaded = load();
  return loaded;
}

}  // namespace qiro::raster
