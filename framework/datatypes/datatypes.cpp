// The framework's data types, in one table: what they are called, which values they make, which other
// types they take. The factory hands them out by name.
#include "framework/datatypes/datatypes.h"

#include <algorithm>
#include <iterator>

#include "framework/datatypes/listtypes.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/environment.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/tables.h"
#include "qiro/values/gpcompositelayerbase.h"
#include "qiro/values/gpfeaturelayerbase.h"
#include "qiro/values/gptableviewbase.h"

namespace qiro {

namespace {

// One row of the table. Without a make, typeByPlainName builds a PlainType that has no further
// bases; a row with a make decides on its class itself, and accepts and marks count only if that
// class reads them.
struct TypeEntry {
  DataTypeInfo info;
  const wchar_t* accepts;       // names of other types, each between blanks; "*" for all
  // A type answers to these ids though its class does not inherit them. They serve as signs to be
  // asked for, like IDELayerType, which AnyLayerType looks for; an interface whose methods are to
  // be called belongs among the bases in Marks instead.
  std::vector<IID> marks = {};  // families that it counts among
  ComPtr<IGPDataType> (*make)(const TypeEntry&) = nullptr;
};

// A type that its entry describes completely.
template <class... Marks>
class PlainType final : public Object<GPDataType, Marks...> {
 public:
  // The entry is kept by reference, so it has to outlive the type. Those from allTypes do.
  explicit PlainType(const TypeEntry& entry) : Object<GPDataType, Marks...>(entry.info), entry_(entry) {}

 protected:
  bool AcceptsDataType(IGPDataType* type) override {
    // Blanks are put around the list and around the name, so that only whole names match: GPLong
    // is found in the list GPDouble GPLong, while Field would not be found inside a longer name
    // such as GPFieldInfo.
    const String blank(L" "), accepted = blank + entry_.accepts + blank;
    // The lists are not followed from type to type. GPFieldNameList names Field, and Field names
    // GPString, but that does not bring GPString into the list of GPFieldNameList.
    return GPDataType::AcceptsDataType(type) || accepted == L" * " ||
           accepted.Find((blank + dataTypeName(type) + blank).view()) >= 0;
  }
  bool QueryExtra(REFIID id, void** out) override {
    if (std::find(entry_.marks.begin(), entry_.marks.end(), id) == entry_.marks.end()) return false;
    *out = this->unknown();
    return true;
  }

 private:
  const TypeEntry& entry_;
};

// Layers and table views: the library's bases say what they are and what they take.
template <class Base>
class LayerType final : public Object<Base> {
 public:
  // Only the info of the entry goes on to the base; what the entry has in accepts and marks has no
  // effect on these types.
  explicit LayerType(const TypeEntry& entry) : Object<Base>(entry.info) {}
};

// Any layer, whatever it shows.
class AnyLayerType final : public Object<GPLayerTypeBase> {
 public:
  explicit AnyLayerType(const TypeEntry& entry) : Object(entry.info) {}

 protected:
  bool AcceptsDataType(IGPDataType* type) override {
    // Takes a type by its interfaces and not by its name: DELayer carries the mark IDELayerType in
    // the table and so passes, though the GPLayer entry has an empty list.
    return query<IGPLayerType>(type) || query<IDELayerType>(type);
  }
  bool AcceptsValue(IGPValue* value) override {
    // A value that is itself a layer is taken at once; about others the base decides.
    return query<IGPLayer>(value) || Object::AcceptsValue(value);
  }
};

template <class Type>
ComPtr<IGPDataType> makeType(const TypeEntry& entry) {
  // The signature is that of TypeEntry::make, so a pointer to this function can stand in the table
  // and choose the class of a row.
  return make<Type>(entry);
}
// A type that is a class of its own.
ComPtr<IGPDataType> typeOfClass(const TypeEntry& entry) { return create<IGPDataType>(entry.info.typeClass); }
// Here IDEGeoDatasetType is a real base of the type, unlike the ids in marks, which QueryExtra
// answers.
constexpr auto geoType = &makeType<PlainType<IDEGeoDatasetType>>;

// Texts fit wherever a single value is wanted as text; their content is checked when it is used.
constexpr const wchar_t* kScalars =
    L"GPLong GPDouble GPBoolean GPDate GPVariant GPSQLExpression Field GPLinearUnit GPArealUnit";

const std::vector<TypeEntry>& allTypes() {
  // Built once, at the first call, so it is ready for callers that run while other files are still
  // being initialised. It is not changed afterwards, and the references that the types keep into
  // it stay good.
  static const std::vector<TypeEntry> types = {
      {{L"GPString", L"String", CLSID_GPString, {}}, kScalars, {}, &makeType<PlainType<IGPStringType>>},
      {{L"GPLong", L"Long", CLSID_GPLong, {}}, L""},
      {{L"GPDouble", L"Double", CLSID_GPDouble, {}}, L"GPLong"},
      {{L"GPBoolean", L"Boolean", CLSID_GPBoolean, {}}, L"", {}, &makeType<PlainType<IGPBooleanType>>},
      {{L"GPDate", L"Date", CLSID_GPDate, {}}, L""},
      {{L"GPVariant", L"Variant", CLSID_GPVariant, CLSID_GPDefaultDataType}, L"*"},
      {{L"GPSQLExpression", L"SQL Expression", CLSID_GPSQLExpression, {}},
       L"GPString",
       {IGPExpressionType::iid}},
      {{L"GPLinearUnit", L"Linear unit", CLSID_GPLinearUnit, {}}, L"GPDouble GPLong"},
      {{L"GPArealUnit", L"Areal unit", CLSID_GPArealUnit, {}}, L"GPDouble GPLong"},
      {{L"GPExtent", L"Extent", CLSID_GPExtent, {}}, L"GPEnvelope"},
      {{L"GPEnvelope", L"Envelope", CLSID_GPEnvelope, {}}, L""},
      {{L"GPPoint", L"Point", CLSID_GPPoint, {}}, L""},
      {{L"GPSpatialReference", L"Spatial Reference", CLSID_GPSpatialReference, {}},
       L"",
       {IGPSpatialReferenceType::iid}},
      {{L"GPCoordinateSystem", L"Coordinate System", CLSID_GPCoordinateSystem, {}}, L"GPSpatialReference"},
      {{L"GPRandomNumberGenerator", L"Random Number Generator", CLSID_GPRandomNumberGenerator, {}}, L""},
      {{L"analysis_cell_size", L"Analysis Cell Size", CLSID_GPCellSize, {}}, L"GPDouble GPLong"},
      {{L"GPCellSizeXY", L"Cell Size XY", CLSID_GPCellSizeXY, {}}, L""},
      {{L"GPGSXGDBEnvTileSize", L"Tile Size", CLSID_GPRasterTileSize, {}}, L""},
      {{L"GPGSXGDBEnvCompression", L"Compression", CLSID_GPRasterCompression, {}}, L""},
      {{L"GPGSXGDBEnvPyramid", L"Pyramid", CLSID_GPRasterPyramid, {}}, L""},
      {{L"GPGSXGDBEnvStatistics", L"Raster Statistics", CLSID_GPRasterStatisticsEnv, {}}, L""},
      {{L"Field", L"Field", CLSID_GPField, {}}, L"GPString", {IGPFieldType::iid}},
      {{L"GPFields", L"Field Definitions", CLSID_GPFields, {}}, L"", {IGPFieldType::iid}},
      {{L"GPFieldNameList", L"Field Names", CLSID_GPFieldNameList, {}}, L"Field", {IGPFieldType::iid}},
      {{L"GPFieldMapping", L"Field Mappings", CLSID_GPFieldMapping, {}}, L"", {IGPFieldType::iid}},
      {{L"GPFieldInfo", L"Field Info", CLSID_GPFieldInfo, {}}, L""},

      {{L"GPLayer", L"Layer", CLSID_GPLayer, {}}, L"", {}, &makeType<AnyLayerType>},
      {{L"GPGroupLayer", L"Group Layer", CLSID_GPGroupLayer, {}},
       L"",
       {},
       &makeType<LayerType<GPCompositeLayerTypeBase>>},
      {{L"GPFeatureLayer", L"Feature Layer", CLSID_GPFeatureLayer, {}},
       L"",
       {},
       &makeType<LayerType<GPFeatureLayerTypeBase>>},
      {{L"GPRasterLayer", L"Raster Layer", CLSID_GPRasterLayer, CLSID_GPRasterLayerType},
       L"",
       {},
       &typeOfClass},
      {{L"GPTableView", L"Table View", CLSID_GPTableView, {}},
       L"",
       {},
       &makeType<LayerType<GPTableViewTypeBase>>},

      {{L"GPValueTable", L"Value Table", CLSID_GPValueTable, CLSID_GPValueTableType}, L"", {}, &typeOfClass},
      {{L"GPDataTable", L"Data Table", CLSID_GPDataTable, CLSID_GPDataTableType}, L"", {}, &typeOfClass},

      {{L"GPRecordSet", L"Record Set", CLSID_GPRecordSet, {}},
       L"GPTableView GPFeatureLayer GPFeatureRecordSetLayer DETable DEFeatureClass DEShapefile",
       {IGPRecordSetType::iid}},
      {{L"GPFeatureRecordSetLayer", L"Feature Set", CLSID_GPFeatureRecordSetLayer, {}},
       L"GPFeatureLayer DEFeatureClass DEShapefile",
       {IGPRecordSetType::iid}},
      {{L"GPRasterData", L"Raster Data", CLSID_GPRasterData, {}},
       L"DERasterDataset GPRasterLayer",
       {IGPRasterTransportType::iid}},
      {{L"GPDataFile", L"Data File", CLSID_GPDataFile, {}}, L"DEFile", {IGPDataFileType::iid}},

      {{L"DEWorkspace", L"Workspace", CLSID_DEWorkspace, {}}, L"DEFolder"},
      {{L"DEFolder", L"Folder", CLSID_DEFolder, {}}, L""},
      {{L"DEFile", L"File", CLSID_DEFile, {}}, L"", {IGPFileType::iid}},
      {{L"GPNetCDFWorkspace", L"NetCDF File", CLSID_GPNetCDFWorkspace, {}}, L""},
      {{L"DELayer", L"Layer File", CLSID_DELayer, {}}, L"", {IDELayerType::iid}},
      {{L"DETable", L"Table", CLSID_DETable, {}},
       L"DEFeatureClass DEShapefile GPTableView GPFeatureLayer GPRecordSet GPFeatureRecordSetLayer",
       {IDETableType::iid}},
      {{L"DEFeatureClass", L"Feature Class", CLSID_DEFeatureClass, {}},
       L"DEShapefile GPFeatureLayer GPFeatureRecordSetLayer",
       {IGPShapeFileType::iid, IDETableType::iid},
       geoType},
      {{L"DEShapefile", L"Shapefile", CLSID_DEShapefile, {}},
       L"",
       {IGPShapeFileType::iid, IDETableType::iid},
       geoType},
      {{L"DEFeatureDataset", L"Feature Dataset", CLSID_DEFeatureDataset, {}}, L"", {}, geoType},
      {{L"DERasterCatalog", L"Raster Catalog", CLSID_DERasterCatalog, {}},
       L"",
       {IGPShapeFileType::iid, IDERasterCatalogType::iid, IDETableType::iid},
       geoType},
      {{L"DERepresentationClass", L"Representation", CLSID_DERepresentationClass, {}}, L"", {}, geoType},
      {{L"DERelationshipClass", L"Relationship Class", CLSID_DERelationshipClass, {}}, L""},
      {{L"DERasterDataset", L"Raster Dataset", CLSID_DERasterDataset, {}},
       L"",
       {IGPRasterMemberType::iid},
       geoType},
      {{L"GPGSXGeoData", L"", CLSID_DERasterDataset, CLSID_GPGSXGeoDataType}, L"", {}, &typeOfClass},
      {{L"GPRasterFormulated", L"", CLSID_DERasterDataset, CLSID_GPRasterFormulatedType},
       L"",
       {},
       &typeOfClass},
      {{L"DERasterBand", L"Raster Band", CLSID_DERasterBand, {}}, L"", {}, geoType},
      {{L"DECoverage", L"Coverage", CLSID_DECoverage, {}}, L"", {}, geoType},
      {{L"DEMapDocument", L"Map Document", CLSID_DEMapDocument, {}}, L"DEFile"},
  };
  return types;
}

ComPtr<IGPDataType> typeByPlainName(const String& name) {
  for (const TypeEntry& entry : allTypes()) {
    // Case does not matter: gplong finds GPLong. The first row with the name wins, so a second one
    // of the same name would not be reached.
    if (name.CompareNoCase(entry.info.name) != 0) continue;
    // Each call makes a new object. The conversion gives both branches one type, which the
    // conditional operator needs.
    return entry.make ? entry.make(entry) : ComPtr<IGPDataType>(make<PlainType<>>(entry));
  }
  return nullptr;
}

class DataTypeFactory final : public Object<IGPDataTypeFactory> {
 public:
  HRESULT GetDataType(const wchar_t* name, IGPDataType** type) override {
    if (!type) return E_POINTER;
    *type = nullptr;
    auto found = typeByPlainName(name);
    // List types are not rows of the table, so they are tried after it; a name that the table
    // knows does not get this far.
    if (!found) found = listTypeByName(name);
    // An unknown name is no failure: the caller gets S_FALSE and a null pointer. He has to look at
    // the pointer or compare with S_OK, since SUCCEEDED holds for S_FALSE too.
    return found ? found.copyTo(type) : S_FALSE;
  }
};

}  // namespace

std::vector<const wchar_t*> dataTypeNames() {
  std::vector<const wchar_t*> names;
  // In the order of the table, and without the list types that GetDataType finds beyond it.
  for (const TypeEntry& entry : allTypes()) names.push_back(entry.info.name);
  return names;
}

namespace {

// The type of parameters that were stored without one takes every value.
class DefaultType final : public Object<GPDataType> {
 public:
  // kInfo is static because the base is built before the members of this class and needs it by
  // then.
  DefaultType() : Object(kInfo) {}

 protected:
  bool AcceptsDataType(IGPDataType*) override { return true; }

 private:
  // The name and ids are those of the GPVariant row, but the class is another: that row builds a
  // PlainType, which takes all types through its star. A change to one has to be made in the
  // other.
  static constexpr DataTypeInfo kInfo{L"GPVariant", L"Variant", CLSID_GPVariant, CLSID_GPDefaultDataType};
};

const ClassRegistration factoryClass = registerClass<DataTypeFactory>(
    CLSID_GPDataTypeFactory, L"qiro.GPDataTypeFactory", {CATID_GPDataTypeFactories});
// Types that tools and services make by their ids.
template <std::size_t N>
struct NamedType {
  static HRESULT make(REFIID id, void** out) {
    // N picks the name: 0 gives DEFile, 1 gives DERasterDataset. The order of kNames is therefore
    // tied to the two registrations below.
    const auto type = dataTypeByName(kNames[N]);
    // QueryInterface takes a reference for the caller, so the type lives on when the local pointer
    // lets go.
    return type ? type->QueryInterface(id, out) : E_FAIL;
  }
  static constexpr const wchar_t* kNames[] = {L"DEFile", L"DERasterDataset"};
};
const ClassRegistration fileClass(CLSID_DEFileType, L"qiro.DEFileType", NamedType<0>::make);
const ClassRegistration rasterClass(CLSID_DERasterDatasetType, L"qiro.DERasterDatasetType",
                                    NamedType<1>::make);
const ClassRegistration defaultClass =
    registerClass<DefaultType>(CLSID_GPDefaultDataType, L"qiro.GPDefaultDataType");

}  // namespace
}  // namespace qiro
