/*
 * Decides whether an existing dataset may give way to an output, and whether somebody still uses
 * it. The answers come from the interfaces that the objects offer, and the functions keep no state
 * between calls.
 */
#include "src/toolbase/replaceable.h"

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro {

bool mayReplace(IDataElement& output, IUnknown* existing) {
  if (query<IDETable>(&output)) return query<ITable>(existing) != nullptr;
  if (query<IDERasterDataset>(&output)) return query<IRasterDataset>(existing) != nullptr;
  if (query<IDEWorkspace>(&output) || query<IDEFolder>(&output)) return true;
  // Outputs of other kinds are refused a workspace, a container of datasets, and a file name whose
  // path turns out to be a directory.
  const auto file = query<IFileName>(existing);
  BString path;
  if (file) file->get_Path(path.out());
  return !query<IWorkspace>(existing) && !query<IDatasetContainer>(existing) &&
         !(file && FileSystemPath(path.c_str()).IsDirectory());
}

bool isInUse(IUnknown* dataset) {
  VARIANT_BOOL inUse = VARIANT_FALSE;
  const auto info = query<IDatasetEditInfo>(dataset);
  // A dataset that cannot tell, or fails to, counts as not in use.
  return info && SUCCEEDED(info->get_IsInUse(&inUse)) && inUse;
}

// Whoever has it alone for a moment is the only one.
HRESULT proveUnused(IGPUtilities& utilities, IUnknown* dataset) {
  VARIANT_BOOL wanted = VARIANT_FALSE;
  if (const auto options = query<IGPUtilitiesOptions>(&utilities))
    options->get_ExclusiveLockBeforeDelete(&wanted);
  // Without the option, or for a dataset that knows no schema locks, there is nothing to prove and
  // the answer is S_OK.
  const auto lock = wanted ? query<ISchemaLock>(dataset) : nullptr;
  if (!lock) return S_OK;
  RETURN_IF_FAILED(lock->ChangeSchemaLock(qiroExclusiveSchemaLock));
  // Back to the shared lock, so that the test itself does not keep others out.
  return lock->ChangeSchemaLock(qiroSharedSchemaLock);
}

}  // namespace qiro
