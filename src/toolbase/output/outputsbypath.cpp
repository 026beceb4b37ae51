// Outputs that a tool names by a path: new ones made, existing ones opened, both with field records.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/datatype.h"
#include "platform/raster/rastercatalog.h"
#include "platform/text/told.h"
#include "qiro/outputs/outputs.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/copying/copiedids.h"
#include "src/outputs/fieldlists.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/output/fieldrecords.h"

namespace qiro {
namespace {

using namespace outputs;
using FieldMap = GPFunctionBase::FieldMap;

// The kind goes through Sources::generate to GenerateFields, which uses its size for the fields
// and its sign for the cutting of names. None is 0, so a negated kind can be told from a plain
// one.
enum OutputKind : std::int32_t { kTable = 1, kFeatureClass = 2, kRasterCatalog = 3 };

// Where the fields of an output come from.
struct Sources {
  // The one member without a default; each place that builds a Sources has to give it.
  GP_ATTRIBUTES mode;
  // Stays 0, with no list, for outputs that are opened, since their functions take no listed
  // fields.
  std::int32_t listedCount = 0;
  const std::int32_t* listed = nullptr;
  IArray* inputs = nullptr;
  IArray* fieldInfos = nullptr;
  ITable* extra = nullptr;
  IGPFieldInfo* extraInfo = nullptr;
  // Filled only when an output is made; opened outputs leave it null.
  IFields* given = nullptr;

  // Given fields do not count as a source here. An output with nothing but given fields is still
  // anew, and takes its shape field and place on earth from them.
  bool isAnew() const { return qiro::countOf(inputs) == 0 && !extra; }
  // Appends to `records` and sets `fields`. The name of the output is needed because its workspace
  // decides which names are valid.
  HRESULT generate(IGPUtilities* utilities, IGPEnvironmentManager* environments, IDatasetName* output,
                   std::int32_t kind, bool keepRepresentations, FieldMap& records,
                   ComPtr<IFields>& fields) const {
    return GPFunctionBase::GenerateFields(utilities, environments, mode, listedCount, listed, inputs,
                                          fieldInfos, extra, extraInfo, output, given, fields.out(), records,
                                          kind, keepRepresentations);
  }
};

struct SpatialSettings {
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  VARIANT_BOOL hasM = VARIANT_FALSE, hasZ = VARIANT_FALSE;
  // These stay at -1 when the settings come from a given shape field, as only the reference and
  // the two flags are read there; the extent stays null then.
  double mMin = -1, mMax = -1, zMin = -1, zMax = -1;
};

// There are two sources: the definition of the given shape field when there are no input tables,
// and otherwise what the utilities derive from inputs and extra table. The first ends the function
// early, so the two are not mixed.
SpatialSettings settingsOf(IGPUtilities& utilities, const Sources& sources) {
  SpatialSettings found;
  const auto shape = sources.isAnew() ? shapeFieldIn(sources.given) : nullptr;
  if (const auto definition = told(shape, &IField::get_GeometryDef)) {
    definition->get_SpatialReference(found.reference.out());
    definition->get_HasZ(&found.hasZ), definition->get_HasM(&found.hasM);
    return found;
  }
  // The result is not passed on. What the call does not set keeps the defaults of SpatialSettings.
  utilities.DeriveSpatialSettings(sources.inputs, sources.extra, found.reference.out(), found.extent.out(),
                                  &found.hasM, &found.mMin, &found.mMax, &found.hasZ, &found.zMin,
                                  &found.zMax);
  return found;
}

// The test is to open the name. An open that fails for whatever reason counts as "not there",
// which is the expected case for a new output, so its error is kept from the caller's.
bool exists(IName* name) {
  ComPtr<IUnknown> opened;
  const KeptError quiet;
  return SUCCEEDED(name->Open(opened.out())) && opened;
}

// What a new feature class is to be, beside its fields and its place on earth.
struct NewFeatures {
  // The caller's own pointer. createFeatureClass tests it, sets it to null before any work, and
  // fills it through CreateFeatureClassFromNameEx.
  IFeatureClass** result;
  // 0 means that no kind was stated. That is refused only when there are no inputs and no shape
  // field among the given fields.
  qiroGeometryType geometryType;
  qiroFeatureType featureType;
  IGPEnvironmentManager* environments;
  const wchar_t* keyword;
  double grid1, grid2, grid3;
  // Used twice: for keeping representation fields when the fields are generated, and again when
  // the class is made.
  bool transferRepresentations;
  IGPValue* xyTolerance;
};

// `settle` answers the spatial settings; it is asked once the fields are known.
HRESULT createFeatureClass(IGPUtilities* utilities, const wchar_t* path, const Sources& sources,
                           const NewFeatures& wanted, FieldMap& records, const auto& settle) {
  // This test also covers `settle`, whose callers dereference the utilities without a test of
  // their own.
  if (!utilities || !path || !wanted.result) return E_POINTER;
  *wanted.result = nullptr;
  ComPtr<IName> name;
  // This makes only a name; nothing is created at the path yet.
  RETURN_IF_FAILED(utilities->MakeFeatureClassName(path, name.out()));
  const auto featuresName = query<IFeatureClassName>(name);
  if (!featuresName) return E_FAIL;
  // Tested before the fields are generated, so that a refused output leaves the records as they
  // were.
  if (exists(name.get())) return GP_E_OUTPUT_EXISTS;
  ComPtr<IFields> fields;
  // The target of these fields is the workspace in the new name, and the records are filled here,
  // before the class exists.
  RETURN_IF_FAILED(sources.generate(utilities, wanted.environments, query<IDatasetName>(name).get(),
                                    kFeatureClass, wanted.transferRepresentations, records, fields));
  // Without inputs there may be no shape field at all, and a feature class needs one. It is added
  // after generation, so it has no record. It carries no geometry definition: the kind of shapes
  // goes separately, as geometryType, to the call below.
  if (sources.isAnew() && !shapeFieldIn(fields.get())) {
    if (wanted.geometryType == 0)
      return reportError(E_INVALIDARG,
                         L"A new feature class without inputs needs a kind of shapes, or a shape field.");
    const auto shape = create<IFieldEdit>(CLSID_Field);
    shape->put_Name(L"Shape");
    shape->put_Type(qiroFieldTypeGeometry);
    RETURN_IF_FAILED(query<IFieldsEdit>(fields)->AddField(query<IField>(shape).get()));
  }
  // Asked only now, so that nothing is derived for an output that has already been refused.
  const SpatialSettings settings = settle();
  RETURN_IF_FAILED(GPFunctionBase::CreateFeatureClassFromNameEx(
      utilities, sources.inputs, sources.extra, fields.get(), wanted.geometryType, wanted.featureType,
      wanted.environments, featuresName.get(), wanted.result, records, settings.reference.get(),
      settings.extent.get(), settings.hasM, settings.mMin, settings.mMax, settings.hasZ, settings.zMin,
      settings.zMax, wanted.keyword, wanted.grid1, wanted.grid2, wanted.grid3, wanted.transferRepresentations,
      wanted.xyTolerance));
  // Needs the finished class, since that tells which names the fields really got. If this step
  // fails, the class has been made already and the caller's pointer still holds it.
  return answer([&] { tellNewNames(records, *wanted.result, sources.inputs, path); });
}

// Opens a path; a text that is none may still be the value of a data type, such as the name of a layer.
template <class T, class Decode>
HRESULT openExisting(IGPUtilities* utilities, const wchar_t* path, const wchar_t* dataType,
                     const Decode& decode, ComPtr<T>& dataset) {
  if (!utilities || !path) return E_POINTER;
  ComPtr<IUnknown> opened;
  HRESULT hr = utilities->OpenDatasetFromPath(path, opened.out());
  // A dataset of another sort gives null here, as one that did not open does; both go on to the
  // data type.
  if (dataset = query<T>(opened); dataset) return S_OK;
  // Something was opened, but of the wrong sort. Without this line the success code could be
  // returned with no dataset.
  if (SUCCEEDED(hr)) hr = E_FAIL;
  const auto type = dataTypeByName(dataType);
  ComPtr<IGPValue> value;
  // If the text is no value of the data type either, the answer is the failure from opening the
  // path, which tells the caller more about the path given.
  if (!type || FAILED(type->CreateValue(path, value.out())) || !value) return hr;
  hr = decode(value.get(), dataset);
  // From here on the answer is that of decoding. Success without a dataset becomes a failure, so a
  // caller that sees success can use `dataset`.
  return SUCCEEDED(hr) && !dataset ? E_FAIL : hr;
}

// The path is tried first and then the text as a feature layer. A path to a dataset that is no
// feature class takes the second way too.
HRESULT openFeatureClass(IGPUtilities* utilities, const wchar_t* path, ComPtr<IFeatureClass>& opened) {
  return openExisting(
      utilities, path, L"GPFeatureLayer",
      [&](IGPValue* value, ComPtr<IFeatureClass>& decoded) {
        // Decoding a layer also hands out its filter, which is dropped here. The caller gets the
        // feature class alone and learns nothing of a restriction on the layer.
        ComPtr<IQueryFilter> filter;
        return utilities->DecodeFeatureLayer(value, decoded.out(), filter.out());
      },
      opened);
}

// As for feature classes, with a table view as the second reading of the text.
HRESULT openTable(IGPUtilities* utilities, const wchar_t* path, ComPtr<ITable>& opened) {
  return openExisting(
      utilities, path, L"GPTableView",
      [&](IGPValue* value, ComPtr<ITable>& decoded) {
        // Received because the call hands it out, and then dropped, as for layers.
        ComPtr<IQueryFilter> filter;
        return utilities->DecodeTableView(value, decoded.out(), filter.out());
      },
      opened);
}

// Records for the fields of an output that is there already.
HRESULT mapFields(IGPUtilities* utilities, const Sources& sources, std::int32_t kind, IUnknown* output,
                  FieldMap& records) {
  const auto dataset = query<IDataset>(output);
  ComPtr<IName> name;
  ComPtr<IFields> fields;
  if (!dataset) return E_FAIL;
  // The full name leads GenerateFields to the output's workspace, so that the expected names
  // follow the same rules as when such an output is made.
  RETURN_IF_FAILED(dataset->get_FullName(name.out()));
  // The generated fields are only a means here: the output keeps its own, and just the records are
  // used. No environments are passed, so a tool's settings do not reach this step.
  RETURN_IF_FAILED(
      sources.generate(utilities, nullptr, query<IDatasetName>(name).get(), kind, true, records, fields));
  const auto table = query<ITable>(output);
  // Without a table there are no fields to look up. The records then keep the places in the
  // generated list.
  if (!table) return S_OK;
  // The copy of the rows brings it behind them.
  const String carried = globalIdFieldToCarry(elementAt<ITable>(sources.inputs, 0).get(), table.get());
  // -1 takes a record out of the ordinary copying of values. The source name alone decides, so a
  // field of that name from a later input is taken out too. An empty name means that there is
  // nothing to carry.
  for (FieldMapObject* record : records)
    if (!carried.IsEmpty() && record->sourceFieldName == carried) record->outputFieldIndex = -1;
  // The records still hold places in the generated list, while the existing output may have its
  // fields in another order; this turns them towards the real table.
  return answer([&] { pointAtFields(records, table.get(), OutputIs::found); });
}

}  // namespace

// Passes null for the field infos of the inputs and of the extra table; all else goes on
// unchanged.
HRESULT GPFunctionBase::CreateFeatureClassFromString(
    IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
    const std::int32_t* listed, IArray* inputs, ITable* extra, IFields* given, IFeatureClass** newClass,
    qiroGeometryType geometryType, qiroFeatureType featureType, IGPEnvironmentManager* environments,
    FieldMap& records, const wchar_t* keyword, double grid1, double grid2, double grid3,
    bool transferRepresentations, IGPValue* xyTolerance) {
  return CreateFeatureClassFromStringWithMapping(utilities, path, mode, listedCount, listed, inputs, nullptr,
                                                 extra, nullptr, given, newClass, geometryType, featureType,
                                                 environments, records, keyword, grid1, grid2, grid3,
                                                 transferRepresentations, xyTolerance);
}

// The caller can state the place on earth itself. How much of it is used depends on `reference`:
// with one, the caller's values are taken whole; without one, only hasM and hasZ are.
HRESULT GPFunctionBase::CreateFeatureClassFromStringEx(
    IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
    const std::int32_t* listed, IArray* inputs, ITable* extra, IFields* given, IFeatureClass** newClass,
    qiroGeometryType geometryType, qiroFeatureType featureType, IGPEnvironmentManager* environments,
    FieldMap& records, ComPtr<ISpatialReference> reference, IEnvelope* extent, VARIANT_BOOL hasM, double mMin,
    double mMax, VARIANT_BOOL hasZ, double zMin, double zMax, const wchar_t* keyword, double grid1,
    double grid2, double grid3, bool transferRepresentations, IGPValue* xyTolerance) {
  const Sources sources{mode, listedCount, listed, inputs, nullptr, extra, nullptr, given};
  return createFeatureClass(utilities, path, sources,
                            {newClass, geometryType, featureType, environments, keyword, grid1, grid2, grid3,
                             transferRepresentations, xyTolerance},
                            records, [&] {
                              // Nothing is derived in this case, so a null extent stays null and
                              // the limits go on as they were passed.
                              if (reference) {
                                // The order is that of the struct, with both flags before the four
                                // limits, and not that of the parameters. The limits are all
                                // doubles, so a swapped pair would compile unnoticed.
                                return SpatialSettings{reference, extent, hasM, hasZ, mMin, mMax, zMin, zMax};
                              }
                              // Reference, extent and limits come from the data, and mMin to zMax
                              // of the caller are not looked at. The flags are still the caller's,
                              // so an output can be made without z from inputs that have it.
                              SpatialSettings derived = settingsOf(*utilities, sources);
                              derived.hasM = hasM, derived.hasZ = hasZ;
                              return derived;
                            });
}

HRESULT GPFunctionBase::CreateFeatureClassFromStringWithMapping(
    IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
    const std::int32_t* listed, IArray* inputs, IArray* fieldInfos, ITable* extra, IGPFieldInfo* extraInfo,
    IFields* given, IFeatureClass** newClass, qiroGeometryType geometryType, qiroFeatureType featureType,
    IGPEnvironmentManager* environments, FieldMap& records, const wchar_t* keyword, double grid1,
    double grid2, double grid3, bool transferRepresentations, IGPValue* xyTolerance) {
  const Sources sources{mode, listedCount, listed, inputs, fieldInfos, extra, extraInfo, given};
  // The settings are taken as derived, flags included. The lambda refers to `sources` and
  // `utilities` by reference, which holds because it is called before createFeatureClass returns.
  return createFeatureClass(utilities, path, sources,
                            {newClass, geometryType, featureType, environments, keyword, grid1, grid2, grid3,
                             transferRepresentations, xyTolerance},
                            records, [&] { return settingsOf(*utilities, sources); });
}

// Like the variant without "Ex", but the caller decides about m and z. The unnamed double is not
// used.
HRESULT GPFunctionBase::CreateFeatureClassFromStringWithMappingEx(
    IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, std::int32_t listedCount,
    const std::int32_t* listed, IArray* inputs, IArray* fieldInfos, ITable* extra, IGPFieldInfo* extraInfo,
    IFields* given, IFeatureClass** newClass, qiroGeometryType geometryType, qiroFeatureType featureType,
    IGPEnvironmentManager* environments, FieldMap& records, double, VARIANT_BOOL hasM, VARIANT_BOOL hasZ,
    const wchar_t* keyword, double grid1, double grid2, double grid3, bool transferRepresentations,
    IGPValue* xyTolerance) {
  const Sources sources{mode, listedCount, listed, inputs, fieldInfos, extra, extraInfo, given};
  return createFeatureClass(utilities, path, sources,
                            {newClass, geometryType, featureType, environments, keyword, grid1, grid2, grid3,
                             transferRepresentations, xyTolerance},
                            records, [&] {
                              SpatialSettings derived = settingsOf(*utilities, sources);
                              // Only the flags are replaced; reference, extent and limits stay as
                              // derived.
                              derived.hasM = hasM, derived.hasZ = hasZ;
                              return derived;
                            });
}

// Passes null for both kinds of field infos and leaves the work to the variant with mapping.
HRESULT GPFunctionBase::CreateTableFromString(IGPUtilities* utilities, const wchar_t* path,
                                              GP_ATTRIBUTES mode, std::int32_t listedCount,
                                              const std::int32_t* listed, IArray* inputs, ITable* extra,
                                              IFields* given, ITable** table,
                                              IGPEnvironmentManager* environments, FieldMap& records,
                                              const wchar_t* keyword) {
  return CreateTableFromStringWithMapping(utilities, path, mode, listedCount, listed, inputs, nullptr, extra,
                                          nullptr, given, table, environments, records, keyword);
}

// Goes the way of createFeatureClass, without shapes: name, test for an older output, fields,
// table, and last the records. The order matters, since the fields depend on the name and the
// records on the finished table.
HRESULT GPFunctionBase::CreateTableFromStringWithMapping(IGPUtilities* utilities, const wchar_t* path,
                                                         GP_ATTRIBUTES mode, std::int32_t listedCount,
                                                         const std::int32_t* listed, IArray* inputs,
                                                         IArray* fieldInfos, ITable* extra,
                                                         IGPFieldInfo* extraInfo, IFields* given,
                                                         ITable** table, IGPEnvironmentManager* environments,
                                                         FieldMap& records, const wchar_t* keyword) {
  if (!utilities || !path || !table) return E_POINTER;
  *table = nullptr;
  ComPtr<IName> name;
  RETURN_IF_FAILED(utilities->MakeTableName(path, name.out()));
  const auto tableName = query<ITableName>(name);
  if (!tableName) return E_FAIL;
  // An older table is neither replaced nor appended to here; the caller has to remove it or use
  // one of the open functions.
  if (exists(name.get())) return GP_E_OUTPUT_EXISTS;
  const Sources sources{mode, listedCount, listed, inputs, fieldInfos, extra, extraInfo, given};
  ComPtr<IFields> fields;
  // Fills the records with expected names, which tellNewNames brings in line with the table below.
  RETURN_IF_FAILED(sources.generate(utilities, environments, query<IDatasetName>(name).get(), kTable, true,
                                    records, fields));
  RETURN_IF_FAILED(CreateTableFromName(fields.get(), tableName.get(), table, environments, records, keyword));
  // Only the first input hands on its metadata. The table must exist by now, and the step has no
  // say in the result.
  giveMetadata(metadataOf(elementAt<IUnknown>(inputs, 0).get()), *table);
  // As with feature classes, a failure here leaves the new table in place and in the caller's
  // pointer.
  return answer([&] { tellNewNames(records, *table, inputs, path); });
}

// Passes null for both kinds of field infos.
HRESULT GPFunctionBase::OpenFeatureClassFromString(IGPUtilities* utilities, const wchar_t* path,
                                                   GP_ATTRIBUTES mode, IArray* inputs, ITable* extra,
                                                   IFeatureClass** featureClass, FieldMap& records) {
  return OpenFeatureClassFromStringWithMapping(utilities, path, mode, inputs, nullptr, extra, nullptr,
                                               featureClass, records);
}

// The caller's pointer is filled only when the records are mapped as well. On a failure it stays
// null, and the opened class is released with the local pointer.
HRESULT GPFunctionBase::OpenFeatureClassFromStringWithMapping(
    IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode, IArray* inputs, IArray* fieldInfos,
    ITable* extra, IGPFieldInfo* extraInfo, IFeatureClass** featureClass, FieldMap& records) {
  if (!featureClass) return E_POINTER;
  *featureClass = nullptr;
  ComPtr<IFeatureClass> opened;
  RETURN_IF_FAILED(openFeatureClass(utilities, path, opened));
  const Sources sources{
      .mode = mode, .inputs = inputs, .fieldInfos = fieldInfos, .extra = extra, .extraInfo = extraInfo};
  // The kind is positive as in creation, so long names are cut by the same rule and the records
  // look for the names that creation would have given.
  RETURN_IF_FAILED(mapFields(utilities, sources, kFeatureClass, opened.get(), records));
  return opened.copyTo(featureClass);
}

// Passes null for both kinds of field infos.
HRESULT GPFunctionBase::OpenTableFromString(IGPUtilities* utilities, const wchar_t* path, GP_ATTRIBUTES mode,
                                            IArray* inputs, ITable* extra, ITable** table,
                                            FieldMap& records) {
  return OpenTableFromStringWithMapping(utilities, path, mode, inputs, nullptr, extra, nullptr, table,
                                        records);
}

// The counterpart for tables: open, map the records, and only then hand the table over, so that a
// failure leaves the caller with null.
HRESULT GPFunctionBase::OpenTableFromStringWithMapping(IGPUtilities* utilities, const wchar_t* path,
                                                       GP_ATTRIBUTES mode, IArray* inputs, IArray* fieldInfos,
                                                       ITable* extra, IGPFieldInfo* extraInfo, ITable** table,
                                                       FieldMap& records) {
  if (!table) return E_POINTER;
  *table = nullptr;
  ComPtr<ITable> opened;
  RETURN_IF_FAILED(openTable(utilities, path, opened));
  const Sources sources{
      .mode = mode, .inputs = inputs, .fieldInfos = fieldInfos, .extra = extra, .extraInfo = extraInfo};
  RETURN_IF_FAILED(mapFields(utilities, sources, kTable, opened.get(), records));
  return opened.copyTo(table);
}

// Only a path will do here; unlike feature classes and tables, there is no second reading as the
// value of a data type.
HRESULT GPFunctionBase::OpenRasterCatalogFromString(IGPUtilities* utilities, const wchar_t* path,
                                                    GP_ATTRIBUTES mode, IArray* inputs,
                                                    IRasterCatalog** catalog, FieldMap& records) {
  if (!utilities || !path || !catalog) return E_POINTER;
  *catalog = nullptr;
  ComPtr<IUnknown> opened;
  RETURN_IF_FAILED(utilities->OpenDatasetFromPath(path, opened.out()));
  const auto found = query<IRasterCatalog>(opened);
  // The catalog must be a table too. Otherwise mapFields would report success without having
  // pointed the records at real fields.
  if (!found || !query<ITable>(opened)) return E_FAIL;
  // No field infos and no extra table can be given for a catalog, so its records come from the
  // inputs alone.
  RETURN_IF_FAILED(
      mapFields(utilities, {.mode = mode, .inputs = inputs}, kRasterCatalog, opened.get(), records));
  return found.copyTo(catalog);
}

// Fills records for a dataset that is open already; nothing is made, and nothing is handed back
// but the records.
HRESULT GPFunctionBase::AssignMappingToOutput(IGPUtilities* utilities, std::int32_t kind, IDataset* output,
                                              GP_ATTRIBUTES mode, IArray* inputs, IArray* fieldInfos,
                                              ITable* extra, IGPFieldInfo* extraInfo, FieldMap& records) {
  const ComPtr<IDataset> dataset = output ? ComPtr<IDataset>(output) : elementAt<IDataset>(inputs, kind);
  const Sources sources{
      .mode = mode, .inputs = inputs, .fieldInfos = fieldInfos, .extra = extra, .extraInfo = extraInfo};
  // The negative kind keeps GenerateFields from cutting long names, so the records are matched by
  // full ones. Kind 1 goes in as -1, fails the test for 0 or more, and its absolute value 1 still
  // chooses the fields of a table.
  return mapFields(utilities, sources, -kind, dataset.get(), records);
}

}  // namespace qiro
