// The tables of outputs as their elements describe them: those that a tool makes, and those of bands.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/workspace.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// When a field is there, and whether it holds what the cells hold: whole numbers for whole ones.
enum class Column { always, ofWhole, asCells };
// A row that names no column rule is there for whole and floating-point cells alike, with the type
// it states.
struct TableField {
  const wchar_t* name;
  qiroFieldType type;
  Column column = Column::always;
};
// The order here is the order of the fields in the table. Whole cells give all twelve;
// floating-point cells lose the four marked ofWhole and keep eight, with Min, Max and Range as
// doubles.
constexpr TableField kStatistics[] = {
    {L"Count", qiroFieldTypeInteger},
    {L"Area", qiroFieldTypeDouble},
    {L"Min", qiroFieldTypeDouble, Column::asCells},
    {L"Max", qiroFieldTypeDouble, Column::asCells},
    {L"Range", qiroFieldTypeDouble, Column::asCells},
    {L"Variety", qiroFieldTypeInteger, Column::ofWhole},
    {L"Majority", qiroFieldTypeInteger, Column::ofWhole},
    {L"Minority", qiroFieldTypeInteger, Column::ofWhole},
    {L"Median", qiroFieldTypeInteger, Column::ofWhole},
    {L"Mean", qiroFieldTypeDouble},
    {L"Std", qiroFieldTypeDouble},
    {L"Sum", qiroFieldTypeDouble},
};
constexpr TableField kGeometry[] = {
    {L"AREA", qiroFieldTypeDouble},      {L"Perimeter", qiroFieldTypeDouble},
    {L"Thickness", qiroFieldTypeDouble}, {L"XCentroid", qiroFieldTypeDouble},
    {L"YCentroid", qiroFieldTypeDouble}, {L"MajorAxis", qiroFieldTypeDouble},
    {L"MinorAxis", qiroFieldTypeDouble}, {L"Orientation", qiroFieldTypeDouble},
};
constexpr TableField kPlace[] = {{L"X", qiroFieldTypeDouble}, {L"Y", qiroFieldTypeDouble}};

struct TableOfTool {
  const wchar_t* tool;
  bool hasZone;  // the field of the second parameter comes first
  // The span points at the arrays above, which live as long as the program. An empty one means
  // that no fixed fields follow the zone field.
  std::span<const TableField> fields;
};
// A tool that isn't listed here gets a table with nothing but the object ID field.
const TableOfTool kTables[] = {
    {L"ZonalStatisticsAsTable", true, kStatistics},
    {L"ZonalGeometryAsTable", true, kGeometry},
    {L"TabulateArea", true, {}},
    {L"Sample", false, kPlace},
};
// Positions in the array of parameter values, counted from 0.
enum Parameter : std::int32_t { kZoneField = 1, kValueRaster = 2 };

// Accepts the name of a workspace or of a dataset, and goes from the dataset to its workspace. The
// class of the workspace's factory decides; when a step on the way fails, the answer is false and
// the table is treated as one of another database.
bool isGeodatabase(IName* name) {
  auto workspace = query<IWorkspaceName>(name);
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IUID> id;
  if (const auto dataset = query<IDatasetName>(name); dataset && !workspace)
    dataset->get_WorkspaceName(workspace.out());
  if (!workspace || FAILED(workspace->get_WorkspaceFactory(factory.out())) || !factory ||
      FAILED(factory->get_ClassID(id.out())))
    return false;
  const CLSID classId = guidOf(id.get());
  return classId == CLSID_FileGeodatabaseWorkspaceFactory || classId == CLSID_PldWorkspaceFactory ||
         classId == CLSID_AccessWorkspaceFactory;
}

// The zone field has its own name, unless the tool's fields have that too.
String nameOfZones(const String& given, std::span<const TableField> fields, const wchar_t* idName) {
  // Case is ignored. A zone field "count" clashes with Count of ZonalStatisticsAsTable and becomes
  // "count_1", while "Zone" stays as it is. The object ID's name is checked as well because it is
  // already in the table.
  const bool isTaken =
      given.CompareNoCase(idName) == 0 || std::ranges::any_of(fields, [&](const TableField& field) {
        return given.CompareNoCase(field.name) == 0;
      });
  return isTaken ? given + L"_1" : given;
}

// In a geodatabase the name is OBJECTID, in another database ROWID_. Outside databases the
// extension decides: none gives ROWID, .dbf in either case gives OID, and others such as .txt give
// ROWID_.
const wchar_t* objectIdName(bool inDatabase, IName* workspace, const String& extension) {
  if (inDatabase) return isGeodatabase(workspace) ? L"OBJECTID" : L"ROWID_";
  if (extension.IsEmpty()) return L"ROWID";
  return extension.CompareNoCase(L".dbf") == 0 ? L"OID" : L"ROWID_";
}

}  // namespace

HRESULT GPRasterFuncBase::SetOutDETableProps(IDETable* table, OutputParamExtra* extra, IArray* values) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  if (!table || !extra) return E_POINTER;
  if (!fields) return E_FAIL;
  // A field that can't be created is left out, and the table is still built from the rest.
  const auto add = [&](const wchar_t* name, qiroFieldType type) {
    ComPtr<IField> field;
    CreateField(name, type, field.out(), toVariantBool(type == qiroFieldTypeOID));
    if (field) fields->AddField(field.get());
  };
  BOOL inDatabase = 0;
  BString path;
  ComPtr<IName> workspace;
  GetOutDEWorkspaceInfo(query<IDataElement>(table).get(), &inDatabase, path, workspace.out());
  // One name serves three places that must agree: the field itself, the clash check for the zone
  // field, and the table's OIDFieldName. It points to a literal, so it stays valid.
  const wchar_t* const idName =
      objectIdName(inDatabase != 0, workspace.get(), GPCatalogPath(path.c_str()).GetExtension(true));
  add(idName, qiroFieldTypeOID);

  const auto* const own = std::ranges::find_if(
      kTables, [&](const TableOfTool& one) { return isOneOf(extra->toolName, {one.tool}); });
  if (own != std::end(kTables)) {
    BString zone;
    qiroFieldType zoneType = qiroFieldTypeInteger;
    ComPtr<IGPValue> cells;
    VARIANT_BOOL whole = VARIANT_TRUE;
    if (own->hasZone) {
      GetZoneField(values, kZoneField, zone.out(), &zoneType);
      // A zone field that is an object ID is stored as a plain integer, because the table already
      // has an object ID field of its own.
      add(nameOfZones(zone.c_str(), own->fields, idName),
          zoneType == qiroFieldTypeOID ? qiroFieldTypeInteger : zoneType);
    }
    UnpackGPValue(values, kValueRaster, nullptr, cells.out());
    // The cells count as whole unless this call says otherwise, so a value that isn't a geodataset
    // element gets the integer columns.
    if (const auto element = query<IDEGeoDataset>(cells)) IsDEGeoInteger(element.get(), &whole);
    for (const TableField& field : own->fields) {
      // With floating-point cells Majority is skipped and Min stays a double. With whole cells
      // Majority is added and Min becomes an integer. Fields marked always pass through unchanged.
      if (field.column == Column::ofWhole && !whole) continue;
      add(field.name, field.column == Column::asCells && whole ? qiroFieldTypeInteger : field.type);
    }
  }
  table->put_HasOID(VARIANT_TRUE);
  table->put_OIDFieldName(idName);
  table->putref_Fields(query<IFields>(fields).get());
  return S_OK;
}

// Describes the table of an integer band; describeBand doesn't call it for others. VALUE serves as
// the ID field, and the tool's extra fields are added after the usual ones.
HRESULT GPRasterFuncBase::BuildDEBandFields(IDERasterBand* band, OutputParamExtra* extra, IArray* values) {
  const auto table = query<IDETable>(band);
  if (!table || !extra) return E_POINTER;
  table->put_OIDFieldName(L"VALUE");
  AddVCFields(table.get());
  return AddExtraFields(table.get(), extra, values);
}

namespace {

// A dataset gives its children and a single band an array with itself. Null for anything else
// tells the caller to try the input as a layer. The bands are the input's own, so they must be
// copied before a change.
ComPtr<IArray> bandsOf(IUnknown* input) {
  ComPtr<IArray> bands;
  if (query<IDERasterDataset>(input)) {
    query<IDataElement>(input)->get_Children(bands.out());
  } else if (query<IDERasterBand>(input)) {
    bands = create<IArray>(CLSID_Array);
    if (bands) bands->Add(input);
  }
  return bands;
}

}  // namespace

// Gives the output the look of its inputs. A layer takes over the layer and data element of the
// first input, while a raster dataset gets copies of the bands of all inputs. Other outputs are
// left unchanged, with S_OK.
HRESULT GPRasterFuncBase::SetSameOutBandProps(IGPValue* output, OutputParamExtra* extra, IArray* values) {
  ComPtr<IArray> inputs;
  CollectionInputGeos(values, -1, inputs.out(), true);
  if (const auto layer = query<IGPRasterLayer>(output)) {
    const auto from = layerOf<IGPRasterLayer>(elementAt<IUnknown>(inputs.get(), 0).get());
    ComPtr<IUnknown> shown;
    ComPtr<IDataElement> element;
    // Without a first input that is a raster layer there is nothing to take over, and the output
    // stays as it is.
    if (!from) return S_OK;
    from->get_Layer(shown.out());
    query<IGPLayer>(from)->get_DataElement(element.out());
    layer->putref_Layer(shown.get());
    query<IGPLayer>(output)->putref_DataElement(element.get());
    return S_OK;
  }
  const auto bands = create<IArray>(CLSID_Array);
  if (!query<IDERasterDataset>(output) || !bands) return S_OK;
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    auto own = bandsOf(input.get());
    if (const auto layer = layerOf<IGPRasterLayer>(input.get()); layer && !own)
      CollectDEBandsFromGPRL(layer.get(), own.out());
    for (const auto& band : elementsOf<IDERasterBand>(own)) {
      // The copy is what gets adjusted; without it the spatial properties of the input's own band
      // would change. A band that can't be copied is passed over.
      const auto copy = cloneOf(band);
      if (!copy) continue;
      AjdustDEBandSpatial(copy.get(), extra, values);
      // Bands are joined in the order of the inputs: one with three bands and one with a single
      // band make an output of four.
      bands->Add(copy.get());
    }
  }
  query<IDataElement>(output)->putref_Children(bands.get());
  return S_OK;
}

}  // namespace qiro
