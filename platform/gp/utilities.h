// The utilities object: from texts to values, from values to datasets, and back.
#pragma once

#include "platform/geodatabase/name.h"
#include "platform/gp/function.h"

namespace qiro {

struct IDataElement;
struct IDataset;
struct IDETable;
struct IEnvelope;
struct IFeatureClass;
struct IFields;
struct IGeoDataset;
struct IGeometryDef;
struct ILayer;
struct IName;
struct IQueryFilter;
struct IRaster;
struct ISelectionSet;
struct ISpatialReference;
struct IStandaloneTable;
struct ITable;
struct IWorkspace;
struct IWorkspaceEdit;

// Look-ups answer S_OK and null when there is nothing; a failure is a real one.
struct IGPUtilities : IUnknown {
  static constexpr GUID iid = "{32F06B8F-A395-4F4E-B24F-52BBEF06A036}"_guid;

  // Tests all values of a tool against its parameters; one message a parameter, at its index.
  virtual HRESULT InternalValidate(IArray* parameters, IArray* values, VARIANT_BOOL updateValues,
                                   VARIANT_BOOL checkExistence, IGPEnvironmentManager* environments,
                                   IGPMessages** messages) = 0;
  virtual HRESULT ValidateParameter(IGPParameter* parameter, IUnknown* element, VARIANT_BOOL input,
                                    IGPEnvironmentManager* environments, IGPMessage* message) = 0;

  // Opened datasets behind a value; the filter carries its where clause and selection, or is null. Who passes null for it, as who
  // only adds rows, gets the data also where selected rows are gone.
  virtual HRESULT DecodeFeatureLayer(IGPValue* value, IFeatureClass** classes, IQueryFilter** filter) = 0;
  virtual HRESULT DecodeTableView(IGPValue* value, ITable** table, IQueryFilter** filter) = 0;
  virtual HRESULT DecodeLayer(IGPValue* value, ILayer** layer) = 0;
  virtual HRESULT DecodeStandaloneTable(IGPValue* value, IStandaloneTable** table) = 0;
  virtual HRESULT DecodeDETable(IGPValue* value, IDETable** element) = 0;
  virtual HRESULT DecodeDataElement(IGPValue* value, IDataElement** element) = 0;
  virtual HRESULT GetSelectionSet(IGPValue* value, IUnknown* areaOfInterest, ISelectionSet** selection) = 0;
  virtual HRESULT OpenDataset(IGPValue* value, IUnknown** dataset) = 0;
  virtual HRESULT OpenDatasetFromPath(const wchar_t* path, IUnknown** dataset) = 0;
  virtual HRESULT OpenRaster(IGPValue* value, IRaster** raster) = 0;

  // Names of what lies, or will lie, at a catalog path.
  virtual HRESULT GetNameForPath(const wchar_t* path, IName** name) = 0;
  virtual HRESULT GetNameForDataElement(IDataElement* element, IName** name) = 0;
  virtual HRESULT GetContainerName(const wchar_t* path, IName** name) = 0;
  virtual HRESULT MakeFeatureClassName(const wchar_t* path, IName** name) = 0;
  virtual HRESULT MakeTableName(const wchar_t* path, IName** name) = 0;
  virtual HRESULT MakeDatasetName(const wchar_t* path, IName** name) = 0;
  virtual HRESULT MakeRasterDatasetName(const wchar_t* path, IName** name) = 0;
  virtual HRESULT MakeRasterCatalogName(const wchar_t* path, IName** name) = 0;
  virtual HRESULT GetObjectForPath(const wchar_t* path,
                                   IUnknown** object) = 0;  // the container of a new dataset

  // Layers and table views that the process knows by name.
  virtual HRESULT FindLayer(const wchar_t* name, ILayer** layer, IGPValue** value) = 0;
  virtual HRESULT FindTableView(const wchar_t* name, IUnknown** table, IGPValue** value) = 0;
  virtual HRESULT FindMapLayer(const wchar_t* name, ILayer** layer) = 0;
  virtual HRESULT FindMapTable(const wchar_t* name, IStandaloneTable** table) = 0;
  virtual HRESULT AddLayer(ILayer* layer) = 0;
  virtual HRESULT AddTable(IStandaloneTable* table) = 0;
  virtual HRESULT RemoveLayer(const wchar_t* name) = 0;

  // Values and data elements.
  virtual HRESULT MakeValueForType(const wchar_t* text, IGPDataType* type, IGPValue** value) = 0;
  virtual HRESULT MakeDataElement(const wchar_t* path, IGPDataType* type,
                                  IDataElement** element) = 0;  // it must exist
  virtual HRESULT MakeDataElementFromName(IName* name, IDataElement** element) = 0;
  virtual HRESULT QualifyOutputDataElement(IGPValue* value, IGPEnvironmentManager* environments) = 0;
  virtual HRESULT Exists(IGPValue* value, VARIANT_BOOL* exists) = 0;
  virtual HRESULT Delete(IGPValue* value) = 0;
  virtual HRESULT PackValue(IGPValue* value, IUnknown* element) = 0;
  virtual HRESULT UnpackValue(IUnknown* element, IGPValue** value) = 0;
  // A free path for an output that the user did not name.
  virtual HRESULT GenerateDefaultOutputValue(IGPEnvironmentManager* environments, const wchar_t* tool,
                                             IGPParameter* parameter, IGPValue* input,
                                             const wchar_t* extension, std::int32_t flags,
                                             IGPValue** value) = 0;
  virtual HRESULT IsDatasetType(IGPDataType* type, VARIANT_BOOL* answer) = 0;
  virtual HRESULT GetFields(IGPValue* value, IFields** fields) = 0;
  // S_OK when the text matches a pattern of "*" and "?", S_FALSE when not; no pattern matches all.
  virtual HRESULT MatchesWildCard(const wchar_t* pattern, const wchar_t* text) = 0;

  // -1 stands for "not given".
  virtual HRESULT GetOutputSpatialReference(IGPEnvironmentManager* environments, ISpatialReference* input,
                                            IEnvelope* extent, double zMin, double zMax, double mMin,
                                            double mMax, IUnknown* container,
                                            ISpatialReference** reference) = 0;
  virtual HRESULT DeriveSpatialSettings(IArray* inputs, ITable* extra, ISpatialReference** reference,
                                        IEnvelope** extent, VARIANT_BOOL* hasM, double* mMin, double* mMax,
                                        VARIANT_BOOL* hasZ, double* zMin, double* zMax) = 0;
  virtual HRESULT PrepareGeometryDef(IGPEnvironmentManager* environments, IArray* inputs, double grid1,
                                     double grid2, double grid3, IWorkspace* workspace,
                                     IGeometryDef* definition) = 0;

  // An operation in an edit session that somebody else has open.
  virtual HRESULT OpenToolEditOperation(IWorkspaceEdit* workspace, VARIANT_BOOL privateSession) = 0;
  virtual HRESULT AbortToolEditOperation(IWorkspaceEdit* workspace) = 0;
  virtual HRESULT StopToolEditOperation(IWorkspaceEdit* workspace, const wchar_t* name) = 0;

  virtual HRESULT put_CurrentWorkspace(const wchar_t* path) = 0;
  virtual HRESULT get_CurrentWorkspace(BSTR* path) = 0;
};

struct IGPUtilities2 : IUnknown {
  static constexpr GUID iid = "{D57E3B9B-5481-4F28-9F31-F0B8756B53B9}"_guid;
  virtual HRESULT GetEnvironmentValue(IGPEnvironmentManager* environments, const wchar_t* name,
                                      IGPValue** value) = 0;
  virtual HRESULT GetExtent(IGPValue* value, IEnvelope** extent) = 0;  // a copy
  virtual HRESULT StartEditOperation(IWorkspace* workspace) = 0;
  virtual HRESULT StopEditOperation(IWorkspace* workspace, VARIANT_BOOL abort) = 0;
  virtual HRESULT SaveLayerFile(ILayer* layer, const wchar_t* path) = 0;
  virtual HRESULT OpenLayerFile(const wchar_t* path, ILayer** layer) = 0;
  virtual HRESULT CleanUp() = 0;
};

struct IGPUtilitiesOptions : IUnknown {
  static constexpr GUID iid = "{8FA2F161-9BC9-42D8-B92A-909D89B7C03D}"_guid;
  virtual HRESULT get_ExclusiveLockBeforeDelete(VARIANT_BOOL* value) = 0;
  virtual HRESULT put_ExclusiveLockBeforeDelete(VARIANT_BOOL value) = 0;
  // Whether tools and packages refer to all data where it lies. False at first; of the whole process.
  virtual HRESULT get_DataByReference(VARIANT_BOOL* value) = 0;
  virtual HRESULT put_DataByReference(VARIANT_BOOL value) = 0;
};

// The map that tools work with, its layers in their order, and layers as values.
struct IMap;
struct IGPUtilitiesMap : IUnknown {
  static constexpr GUID iid = "{DEA50B95-AD50-43F2-AAD0-40F66A38611F}"_guid;
  virtual HRESULT get_Map(IMap** map) = 0;  // may be null
  virtual HRESULT putref_Map(IMap* map) = 0;
  virtual HRESULT get_Layers(IArray** layers) = 0;
  virtual HRESULT get_StandaloneTables(IArray** tables) = 0;
  // The layer inside a group whose data has a catalog path.
  virtual HRESULT FindLayerByPath(const wchar_t* path, ILayer* group, ILayer** layer) = 0;
  virtual HRESULT MakeValueFromLayer(ILayer* layer, IGPValue** value) = 0;
  virtual HRESULT MakeLayer(IGPValue* value, const wchar_t* name, IUnknown* symbology, ILayer** layer) = 0;
};

// Work on the data behind values.
struct IField;
struct IGPUtilitiesData : IUnknown {
  static constexpr GUID iid = "{7DCFCBD3-7EAE-4AD7-9B73-89B095887ADF}"_guid;
  virtual HRESULT Copy(IGPValue* from, IGPValue* to) = 0;
  virtual HRESULT Rename(IGPValue* from, IGPValue* to) = 0;
  virtual HRESULT FindField(IGPValue* value, const wchar_t* name, IField** field) = 0;  // may be null
  virtual HRESULT ExpandChildren(IDataElement* element, IUnknown* options) = 0;
  virtual HRESULT MakeValueFromName(IName* name, IGPValue** value) = 0;
  virtual HRESULT QualifyPath(const wchar_t* path, BSTR* qualified) = 0;
  // The transformations between two systems, as choices of a parameter; S_FALSE when there are none.
  virtual HRESULT GetTransformations(ISpatialReference* from, ISpatialReference* to,
                                     IGPCodedValueDomain* choices) = 0;
  virtual HRESULT OpenToolbox(const wchar_t* path, IUnknown** toolbox) = 0;
  virtual HRESULT AnnounceOutput(IGPValue* value) = 0;  // for those who show a catalog
};

struct IGPUtilitiesCatalog : IUnknown {
  static constexpr GUID iid = "{87773E99-A2D9-486D-83AE-DA52C80F0F25}"_guid;
  virtual HRESULT RefreshCatalog(IDataElement* element) = 0;  // null for all
  virtual HRESULT FinalCleanUp(VARIANT_BOOL keepLocale) = 0;
};
struct IUtilityMessagesByKey : IUnknown {
  static constexpr GUID iid = "{295DEB3C-8856-4AC5-8D1A-24C93E82A341}"_guid;
  virtual HRESULT GetKeyText(qiroGPMessageType type, const wchar_t* key, BSTR* text) = 0;
};

// How much of a dataset a new data element describes.
struct IDataElementOptions : IUnknown {
  static constexpr GUID iid = "{25E52C75-56A2-4631-9CA3-2DE46103EBFB}"_guid;
  virtual HRESULT put_Depth(std::int32_t depth) = 0;
  virtual HRESULT get_Depth(std::int32_t* depth) = 0;
  virtual HRESULT put_FullProperties(VARIANT_BOOL full) = 0;
  virtual HRESULT get_FullProperties(VARIANT_BOOL* full) = 0;
};
inline constexpr CLSID CLSID_DataElementOptions = "{0592F426-4F2C-4016-ADC7-0A84ED2E1BC0}"_guid;

// Catalog paths and paths on disk.
struct ICatalogHelper : IUnknown {
  static constexpr GUID iid = "{070ACA49-6CB9-44B2-B8F6-1FB583D98347}"_guid;
  virtual HRESULT ToFilePath(const wchar_t* catalogPath, BSTR* path) = 0;
  virtual HRESULT PathOfName(IName* name, BSTR* path) = 0;
  virtual HRESULT NameOfPath(const wchar_t* path, IGPDataType* type, IName** name) = 0;
  virtual HRESULT ReleaseWorkspace(IWorkspace* workspace) = 0;  // drops what is kept open of it
};
inline constexpr CLSID CLSID_CatalogHelper = "{1B4B27FB-E51E-4B00-A46E-ED4F8517D80F}"_guid;

// The folders and databases that a server knows as its own; "none" without a server.
struct IDataStoreRegistry : IUnknown {
  static constexpr GUID iid = "{7D6332FB-5454-428A-AC19-863E30331367}"_guid;
  virtual HRESULT get_IsAvailable(VARIANT_BOOL* available) = 0;
  virtual HRESULT IsRegistered(IName* workspace, VARIANT_BOOL* registered) = 0;
  virtual HRESULT LookUp(IName* workspace, VARIANT_BOOL* registered, BSTR* clientConnection,
                         BSTR* serverConnection) = 0;
  virtual HRESULT LookUpFolder(const wchar_t* path, VARIANT_BOOL* registered, BSTR* clientPath,
                               BSTR* serverPath) = 0;
};
inline constexpr CLSID CLSID_DataStoreRegistry = "{3E0B84E2-847D-4100-8618-0CBF98F73C4F}"_guid;

// The server that runs this process, if one does. Its component registers the class.
struct IServerEnvironment : IUnknown {
  static constexpr GUID iid = "{02D56C6D-9134-42C7-B6B0-6804A125B7A9}"_guid;
  virtual HRESULT get_CurrentContext(IName** name) = 0;  // null outside of a request
};
inline constexpr CLSID CLSID_ServerEnvironment = "{7932A86E-F371-4C64-AB84-9E83DDA2581B}"_guid;

// IGPUtilities, IGPUtilities2, IGPUtilitiesOptions, IGPErrorService
inline constexpr CLSID CLSID_GPUtilities = "{59E42101-2F33-4B6D-8CEE-EED9D98D1957}"_guid;

}  // namespace qiro
