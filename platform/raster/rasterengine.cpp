/*
 * Loads the raster library at the first call of `engine` and answers simple questions about a
 * source from its layout or file object.
 */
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

// Wanted cells 10 wide from 0 to 100 are tested from 5 to 95, so a source ending at 96 suffices.
// Differing systems give false; an unknown one counts as equal.
bool reaches(const Layout& source, const Layout& wanted) {
  WKSEnvelope centres = wanted.grid.extent();
  centres.Expand(-wanted.grid.cellX / 2, -wanted.grid.cellY / 2, false);
  const bool isProjected = source.system && wanted.system && !source.system->sameAs(*wanted.system);
  return !isProjected && source.grid.extent().Contains(centres);
}

const Layout& outlineOf(const CellSource& source) {
  const auto* const file = dynamic_cast<const RasterFile*>(&source);
  return file ? file->outline() : source.layout();
}

bool isMasked(const CellSource& source) {
  const auto* const file = dynamic_cast<const RasterFile*>(&source);
  return file && file->hasMask();
}

// Threads that come first together load it once; after a throw the next call tries again.
Engine& engine() {
  static Engine& loaded = load();
  return loaded;
}

}  // namespace qiro::raster
