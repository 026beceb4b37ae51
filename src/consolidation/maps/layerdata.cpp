/*
 * Answers with a copy of the dataset in the package, unless the run is swizzling: then a clone of
 * its name is led to another workspace and opened, and where that yields no dataset the given one
 * is kept.
 */
#include "src/consolidation/maps/layerdata.h"

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "src/consolidation/swizzle.h"

namespace qiro::consolidation {

Packed dataFor(PackageRun& run, const ComPtr<IDataset>& dataset) {
  if (!run.stores.swizzling) return copyData(run, dataset);
  const KeptError quiet;
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  check(dataset->get_FullName(name.out()));
  name = cloneOf(name);  // others may have it too
  const bool isThere = name && swizzleWorkspace(run, name.get(), true) && SUCCEEDED(name->Open(opened.out()));
  const auto found = isThere ? query<IDataset>(opened) : nullptr;
  return found ? Packed{found, false} : Packed{dataset, true};
}

}  // namespace qiro::consolidation
