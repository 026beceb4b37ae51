// Raster catalogs as outputs, and rasters as their rows.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/cells.h"
#include "platform/raster/rasterworkspace.h"
#include "qiro/outputs/outputs.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/outputnames.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/output/fieldrecords.h"
#include "src/toolbase/raster/rastersettings.h"
#include "src/toolbase/raster/rastershape.h"

namespace qiro {
namespace {

using namespace outputs;

enum : std::int32_t { kCatalogKind = 3, kClipFailed = 964 };
constexpr HRESULT kTwoBitRaster = detail::code(0x80041020);

bool isKnown(ISpatialReference* reference) {
  // Starts as unknown, so a missing reference, a failed call and an unknown system all count as
  // not known.
  VARIANT_BOOL unknown = VARIANT_TRUE;
  return reference && SUCCEEDED(reference->get_IsUnknown(&unknown)) && !unknown;
}

// One missing cell, which stands for a raster until somebody writes its cells.
ComPtr<IRaster> emptyRaster(std::int32_t bands, rstPixelType type, ISpatialReference* reference,
                            IRasterStorageDef* storage) {
  raster::Layout layout;
  ComPtr<IPoint> origin;
  ComPtr<IPnt> cell;
  layout.grid.columns = layout.grid.rows = 1;
  // The origin of the storage is the upper left corner, hence xMin and yMax. Without storage, or
  // where it has no origin or cell size, the layout keeps its own values.
  if (storage && SUCCEEDED(storage->get_Origin(origin.out())) && origin)
    origin->QueryCoords(&layout.grid.xMin, &layout.grid.yMax);
  if (storage && SUCCEEDED(storage->get_CellSize(cell.out())) && cell)
    cell->get_X(&layout.grid.cellX), cell->get_Y(&layout.grid.cellY);
  layout.system = coordinateSystemOf(reference);
  // A raster needs a band, so a count of 0 or less becomes 1.
  layout.bands = std::max(bands, 1);
  auto raster = rasterOf(std::make_shared<raster::MissingCells>(layout));
  // Null tells the caller that the pixel type was not accepted.
  return FAILED(query<IRasterProps>(raster)->put_PixelType(type)) ? nullptr : raster;
}

// Where the workspace keeps coordinates exactly, those of an old reference are kept so too.
HRESULT makePrecise(const ComPtr<IGeometryDef>& definition, IWorkspace* workspace) {
  ComPtr<ISpatialReference> reference;
  // Stays true without a reference, or with one that has no precision to ask for, and the
  // definition is then left as it is.
  VARIANT_BOOL isPrecise = VARIANT_TRUE;
  definition->get_SpatialReference(reference.out());
  if (const auto given = query<ISpatialReferencePrecision>(reference)) given->get_IsHighPrecision(&isPrecise);
  if (isPrecise || !GPFunctionBase::GetDomainPrecision(query<IFeatureWorkspace>(workspace).get(), nullptr))
    return S_OK;
  // The copy keeps the change away from others that hold the same reference, such as the inputs it
  // may have come from.
  reference = cloneOf(reference);
  RETURN_IF_FAILED(query<ISpatialReferencePrecision>(reference)->put_IsHighPrecision(VARIANT_TRUE));
  return query<IGeometryDefEdit>(definition)->putref_SpatialReference(reference.get());
}

// The shape field of an output, with the settings of the call.
HRESULT prepareShape(IFields* fields, IGPUtilities& utilities, IGPEnvironmentManager* environments,
                     IArray* inputs, IWorkspace* workspace, const double (&grids)[3], String& name) {
  for (const ComPtr<IField>& field : fieldsIn(fields)) {
    // The first shape field is prepared and the loop ends with it; its name goes back to the
    // caller, who needs it to create the catalog.
    if (typeOf(field) != qiroFieldTypeGeometry) continue;
    ComPtr<IGeometryDef> definition;
    name = outputs::nameOf(field);
    field->get_GeometryDef(definition.out());
    // The definition is changed below, so a copy is worked on and put back into the field at the
    // end; a field without one gets a new one.
    definition = definition ? cloneOf(definition) : create<IGeometryDef>(CLSID_GeometryDef);
    utilities.PrepareGeometryDef(environments, inputs, grids[0], grids[1], grids[2], workspace,
                                 definition.get());
    // This has to follow PrepareGeometryDef, which may give the definition the reference that is
    // looked at here.
    RETURN_IF_FAILED(makePrecise(definition, workspace));
    return query<IFieldEdit>(field)->putref_GeometryDef(definition.get());
  }
  return reportError(E_INVALIDARG, L"The fields of the new raster catalog have no shape field.");
}

}  // namespace

HRESULT GPFunctionBase::CreateRasterCatalogFromString(IGPUtilities* utilities, const wchar_t* path,
                                                      GP_ATTRIBUTES mode, IArray* inputs,
                                                      IRasterCatalog** catalog,
                                                      IGPEnvironmentManager* environments, FieldMap& records,
                                                      const wchar_t* keyword, double grid1, double grid2,
                                                      double grid3) {
  if (!utilities || !path || !catalog) return E_POINTER;
  *catalog = nullptr;
  ComPtr<IName> name;
  ComPtr<IWorkspace> workspace;
  // The name, the workspace, the template and the fields are settled before CreateRasterCatalog is
  // called, so a refusal on the way there leaves no half-made catalog behind.
  RETURN_IF_FAILED(utilities->MakeRasterCatalogName(path, name.out()));
  const auto datasetName = query<IDatasetName>(name);
  if (!query<IRasterCatalogName>(name) || !datasetName) return E_FAIL;
  RETURN_IF_FAILED(openWorkspaceOf(datasetName.get(), workspace));
  BString given, rasterField;
  VARIANT_BOOL exists = VARIANT_FALSE;
  datasetName->get_Name(given.out());
  // The check for an existing name and the creation both use this table name, not the one given,
  // so that they speak of the same table.
  const String tableName = newTableName(workspace.get(), String(given.view()));
  // A workspace that cannot be asked for names skips this check, and a clash then shows when the
  // catalog is created.
  const auto names = query<IWorkspaceNames>(workspace);
  if (names && SUCCEEDED(names->NameExists(qiroDTAny, tableName, &exists)) && exists)
    return GP_E_OUTPUT_EXISTS;

  // The first input is the template: its raster field name is used for the new catalog, which is
  // why a call without a raster catalog among its inputs at that position fails.
  const auto first = elementAt<IRasterCatalog>(inputs, 0);
  const auto database = query<IRasterWorkspaceEx>(workspace);
  if (!first) return reportError(E_FAIL, L"A raster catalog is made from another one.");
  if (!database)
    return reportError(E_FAIL, L"'" + String(path).str() + L"' lies where no raster catalogs are kept.");
  RETURN_IF_FAILED(first->get_RasterFieldName(rasterField.out()));
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(GenerateFields(utilities, environments, mode, 0, nullptr, inputs, nullptr, nullptr,
                                  nullptr, datasetName.get(), nullptr, fields.out(), records, kCatalogKind,
                                  true));
  String shapeField;
  RETURN_IF_FAILED(prepareShape(fields.get(), *utilities, environments, inputs, workspace.get(),
                                {grid1, grid2, grid3}, shapeField));
  // A keyword from the caller goes before that of the environments; an empty one counts as none.
  const String configuration = keyword && *keyword ? String(keyword) : GetCONFIGKeyword(environments);
  return guardCreation(query<IGPErrorService>(utilities).get(), [&]() -> HRESULT {
    RETURN_IF_FAILED(database->CreateRasterCatalog(tableName, fields.get(), shapeField, rasterField.c_str(),
                                                   configuration, catalog));
    const auto made = query<IClass>(*catalog);
    // The records can point at real fields only now that the catalog exists, and the new names are
    // told from those records, so the order matters.
    pointAtFields(records, made.get(), OutputIs::made);
    tellNewNames(records, made.get(), inputs, path);
    return S_OK;
  });
}

HRESULT GPFunctionBase::CreateRasterDatasetWithinCatalog(IRasterCatalog* catalog, std::int32_t rowId,
                                                         const wchar_t* name, std::int32_t bandCount,
                                                         rstPixelType pixelType, IRasterStorageDef* storage,
                                                         const wchar_t*, IRasterDef* rasterDef, IGeometryDef*,
                                                         IRasterDataset** dataset) {
  if (!catalog || !dataset) return E_POINTER;
  ComPtr<ISpatialReference> reference;
  if (rasterDef) rasterDef->get_SpatialReference(reference.out());
  // The reference of the raster definition wins if it is known. Otherwise that of the catalog is
  // used and also written into the caller's definition, which is thus changed by this call.
  if (!isKnown(reference.get())) {
    RETURN_IF_FAILED(catalog->get_RasterSpatialReference(reference.out()));
    if (rasterDef) rasterDef->putref_SpatialReference(reference.get());
  }
  const auto empty = emptyRaster(bandCount, pixelType, reference.get(), storage);
  // The row gets a raster of one missing cell, with the bands and pixel type asked for; the real
  // cells are left for the caller to write through the dataset.
  return empty ? putCatalogItem({catalog, rowId, name, empty.get(), storage}, dataset) : E_INVALIDARG;
}

HRESULT GPFunctionBase::CreateRasterDatasetWithinCatalog(const wchar_t* name, IRasterCatalog* catalog,
                                                         std::int32_t bandCount, rstPixelType pixelType,
                                                         IRasterStorageDef* storage, const wchar_t* keyword,
                                                         IRasterDef* rasterDef, IGeometryDef* geometryDef,
                                                         IRasterDataset** dataset) {
  // There is no row id to pass on here, so -1 goes in its place, as it does when
  // LoadRasterDatasetIntoCatalog adds an item.
  return CreateRasterDatasetWithinCatalog(catalog, -1, name, bandCount, pixelType, storage, keyword,
                                          rasterDef, geometryDef, dataset);
}

HRESULT GPFunctionBase::ReplaceRasterDatasetInCatalog(IGPUtilities*, IRasterCatalog* catalog,
                                                      std::int32_t rowId, const wchar_t* name,
                                                      IRaster* raster, const wchar_t* keyword, bool eightBit,
                                                      bool colorMapToRgb, IGPEnvironmentManager* environments,
                                                      IRasterDataset** dataset, bool) {
  // The given raster serves as a pattern for bands, pixel type and reference. Its cells are not
  // copied here; the dataset that comes back holds a missing cell.
  raster::RasterShape shape;
  RETURN_IF_FAILED(raster::readShape(raster, shape));
  // Asked before eightBit can change the type, so a two-bit raster is refused with either setting.
  if (shape.type == PixelU2) return kTwoBitRaster;
  if (eightBit) shape.type = PixelU8;
  // A raster with one band and a color map becomes three bands of eight bits, one each for red,
  // green and blue. Without a color map the flag has no effect.
  if (colorMapToRgb && shape.hasColors) shape.bands = 3, shape.type = PixelU8;
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  const auto definition = create<IRasterDef>(CLSID_RasterDef);
  if (!storage || !definition) return E_FAIL;
  ApplyRasterGDBEnvironmentToRasterStorageDef(environments, storage.get());
  // The compression is tested against the type that will be stored, so this must come after the
  // changes to the type above.
  RETURN_IF_FAILED(TestRasterGDBCompression(storage.get(), shape.type));
  definition->putref_SpatialReference(shape.reference.get());
  // Null outputs are refused in this call, so the dataset can be used without a check below.
  RETURN_IF_FAILED(CreateRasterDatasetWithinCatalog(catalog, rowId, name, shape.bands, shape.type,
                                                    storage.get(), keyword, definition.get(), nullptr,
                                                    dataset));
  // The catalog's reference stands in for an unknown one alone.
  ComPtr<ISpatialReference> made;
  const auto place = query<IGeoDataset>(*dataset);
  const auto edit = query<IDatasetSchemaEdit>(*dataset);
  // Nothing is altered when the source reference is unknown, when the dataset does not tell its
  // own, or when both are the same already. A failure to alter it does not fail the call, as the
  // dataset exists by then.
  if (isKnown(shape.reference.get()) && place && edit && SUCCEEDED(place->get_SpatialReference(made.out())) &&
      !GEOUTIL_IsSameSpatialReference(made.get(), shape.reference.get()))
    edit->AlterSpatialReference(shape.reference.get());
  return S_OK;
}

HRESULT GPFunctionBase::LoadRasterDatasetIntoCatalog(IGPUtilities* utilities, IRasterDataset* source,
                                                     IRasterCatalog* catalog, String name,
                                                     const wchar_t* path,
                                                     IGPEnvironmentManager* environments) {
  if (!utilities || !source || !catalog) return E_POINTER;
  // Without a path there is no name to test, and the raster is loaded.
  bool isFree = true;
  // IsNameFree may throw; answer turns that into a result code, which ends the call before the
  // raster is opened.
  if (path && *path) RETURN_IF_FAILED(answer([&] { isFree = IsNameFree(utilities, path); }));
  if (!isFree) return reportError(E_FAIL, L"'" + String(path).str() + L"' exists already.");
  ComPtr<IRaster> raster;
  RETURN_IF_FAILED(source->CreateFullRaster(raster.out()));
  // The raster is cut to the area of interest of the environments before it is stored; if that
  // fails, nothing is put into the catalog.
  if (FAILED(SetClipArea(raster.get(), GetAOI(environments, nullptr).get(), nullptr, nullptr)))
    return raster::reportCode(kClipFailed);

  const auto properties = query<IRasterProps>(raster);
  const auto storage = create<IRasterStorageDef>(CLSID_RasterStorageDef);
  ComPtr<IRasterDef> definition;
  ComPtr<ISpatialReference> reference;
  ComPtr<IRasterDataset> stored;
  // A catalog that does not tell whether it is managed is treated as managed.
  VARIANT_BOOL managed = VARIANT_TRUE;
  rstPixelType type = PixelUnknown;
  RETURN_IF_FAILED(catalog->get_RasterDef(definition.out()));
  definition->get_SpatialReference(reference.out());
  definition->get_IsManaged(&managed);
  // A known reference of the catalog is set on the raster; otherwise the raster keeps its own.
  if (isKnown(reference.get())) RETURN_IF_FAILED(properties->putref_SpatialReference(reference.get()));
  ApplyRasterGDBEnvironmentToRasterStorageDef(environments, storage.get());
  RETURN_IF_FAILED(properties->get_PixelType(&type));
  RETURN_IF_FAILED(TestRasterGDBCompression(storage.get(), type));
  // An empty name stands for the source dataset's own name.
  if (name.IsEmpty()) {
    BString own;
    query<IDataset>(source)->get_Name(own.out());
    name = String(own.view());
  }
  // A managed catalog takes the raster with the clip and the reference set above. An unmanaged one
  // gets the source dataset itself, which those settings do not touch.
  IUnknown* const content = managed ? static_cast<IUnknown*>(raster.get()) : source;
  return putCatalogItem({catalog, -1, name, content, storage.get()}, stored.out());
}

HRESULT GPFunctionBase::ParsingRCRDSName(IRasterCatalog* catalog, String& name, String& second,
                                         std::int32_t* objectId, String& itemName, IRow** row) {
  return ParsingRcRdsNames(catalog, name, second, objectId, itemName, row);
}

}  // namespace qiro
