// Tables, feature classes and the feature datasets that group them.
//
//   ComPtr<ICursor> cursor;
//   RETURN_IF_FAILED(table->Search(filter, VARIANT_TRUE, cursor.out()));
//
// One object answers ITable, IClass, IDataset and, with a shape field, IFeatureClass and IGeoDataset.
// A null filter means all rows.
#pragma once

#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/selection.h"

namespace qiro {

struct IEnumRelationshipClass;
struct IFeatureDataset;
struct IPropertySet;
struct ITrackCancel;
struct IUID;

enum qiroGeometryType : std::int32_t;

// A change of schema that found the same index there already.
inline constexpr HRESULT GDB_E_INDEX_ALREADY_EXISTS = detail::code(0x80040752);

inline constexpr HRESULT GDB_E_ROW_NOT_FOUND = detail::code(0x80041051);

struct IClass : IUnknown {
  static constexpr GUID iid = "{73D52A2E-A243-4072-A2AD-C20AB61260C0}"_guid;
  virtual HRESULT FindField(const wchar_t* name, std::int32_t* index) = 0;  // -1 when missing
  virtual HRESULT get_Fields(IFields** fields) = 0;
  virtual HRESULT get_Indexes(IIndexes** indexes) = 0;
  virtual HRESULT AddField(IField* field) = 0;
  virtual HRESULT DeleteField(IField* field) = 0;
  virtual HRESULT AddIndex(IIndex* index) = 0;
  virtual HRESULT DeleteIndex(IIndex* index) = 0;
  virtual HRESULT get_HasOID(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_OIDFieldName(BSTR* name) = 0;         // empty for none
  virtual HRESULT get_CLSID(IUID** classId) = 0;            // the class of its rows
  virtual HRESULT get_EXTCLSID(IUID** classId) = 0;         // its class extension; null for none
  virtual HRESULT get_Extension(IUnknown** extension) = 0;  // may be null
  virtual HRESULT get_ExtensionProperties(IPropertySet** properties) = 0;
};

struct ITable : IClass {
  using Base = IClass;
  static constexpr GUID iid = "{FCB01CB5-9F0B-11D0-BEC7-00805F7C4268}"_guid;
  virtual HRESULT CreateRow(IRow** row) = 0;  // in the table once it is stored
  virtual HRESULT GetRow(std::int32_t id, IRow** row) = 0;
  // `ids`: an array of 32-bit integers. Ids without a row are passed over.
  virtual HRESULT GetRows(const VARIANT& ids, VARIANT_BOOL recycling, ICursor** cursor) = 0;
  virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) = 0;
  virtual HRESULT RowCount(IQueryFilter* filter, std::int32_t* count) = 0;
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) = 0;
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, ICursor** cursor) = 0;
  virtual HRESULT Insert(VARIANT_BOOL useBuffering, ICursor** cursor) = 0;
  virtual HRESULT Select(IQueryFilter* filter, qiroSelectionType type, qiroSelectionOption option,
                         IUnknown* container, ISelectionSet** selection) = 0;
  virtual HRESULT DeleteSearchedRows(IQueryFilter* filter) = 0;
  // Gives every row found the values that the buffer was given.
  virtual HRESULT UpdateSearchedRows(IQueryFilter* filter, IRowBuffer* buffer) = 0;
};

enum qiroRelRole : std::int32_t { qiroRelRoleAny = 1, qiroRelRoleOrigin = 2, qiroRelRoleDestination = 3 };

struct IObjectClass : IClass {
  using Base = IClass;
  static constexpr GUID iid = "{200EFA6B-F508-43B4-8C87-7EAC526CD267}"_guid;
  virtual HRESULT get_ObjectClassID(std::int32_t* id) = 0;  // negative outside a geodatabase
  virtual HRESULT get_AliasName(BSTR* alias) = 0;
  virtual HRESULT get_RelationshipClasses(qiroRelRole role, IEnumRelationshipClass** classes) = 0;
};

struct IFeatureClass : IObjectClass {
  using Base = IObjectClass;
  static constexpr GUID iid = "{D4803EE6-79F4-11D0-97FC-0080C7F79481}"_guid;
  virtual HRESULT get_ShapeType(qiroGeometryType* type) = 0;
  virtual HRESULT get_FeatureType(qiroFeatureType* type) = 0;
  virtual HRESULT get_ShapeFieldName(BSTR* name) = 0;
  virtual HRESULT get_AreaField(IField** field) = 0;                  // null for none
  virtual HRESULT get_LengthField(IField** field) = 0;                // null for none
  virtual HRESULT get_FeatureDataset(IFeatureDataset** dataset) = 0;  // null outside one
  virtual HRESULT get_FeatureClassID(std::int32_t* id) = 0;
  virtual HRESULT CreateFeature(IFeature** feature) = 0;
  virtual HRESULT GetFeature(std::int32_t id, IFeature** feature) = 0;
  virtual HRESULT GetFeatures(const VARIANT& ids, VARIANT_BOOL recycling, IFeatureCursor** cursor) = 0;
  virtual HRESULT CreateFeatureBuffer(IFeatureBuffer** buffer) = 0;
  virtual HRESULT FeatureCount(IQueryFilter* filter, std::int32_t* count) = 0;
  virtual HRESULT Search(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) = 0;
  virtual HRESULT Update(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) = 0;
  virtual HRESULT Insert(VARIANT_BOOL useBuffering, IFeatureCursor** cursor) = 0;
  virtual HRESULT Select(IQueryFilter* filter, qiroSelectionType type, qiroSelectionOption option,
                         IUnknown* container, ISelectionSet** selection) = 0;
};

// A search through a layer, which adds what the layer selects and joins.
struct IFeatureSearch : IUnknown {
  static constexpr GUID iid = "{E156D7E5-22AF-11D3-9F99-00C04F6BC78E}"_guid;
  virtual HRESULT SearchFeatures(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) = 0;
};
struct IFeatureSearchSecond : IUnknown {
  static constexpr GUID iid = "{95E82D50-E720-48B5-808D-E45FA9CF1218}"_guid;
  virtual HRESULT SearchFeatures(IQueryFilter* filter, VARIANT_BOOL recycling, IFeatureCursor** cursor) = 0;
};

// Answers also IDataset, IGeoDataset, IDatasetContainer, IFeatureClassContainer, ISchemaLock.
struct IFeatureDataset : IUnknown {
  static constexpr GUID iid = "{D4803EE3-79F4-11D0-97FC-0080C7F79481}"_guid;
  // As IFeatureWorkspace::CreateFeatureClass, inside the dataset and in its spatial reference.
  virtual HRESULT CreateFeatureClass(const wchar_t* name, IFields* fields, IUID* rowClass,
                                     IUID* extensionClass, qiroFeatureType type, const wchar_t* shapeField,
                                     const wchar_t* keyword, IFeatureClass** featureClass) = 0;
};

struct IEnumFeatureClass : IUnknown {
  static constexpr GUID iid = "{ED2E8EF2-DEBE-477D-A21C-BBA514250822}"_guid;
  virtual HRESULT Next(IFeatureClass** featureClass) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// The feature classes of a feature dataset or a network.
struct IFeatureClassContainer : IUnknown {
  static constexpr GUID iid = "{3B439634-CFC3-11D1-AEAD-0000F80372B4}"_guid;
  virtual HRESULT get_Classes(IEnumFeatureClass** classes) = 0;
  virtual HRESULT get_ClassCount(std::int32_t* count) = 0;
  virtual HRESULT get_Class(std::int32_t index, IFeatureClass** featureClass) = 0;
  virtual HRESULT get_ClassByName(const wchar_t* name, IFeatureClass** featureClass) = 0;
};

// Questions that a class answers about writing to it. A missing interface means: writable, no
// edit session needed.
struct IClassEditRequirement : IUnknown {
  static constexpr GUID iid = "{10477ED5-1CEC-4405-B298-7EE29CEAC674}"_guid;
  virtual HRESULT get_RequiresEditSession(VARIANT_BOOL* required) = 0;
};
struct IClassInformation : IUnknown {
  static constexpr GUID iid = "{5A462A8B-EEA8-4CEA-ADC1-A1FBCD8A5B26}"_guid;
  virtual HRESULT get_CanBypassEditSession(VARIANT_BOOL* can) = 0;
};
struct IClassEditQuestion : IUnknown {  // asked after the one above; yes makes a session necessary
  static constexpr GUID iid = "{CACAA19C-03A2-4AF8-BE4C-505D59AF6080}"_guid;
  virtual HRESULT get_RequiresSessionForWrites(VARIANT_BOOL* required) = 0;
};
struct ITableWritePermission : IUnknown {
  static constexpr GUID iid = "{B76A0FC0-59F6-49C6-9F5A-5E36AF56A5DD}"_guid;
  virtual HRESULT get_CanWrite(VARIANT_BOOL* can) = 0;
};
struct IVersionedObject : IUnknown {
  static constexpr GUID iid = "{092D0BF9-9E6C-42BE-AA79-2F8167E0FF75}"_guid;
  virtual HRESULT get_IsRegisteredAsVersioned(VARIANT_BOOL* versioned) = 0;
};

// What a workspace's table can do beside ITable. All are optional.
struct ITableLoadMode : IUnknown {  // the spatial index is left until the rows are in
  static constexpr GUID iid = "{ED0E65A7-0442-46FF-A134-B6CDD6880A7C}"_guid;
  virtual HRESULT get_LoadOnlyMode(VARIANT_BOOL* on) = 0;
  virtual HRESULT put_LoadOnlyMode(VARIANT_BOOL on) = 0;
};
struct ITableKeepIds : IUnknown {  // between Begin and End inserted rows keep the ids in the buffer
  static constexpr GUID iid = "{16006BEC-D994-49CA-AEB6-44B9F09AAC78}"_guid;
  virtual HRESULT BeginKeepObjectIDs(const wchar_t* field) = 0;
  virtual HRESULT EndKeepObjectIDs(const wchar_t* field) = 0;
  virtual HRESULT BeginKeepGlobalIDs(const wchar_t* field) = 0;
  virtual HRESULT EndKeepGlobalIDs(const wchar_t* field) = 0;
};
struct ITableSetDelete : IUnknown {  // deletes the rows of a set of ids (ISet of IRow, or IFIDSet)
  static constexpr GUID iid = "{DD5BBD3F-0053-47D7-9DBD-06E11DFE2B55}"_guid;
  virtual HRESULT DeleteRows(IUnknown* rows) = 0;
  virtual HRESULT DeleteRowsInEditSession(IUnknown* rows) = 0;
};
struct ITableStorageReference : IUnknown {
  static constexpr GUID iid = "{E62BB242-E892-43B4-AECB-3ABB0E86F03D}"_guid;
  virtual HRESULT get_StorageSpatialReferenceID(std::int32_t* id) = 0;
};
enum qiroGeometryStorage : std::int32_t {
  qiroStorageBinary = 0,
  qiroStorageLOB = 1,
  qiroStorageWKB = 2,
  qiroStorageST = 3,
  qiroStorageSDO = 4,
  qiroStoragePostGIS = 5,
  qiroStorageMSSQLGeometry = 6,
  qiroStorageMSSQLGeography = 7,
};
struct IGeometryStorage : IUnknown {
  static constexpr GUID iid = "{DFBD18AC-3957-493D-A8C4-84B2FC54EC5C}"_guid;
  virtual HRESULT get_StorageKind(qiroGeometryStorage* kind) = 0;
};
struct IGlobalIdDescription : IUnknown {
  static constexpr GUID iid = "{310E1637-77D5-4847-9361-F98EEF1E5BAC}"_guid;
  virtual HRESULT get_HasGlobalID(VARIANT_BOOL* has) = 0;
  virtual HRESULT get_GlobalIDFieldName(BSTR* name) = 0;
};
// Marks tables that store no null values.
struct INFOTable : IUnknown {
  static constexpr GUID iid = "{D3EC3D31-CFFE-11D2-B0DC-0000F8780820}"_guid;
};
struct IEditableTable : IUnknown {
  static constexpr GUID iid = "{1AFCDB32-AC09-11D2-8A1E-006097AFF44E}"_guid;
};

// A cursor for a purpose: 1 changes rows, 0 and 3 read them. `messages` and `tracker` may be null.
HRESULT BuildCursor(ITable* table, IQueryFilter* filter, std::int32_t type, IUnknown* messages,
                    ITrackCancel* tracker, ICursor** cursor);

// Sorts the rows of a table or of a cursor. CLSID_TableSort: ITableSort
struct ITableSort : IUnknown {
  static constexpr GUID iid = "{2D0F935E-32F5-11D2-A06F-0000F8775BF9}"_guid;
  virtual HRESULT putref_Table(ITable* table) = 0;
  virtual HRESULT putref_Cursor(ICursor* cursor) = 0;
  virtual HRESULT putref_QueryFilter(IQueryFilter* filter) = 0;
  virtual HRESULT put_Fields(const wchar_t* names) = 0;  // separated by commas, first one first
  virtual HRESULT put_Ascending(const wchar_t* field, VARIANT_BOOL ascending) = 0;
  virtual HRESULT put_CaseSensitive(const wchar_t* field, VARIANT_BOOL sensitive) = 0;
  virtual HRESULT Sort(ITrackCancel* tracker) = 0;
  virtual HRESULT get_Rows(ICursor** rows) = 0;
};
inline constexpr CLSID CLSID_TableSort = "{2D0F935D-32F5-11D2-A06F-0000F8775BF9}"_guid;

// The kinds of rows that a new class is created with.
inline constexpr CLSID CLSID_Row = "{2C5A453D-97A9-4D0C-A5FC-67981696F786}"_guid;
inline constexpr CLSID CLSID_Feature = "{98E228DC-CD1F-4DAD-A09E-5764A8B117C5}"_guid;
inline constexpr CLSID CLSID_AnnotationFeature = "{2801F3C5-00DE-447E-9A71-BC80D8F74221}"_guid;
inline constexpr CLSID CLSID_DimensionFeature = "{84B769D7-EC7A-49C5-861A-A9391660F83A}"_guid;

}  // namespace qiro
