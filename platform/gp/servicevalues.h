// Values as services exchange them: record sets, files and rasters that travel as bytes or by address.
#pragma once

#include "platform/gp/parameter.h"

namespace qiro {

struct IJSONObject;
struct IPropertySet;
struct IQueryFilter;
struct IRecordSet;
// The fixed underlying type lets the enum be declared without its enumerators, so get_DatasetType
// can point to it here.
enum qiroDatasetType : std::int32_t;

// Tells which part of IGDSData carries the content: the bytes for 0, the address for 1. A zeroed
// variable of this type therefore reads as embedded.
enum qiroGDSTransportType : std::int32_t {
  qiroGDSTransportTypeEmbedded = 0,
  qiroGDSTransportTypeUrl = 1,
};

// One piece of content that travels in one of two ways: read the transport type first, then the
// URL or the bytes. As in the other interfaces here, the order of the virtual methods is the
// binary contract behind the iid, so a moved or inserted method breaks callers built against the
// old order.
struct IGDSData : IUnknown {
  static constexpr GUID iid = "{E49C2CBD-0392-4E54-881E-8FDCCF066A77}"_guid;
  virtual HRESULT get_TransportType(qiroGDSTransportType* type) = 0;
  virtual HRESULT put_TransportType(qiroGDSTransportType type) = 0;
  virtual HRESULT get_URL(BSTR* url) = 0;  // or a local path
  virtual HRESULT put_URL(const wchar_t* url) = 0;
  // By COM's rule for out parameters the caller owns the array and frees it with SafeArrayDestroy.
  virtual HRESULT get_EmbeddedData(SAFEARRAY** bytes) = 0;  // one file
  virtual HRESULT put_EmbeddedData(SAFEARRAY* bytes) = 0;
  // Comes as a bare IUnknown, so its user has to query it for the interface that the download
  // needs.
  virtual HRESULT get_Connection(IUnknown** connection) = 0;  // for another download; may be null
  virtual HRESULT putref_Connection(IUnknown* connection) = 0;
};
inline constexpr CLSID CLSID_GDSData = "{8B77E69C-2A95-42E3-88E3-22A612B69752}"_guid;

struct IGPRasterData : IUnknown {
  static constexpr GUID iid = "{616B1A0E-98F5-4FF7-B987-B5E852FF33C6}"_guid;
  virtual HRESULT get_Data(IGDSData** data) = 0;  // may be null
  // A putref method takes the object itself, not a copy of its content; an implementation that
  // keeps the pointer has to hold a reference to it.
  virtual HRESULT putref_Data(IGDSData* data) = 0;
  // For a raster file town.tif this is "tif", so whoever builds a file name adds the dot.
  virtual HRESULT get_Format(BSTR* extension) = 0;  // without the dot
  virtual HRESULT put_Format(const wchar_t* extension) = 0;
};
// Has no methods of its own: whether a query for it succeeds is the whole answer.
struct IGPRasterDataLayer : IUnknown {
  static constexpr GUID iid = "{C567BC78-7CE8-4F3B-B511-0B01F348F4A3}"_guid;
};
inline constexpr CLSID CLSID_GPRasterData = "{FF917E83-04F9-4328-A336-2CFD3C12D889}"_guid;

// The content lies in IGDSData and may be bytes without a name, so the names are kept here beside
// it.
struct IGPDataFile : IUnknown {
  static constexpr GUID iid = "{3BEC6EA1-8720-486D-9B25-2054F8BB5487}"_guid;
  virtual HRESULT get_Data(IGDSData** data) = 0;
  virtual HRESULT putref_Data(IGDSData* data) = 0;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_FileName(BSTR* name) = 0;
  virtual HRESULT put_FileName(const wchar_t* name) = 0;
  virtual HRESULT get_DataTypeName(BSTR* name) = 0;  // "DEFile"
  virtual HRESULT put_DataTypeName(const wchar_t* name) = 0;
};
inline constexpr CLSID CLSID_GPDataFile = "{763035E4-E5C9-4AAF-A60C-65C38ADDB5EF}"_guid;

// Rows that travel with the value.
struct IGPRecordSet : IUnknown {
  static constexpr GUID iid = "{9D541C34-05E5-45C3-B61E-80B3EC9BFBF0}"_guid;
  virtual HRESULT get_RecordSet(IRecordSet** records) = 0;  // may be null
  virtual HRESULT putref_RecordSet(IRecordSet* records) = 0;
  virtual HRESULT get_OIDFieldName(BSTR* name) = 0;
  virtual HRESULT put_OIDFieldName(const wchar_t* name) = 0;
  // VARIANT_BOOL has -1 for true, so a comparison with 1 fails; compare with VARIANT_FALSE
  // instead.
  virtual HRESULT get_ExceededTransferLimit(VARIANT_BOOL* exceeded) = 0;
  virtual HRESULT put_ExceededTransferLimit(VARIANT_BOOL exceeded) = 0;
};
// Derives from IUnknown and not from IGPRecordSet, so a holder of this pointer needs a further
// query to reach the rows.
struct IGPFeatureRecordSetLayer : IUnknown {
  static constexpr GUID iid = "{4E83C23A-1380-4692-84BB-1A0BB10C8B1A}"_guid;
  virtual HRESULT get_ShapeFieldName(BSTR* name) = 0;
  virtual HRESULT put_ShapeFieldName(const wchar_t* name) = 0;
};
// A record set that stands for a service layer and holds no rows of its own.
struct IGPRecordSetRemoteSource : IUnknown {
  static constexpr GUID iid = "{70A3A0C2-2E0E-4429-9C3C-FF10DA5977C0}"_guid;
  // Having the interface is not yet the answer: ask this before relying on the address or looking
  // for rows in the value.
  virtual HRESULT get_IsRemote(VARIANT_BOOL* remote) = 0;
  virtual HRESULT get_LayerURL(BSTR* url) = 0;
  virtual HRESULT get_Token(BSTR* token) = 0;
  virtual HRESULT get_Referrer(BSTR* referrer) = 0;
  virtual HRESULT get_Filter(IQueryFilter** filter) = 0;
  // The filter can be replaced, while the address, token and referrer can just be read through
  // this interface.
  virtual HRESULT putref_Filter(IQueryFilter* filter) = 0;
};
struct IGPRecordSetUrl : IUnknown {
  static constexpr GUID iid = "{9D434881-ED69-4D81-81D9-4C43B4F725FF}"_guid;
  virtual HRESULT get_URL(BSTR* url) = 0;
  virtual HRESULT put_URL(const wchar_t* url) = 0;
  virtual HRESULT get_LayerDescription(IJSONObject** description) = 0;
  // Takes together the address, token and referrer that IGPRecordSetRemoteSource gives out one by
  // one; put_URL takes the address alone.
  virtual HRESULT InitFromUrl(const wchar_t* url, const wchar_t* token, const wchar_t* referrer,
                              IJSONObject* layer) = 0;
};
inline constexpr CLSID CLSID_GPRecordSet = "{38DB67C2-EBC1-461A-8729-011BB7DBAF0C}"_guid;
inline constexpr CLSID CLSID_GPFeatureRecordSetLayer = "{1CE6115F-A472-49A1-A228-88F601B3134E}"_guid;

struct IGPReplicaDataset : IUnknown {
  static constexpr GUID iid = "{14703A60-5D55-4530-9F47-399D9A79C6D0}"_guid;
  virtual HRESULT get_DatasetType(qiroDatasetType* type) = 0;
};
// Has the same method as IGPReplicaDataset but another iid, and neither derives from the other, so
// a query for one does not stand for the other.
struct IGPSyncDataset : IUnknown {
  static constexpr GUID iid = "{789F2DF0-C247-4D05-B131-CAA7A481009D}"_guid;
  virtual HRESULT get_DatasetType(qiroDatasetType* type) = 0;
};

// The types of these values, by which services tell them apart.
struct IGPRecordSetType : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B530}"_guid;
};
struct IGPRasterTransportType : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B531}"_guid;
};
struct IGPDataFileType : IUnknown {
  static constexpr GUID iid = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B532}"_guid;
};

// A tool as a service describes it: one entry a parameter, in their order.
struct IGPParameterInfo : IUnknown {
  static constexpr GUID iid = "{6954A261-D391-43B9-B52E-85BE6C848719}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  virtual HRESULT put_DisplayName(const wchar_t* name) = 0;
  virtual HRESULT get_Category(BSTR* category) = 0;
  virtual HRESULT put_Category(const wchar_t* category) = 0;
  // The type goes by its name, as text, while the value below is still an object.
  virtual HRESULT get_DataType(BSTR* typeName) = 0;
  virtual HRESULT put_DataType(const wchar_t* typeName) = 0;
  virtual HRESULT get_Direction(qiroGPParameterDirection* direction) = 0;
  virtual HRESULT put_Direction(qiroGPParameterDirection direction) = 0;
  virtual HRESULT get_ParameterType(qiroGPParameterType* type) = 0;
  virtual HRESULT put_ParameterType(qiroGPParameterType type) = 0;
  virtual HRESULT get_ChoiceList(IStringArray** choices) = 0;
  virtual HRESULT putref_ChoiceList(IStringArray* choices) = 0;
  virtual HRESULT get_Value(IGPValue** value) = 0;
  virtual HRESULT putref_Value(IGPValue* value) = 0;
};
inline constexpr CLSID CLSID_GPParameterInfo = "{D3595417-981C-4AB2-94D5-9F973E08B65B}"_guid;
// The control that shows a parameter's list.
inline constexpr CLSID CLSID_MdListCtrl = "{0F6E2C71-3B1D-4C55-9A52-7D1E60C2B550}"_guid;
struct IGPToolInfo : IUnknown {
  // IGPTool has a get_ParameterInfo too, but its array holds parameters and this one descriptions,
  // so one cannot be passed for the other.
  static constexpr GUID iid = "{910490BA-4D63-4A92-AB93-4800952680E1}"_guid;
  virtual HRESULT get_ParameterInfo(IArray** infos) = 0;  // of IGPParameterInfo
};

// How the results of a job are wanted, and what it gave.
struct IGPResultOptions2 : IUnknown {
  // Has getters alone, so a reader cannot change the options through it. Test the reference and
  // the properties for null before use.
  static constexpr GUID iid = "{15077CC8-68FC-4A10-ADD2-B2E7D8F93F2E}"_guid;
  virtual HRESULT get_DensifyFeatures(VARIANT_BOOL* densify) = 0;
  virtual HRESULT get_TransportType(qiroGDSTransportType* type) = 0;
  virtual HRESULT get_OutputSpatialReference(ISpatialReference** reference) = 0;  // may be null
  virtual HRESULT get_Format(BSTR* name) = 0;
  virtual HRESULT get_FormatProperties(IPropertySet** properties) = 0;  // may be null
};
struct IGPResult : IUnknown {
  static constexpr GUID iid = "{DAAAEE42-13F3-4CF0-875B-49E0775D162E}"_guid;
  virtual HRESULT get_Values(IGPValues** values) = 0;
};

struct IJobMessage : IUnknown {
  static constexpr GUID iid = "{7637207E-04A7-4AF0-B323-1CAF02365DE3}"_guid;
  // Test for 1 and 2 and let the rest fall through: a 0 or a 3, for example, is information and
  // not a failure.
  virtual HRESULT get_Type(std::int32_t* type) = 0;  // 1 warning, 2 error; others inform
  virtual HRESULT get_Description(BSTR* text) = 0;
};
struct IJobMessages : IUnknown {
  static constexpr GUID iid = "{BB93EBCE-FE8B-4F3D-AF03-AFF50909380D}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  // Hands out a reference that the caller releases; a loop over the messages that keeps raw
  // pointers would leak one a turn.
  virtual HRESULT get_Element(std::int32_t index, IJobMessage** message) = 0;
};

}  // namespace qiro
