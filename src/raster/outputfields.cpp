// Outputs as their elements describe them: cells, fields, and after the run what was really written.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/shape.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

// Describes outputs through their data elements. The band methods take reference, extent and cell
// size from m_outputEnvironment, so that must be filled before they have anything to give. The
// field methods build on CreateField: some hand a table a whole new set, while AddBasicFCFields
// adds to the collection of its caller. AssignDatasetProps instead reads a dataset that exists,
// and lets it fill the element.
HRESULT GPRasterFuncBase::AssignDatasetProps(IDataset* dataset, IDataElement* element, VARIANT_BOOL) {
  if (!dataset || !element) return E_POINTER;
  const auto options = create<IDataElementOptions>(CLSID_DataElementOptions);
  const auto builder = create<IDataElementBuilder>(CLSID_DataElementBuilder);
  // The path is read before the element is filled and put back afterwards, so the element keeps
  // the path it came with, whatever the builder writes there.
  const String path = pathOf(element);
  if (!builder) return E_FAIL;
  if (options) options->put_Depth(-1), options->put_FullProperties(VARIANT_TRUE);
  builder->FillDataElement(dataset, options.get(), element);
  element->put_CatalogPath(path);
  const auto copier = create<IRasterPropertyCopier>(CLSID_RasterPropertyCopier);
  // Only bands and raster datasets need the copier, so its absence is a failure for them alone;
  // other elements are done once they are filled.
  if (const auto band = query<IDERasterBand>(element))
    return copier ? copier->CopyBandProperties(query<IRasterBand>(dataset).get(), band.get()) : E_FAIL;
  if (const auto raster = query<IDERasterDataset>(element))
    return copier ? copier->CopyDatasetProperties(dataset, raster.get()) : E_FAIL;
  return S_OK;
}

HRESULT GPRasterFuncBase::SetOutputBandSpatial(IDERasterBand* band) {
  const auto place = query<IDEGeoDataset>(band);
  const auto reader = query<IAnalysisEnvironmentReader>(m_outputEnvironment);
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  std::int32_t kind = 0;
  double size = 0;
  // A band without a place, or a missing environment, is no error: the band stays as it is.
  if (!place || !reader) return S_OK;
  reader->get_OutSpatialReference(reference.out());
  m_outputEnvironment->GetExtent(&kind, extent.out());
  m_outputEnvironment->GetCellSize(&kind, &size);
  // Each property is set only if the environment has a valid one; otherwise the band keeps its
  // own.
  if (GEOUTIL_IsValidSpatialReference(reference.get())) place->putref_SpatialReference(reference.get());
  if (GEOUTIL_IsValidExtent(extent.get())) place->putref_Extent(extent.get());
  // Cells are square: one size serves both directions.
  if (size > 0) band->put_CellSizeX(size), band->put_CellSizeY(size);
  if (const auto grid = cellsOfEnvironment(m_outputEnvironment.get()))
    band->put_Height(grid->rows), band->put_Width(grid->columns);
  return S_OK;
}

HRESULT GPRasterFuncBase::AjdustDEBandSpatial(IDERasterBand* band, OutputParamExtra* extra, IArray*) {
  // The bands of these two tools keep the cells they have instead of taking those of the
  // environment. Without extra no tool is known, and the environment applies.
  const bool keepsOwn = extra && isOneOf(extra->toolName, {L"CompositeBands", L"MakeRasterLayer"});
  return keepsOwn || SetOutputBandSpatial(band) == S_OK ? S_OK : S_FALSE;
}

HRESULT GPRasterFuncBase::CreateField(const wchar_t* name, qiroFieldType type, IField** field,
                                      VARIANT_BOOL notNullable) {
  if (!field) return E_POINTER;
  *field = nullptr;
  const auto made = create<IFieldEdit>(CLSID_Field);
  if (!made) return E_FAIL;
  made->put_Name(name);
  made->put_Type(type);
  // A field that must not be null is also marked as required.
  if (notNullable) made->put_IsNullable(VARIANT_FALSE), made->put_Required(VARIANT_TRUE);
  return query<IField>(made).copyTo(field);
}

// Fields made here are required and not nullable; one that may be null has to come from
// CreateField directly.
HRESULT GPRasterFuncBase::addField(IFieldsEdit* fields, const wchar_t* name, qiroFieldType type) {
  ComPtr<IField> field;
  RETURN_IF_FAILED(CreateField(name, type, field.out(), VARIANT_TRUE));
  return fields->AddField(field.get());
}

HRESULT GPRasterFuncBase::AddVCFields(IDETable* table) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  if (!table || !fields) return E_POINTER;
  addField(fields.get(), L"VALUE", qiroFieldTypeInteger);
  addField(fields.get(), L"COUNT", qiroFieldTypeInteger);
  // The two fields replace the whole set of the table; they are not added to it.
  return table->putref_Fields(query<IFields>(fields).get());
}

// S_OK with a null field means that there is no text field, so callers must test the field and not
// only the result.
HRESULT GPRasterFuncBase::GetStringField(std::int32_t index, IArray* values, IField** field) {
  if (!field) return E_POINTER;
  *field = nullptr;
  ComPtr<IGPValue> value;
  UnpackGPValue(values, index, nullptr, value.out());
  // A value that is itself a field decides alone: one of another type gives null, and no layer is
  // asked.
  if (const auto own = query<IField>(value)) {
    qiroFieldType type = qiroFieldTypeUnknown;
    own->get_Type(&type);
    return type == qiroFieldTypeString ? own.copyTo(field) : S_OK;
  }
  BString name;
  ComPtr<IField> found;
  const auto layer = layerOf<IGPRasterLayer>(value.get());
  if (!layer || FAILED(layer->get_Field(name.out())) || name.IsEmpty()) return S_OK;
  RETURN_IF_FAILED(query<IGPUtilitiesData>(m_utilities)->FindField(value.get(), name, found.out()));
  return found.copyTo(field);
}

HRESULT GPRasterFuncBase::AddExtraFields(IDETable* table, OutputParamExtra* extra, IArray* values) {
  if (!table || !extra) return E_POINTER;
  ComPtr<IFields> fields;
  RETURN_IF_FAILED(table->get_Fields(fields.out()));
  // Fields are added to a clone, and the table gets it only at the end: if an addition fails, the
  // table still has its old set.
  const auto edited = fields ? query<IFieldsEdit>(cloneOf(fields)) : create<IFieldsEdit>(CLSID_Fields);
  if (!edited) return E_FAIL;
  // This entry counts parameters from one, and zero means none: 3 leads to index 2 in values.
  const std::int32_t textParameter = extra->precisionDigits[3];
  ComPtr<IField> text;
  if (textParameter > 0) GetStringField(textParameter - 1, values, text.out());
  if (text) RETURN_IF_FAILED(edited->AddField(text.get()));
  for (const auto& field : elementsOf<IField>(extra->extraFields)) {
    if (field) RETURN_IF_FAILED(edited->AddField(field.get()));
  }
  return table->putref_Fields(query<IFields>(edited).get());
}

// Adds the shape, then the object ID, then length and area where the workspace keeps them. What
// was added before a failure stays in the collection.
HRESULT GPRasterFuncBase::AddBasicFCFields(IFieldsEdit* fields, qiroGeometryType shapeType, IName* workspace,
                                           const String& extension, ISpatialReference* reference,
                                           OutputParamExtra*, IArray*) {
  // What the fields are called that every feature class has; null for those that a workspace does not keep.
  struct FeatureFields {
    GPRA_WSF_ENUM workspace;
    const wchar_t *objectId, *length, *area;
  };
  static constexpr FeatureFields kFields[] = {
      {GPRA_WSF_SHAPEFILE, L"FID", nullptr, nullptr},
      {GPRA_WSF_COVERAGE, L"FID", L"Length", L"Area"},
      {GPRA_WSF_PGDB, L"OBJECTID", L"Shape_Length", L"Shape_Area"},
      {GPRA_WSF_FILEGDB, L"OBJECTID", L"Shape_Length", L"Shape_Area"},
      {GPRA_WSF_PLD, L"OBJECTID", L"Shape.Len", L"Shape.Area"},
      {GPRA_WSF_OTHER, L"OBJECTID", nullptr, nullptr},  // GeoPackages and memory
  };
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  ComPtr<IField> shape;
  if (!fields) return E_POINTER;
  if (!definition) return E_FAIL;
  definition->put_GeometryType(shapeType);
  definition->put_GridCount(1);
  definition->put_GridSize(0, 1000);
  // Outputs are flat: neither measures nor heights are taken over, whatever the inputs have.
  definition->put_HasM(VARIANT_FALSE);
  definition->put_HasZ(VARIANT_FALSE);
  definition->putref_SpatialReference(reference);
  RETURN_IF_FAILED(CreateField(L"Shape", qiroFieldTypeGeometry, shape.out(), VARIANT_TRUE));
  query<IFieldEdit>(shape)->putref_GeometryDef(query<IGeometryDef>(definition).get());
  RETURN_IF_FAILED(fields->AddField(shape.get()));

  const GPRA_WSF_ENUM kind = GetFCWorkspaceFactoryEnum(workspace, extension);
  const auto* const names =
      std::ranges::find_if(kFields, [&](const FeatureFields& one) { return one.workspace == kind; });
  // A kind outside the table has no names to use. GPRA_WSF_OTHER is accepted only with a
  // workspace, as without one it tells nothing about the place.
  if (names == std::end(kFields) || (kind == GPRA_WSF_OTHER && !workspace)) return E_FAIL;
  RETURN_IF_FAILED(addField(fields, names->objectId, qiroFieldTypeOID));
  // A shapefile ends here with Shape and FID for any type of geometry, and points end here
  // everywhere.
  if (!names->length || shapeType == qiroGeometryPoint) return S_OK;
  // Where lengths are kept, only lines and polygons go on; a multipoint is refused here, although
  // a shapefile takes it.
  if (shapeType != qiroGeometryPolyline && shapeType != qiroGeometryPolygon) return E_FAIL;
  RETURN_IF_FAILED(addField(fields, names->length, qiroFieldTypeDouble));
  // In a file geodatabase a line thus gets Shape, OBJECTID and Shape_Length, and a polygon
  // Shape_Area as well.
  return shapeType == qiroGeometryPolygon ? addField(fields, names->area, qiroFieldTypeDouble) : S_OK;
}

}  // namespace qiro
