// Copies of whole datasets between workspaces, and the other things that workspaces hold: networks,
// locators.
//
//   auto transfer = create<IGeoDataTransfer>(CLSID_GeoDataTransfer);
//   RETURN_IF_FAILED(transfer->GenerateNameMapping(sources, target, mappings.out(), &conflicts));
//   RETURN_IF_FAILED(transfer->Transfer(mappings, target));
#pragma once

#include "platform/geodatabase/workspace.h"

namespace qiro {

// Named ahead because the two types need each other: a mapping hands out its children as an
// enumeration, and the enumeration hands out mappings.
struct IEnumNameMapping;

// One dataset of a transfer: where it comes from and what it will be called.
struct INameMapping : IUnknown {
  // The id that QueryInterface is asked for. With the order of the virtual methods it makes up the
  // binary contract of a COM interface: callers reach a method by its slot, so one that is
  // inserted, removed or moved here would send their calls to the wrong method.
  static constexpr GUID iid = "{B71DBE98-00CD-4DAB-8E6A-01E487695F9A}"_guid;
  virtual HRESULT get_SourceObject(IUnknown** name) = 0;
  // By the rules of COM a BSTR that comes out belongs to the caller, who frees it; the text that
  // goes into a setter stays his own.
  virtual HRESULT get_TargetName(BSTR* name) = 0;
  virtual HRESULT put_TargetName(const wchar_t* name) = 0;
  virtual HRESULT get_ConfigKeyword(BSTR* keyword) = 0;
  virtual HRESULT put_ConfigKeyword(const wchar_t* keyword) = 0;
  // VARIANT_TRUE is -1 and not 1, so test the answer for being other than zero and do not compare
  // it with 1.
  virtual HRESULT get_NameConflicts(VARIANT_BOOL* conflicts) = 0;
  // Children are mappings themselves, so a walk over a whole transfer has to go down through them
  // as well.
  virtual HRESULT get_Children(IEnumNameMapping** children) = 0;  // null for none
};
struct INameMappingContainer : IUnknown {
  static constexpr GUID iid = "{CB7A1D4E-759E-4026-9745-A72FB4A7B057}"_guid;
  virtual HRESULT AddChild(IDatasetName* source, INameMapping** child) = 0;  // `child` may be null
  // False: the children go into a feature dataset that the target has already.
  virtual HRESULT put_NewContainer(VARIANT_BOOL isNew) = 0;
  virtual HRESULT get_NewContainer(VARIANT_BOOL* isNew) = 0;
};

// The position is kept in the enumeration itself. Who has walked through it calls Reset before
// somebody else is to read it from the beginning.
struct IEnumNameMapping : IUnknown {
  static constexpr GUID iid = "{064D00B3-452D-43EB-BCC9-E1E4178D0046}"_guid;
  // S_FALSE counts as success, so SUCCEEDED would let a loop run on with a null mapping; compare
  // with S_OK.
  virtual HRESULT Next(INameMapping** mapping) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
  virtual HRESULT FindMapping(const wchar_t* name, qiroDatasetType type, INameMapping** mapping) = 0;
};
struct IEnumNameMappingEdit : IUnknown {
  static constexpr GUID iid = "{3482BD51-C9FB-4107-9FCC-B37062842EDB}"_guid;
  virtual HRESULT Remove(INameMapping* mapping) = 0;
  virtual HRESULT Add(IName* source, VARIANT_BOOL withRelated, INameMapping** mapping) = 0;
};

// The work has two steps, so that target names can be looked through and changed with
// put_TargetName in between. The mappings that come out of the first call go into the second one,
// with the same target.
struct IGeoDataTransfer : IUnknown {
  static constexpr GUID iid = "{5749C80D-97ED-456E-A774-7A9B96A2B139}"_guid;
  virtual HRESULT GenerateNameMapping(IEnumName* sources, IName* target, IEnumNameMapping** mappings,
                                      VARIANT_BOOL* conflicts) = 0;
  virtual HRESULT Transfer(IEnumNameMapping* mappings, IName* target) = 0;
};
// Set these before Transfer is called; they are reached from the same object by QueryInterface.
struct IGeoDataTransferOptions : IUnknown {
  static constexpr GUID iid = "{D3018383-A851-4929-8F8C-C8ECB96DE1CB}"_guid;
  virtual HRESULT put_SchemaOnly(VARIANT_BOOL schemaOnly) = 0;
  virtual HRESULT putref_OutputSpatialReference(ISpatialReference* reference) = 0;
};
// IGeoDataTransfer, IGeoDataTransferOptions
inline constexpr CLSID CLSID_GeoDataTransfer = "{5F0A6DA5-E0E7-11D3-8118-00C04F686238}"_guid;

// An extraction: parts of datasets into another workspace.
enum qiroExtractionRows : std::int32_t {
  // The values are written out since they cross the interface as plain 32-bit numbers: a new
  // enumerator must not shift the others.
  qiroExtractSchemaOnly = 0,
  qiroExtractAllRows = 1,
  qiroExtractFilteredRows = 2,
};
// One entry in the list of an IExtractionDescription, handed out by its get_Table.
struct IExtractionTable : IUnknown {
  static constexpr GUID iid = "{34FC78AB-8927-41C5-AE14-77F8328CF390}"_guid;
  virtual HRESULT get_DatasetName(IDatasetName** name) = 0;
  virtual HRESULT get_Excluded(VARIANT_BOOL* excluded) = 0;
  virtual HRESULT put_Excluded(VARIANT_BOOL excluded) = 0;
  virtual HRESULT get_RowsType(qiroExtractionRows* type) = 0;
  virtual HRESULT put_RowsType(qiroExtractionRows type) = 0;
};
// The order of calls matters: Init, then putref_NameMapping, then the settings of single tables.
// As the mapping replaces the list, what was set before on an IExtractionTable would belong to an
// entry that is no longer in it, and a count read earlier may be out of date.
struct IExtractionDescription : IUnknown {
  static constexpr GUID iid = "{BBC5EE63-66A5-474E-9977-FEF0967499D7}"_guid;
  virtual HRESULT put_IncludeRelated(VARIANT_BOOL include) = 0;
  // `target`: a workspace or a feature dataset.
  virtual HRESULT Init(IEnumName* names, IName* target, std::int32_t option, VARIANT_BOOL reuse) = 0;
  // What the copies are called and where they lie. Call it after Init: it replaces the list of tables.
  virtual HRESULT putref_NameMapping(IEnumNameMapping* mappings) = 0;
  virtual HRESULT putref_SpatialReference(ISpatialReference* reference) = 0;
  virtual HRESULT put_Mode(std::int32_t mode) = 0;
  virtual HRESULT SetQueryGeometry(IGeometry* geometry, std::int32_t relation) = 0;
  virtual HRESULT get_TableCount(std::int32_t* count) = 0;
  virtual HRESULT get_Table(std::int32_t index, IExtractionTable** table) = 0;
};
// A CLSID names the class to create, an iid the interface to ask it for. `inline` lets the sources
// that include the header share one constant.
inline constexpr CLSID CLSID_ExtractionDescription = "{1858B629-9870-49F1-AD2E-947C7CF5D47A}"_guid;
struct IDataExtraction : IUnknown {
  static constexpr GUID iid = "{64B6FA79-A900-4BB9-AC85-66878C8C2E5F}"_guid;
  virtual HRESULT Extract(IExtractionDescription* description, VARIANT_BOOL withData) = 0;
};
inline constexpr CLSID CLSID_DataExtraction = "{8BA238F5-AA25-423B-9C59-4AB4988E8BC6}"_guid;

// Told after a copy; whatever depends on names follows the new one.
struct IPostCopyHandler : IUnknown {
  static constexpr GUID iid = "{5C8BD8FA-7EA1-4BFA-AF8C-39E105939AA0}"_guid;
  virtual HRESULT AfterCopy(IName* source, const wchar_t* copyName, std::int32_t option) = 0;
};
inline constexpr CLSID CLSID_PostCopyHandler = "{993CD775-CDA3-4CBD-AAB3-37FACA06FCAB}"_guid;

// The element comes out as a bare IUnknown, so the caller has to ask it for the interface that he
// needs.
struct INetworkDataset : IUnknown {
  static constexpr GUID iid = "{960115BC-AAF7-4907-B2DA-C75A439DB478}"_guid;
  virtual HRESULT get_DataElement(IUnknown** element) = 0;
  virtual HRESULT get_Classes(IEnumFeatureClass** classes) = 0;
};
struct INetworkBuild : IUnknown {
  static constexpr GUID iid = "{C06BA500-F17B-43BE-9F7D-E3FE49A534C7}"_guid;
  virtual HRESULT BuildNetwork(IEnvelope* area) = 0;
};
struct INetworkClass : IUnknown {
  static constexpr GUID iid = "{28772D6D-03B8-4EA6-806B-6C2E1FA70DF8}"_guid;
  virtual HRESULT get_Network(IUnknown** network) = 0;
};
// Whether it applies is told through `applies`; a successful HRESULT alone is no yes.
struct INetworkFollowUp : IUnknown {
  static constexpr GUID iid = "{DD370787-BE2F-4987-BFA1-C867436C48F5}"_guid;
  virtual HRESULT AppliesTo(INetworkDataset* network, VARIANT_BOOL* applies) = 0;
  virtual HRESULT Run() = 0;
};
inline constexpr CLSID CLSID_NetworkFollowUp = "{DC10EF9F-9E52-435D-A66C-92492A220EEC}"_guid;

struct ILocator : IUnknown {
  static constexpr GUID iid = "{FD0007BE-693E-4CEC-9F20-9B9BD91AEA3F}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
};
struct ILocatorName : IUnknown {
  static constexpr GUID iid = "{047EE01E-E835-4E3F-B89D-EE8C59AE7232}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_LocatorWorkspaceName(IName** workspace) = 0;
};
// AddLocator hands back the locator as it was added; go on with that one where the stored locator
// is meant.
struct ILocatorWorkspace : IUnknown {
  static constexpr GUID iid = "{87780621-7ACA-4420-8283-386453C53D2A}"_guid;
  virtual HRESULT AddLocator(const wchar_t* name, ILocator* locator, const wchar_t* keyword,
                             ILocator** copy) = 0;
  // Two texts come out, and the caller frees both.
  virtual HRESULT SplitName(const wchar_t* name, BSTR* qualifier, BSTR* own) = 0;
};
// A locator workspace is found either from an open workspace or from the path of a folder.
struct ILocatorManager : IUnknown {
  static constexpr GUID iid = "{7C07CF3C-1257-471C-A370-D375AD3B9BD6}"_guid;
  virtual HRESULT GetLocatorWorkspace(IWorkspace* workspace, ILocatorWorkspace** locators) = 0;
  virtual HRESULT GetLocatorWorkspaceFromPath(const wchar_t* folder, ILocatorWorkspace** locators) = 0;
  virtual HRESULT CopyLocator(IUnknown* locator, const wchar_t* folder, IUnknown* dataStores,
                              IUnknown** copy) = 0;
  virtual HRESULT ElementOfLocator(IUnknown* locator, IUnknown** element) = 0;
};
inline constexpr CLSID CLSID_LocatorManager = "{E0F10B7A-EB7C-11D2-9F47-00C04F8ED1C4}"_guid;

}  // namespace qiro
