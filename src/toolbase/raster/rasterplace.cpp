/*
 * Works out where a new raster goes and what it takes over from an existing one. findPlace turns a
 * path into a RasterPlace, and isTaken reads the workspace, name and catalog from it, so it needs
 * a place that findPlace has filled. readShape collects the properties of a raster and asks
 * hasColorMap for the last of them. reportCode stands apart and passes a message code to the error
 * service.
 */
#include "src/toolbase/raster/rasterplace.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/rasterstore.h"
#include "platform/text/catalogpath.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/raster/rastersettings.h"

namespace qiro::raster {

namespace {

// Null means that no raster catalog is at the path, whether the name is not found, is not a
// dataset's, does not open or opens as something else. findPlace takes this as the ordinary case
// of a raster that stands alone.
ComPtr<IRasterCatalog> catalogAt(IGPUtilities& utilities, const String& path) {
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  if (FAILED(utilities.GetNameForPath(path, name.out())) || !name || !query<IDatasetName>(name))
    return nullptr;
  return SUCCEEDED(name->Open(opened.out())) ? query<IRasterCatalog>(opened) : nullptr;
}

bool isRowOf(IRasterCatalog* catalog, String name) {
  String second, itemName;
  std::int32_t rowId = -1;
  ComPtr<IRow> row;
  const KeptError quiet;
  // Both are needed: a result of 0 and a row that was really handed out.
  return ParsingRcRdsNames(catalog, name, second, &rowId, itemName, row.out()) == 0 && row;
}

}  // namespace

// Fills the place step by step, so after a failure it may hold a workspace without a name. Use it
// only when the result is S_OK.
HRESULT findPlace(IGPUtilities* utilities, const wchar_t* path, RasterPlace& place) {
  if (!utilities || !path) return E_POINTER;
  ComPtr<IName> name;
  RETURN_IF_FAILED(utilities->MakeRasterDatasetName(path, name.out()));
  RETURN_IF_FAILED(outputs::openWorkspaceOf(query<IDatasetName>(name).get(), place.workspace));
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  RETURN_IF_FAILED(place.workspace->get_Type(&type));
  place.inMemory = type == qiroInMemoryWorkspace;
  // A workspace counts as a geodatabase when it offers ISQLSyntax. The memory test comes first, so
  // inMemory and inDatabase are never both true.
  place.inDatabase = !place.inMemory && query<ISQLSyntax>(place.workspace);
  place.name = GPCatalogPath(path).GetFile();
  // The part of the path before the last name may itself be a catalog. In a path that ends in
  // images\north, images is looked up, and north would become a row of it.
  if (place.inDatabase) place.catalog = catalogAt(*utilities, GPCatalogPath(path).GetPath());
  // A row of a catalog keeps its name as given; only a raster that gets its own table has its name
  // cut to the table part.
  if (place.inDatabase && !place.catalog) place.name = outputs::tablePart(place.workspace.get(), place.name);
  return S_OK;
}

// In a catalog only its rows matter. Elsewhere the name is looked up among datasets of any type,
// so a table of the same name also takes it.
bool isTaken(const RasterPlace& place, const String& format) {
  if (place.catalog) return isRowOf(place.catalog.get(), place.name);
  const auto names = query<IWorkspaceNames>(place.workspace);
  const auto holder = query<IRasterStoreHolder>(place.workspace);
  const RasterFormat* const known = rasterFormat(format.view());
  std::wstring name = place.name.str();
  const KeptError quiet;  // a name that cannot be is told when the raster is made
  // The format can change the name that the raster ends up with, so the final name is the one to
  // look for. Without a store or a known format the plain name is used.
  if (holder && known) answer([&] { name = holder->rasters().finalName(name, *known); });
  VARIANT_BOOL exists = VARIANT_FALSE;
  // A lookup that fails counts as a free name.
  return names && SUCCEEDED(names->NameExists(qiroDTAny, name.c_str(), &exists)) && exists;
}

// A null raster and a raster without a colour map both answer VARIANT_FALSE.
VARIANT_BOOL hasColorMap(IRaster* raster) {
  ComPtr<IRasterColorMap> colors;
  return raster && SUCCEEDED(raster->get_ColorMap(colors.out())) && colors ? VARIANT_TRUE : VARIANT_FALSE;
}

// Stops at the first property that fails and leaves the later ones at their earlier values, so the
// shape is complete only with S_OK.
HRESULT readShape(IRaster* raster, RasterShape& shape) {
  const auto properties = query<IRasterProps>(raster);
  const auto bands = query<IRasterBandCollection>(raster);
  ComPtr<IPnt> cell;
  if (!properties || !bands) return E_POINTER;
  RETURN_IF_FAILED(properties->get_Extent(shape.extent.out()));
  RETURN_IF_FAILED(properties->get_SpatialReference(shape.reference.out()));
  RETURN_IF_FAILED(properties->get_MeanCellSize(cell.out()));
  RETURN_IF_FAILED(properties->get_Width(&shape.columns));
  RETURN_IF_FAILED(properties->get_Height(&shape.rows));
  RETURN_IF_FAILED(properties->get_PixelType(&shape.type));
  RETURN_IF_FAILED(bands->get_Count(&shape.bands));
  cell->get_X(&shape.cellX);
  cell->get_Y(&shape.cellY);
  // Needs the extent read above; box is the same extent as plain numbers.
  shape.box = envelopeOf(shape.extent.get());
  shape.hasColors = hasColorMap(raster);
  return S_OK;
}

// E_FAIL is answered when the error service itself cannot be created, and no text is left then.
HRESULT reportCode(std::int32_t code) {
  const auto errors = create<IGPErrorService>(CLSID_GPErrorService);
  return errors ? errors->ReportByCode(qiroGPMessageTypeError, code) : E_FAIL;
}

}  // namespace qiro::raster
