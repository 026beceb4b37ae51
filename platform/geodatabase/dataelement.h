// Data elements describe data without holding it open: where it is and what it looks like. Tools
// pass them as values, also for outputs that do not exist yet. A catalog tree hangs together by their
// children.
//
// The kinds are told apart by interface; each also answers IGPValue and IClone.
#pragma once

#include "platform/com/array.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/name.h"

namespace qiro {

// The interfaces here derive straight from IUnknown and not from one another, so a caller moves
// between the sides of one element with QueryInterface; a static_cast would not compile. Callers
// reach methods by their place in the vtable, so inserting or reordering one breaks whatever was
// built against the old order, unless the iid changes with it.
struct IDataElement : IUnknown {
  static constexpr GUID iid = "{E2C87DF0-33D9-4A47-9B67-FA54B2FD7966}"_guid;
  // By the rules of COM a BSTR from a getter belongs to the caller, who frees it. Setters take a
  // plain wchar_t pointer instead, so a text ends at its first zero character.
  virtual HRESULT get_CatalogPath(BSTR* path) = 0;  // may be empty
  virtual HRESULT put_CatalogPath(const wchar_t* path) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  // Has no setter, unlike the name: through this interface a caller can read the type but not
  // change it.
  virtual HRESULT get_Type(BSTR* type) = 0;
  // The tree can only be walked downwards, as no method leads to a parent. Test the pointer as
  // well as the result, since a call that succeeds may still bring null.
  virtual HRESULT get_Children(IArray** children) = 0;  // may be null
  virtual HRESULT putref_Children(IArray* children) = 0;
  virtual HRESULT get_ChildrenExpanded(VARIANT_BOOL* expanded) = 0;
  virtual HRESULT put_ChildrenExpanded(VARIANT_BOOL expanded) = 0;
  virtual HRESULT get_FullPropsRetrieved(VARIANT_BOOL* retrieved) = 0;
  virtual HRESULT put_FullPropsRetrieved(VARIANT_BOOL retrieved) = 0;
  virtual HRESULT get_MetadataRetrieved(VARIANT_BOOL* retrieved) = 0;
  virtual HRESULT put_MetadataRetrieved(VARIANT_BOOL retrieved) = 0;
};

// The name object that an element stands for; it survives IClone::Assign from another element.
struct IDataElementName : IUnknown {
  static constexpr GUID iid = "{8A0EDD7A-516E-4615-A613-8A36C65145E8}"_guid;
  // After an Assign the path and name may describe the other element while this object is still
  // the earlier one. Whoever needs them to agree sets it again.
  virtual HRESULT get_NameObject(IName** name) = 0;  // may be null
  virtual HRESULT putref_NameObject(IName* name) = 0;
};

struct IDEGeoDataset : IUnknown {
  static constexpr GUID iid = "{5ED64E50-A2F2-11D5-931B-0080C71A3226}"_guid;
  // The extent is only numbers in some coordinate system, so read it together with the spatial
  // reference. Whoever replaces one of them has to consider the other.
  virtual HRESULT get_Extent(IEnvelope** extent) = 0;
  virtual HRESULT putref_Extent(IEnvelope* extent) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};

struct IDETable : IUnknown {
  static constexpr GUID iid = "{D7FCBB04-8E59-4FFB-9EE5-EC670AA892E0}"_guid;
  // The flag and the name of the id field are set by separate calls, and nothing in the interface
  // ties them. A writer who changes one looks after the other.
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;
  virtual HRESULT put_HasOID(VARIANT_BOOL has) = 0;
  virtual HRESULT get_OIDFieldName(BSTR* name) = 0;
  virtual HRESULT put_OIDFieldName(const wchar_t* name) = 0;
  virtual HRESULT get_Fields(IFields** fields) = 0;  // may be null
  virtual HRESULT putref_Fields(IFields* fields) = 0;
  virtual HRESULT get_Indexes(IIndexes** indexes) = 0;  // may be null
  virtual HRESULT putref_Indexes(IIndexes* indexes) = 0;
};

struct IDEFeatureClass : IUnknown {
  static constexpr GUID iid = "{2C944211-D17C-45F4-89DA-AB37E95E6411}"_guid;
  virtual HRESULT get_FeatureType(qiroFeatureType* type) = 0;
  virtual HRESULT put_FeatureType(qiroFeatureType type) = 0;
  virtual HRESULT get_ShapeType(qiroGeometryType* type) = 0;
  virtual HRESULT put_ShapeType(qiroGeometryType type) = 0;
  // Only a name: the field itself is in the IFields that IDETable hands out, which takes a
  // QueryInterface of its own.
  virtual HRESULT get_ShapeFieldName(BSTR* name) = 0;
  virtual HRESULT put_ShapeFieldName(const wchar_t* name) = 0;
  // Z and M are independent, so all four combinations can be described. VARIANT_TRUE is -1: a C++
  // true passed to a setter arrives as 1, and a comparison with VARIANT_TRUE then fails. Test for
  // not being VARIANT_FALSE.
  virtual HRESULT get_HasZ(VARIANT_BOOL* has) = 0;
  virtual HRESULT put_HasZ(VARIANT_BOOL has) = 0;
  virtual HRESULT get_HasM(VARIANT_BOOL* has) = 0;
  virtual HRESULT put_HasM(VARIANT_BOOL has) = 0;
  virtual HRESULT get_HasSpatialIndex(VARIANT_BOOL* has) = 0;
  virtual HRESULT put_HasSpatialIndex(VARIANT_BOOL has) = 0;
};

struct IDERasterDataset : IUnknown {
  static constexpr GUID iid = "{533C75E5-7CA0-40B5-9B20-5F6C1D4B4019}"_guid;
  // The count has a setter of its own and the children may be null. With a count of 3 and no
  // children, a loop up to 3 would reach into nothing, so go by the array when visiting bands.
  virtual HRESULT get_BandCount(std::int32_t* count) = 0;  // the bands are children
  virtual HRESULT put_BandCount(std::int32_t count) = 0;
  virtual HRESULT get_Format(BSTR* format) = 0;
  virtual HRESULT put_Format(const wchar_t* format) = 0;
};

struct IDERasterBand : IUnknown {
  static constexpr GUID iid = "{6CB0DAF7-1E85-4822-850A-297F0FB76B1F}"_guid;
  virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
  virtual HRESULT put_IsInteger(VARIANT_BOOL integer) = 0;
  // Separate sizes allow cells that are not square. The ground covered follows from size and
  // count: 200 columns of 30 units are 6000 units wide.
  virtual HRESULT get_CellSizeX(double* size) = 0;
  virtual HRESULT put_CellSizeX(double size) = 0;
  virtual HRESULT get_CellSizeY(double* size) = 0;
  virtual HRESULT put_CellSizeY(double size) = 0;
  virtual HRESULT get_Height(std::int32_t* rows) = 0;
  virtual HRESULT put_Height(std::int32_t rows) = 0;
  virtual HRESULT get_Width(std::int32_t* columns) = 0;
  virtual HRESULT put_Width(std::int32_t columns) = 0;
  virtual HRESULT get_HasTable(VARIANT_BOOL* has) = 0;
  virtual HRESULT put_HasTable(VARIANT_BOOL has) = 0;
  virtual HRESULT get_TableKind(std::int32_t* kind) = 0;
  virtual HRESULT put_TableKind(std::int32_t kind) = 0;
};

struct IDERasterCatalog : IUnknown {
  // Without methods of its own, the answer to QueryInterface is all the information there is. An
  // implementation must therefore refuse this id for elements of other kinds.
  static constexpr GUID iid = "{8F9C9DC8-9AB1-49ED-B1CC-C6FBFDE09567}"_guid;
};

struct IDEWorkspace : IUnknown {
  static constexpr GUID iid = "{C7B1FC10-308F-4FB5-890C-8B5293EAD096}"_guid;
  virtual HRESULT get_WorkspaceType(qiroWorkspaceType* type) = 0;
  virtual HRESULT put_WorkspaceType(qiroWorkspaceType type) = 0;
  // For a server the properties can include a password. connectiontext.h has sealedConnection for
  // a copy to hand out, and connectionForOthers for one without a password.
  virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;
  virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
  virtual HRESULT get_ConnectionString(BSTR* text) = 0;
  virtual HRESULT put_ConnectionString(const wchar_t* text) = 0;
  virtual HRESULT get_WorkspaceFactoryProgID(BSTR* progId) = 0;
  virtual HRESULT put_WorkspaceFactoryProgID(const wchar_t* progId) = 0;
};

struct IDEFolder : IUnknown {
  static constexpr GUID iid = "{4368E06B-E887-43B6-AB24-1FF4FED5837B}"_guid;
};
struct IDEFile : IUnknown {
  static constexpr GUID iid = "{DF006D6F-661E-46CA-A591-D3C6CB5D94D3}"_guid;
  // Whoever puts a file name together adds the dot: "roads" and "shp" become "roads.shp".
  virtual HRESULT get_Extension(BSTR* extension) = 0;  // without a dot
  virtual HRESULT put_Extension(const wchar_t* extension) = 0;
};
// Marks shapefile elements; their object ids are called "FID".
struct IDEShapefile : IUnknown {
  static constexpr GUID iid = "{802CC972-50ED-4F18-8221-1831D2126CC2}"_guid;
};
// An element of a coverage's feature class.
struct IDECoverageFeatureClass : IUnknown {
  static constexpr GUID iid = "{25EA15B1-7425-452B-8FB6-CA3F8D088129}"_guid;
  // A plain number, where ICoverageFeatureClass gives an enum. A pointer to that enum does not
  // convert, so read into an int32_t and cast afterwards.
  virtual HRESULT get_FeatureClassType(std::int32_t* type) = 0;
  virtual HRESULT put_FeatureClassType(std::int32_t type) = 0;
  virtual HRESULT get_HasFAT(VARIANT_BOOL* has) = 0;  // a feature attribute table exists
  virtual HRESULT put_HasFAT(VARIANT_BOOL has) = 0;
};
// Marks elements whose qualified field names are written with ":".
struct IDECoverageStyle : IUnknown {
  // Ask for this before composing or splitting a qualified name: what is lots.NAME elsewhere is
  // lots:NAME here.
  static constexpr GUID iid = "{3B2727B4-D8D6-46CB-8CEF-AA536E28815E}"_guid;
};
struct IDERepresentationClass : IUnknown {
  static constexpr GUID iid = "{4494C7C5-4F45-4970-A4FD-8E611508B8AC}"_guid;
  virtual HRESULT get_RuleIDFieldName(BSTR* name) = 0;
  virtual HRESULT put_RuleIDFieldName(const wchar_t* name) = 0;
  virtual HRESULT get_OverrideFieldName(BSTR* name) = 0;
  virtual HRESULT put_OverrideFieldName(const wchar_t* name) = 0;
};
struct IMosaicDatasetElement : IUnknown {
  static constexpr GUID iid = "{B29E01E9-F293-4B0F-9F1A-3BDAFC647EA4}"_guid;
};
struct IMosaicDefinition : IUnknown {
  static constexpr GUID iid = "{661474E7-4926-4BCB-B655-052C890EE010}"_guid;
  // Can only be read: there is no setter to go with it.
  virtual HRESULT get_IsDerived(VARIANT_BOOL* derived) = 0;
};

// These name classes to create, while an iid names an interface to ask an object for; the two are
// not interchangeable, though both are GUIDs.
inline constexpr CLSID CLSID_DEFeatureClass = "{8E9E9C92-B369-48FE-A296-3A978EDC2074}"_guid;
inline constexpr CLSID CLSID_DETable = "{A71D1BB6-E020-4AB2-AC6E-F9B67FC192B7}"_guid;
// No interface above is named for this class, nor for map documents, layers, relationship classes
// and coverages.
inline constexpr CLSID CLSID_DEFeatureDataset = "{89159736-DAFD-4F69-A267-788C5F3FB7EA}"_guid;
inline constexpr CLSID CLSID_DEFile = "{A8EABA71-F2B1-43AA-8832-5D1A852724F0}"_guid;
inline constexpr CLSID CLSID_DEFolder = "{BD898032-9D8B-4098-9C35-C9700C7F2CBD}"_guid;
inline constexpr CLSID CLSID_DEShapefile = "{3E8F2331-534B-4819-A330-A018CC2FE866}"_guid;
inline constexpr CLSID CLSID_DERasterDataset = "{04F36968-5E01-475A-93AE-762F594430F3}"_guid;
inline constexpr CLSID CLSID_DERasterBand = "{37C63B33-C7D6-4311-91D5-9E98A2A0E39A}"_guid;
inline constexpr CLSID CLSID_DERasterCatalog = "{338585D0-CB7A-4B58-ADF2-60F99317E27C}"_guid;
inline constexpr CLSID CLSID_DEMapDocument = "{23EE27E9-24DC-490E-A869-BD39E9566027}"_guid;
inline constexpr CLSID CLSID_DELayer = "{6B606349-B19C-4259-BC91-AFF090B5BD35}"_guid;
inline constexpr CLSID CLSID_DERelationshipClass = "{9B772B97-35C9-4519-A6B6-34C5E19A3BB6}"_guid;
inline constexpr CLSID CLSID_DERepresentationClass = "{B19EF3B4-EB66-4D26-851E-8DB49FE37284}"_guid;
inline constexpr CLSID CLSID_DEWorkspace = "{2127AF36-CAE1-427E-B1A8-BF0F1AD19F6E}"_guid;
inline constexpr CLSID CLSID_DECoverage = "{96B70C47-2C7F-405F-B9FD-DEAA3CDC084C}"_guid;

// Fills an element from an open dataset. The catalog path may change: keep it if it counts.
struct IDataElementBuilder : IUnknown {
  static constexpr GUID iid = "{472A26A9-DAC7-414C-8B4F-207556924C4E}"_guid;
  // The element goes in and is not handed out, so the caller first creates one of the fitting kind
  // and still owns it afterwards. To keep the catalog path, read it before the call and put it
  // back after. The options come as a bare IUnknown, of which a builder has to ask the interface
  // it understands.
  virtual HRESULT FillDataElement(IDataset* dataset, IUnknown* options, IDataElement* element) = 0;
};
inline constexpr CLSID CLSID_DataElementBuilder = "{33A0A35C-4DDA-431B-878A-21761C3A353D}"_guid;

}  // namespace qiro
