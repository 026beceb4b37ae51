// What all datasets have in common: a name, a workspace, an extent, metadata, schema locks.
#pragma once

#include "platform/com/variant.h"

namespace qiro {

struct IEnvelope;
struct IName;
struct ISpatialReference;
struct IWorkspace;

enum qiroDatasetType : std::int32_t {
  qiroDTAny = 1,
  qiroDTContainer = 2,
  qiroDTGeo = 3,
  qiroDTFeatureDataset = 4,
  qiroDTFeatureClass = 5,
  qiroDTPlanarGraph = 6,
  qiroDTGeometricNetwork = 7,
  qiroDTTopology = 8,
  qiroDTText = 9,
  qiroDTTable = 10,
  qiroDTRelationshipClass = 11,
  qiroDTRasterDataset = 12,
  qiroDTRasterBand = 13,
  qiroDTTin = 14,
  qiroDTCadDrawing = 15,
  qiroDTRasterCatalog = 16,
  qiroDTToolbox = 17,
  qiroDTTool = 18,
  qiroDTNetworkDataset = 19,
  qiroDTTerrain = 20,
  qiroDTRepresentationClass = 21,
  qiroDTCadastralFabric = 22,
  qiroDTSchematicDataset = 23,
  qiroDTLocator = 24,
  qiroDTMap = 26,
  qiroDTLayer = 27,
  qiroDTStyle = 28,
  qiroDTMosaicDataset = 29,
  qiroDTLasDataset = 30,
};

struct IEnumDataset;

struct IDataset : IUnknown {
  static constexpr GUID iid = "{2D04C042-7766-11D0-B77D-00805F7CED21}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_BrowseName(BSTR* name) = 0;
  virtual HRESULT put_BrowseName(const wchar_t* name) = 0;
  virtual HRESULT get_FullName(IName** name) = 0;
  virtual HRESULT get_Type(qiroDatasetType* type) = 0;
  virtual HRESULT get_Category(BSTR* category) = 0;
  virtual HRESULT get_Workspace(IWorkspace** workspace) = 0;  // may be null
  virtual HRESULT get_Subsets(IEnumDataset** subsets) = 0;    // the datasets in it
  virtual HRESULT CanCopy(VARIANT_BOOL* can) = 0;
  virtual HRESULT CanDelete(VARIANT_BOOL* can) = 0;
  virtual HRESULT CanRename(VARIANT_BOOL* can) = 0;
  virtual HRESULT Copy(const wchar_t* name, IWorkspace* workspace, IDataset** copy) = 0;
  virtual HRESULT Delete() = 0;
  virtual HRESULT Rename(const wchar_t* name) = 0;
};

struct IEnumDataset : IUnknown {
  static constexpr GUID iid = "{2D04C044-7766-11D0-B77D-00805F7CED21}"_guid;
  virtual HRESULT Next(IDataset** dataset) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

struct IGeoDataset : IUnknown {
  static constexpr GUID iid = "{34C20004-4D3C-11D0-92D8-00805F7C28B0}"_guid;
  virtual HRESULT get_SpatialReference(ISpatialReference** reference) = 0;
  virtual HRESULT get_Extent(IEnvelope** extent) = 0;  // an empty envelope when there are no shapes
};

struct IDatasetSchemaEdit : IUnknown {
  static constexpr GUID iid = "{5AEF4DC0-C431-46D6-85B3-96523595F9C0}"_guid;
  virtual HRESULT AlterSpatialReference(ISpatialReference* reference) = 0;  // coordinates stay
};

// A dataset that is in use, for example being edited, must not be deleted or replaced.
struct IDatasetEditInfo : IUnknown {
  static constexpr GUID iid = "{448C5D21-9746-11D1-89E2-006097AFF44E}"_guid;
  virtual HRESULT get_IsInUse(VARIANT_BOOL* inUse) = 0;
};

struct IDatasetEdit : IUnknown {
  static constexpr GUID iid = "{6E1AABB3-40C8-46BF-AF2F-084CA5AF6A3E}"_guid;
  virtual HRESULT CanEdit(VARIANT_BOOL* can) = 0;
  virtual HRESULT IsBeingEdited(VARIANT_BOOL* editing) = 0;
};

struct IArchivableDataset : IUnknown {
  static constexpr GUID iid = "{9B816C05-CA95-473D-AEE8-EB11878B2B81}"_guid;
  virtual HRESULT get_IsArchiving(VARIANT_BOOL* archiving) = 0;
};

// The metadata document of a dataset, as XML text; empty for none.
struct IMetadataAccess : IUnknown {
  static constexpr GUID iid = "{108E018D-33DE-42B2-A32B-D7EECCB48993}"_guid;
  virtual HRESULT get_Metadata(BSTR* xml) = 0;
  virtual HRESULT put_Metadata(const wchar_t* xml) = 0;
  // Brings the parts that describe the data itself up to date.
  virtual HRESULT Synchronize(std::int32_t action, std::int32_t interval) = 0;
};

enum qiroSchemaLock : std::int32_t { qiroSharedSchemaLock = 1, qiroExclusiveSchemaLock = 2 };

struct ISchemaLockInfo : IUnknown {
  static constexpr GUID iid = "{DB71A068-872F-4A5A-BE78-34DA9B070B17}"_guid;
  virtual HRESULT get_UserName(BSTR* user) = 0;
  virtual HRESULT get_TableName(BSTR* table) = 0;
  virtual HRESULT get_SchemaLockType(qiroSchemaLock* lock) = 0;
};
struct IEnumSchemaLockInfo : IUnknown {
  static constexpr GUID iid = "{366C9DC6-3554-48A5-A492-CD09FD13FD7B}"_guid;
  virtual HRESULT Next(ISchemaLockInfo** lock) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Whoever changes a dataset's schema first takes the exclusive lock, and returns to the shared one.
// Other processes see the locks; those of a process that died do not count.
struct ISchemaLock : IUnknown {
  static constexpr GUID iid = "{DCA648E5-0FBB-11D3-80A5-00C04F686238}"_guid;
  // A failure that names the holder when somebody else's lock is in the way.
  virtual HRESULT ChangeSchemaLock(qiroSchemaLock lock) = 0;
  virtual HRESULT GetCurrentSchemaLocks(IEnumSchemaLockInfo** locks) = 0;
};

}  // namespace qiro
