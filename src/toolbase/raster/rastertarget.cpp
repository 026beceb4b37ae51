/*
 * Opens the place of a new raster and tells whether its name is still free. openTarget resolves
 * the path and keeps the Place in the target beside the workspace, name and catalog it found.
 * isTaken asks that Place again, so it needs a target that openTarget has filled.
 */
#include "src/toolbase/raster/rastertarget.h"

#include "platform/com/answer.h"
#include "platform/raster/rasterstore.h"
#include "src/outputs/workspaces.h"

namespace qiro::raster {

HRESULT openTarget(IGPUtilities* utilities, const wchar_t* path, RasterTarget& target) {
  if (!utilities || !path) return E_POINTER;
  BString current;
  utilities->get_CurrentWorkspace(current.out());
  // The current workspace goes along with the path so that a path that is not complete can be
  // resolved.
  const Place place = target.place = Place::at(path, current.c_str(), DataKind::raster);
  target.workspace = place.workspace();
  if (!target.workspace) {
    // lookedUp gets the chance to fail with a more exact reason; the general message follows only
    // if it does not.
    RETURN_IF_FAILED(answer([&] { place.lookedUp(); }));  // a server or a damaged file says what is wrong
    return reportError(E_FAIL, L"There is no place for a raster at '" + String(path).str() + L"'.");
  }
  target.inMemory = place.factory() == CLSID_InMemoryWorkspaceFactory;
  target.inDatabase = !target.inMemory && !place.isInFolder();
  target.name = place.name();
  return answer([&] {
    const Place holder = place.holder();
    // In a catalog the raster becomes a row and keeps its name. Elsewhere in a geodatabase it
    // needs a name that a new table can have.
    if (target.inDatabase && holder.kind() == DataKind::catalog)
      target.catalog = query<IRasterCatalog>(holder.open());
    else if (target.inDatabase)
      target.name = outputs::newTableName(target.workspace.get(), target.name);
  });
}

bool RasterTarget::isTaken(const String& format) const {
  const auto holder = query<IRasterStoreHolder>(workspace);
  const RasterFormat* const known = rasterFormat(format.view());
  std::wstring whole = place.name().str();
  const KeptError quiet;  // a name that cannot be is told when the raster is made
  // The format may change the name, and the changed one must be free. Rows of a catalog are looked
  // up by their plain name.
  if (holder && known && !catalog) answer([&] { whole = holder->rasters().finalName(whole, *known); });
  return !place.called(whole).isFree();
}

}  // namespace qiro::raster
