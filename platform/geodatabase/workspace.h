// Workspaces hold datasets; factories open and create them.
//
//   auto factory = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
//   ComPtr<IWorkspace> workspace;
//   RETURN_IF_FAILED(factory->OpenFromFile(L"/data/city.gdb", 0, workspace.out()));
//   ComPtr<ITable> roads;
//   RETURN_IF_FAILED(query<IFeatureWorkspace>(workspace)->OpenTable(L"roads", roads.out()));
//
// The same path gives the same object while somebody holds it. The last release closes the files.
#pragma once

#include "platform/geodatabase/name.h"
#include "platform/geodatabase/table.h"

namespace qiro {

struct IRelationshipClass;
struct IStringArray;
struct IWorkspaceFactory;

// Others use the data in a way that keeps everybody else out, and have not ended in time.
inline constexpr HRESULT E_LOCKED_BY_OTHERS = HRESULT_FROM_WIN32(33);
// What was written had no place any more: the data was deleted, moved or replaced meanwhile.
inline constexpr HRESULT E_REPLACED_BY_OTHERS = HRESULT_FROM_WIN32(1006);

struct IWorkspace : IUnknown {
  static constexpr GUID iid = "{D4803EE1-79F4-11D0-97FC-0080C7F79481}"_guid;
  virtual HRESULT get_PathName(BSTR* path) = 0;  // "in_memory" for the one in memory
  virtual HRESULT get_Type(qiroWorkspaceType* type) = 0;
  virtual HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) = 0;
  virtual HRESULT get_ConnectionProperties(IPropertySet** properties) = 0;          // "DATABASE": the path
  virtual HRESULT get_Datasets(qiroDatasetType type, IEnumDataset** datasets) = 0;  // at the root
  virtual HRESULT get_DatasetNames(qiroDatasetType type, IEnumDatasetName** names) = 0;
  virtual HRESULT IsDirectory(VARIANT_BOOL* directory) = 0;  // a folder of data files
  virtual HRESULT Exists(VARIANT_BOOL* exists) = 0;
  virtual HRESULT ExecuteSQL(const wchar_t* statement) = 0;
};

struct IFeatureWorkspace : IUnknown {
  static constexpr GUID iid = "{037C5B55-D73A-48C4-ABA6-D768952D2029}"_guid;
  virtual HRESULT OpenTable(const wchar_t* name, ITable** table) = 0;
  virtual HRESULT OpenFeatureClass(const wchar_t* name, IFeatureClass** featureClass) = 0;
  virtual HRESULT OpenFeatureDataset(const wchar_t* name, IFeatureDataset** dataset) = 0;
  virtual HRESULT OpenRelationshipClass(const wchar_t* name, IRelationshipClass** relationship) = 0;
  // The workspace may correct names and order of fields: look the real ones up afterwards.
  // Class ids may be null: plain rows, no extension.
  virtual HRESULT CreateTable(const wchar_t* name, IFields* fields, IUID* rowClass, IUID* extensionClass,
                              const wchar_t* keyword, ITable** table) = 0;
  virtual HRESULT CreateFeatureClass(const wchar_t* name, IFields* fields, IUID* rowClass,
                                     IUID* extensionClass, qiroFeatureType type, const wchar_t* shapeField,
                                     const wchar_t* keyword, IFeatureClass** featureClass) = 0;
  virtual HRESULT CreateFeatureDataset(const wchar_t* name, ISpatialReference* reference,
                                       IFeatureDataset** dataset) = 0;
  // Keys are field names; `foreignKey` lies in the destination class.
  virtual HRESULT CreateRelationshipClass(const wchar_t* name, IObjectClass* origin,
                                          IObjectClass* destination, const wchar_t* forwardLabel,
                                          const wchar_t* backwardLabel, std::int32_t cardinality,
                                          const wchar_t* primaryKey, const wchar_t* foreignKey,
                                          IRelationshipClass** relationship) = 0;
};

// Edit session: nothing reaches the file for good before it is saved. Operations in it are undone
// one by one or kept.
struct IWorkspaceEdit : IUnknown {
  static constexpr GUID iid = "{438C2FC3-B261-45FE-A5CB-6EE0D2FEBACA}"_guid;
  virtual HRESULT StartEditing(VARIANT_BOOL withUndoRedo) = 0;
  virtual HRESULT StopEditing(VARIANT_BOOL saveEdits) = 0;
  virtual HRESULT IsBeingEdited(VARIANT_BOOL* editing) = 0;
  virtual HRESULT HasEdits(VARIANT_BOOL* has) = 0;
  virtual HRESULT StartEditOperation() = 0;
  virtual HRESULT StopEditOperation() = 0;
  virtual HRESULT AbortEditOperation() = 0;
  virtual HRESULT IsInEditOperation(VARIANT_BOOL* inOperation) = 0;
};

struct IMultiuserEdit : IUnknown {
  static constexpr GUID iid = "{C730FC5D-1EED-4736-B524-CE49BF4AEA03}"_guid;
  virtual HRESULT SupportsMode(std::int32_t mode, VARIANT_BOOL* supported) = 0;  // 0 versioned, 1 not
  virtual HRESULT StartMultiuserEditing(std::int32_t mode) = 0;
};

// Transactions without an edit session: what is not committed is undone.
struct IWorkspaceTransaction : IUnknown {
  static constexpr GUID iid = "{9258509A-491F-4825-810D-2BA870D4DB6E}"_guid;
  virtual HRESULT StartTransaction() = 0;
  virtual HRESULT CommitTransaction() = 0;
  virtual HRESULT AbortTransaction() = 0;
  virtual HRESULT get_InTransaction(VARIANT_BOOL* inside) = 0;  // not in one whose file was replaced
};
struct IWorkspaceTransactionOptions : IUnknown {
  static constexpr GUID iid = "{CAD621D0-1E11-43E0-8ACD-09414D5B0753}"_guid;
  virtual HRESULT get_AutoCommitInterval(std::int32_t* rows) = 0;  // 0: never by itself
  virtual HRESULT put_AutoCommitInterval(std::int32_t rows) = 0;
};

// Names that processes claim in a workspace, to share out work. A claim ends with its process, however that
// ends.
struct IWorkspaceClaims : IUnknown {
  static constexpr GUID iid = "{3D0B6A55-0C0C-4B0A-9E57-2B8E4C6D9A11}"_guid;
  virtual HRESULT Claim(const wchar_t* name, VARIANT_BOOL* claimed) = 0;  // false: somebody has it
  virtual HRESULT EndClaim(const wchar_t* name) = 0;
  virtual HRESULT IsClaimed(const wchar_t* name, VARIANT_BOOL* claimed) = 0;  // here or in another process
};

enum qiroWorkspacePropertyGroup : std::int32_t {
  qiroWorkspacePropertyGroupWorkspace = 1,
  qiroWorkspacePropertyGroupTable = 2,
};
inline constexpr std::int32_t qiroWorkspacePropCanEdit = 7;             // group 1, a boolean
inline constexpr std::int32_t qiroWorkspacePropPrivateEditSession = 9;  // group 1, a boolean
inline constexpr std::int32_t qiroWorkspacePropHighPrecision = 10;      // group 1, a boolean
inline constexpr std::int32_t qiroTablePropMaxFieldNameLength = 7;      // group 2, a number

struct IWorkspaceProperty : IUnknown {
  static constexpr GUID iid = "{26AA4307-B3BD-4387-9EDF-7875E6D4ECED}"_guid;
  virtual HRESULT get_IsSupported(VARIANT_BOOL* supported) = 0;
  virtual HRESULT get_PropertyValue(VARIANT* value) = 0;
};
struct IWorkspaceProperties : IUnknown {
  static constexpr GUID iid = "{DA67110C-D78F-4B45-9A7E-9836FBAC9FC7}"_guid;
  virtual HRESULT get_Property(qiroWorkspacePropertyGroup group, std::int32_t type,
                               IWorkspaceProperty** property) = 0;
};

struct IDatabaseCompact : IUnknown {
  static constexpr GUID iid = "{0B2F8D65-C5C4-4FB3-BF7E-CC81222E4382}"_guid;
  virtual HRESULT CanCompact(VARIANT_BOOL* can) = 0;
  virtual HRESULT Compact() = 0;
};

struct IWorkspaceExtensionManager : IUnknown {
  static constexpr GUID iid = "{AFE12AD2-D9F4-443B-9652-1285C37258A3}"_guid;
  virtual HRESULT get_ExtensionCount(std::int32_t* count) = 0;
  virtual HRESULT get_Extension(std::int32_t index, IUnknown** extension) = 0;
  virtual HRESULT FindExtension(IUID* classId, IUnknown** extension) = 0;  // null for none
};
// An extension lies in the category and is made anew for whoever asks; what it keeps is the workspace's.
struct IWorkspaceExtension : IUnknown {
  static constexpr GUID iid = "{B65E1DAE-9553-4647-98F6-3454DD9EAD5C}"_guid;
  virtual HRESULT putref_Workspace(IWorkspace* workspace) = 0;
};
inline constexpr CATID CATID_WorkspaceExtensions = "{A7C98069-57DA-42B3-A795-0C5DB64DA7AA}"_guid;
// Sets of properties that a workspace keeps for its extensions, by kind and name. One that belongs to a
// table follows it when it is renamed, and goes with it.
struct IWorkspaceKeptProperties : IUnknown {
  static constexpr GUID iid = "{0A2E9A05-01CB-4ED0-8DAF-BC1F2FEF7B82}"_guid;
  virtual HRESULT GetNames(const wchar_t* kind, const wchar_t* table, IStringArray** names) = 0;  // null: all
  virtual HRESULT GetProperties(const wchar_t* kind, const wchar_t* name, IPropertySet** properties,
                                BSTR* table) = 0;  // a failure when there is none
  virtual HRESULT PutProperties(const wchar_t* kind, const wchar_t* name, const wchar_t* table,
                                IPropertySet* properties) = 0;  // null removes them
};
struct IWorkspaceExtensionCache : IUnknown {
  static constexpr GUID iid = "{85E2B78E-7AE8-44BD-A2E8-9172B8D76678}"_guid;
  virtual HRESULT Refresh(qiroDatasetType type, const wchar_t* container, const wchar_t* name) = 0;
};

// Datasets by name, without opening them.
struct IWorkspaceNames : IUnknown {
  static constexpr GUID iid = "{F51B4269-840A-4823-92C8-BB6396E803E4}"_guid;
  virtual HRESULT NameExists(qiroDatasetType type, const wchar_t* name, VARIANT_BOOL* exists) = 0;
  // An empty container means the root. No name: an empty enumeration.
  virtual HRESULT FindNames(const wchar_t* container, const wchar_t* name, IEnumName** names) = 0;
  virtual HRESULT GetName(qiroDatasetType type, const wchar_t* name, IDatasetName** found) = 0;
  virtual HRESULT DeleteByName(IDatasetName* name) = 0;
};
// Whether new tables and feature classes may have a name, also where one has it that is to be replaced.
// A refusal says why.
struct INewTableNames : IUnknown {
  static constexpr GUID iid = "{0E0B4B5D-52F1-4C0B-9D55-7C6B8C5A61F3}"_guid;
  virtual HRESULT TestNewName(const wchar_t* name) = 0;
};
struct IFeatureDatasetMemberNames : IUnknown {
  static constexpr GUID iid = "{8952BA51-E087-11D1-888E-0000F877762D}"_guid;
  virtual HRESULT get_MemberNames(IDatasetName* dataset, IEnumDatasetName** names) = 0;
};
struct IWorkspaceDatasetQuestion : IUnknown {
  static constexpr GUID iid = "{4C82BC9A-60F5-4236-9A3E-9F901889E63F}"_guid;
  virtual HRESULT CanReplace(IName* dataset, VARIANT_BOOL* can) = 0;
};
struct IWorkspaceQualifier : IUnknown {
  static constexpr GUID iid = "{916407F6-F787-4C09-81E3-3C45B1AC24E3}"_guid;
  virtual HRESULT get_Qualifier(BSTR* text) = 0;  // "database.owner"; empty when there is none
};
struct ILocalDatabaseEditQuestion : IUnknown {
  static constexpr GUID iid = "{64BBB690-BBF5-4808-874C-C7FF8CC81E75}"_guid;
  virtual HRESULT NeedsEditSession(qiroDatasetType type, std::int32_t objectClassId, VARIANT_BOOL* needs) = 0;
};

// The path of a workspace, for callers that need no more.
struct IWorkspacePath : IUnknown {
  static constexpr GUID iid = "{F47BB961-8885-4CDC-9C85-00BE5DD6D903}"_guid;
  virtual HRESULT get_PathName(BSTR* path) = 0;
};

// Kinds of workspaces, told by the interface alone.
struct IFileGeodatabaseWorkspace : IUnknown {  // a folder that may be copied as a whole
  static constexpr GUID iid = "{228A1926-CAA9-4C88-AD9E-BBA57E93500B}"_guid;
};
struct ISpatialIndexWorkspace : IUnknown {  // feature classes get a spatial index
  static constexpr GUID iid = "{FB4148D6-6BEB-43C3-9EAD-ADE780C38372}"_guid;
};
struct IWorkspaceUnqualifiedNames : IUnknown {
  static constexpr GUID iid = "{A86A6E1B-702A-453F-8FAF-BD2100B439B3}"_guid;
};
struct INetCDFWorkspace : IUnknown {
  static constexpr GUID iid = "{2D289EA0-E56E-44E9-BDB7-1BC829222CC3}"_guid;
};

struct IWorkspaceFactory : IUnknown {
  static constexpr GUID iid = "{F173FC16-D63A-11D1-AA81-00C04FA33A15}"_guid;
  virtual HRESULT get_ClassID(IUID** classId) = 0;
  virtual HRESULT get_WorkspaceType(qiroWorkspaceType* type) = 0;
  virtual HRESULT get_WorkspaceDescription(VARIANT_BOOL plural, BSTR* text) = 0;
  virtual HRESULT IsWorkspace(const wchar_t* path, VARIANT_BOOL* is) = 0;
  virtual HRESULT OpenFromFile(const wchar_t* path, std::int32_t window, IWorkspace** workspace) = 0;
  virtual HRESULT Open(IPropertySet* connection, std::int32_t window, IWorkspace** workspace) = 0;
  virtual HRESULT ReadConnectionPropertiesFromFile(const wchar_t* path, IPropertySet** connection) = 0;
  // `name` without extension; fails when it exists. `connection` may be null.
  virtual HRESULT Create(const wchar_t* parentFolder, const wchar_t* name, IPropertySet* connection,
                         std::int32_t window, IWorkspaceName** workspace) = 0;
  virtual HRESULT Copy(IWorkspaceName* workspace, const wchar_t* folder, IWorkspaceName** copy,
                       VARIANT_BOOL* copied) = 0;
  virtual HRESULT Move(IWorkspaceName* workspace, const wchar_t* folder, VARIANT_BOOL* moved) = 0;
};

struct IWorkspaceFactoryCache : IUnknown {
  static constexpr GUID iid = "{2937A5A1-746B-4415-A0DF-A0E30D6F929A}"_guid;
  virtual HRESULT RemoveWorkspace(IWorkspace* workspace) = 0;  // the next open makes a new connection
};
// Marks factories whose new names are checked whole, not by the part before the dot.
struct IWholeNameFactory : IUnknown {
  static constexpr GUID iid = "{D65E8293-B579-4CE1-BA20-5120401D6983}"_guid;
};

inline constexpr CLSID CLSID_FileGeodatabaseWorkspaceFactory = "{71FE75F0-EA0C-4406-873E-B7D53748AE7E}"_guid;
inline constexpr CLSID CLSID_SqliteWorkspaceFactory = "{44A11268-8F40-4237-92EC-954F78FBA955}"_guid;
inline constexpr CLSID CLSID_InMemoryWorkspaceFactory = "{CA7F23E5-0E66-4E5D-B27D-803EA330DB5A}"_guid;
inline constexpr CLSID CLSID_ScratchWorkspaceFactory = "{C76E04BB-A936-4444-BA1A-57FEDB3D1CF0}"_guid;
inline constexpr CLSID CLSID_ShapefileWorkspaceFactory = "{A06ADB96-D95C-11D1-AA81-00C04FA33A15}"_guid;
inline constexpr CLSID CLSID_TextFileWorkspaceFactory = "{72CE59EC-0BE8-11D4-AE03-00C04FA33A15}"_guid;
inline constexpr CLSID CLSID_CoverageWorkspaceFactory = "{1D887452-D9F2-11D1-AA81-00C04FA33A15}"_guid;
inline constexpr CLSID CLSID_PldWorkspaceFactory = "{D9B4FA40-D6D9-11D1-AA81-00C04FA33A15}"_guid;
inline constexpr CLSID CLSID_AccessWorkspaceFactory = "{DD48C96A-D92A-11D1-AA81-00C04FA33A15}"_guid;
inline constexpr CLSID CLSID_RasterWorkspaceFactory = "{4C91D963-3390-11D2-8D25-0000F8780535}"_guid;
inline constexpr CLSID CLSID_NetCDFWorkspaceFactory = "{DF61A9E1-B8E2-498F-BDE5-98DE42E801F9}"_guid;
inline constexpr CLSID CLSID_TinWorkspaceFactory = "{3A99A42E-9979-4159-89B3-2886E81177A4}"_guid;
inline constexpr CLSID CLSID_SqlWorkspaceFactory = "{BDCDE91A-90C6-460D-A193-57290588CCC0}"_guid;
inline constexpr CLSID CLSID_OleDatabaseWorkspaceFactory = "{091477DE-A6D5-40CF-9C50-7858CA8A2050}"_guid;
// IWorkspace, ISQLSyntax: the general rules for names, where no workspace is known
inline constexpr CLSID CLSID_SubstituteWorkspace = "{9F1B4981-39A6-11D4-831D-0080C7E20671}"_guid;

// Makes a new scratch workspace, in memory and its caller's alone. CLSID_ScratchWorkspaceFactory
struct IScratchWorkspaceFactory : IUnknown {
  static constexpr GUID iid = "{30EA314F-FA04-4374-A3B0-C29D9C15686F}"_guid;
  virtual HRESULT CreateNewScratchWorkspace(IWorkspace** workspace) = 0;
};

}  // namespace qiro
