// The kinds of data elements, each with what only it has.
#include <algorithm>

#include "framework/values/dataelement.h"
#include "framework/values/valueregistration.h"
#include "platform/com/propertyset.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/rastervalues.h"

namespace qiro {
namespace {

// Lets a type's name be a template argument, which a string literal itself cannot be. The
// characters are part of the value, so two equal names give the same argument. The length is
// deduced and counts the terminating zero: L"DETable" has 8.
template <std::size_t kLength>
struct TypeName {
  // Must stay implicit, since PlainElement is given bare literals that are converted here. All
  // kLength characters are copied, the terminator included, so text can be used as a C string.
  constexpr TypeName(const wchar_t (&name)[kLength]) { std::copy_n(name, kLength, text); }
  // Has to be public: a class type with private members cannot be the type of a template
  // parameter.
  wchar_t text[kLength];
};

// An element that adds to its base a mark, or nothing.
template <TypeName kName, const CLSID& kClassId, class Base, class... Marks>
class PlainElement final : public Object<Base, Marks...> {
 public:
  // The object behind a template parameter has static storage, so the pointer to its text stays
  // valid for the whole run.
  PlainElement() : Object<Base, Marks...>(kClassId, kName.text) {}
};

using DETable = PlainElement<L"DETable", CLSID_DETable, RowsElement<DataElement>>;
using DEFeatureClass = PlainElement<L"DEFeatureClass", CLSID_DEFeatureClass, FeatureClassElement>;
using DEShapefile = PlainElement<L"DEShapefile", CLSID_DEShapefile, FeatureClassElement, IDEShapefile>;
using DERasterCatalog =
    PlainElement<L"DERasterCatalog", CLSID_DERasterCatalog, FeatureClassElement, IDERasterCatalog>;
using DEFeatureDataset = PlainElement<L"DEFeatureDataset", CLSID_DEFeatureDataset, GeoElement>;
using DECoverage = PlainElement<L"DECoverage", CLSID_DECoverage, GeoElement, IDECoverageStyle>;
using DERelationshipClass =
    PlainElement<L"DERelationshipClass", CLSID_DERelationshipClass, RowsElement<DataElement>>;
using DEFolder = PlainElement<L"DEFolder", CLSID_DEFolder, DataElement, IDEFolder>;
using DELayer = PlainElement<L"DELayer", CLSID_DELayer, DataElement>;
using DEMapDocument = PlainElement<L"DEMapDocument", CLSID_DEMapDocument, DataElement>;

// Keeps no extension of its own: it is read out of the catalog path and written back into it, so
// the two cannot disagree.
class DEFile final : public Object<DataElement, IDEFile> {
 public:
  DEFile() : Object(CLSID_DEFile, L"DEFile") {}
  HRESULT get_Extension(BSTR* extension) override {
    return answerText(path().GetExtension(false).view(), extension);
  }
  HRESULT put_Extension(const wchar_t* extension) override {
    GPCatalogPath named = path();
    named.SetExtension(extension);
    // Going through put_CatalogPath brings the name in line with the new extension and drops the
    // name object of the former file.
    return put_CatalogPath(named);
  }

 private:
  // path_ is private to DataElement, so the path is taken through its getter. The result is a
  // copy, and changing it does nothing until it is put back.
  GPCatalogPath path() {
    BString text;
    get_CatalogPath(text.out());
    return GPCatalogPath(text.c_str());
  }
};

// A feature class with the names of two more fields. Neither name is looked up among the fields
// when it is put.
class DERepresentationClass final : public Object<FeatureClassElement, IDERepresentationClass> {
 public:
  DERepresentationClass() : Object(CLSID_DERepresentationClass, L"DERepresentationClass") {}
  HRESULT get_RuleIDFieldName(BSTR* name) override { return answerText(ruleField_.view(), name); }
  HRESULT put_RuleIDFieldName(const wchar_t* name) override { return put(ruleField_, name); }
  HRESULT get_OverrideFieldName(BSTR* name) override { return answerText(overrideField_.view(), name); }
  HRESULT put_OverrideFieldName(const wchar_t* name) override { return put(overrideField_, name); }

 protected:
  void list(Members& members) override {
    // The base's list has to be called, or path, fields and shape would be missing among the
    // members.
    FeatureClassElement::list(members);
    members.emplace_back(L"RuleIDFieldName", ruleField_, Member::name);
    members.emplace_back(L"OverrideFieldName", overrideField_, Member::name);
  }

 private:
  String ruleField_;
  String overrideField_;
};

// Stands on GeoElement directly, so it has extent and spatial reference but neither fields nor an
// object id; those belong to the band below. The count of bands is a number that was put, not one
// taken from the children.
class DERasterDataset final : public Object<GeoElement, IDERasterDataset> {
 public:
  DERasterDataset() : Object(CLSID_DERasterDataset, L"DERasterDataset") {}
  HRESULT get_BandCount(std::int32_t* count) override { return answerValue(bandCount_, count); }
  HRESULT put_BandCount(std::int32_t count) override { return put(bandCount_, count); }
  HRESULT get_Format(BSTR* format) override { return answerText(format_.view(), format); }
  HRESULT put_Format(const wchar_t* format) override { return put(format_, format); }
  HRESULT Describe(const wchar_t* property, VARIANT* value) override {
    // The count goes out as a number, the format as text. Other properties go on to GeoElement.
    if (String(property).CompareNoCase(L"BandCount") == 0) return Variant(bandCount_).copyTo(value);
    if (String(property).CompareNoCase(L"Format") == 0) return DescribeString(format_, value);
    return GeoElement::Describe(property, value);
  }

 protected:
  void list(Members& members) override {
    GeoElement::list(members);
    members.emplace_back(L"BandCount", bandCount_);
    members.emplace_back(L"Format", format_);
  }

 private:
  std::int32_t bandCount_ = 0;
  String format_;
};

// Has rows as well as a place, because a band can have a table, but nothing of shapes, so it is
// built on RowsElement over GeoElement and not on FeatureClassElement.
class DERasterBand final : public Object<RowsElement<GeoElement>, IDERasterBand> {
 public:
  DERasterBand() : Object(CLSID_DERasterBand, L"DERasterBand") {}
  HRESULT get_IsInteger(VARIANT_BOOL* integer) override { return answerValue(integer_, integer); }
  HRESULT put_IsInteger(VARIANT_BOOL integer) override { return put(integer_, integer); }
  HRESULT get_CellSizeX(double* size) override { return answerValue(cellX_, size); }
  HRESULT put_CellSizeX(double size) override { return put(cellX_, size); }
  HRESULT get_CellSizeY(double* size) override { return answerValue(cellY_, size); }
  HRESULT put_CellSizeY(double size) override { return put(cellY_, size); }
  // Height counts the rows of cells and Width the columns; neither is a length on the ground. With
  // a height of 200 and a CellSizeY of 30 the band reaches over 6000 units.
  HRESULT get_Height(std::int32_t* rows) override { return answerValue(height_, rows); }
  HRESULT put_Height(std::int32_t rows) override { return put(height_, rows); }
  HRESULT get_Width(std::int32_t* columns) override { return answerValue(width_, columns); }
  HRESULT put_Width(std::int32_t columns) override { return put(width_, columns); }
  HRESULT get_HasTable(VARIANT_BOOL* has) override { return answerValue(hasTable_, has); }
  // Says nothing to the rows' side: HasOID and the fields are put on their own.
  HRESULT put_HasTable(VARIANT_BOOL has) override { return put(hasTable_, has); }
  HRESULT get_TableKind(std::int32_t* kind) override { return answerValue(tableKind_, kind); }
  HRESULT put_TableKind(std::int32_t kind) override { return put(tableKind_, kind); }
  HRESULT Describe(const wchar_t* property, VARIANT* value) override {
    const String wanted(property);
    if (wanted.CompareNoCase(L"IsInteger") == 0) return describeFlag(integer_, value);
    // The cell sizes are described under other names than they are listed: cellX_ is MeanCellWidth
    // here and CellSizeX in list. A change of one name does not carry over to the other.
    if (wanted.CompareNoCase(L"MeanCellWidth") == 0) return Variant(cellX_).copyTo(value);
    if (wanted.CompareNoCase(L"MeanCellHeight") == 0) return Variant(cellY_).copyTo(value);
    if (wanted.CompareNoCase(L"Height") == 0) return Variant(height_).copyTo(value);
    if (wanted.CompareNoCase(L"Width") == 0) return Variant(width_).copyTo(value);
    return RowsElement::Describe(property, value);
  }

 protected:
  void list(Members& members) override {
    RowsElement::list(members);
    members.emplace_back(L"IsInteger", integer_);
    members.emplace_back(L"CellSizeX", cellX_);
    members.emplace_back(L"CellSizeY", cellY_);
    members.emplace_back(L"Height", height_);
    members.emplace_back(L"Width", width_);
    members.emplace_back(L"HasTable", hasTable_);
    members.emplace_back(L"TableKind", tableKind_);
  }

 private:
  VARIANT_BOOL integer_ = VARIANT_FALSE;
  // Sizes and counts are 0 until they are put, so check them before dividing by them.
  double cellX_ = 0;
  double cellY_ = 0;
  std::int32_t height_ = 0;
  std::int32_t width_ = 0;
  VARIANT_BOOL hasTable_ = VARIANT_FALSE;
  std::int32_t tableKind_ = 0;
};

// Describes a workspace by its kind, its factory and its connection without opening it. The
// connection is held twice, as properties and as a string, and neither is derived from the other:
// whoever changes one has to put the other too.
class DEWorkspace final : public Object<DataElement, IDEWorkspace> {
 public:
  DEWorkspace() : Object(CLSID_DEWorkspace, L"DEWorkspace") {}
  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override { return answerValue(type_, type); }
  HRESULT put_WorkspaceType(qiroWorkspaceType type) override { return put(type_, type); }
  HRESULT get_ConnectionProperties(IPropertySet** properties) override {
    return connection_.copyTo(properties);
  }
  HRESULT putref_ConnectionProperties(IPropertySet* properties) override {
    return put(connection_, properties);
  }
  HRESULT get_ConnectionString(BSTR* text) override { return answerText(connectionText_.view(), text); }
  HRESULT put_ConnectionString(const wchar_t* text) override { return put(connectionText_, text); }
  HRESULT get_WorkspaceFactoryProgID(BSTR* progId) override { return answerText(factory_.view(), progId); }
  HRESULT put_WorkspaceFactoryProgID(const wchar_t* progId) override { return put(factory_, progId); }
  HRESULT Describe(const wchar_t* property, VARIANT* value) override {
    const String wanted(property);
    // Described as a word, while get_WorkspaceType and the member list have the number.
    if (wanted.CompareNoCase(L"WorkspaceType") == 0) return DescribeString(typeName(), value);
    if (wanted.CompareNoCase(L"WorkspaceFactoryProgID") == 0) return DescribeString(factory_, value);
    return DataElement::Describe(property, value);
  }

 protected:
  // Connections may hold a password: they go to copies, never into a file. The catalog path leads to
  // the connection again.
  void list(Members& members) override {
    DataElement::list(members);
    members.emplace_back(L"WorkspaceType", type_);
    members.emplace_back(L"WorkspaceFactoryProgID", factory_);
    members.emplace_back(L"ConnectionProperties", connection_, Member::passing);
    members.emplace_back(L"ConnectionString", connectionText_, Member::passing);
  }

 private:
  // Any value without a case is called "InMemory", so a new kind of workspace would go by that
  // name until it gets a case of its own.
  const wchar_t* typeName() const {
    switch (type_) {
      case qiroFileSystemWorkspace:
        return L"FileSystem";
      case qiroLocalDatabaseWorkspace:
        return L"LocalDatabase";
      case qiroRemoteDatabaseWorkspace:
        return L"RemoteDatabase";
      default:
        return L"InMemory";
    }
  }

  // An element that nobody has filled therefore describes itself as "FileSystem".
  std::int32_t type_ = qiroFileSystemWorkspace;
  String factory_;
  ComPtr<IPropertySet> connection_;
  String connectionText_;
};

// Keeps only the path of the workspace and never the workspace itself. Putting one takes its path
// name, and getting one opens that path again, so the object that comes back need not be the one
// that was put.
class GPNetCDFWorkspace final : public Object<DataElement, IGPNetCDFWorkspace> {
 public:
  GPNetCDFWorkspace() : Object(CLSID_GPNetCDFWorkspace, L"GPNetCDFWorkspace") {}
  HRESULT get_NetCDFWorkspace(INetCDFWorkspace** workspace) override {
    if (!workspace) return E_POINTER;
    *workspace = nullptr;
    // The workspace is opened at each call, so a caller that needs it repeatedly does better to
    // hold on to it. The failures of reading the path and of opening are passed on, with the
    // answer left null.
    const auto factory = create<IWorkspaceFactory>(CLSID_NetCDFWorkspaceFactory);
    ComPtr<IWorkspace> opened;
    BString path;
    if (!factory) return E_FAIL;
    RETURN_IF_FAILED(get_CatalogPath(path.out()));
    RETURN_IF_FAILED(factory->OpenFromFile(path, 0, opened.out()));
    return query<INetCDFWorkspace>(opened).copyTo(workspace);
  }
  HRESULT putref_NetCDFWorkspace(INetCDFWorkspace* netcdf) override {
    const auto workspace = query<IWorkspace>(netcdf);
    BString path;
    // An object that is no workspace is refused before anything changes. The same holds where its
    // path name cannot be read: the element keeps its former path.
    if (!workspace) return E_INVALIDARG;
    RETURN_IF_FAILED(workspace->get_PathName(path.out()));
    return put_CatalogPath(path);
  }
};

// Nothing calls these objects: constructing them when the module is loaded is what registers the
// classes. Each line has to repeat the class id and the name that the class gives to its own
// constructor, and a new kind of element needs a line here as well.
const ValueRegistration<DETable> table(CLSID_DETable, L"DETable");
const ValueRegistration<DEFeatureClass> featureClass(CLSID_DEFeatureClass, L"DEFeatureClass");
const ValueRegistration<DEShapefile> shapefile(CLSID_DEShapefile, L"DEShapefile");
const ValueRegistration<DERasterCatalog> rasterCatalog(CLSID_DERasterCatalog, L"DERasterCatalog");
const ValueRegistration<DEFeatureDataset> featureDataset(CLSID_DEFeatureDataset, L"DEFeatureDataset");
const ValueRegistration<DECoverage> coverage(CLSID_DECoverage, L"DECoverage");
const ValueRegistration<DERelationshipClass> relationship(CLSID_DERelationshipClass, L"DERelationshipClass");
const ValueRegistration<DERepresentationClass> representation(CLSID_DERepresentationClass,
                                                              L"DERepresentationClass");
const ValueRegistration<DERasterDataset> raster(CLSID_DERasterDataset, L"DERasterDataset");
const ValueRegistration<DERasterBand> band(CLSID_DERasterBand, L"DERasterBand");
const ValueRegistration<DEFolder> folder(CLSID_DEFolder, L"DEFolder");
const ValueRegistration<DEFile> file(CLSID_DEFile, L"DEFile");
const ValueRegistration<DELayer> layer(CLSID_DELayer, L"DELayer");
const ValueRegistration<DEMapDocument> mapDocument(CLSID_DEMapDocument, L"DEMapDocument");
const ValueRegistration<DEWorkspace> workspace(CLSID_DEWorkspace, L"DEWorkspace");
const ValueRegistration<GPNetCDFWorkspace> netcdf(CLSID_GPNetCDFWorkspace, L"GPNetCDFWorkspace");

}  // namespace
}  // namespace qiro
