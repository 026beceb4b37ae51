// Names stand for things that need not be open, or even exist. Opening a name gives the object; the
// same name gives the same object while somebody holds it.
//
//   ComPtr<IUnknown> object;
//   if (name->Open(object.out()) == S_OK) { auto table = query<ITable>(object); … }
#pragma once

#include "platform/com/propertyset.h"
#include "platform/geodatabase/dataset.h"

namespace qiro {

struct IWorkspaceFactory;

struct IName : IUnknown {
  static constexpr GUID iid = "{4BA33331-D55F-11D1-8882-0000F877762D}"_guid;
  virtual HRESULT put_NameString(const wchar_t* text) = 0;
  virtual HRESULT get_NameString(BSTR* text) = 0;  // files as "file:…"
  virtual HRESULT Open(IUnknown** object) = 0;     // a failure when it does not exist
};

struct IEnumName : IUnknown {
  static constexpr GUID iid = "{EF237A51-CB69-11D2-9F26-00C04F6BC69E}"_guid;
  virtual HRESULT Next(IName** name) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};
// A list of names of one's own: IEnumName, INameCollection
struct INameCollection : IUnknown {
  static constexpr GUID iid = "{73BEBB94-4FC7-41FB-B564-9B2A621A4961}"_guid;
  virtual HRESULT Add(IName* name) = 0;
  virtual HRESULT RemoveAll() = 0;
};
inline constexpr CLSID CLSID_NameCollection = "{27301BE1-6800-11D4-8155-00C04F686238}"_guid;

enum qiroWorkspaceType : std::int32_t {
  qiroFileSystemWorkspace = 0,
  qiroLocalDatabaseWorkspace = 1,
  qiroRemoteDatabaseWorkspace = 2,
  qiroInMemoryWorkspace = 99,
};

struct IWorkspaceName : IUnknown {
  static constexpr GUID iid = "{FADD975C-E36F-11D1-AA81-00C04FA33A15}"_guid;
  virtual HRESULT get_PathName(BSTR* path) = 0;
  virtual HRESULT put_PathName(const wchar_t* path) = 0;
  virtual HRESULT get_BrowseName(BSTR* name) = 0;
  virtual HRESULT put_BrowseName(const wchar_t* name) = 0;
  virtual HRESULT get_Type(qiroWorkspaceType* type) = 0;
  virtual HRESULT get_Category(BSTR* category) = 0;
  virtual HRESULT get_WorkspaceFactoryProgID(BSTR* progId) = 0;
  virtual HRESULT put_WorkspaceFactoryProgID(const wchar_t* progId) = 0;
  virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) = 0;
  virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;
  virtual HRESULT putref_ConnectionProperties(IPropertySet* properties) = 0;
};

// The same with the connection as text.
struct IWorkspaceName2 : IWorkspaceName {
  using Base = IWorkspaceName;
  static constexpr GUID iid = "{05FC30E9-3007-11D4-8140-00C04F686238}"_guid;
  virtual HRESULT get_ConnectionString(BSTR* text) = 0;
  virtual HRESULT put_ConnectionString(const wchar_t* text) = 0;
};
// IWorkspaceName2, IName, IClone, IPersistStream
inline constexpr CLSID CLSID_WorkspaceName = "{5A350011-E371-11D1-AA82-00C04FA33A15}"_guid;

struct IEnumDatasetName;

struct IDatasetName : IUnknown {
  static constexpr GUID iid = "{89E75917-C287-11D1-AA77-00C04FA33A15}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_Type(qiroDatasetType* type) = 0;
  virtual HRESULT get_Category(BSTR* category) = 0;
  virtual HRESULT put_Category(const wchar_t* category) = 0;
  virtual HRESULT get_WorkspaceName(IWorkspaceName** workspace) = 0;  // may be null; shared, not copied
  virtual HRESULT putref_WorkspaceName(IWorkspaceName* workspace) = 0;
  virtual HRESULT get_SubsetNames(IEnumDatasetName** names) = 0;
};

struct IEnumDatasetName : IUnknown {
  static constexpr GUID iid = "{FABCF199-1233-41A9-8FEF-0BA379CC163B}"_guid;
  virtual HRESULT Next(IDatasetName** name) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Marks the name of a table.
struct ITableName : IUnknown {
  static constexpr GUID iid = "{7B10462B-C01F-40D2-A54F-11B2362842F2}"_guid;
};
// ITableName, IDatasetName, IName, IClone, IPersistStream
inline constexpr CLSID CLSID_TableName = "{06783DB1-E5EE-11D1-B0A2-0000F8780820}"_guid;

enum qiroFeatureType : std::int32_t;
enum qiroGeometryType : std::int32_t;

struct IFeatureClassName : IUnknown {
  static constexpr GUID iid = "{3C5BBE8F-C9C3-11D1-AA7C-00C04FA33A15}"_guid;
  virtual HRESULT get_FeatureType(qiroFeatureType* type) = 0;  // -1 when not recorded
  virtual HRESULT put_FeatureType(qiroFeatureType type) = 0;
  virtual HRESULT get_ShapeType(qiroGeometryType* type) = 0;
  virtual HRESULT put_ShapeType(qiroGeometryType type) = 0;
  virtual HRESULT get_ShapeFieldName(BSTR* name) = 0;
  virtual HRESULT put_ShapeFieldName(const wchar_t* name) = 0;
  virtual HRESULT get_FeatureDatasetName(IDatasetName** dataset) = 0;  // null outside one
  virtual HRESULT putref_FeatureDatasetName(IDatasetName* dataset) = 0;
};
// IFeatureClassName, IDatasetName, IName, IClone, IPersistStream
inline constexpr CLSID CLSID_FeatureClassName = "{CDBA6AEB-A320-43A9-B922-7C238869E9A4}"_guid;

// Feature datasets and their names give their members. Nothing else answers it, folders least of all.
struct IDatasetContainer : IUnknown {
  static constexpr GUID iid = "{89E7591A-C287-11D1-AA77-00C04FA33A15}"_guid;
  virtual HRESULT get_Members(IEnumDataset** datasets) = 0;
  virtual HRESULT get_Datasets(qiroDatasetType type, IEnumDataset** datasets) = 0;
  virtual HRESULT get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) = 0;
};
// IDatasetContainer, IDatasetName, IName, IClone, IPersistStream
inline constexpr CLSID CLSID_FeatureDatasetName = "{09A7C3C0-461C-43D6-BA96-A6139B92FF64}"_guid;

// Names of other things that can live in a feature dataset.
struct IFeatureDatasetMemberName : IUnknown {
  static constexpr GUID iid = "{F8A16EB8-7F8A-4F85-A98F-A1CE74C99F07}"_guid;
  virtual HRESULT get_FeatureDatasetName(IDatasetName** dataset) = 0;  // null outside one
};

struct IRelationshipClassName : IUnknown {
  static constexpr GUID iid = "{131F5253-7B9A-4376-A5FD-8A522CFE4361}"_guid;
  virtual HRESULT get_FeatureDatasetName(IDatasetName** dataset) = 0;
};
// IRelationshipClassName, IDatasetName, IName, IClone, IPersistStream
inline constexpr CLSID CLSID_RelationshipClassName = "{9D2CC266-F0F4-43DB-9815-5BB10DB53B4E}"_guid;

// IDatasetName, IName: outputs of no kind of their own
inline constexpr CLSID CLSID_OtherDatasetName = "{A4BC194C-3CEF-44FE-8E9A-4B9FC1B8D508}"_guid;

// IRasterDatasetName, IDatasetName, IName, IClone, IPersistStream; the same with IRasterCatalogName
inline constexpr CLSID CLSID_RasterDatasetName = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B411}"_guid;
inline constexpr CLSID CLSID_RasterCatalogName = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B412}"_guid;
// A band is called "dem.tif/Band_1". IDatasetName, IName, IClone, IPersistStream
inline constexpr CLSID CLSID_RasterBandName = "{D874CECC-6E7B-4B66-BBA5-6FD2860F8CA6}"_guid;
struct IRasterDatasetName : IUnknown {
  static constexpr GUID iid = "{BC25E11E-168B-11D2-8D25-0000F8780535}"_guid;
};
struct IRasterCatalogName : IUnknown {
  static constexpr GUID iid = "{D1909A6F-8EDA-4F3D-B9D2-310FD621386A}"_guid;
  virtual HRESULT get_RasterFieldName(BSTR* name) = 0;
  virtual HRESULT put_RasterFieldName(const wchar_t* name) = 0;
};

// Marks what stands for a folder of files, where a feature class is a shapefile.
struct IFolderContainer : IUnknown {
  static constexpr GUID iid = "{53DA75E0-D01A-11D2-9F27-00C04F6BC69E}"_guid;
};

// The name of a plain file or folder. CLSID_FileName: IFileName, IName, IClone, IPersistStream
struct IFileName : IUnknown {
  static constexpr GUID iid = "{DFC98E14-3DAA-41E7-ABAC-0E1FED10089C}"_guid;
  virtual HRESULT get_Path(BSTR* path) = 0;
  virtual HRESULT put_Path(const wchar_t* path) = 0;
};
inline constexpr CLSID CLSID_FileName = "{09E1E4AD-26F1-4B9F-946C-252573298588}"_guid;

// Paths of files. CLSID_FileNames: IFileNames
struct IFileNames : IUnknown {
  static constexpr GUID iid = "{320E7402-F05A-44E1-9DC6-AE92B88F77A2}"_guid;
  virtual HRESULT Add(const wchar_t* path) = 0;
  virtual HRESULT Next(BSTR* path) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
  virtual HRESULT LoadFromPath(const wchar_t* folder) = 0;  // the full paths of its entries
};
inline constexpr CLSID CLSID_FileNames = "{1CB97498-EAA4-4209-A43E-4A393CBC4FFE}"_guid;

// The name of a join, made of two dataset names.
struct IJoinedName : IUnknown {
  static constexpr GUID iid = "{9B0FFCE9-D499-4277-8AC4-60E980EFCC63}"_guid;
  virtual HRESULT get_FirstName(IDatasetName** name) = 0;
  virtual HRESULT get_SecondName(IDatasetName** name) = 0;
};

// Points made from the coordinates in a table. The fields that hold these are the properties "XField",
// "YField" and, for points with heights, "ZField"; without a reference the points have none. A row without
// numbers in them has no shape. The rows are the table's own: who changes it changes them.
//
// CLSID_XYEventSourceName: IXYEventSourceName, IDatasetName (called after the table), IName, IClone,
// IPersistStream
struct IXYEventSourceName : IUnknown {
  static constexpr GUID iid = "{E977A5E1-878D-4A3F-BBE9-400E55847FB2}"_guid;
  virtual HRESULT get_EventTableName(IName** table) = 0;
  virtual HRESULT putref_EventTableName(IName* table) = 0;
  virtual HRESULT get_EventProperties(IPropertySet** fields) = 0;
  virtual HRESULT putref_EventProperties(IPropertySet* fields) = 0;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
};
inline constexpr CLSID CLSID_XYEventSourceName = "{EC3ACC80-9BB4-46AE-837F-C336DEF55E7C}"_guid;

// A name that knows the workspace behind it.
struct ICatalogWorkspaceSource : IUnknown {
  static constexpr GUID iid = "{837A9CF2-88C9-11D3-9F66-00C04F6BDF06}"_guid;
  virtual HRESULT get_CatalogWorkspace(IWorkspace** workspace) = 0;
};

// Kinds of names, told by the interface alone.
struct IRowCopyName : IUnknown {  // the data can only be copied row by row
  static constexpr GUID iid = "{D7F43BAF-ED34-42B7-86F8-1CCF9529CE2D}"_guid;
};
struct IStreamedRowCopyName : IUnknown {  // as above, read only once
  static constexpr GUID iid = "{C808A2CC-C332-4EAF-9BC7-03193A9670E3}"_guid;
};
struct ISubDatasetName : IUnknown {
  static constexpr GUID iid = "{93C2DDB8-926A-4F58-9652-69229C5AABEF}"_guid;
};

}  // namespace qiro
