// Data types: they name the kind of a parameter, make its values and test them.
#pragma once

#include "platform/com/classid.h"
#include "platform/gp/value.h"

namespace qiro {

struct IGPDomain;
struct IName;

struct IGPDataType : IUnknown {
  static constexpr GUID iid = "{2EA70FB9-33C6-4F9B-9C2E-0B8E4F2C5D60}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  virtual HRESULT get_ControlCLSID(IUID** control) = 0;
  // A name object that can be stored and opens to the type again.
  virtual HRESULT get_FullName(IName** name) = 0;
  virtual HRESULT get_HelpFile(BSTR* file) = 0;
  virtual HRESULT get_HelpContext(std::int32_t* context) = 0;
  virtual HRESULT get_MetadataFile(BSTR* file) = 0;
  // A value of the type from a text; an empty one for a null text.
  virtual HRESULT CreateValue(const wchar_t* text, IGPValue** value) = 0;
  // The message's type is 0 when the other type, or the value, is accepted.
  virtual HRESULT ValidateDataType(IGPDataType* type, IGPMessage** message) = 0;
  virtual HRESULT ValidateValue(IGPValue* value, IGPDomain* domain, IGPMessage** message) = 0;
};

// Marks name objects of data types.
struct IGPDataTypeName : IUnknown {
  static constexpr GUID iid = "{DF228952-8E0A-408E-9873-CE8341EF7D57}"_guid;
};

// Finds data types by name; its classes are registered in CATID_GPDataTypeFactories.
struct IGPDataTypeFactory : IUnknown {
  static constexpr GUID iid = "{1AFF0D88-E9B8-4571-8DF1-217DCAF48A50}"_guid;
  // S_FALSE and null for a name it does not know.
  virtual HRESULT GetDataType(const wchar_t* name, IGPDataType** type) = 0;
};
inline constexpr CATID CATID_GPDataTypeFactories = "{CDA62C78-1221-4246-A622-61C354091657}"_guid;

// Marks of families of data types.
struct IGPLayerType : IUnknown {
  static constexpr GUID iid = "{8547FF12-E020-4C17-893B-BDA0176F0C3B}"_guid;
};
struct IGPCompositeLayerType : IUnknown {
  static constexpr GUID iid = "{A9AFD68A-E20B-49EF-8842-C754F29B604A}"_guid;
};
struct IGPFeatureLayerType : IUnknown {
  static constexpr GUID iid = "{34607462-B409-42F6-B020-7849C6FCFB76}"_guid;
};
struct IGPTableViewType : IUnknown {
  static constexpr GUID iid = "{8210D3A5-AB1D-4038-A5EC-4B8EC02DEFD3}"_guid;
};
// Raster catalogs are layers and elements of features that no feature layer parameter takes.
struct IGPRasterCatalogLayerType : IUnknown {
  static constexpr GUID iid = "{DC9010E2-5D1A-4238-BD6F-A42C9A6EFF2A}"_guid;
};
struct IDERasterCatalogType : IUnknown {
  static constexpr GUID iid = "{D3A432E3-8922-4835-9D23-400ABE0D36F6}"_guid;
};
struct IDETableType : IUnknown {
  static constexpr GUID iid = "{694B287C-7297-4B99-BB59-C2DFAF48F6A0}"_guid;
};
// Layer files: taken by the parameters of all kinds of layers and of table views.
struct IDELayerType : IUnknown {
  static constexpr GUID iid = "{2A3E65FD-9D5B-4BAA-8A3B-39824FC8C587}"_guid;
};
struct IDEGeoDatasetType : IUnknown {
  static constexpr GUID iid = "{264D4C00-A628-11D5-931D-0080C71A3226}"_guid;
};
struct IGPStringType : IUnknown {
  static constexpr GUID iid = "{5E7B2D2A-0D8C-4C7B-9B9F-16E3A0C9E705}"_guid;
};
struct IGPBooleanType : IUnknown {
  static constexpr GUID iid = "{2D048984-3719-4AE2-A8C4-41C3B5732F2C}"_guid;
};
// Feature classes: outputs of their types take the extension "shp" in a folder.
struct IGPShapeFileType : IUnknown {
  static constexpr GUID iid = "{47A096BB-F338-428A-A403-FF6E8DE9EF94}"_guid;
};

struct IGPMultiValueType : IUnknown {
  static constexpr GUID iid = "{A8506F48-20D0-4C06-8E77-628A522C9239}"_guid;
  virtual HRESULT get_MemberDataType(IGPDataType** type) = 0;
  virtual HRESULT putref_MemberDataType(IGPDataType* type) = 0;
};
inline constexpr CLSID CLSID_GPMultiValueType = "{E798AAA9-F35B-48A1-8380-83165F8B1CB8}"_guid;

// A parameter that takes values of any of several types.
struct IGPCompositeDataType : IUnknown {
  static constexpr GUID iid = "{5E7B2D2A-0D8C-4C7B-9B9F-16E3A0C9E706}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_DataType(std::int32_t index, IGPDataType** type) = 0;
  virtual HRESULT AddDataType(IGPDataType* type) = 0;
};
inline constexpr CLSID CLSID_GPCompositeDataType = "{C2D5A1F0-9C0B-4A53-9D2B-7E0A5F6B1C02}"_guid;

struct IGPValueTableType : IUnknown {
  static constexpr GUID iid = "{5E7B2D2A-0D8C-4C7B-9B9F-16E3A0C9E707}"_guid;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_DataType(std::int32_t index, IGPDataType** type) = 0;
  virtual HRESULT get_Width(std::int32_t index, std::int32_t* width) = 0;
  virtual HRESULT get_DisplayName(std::int32_t index, BSTR* name) = 0;
  virtual HRESULT AddDataType(IGPDataType* type, const wchar_t* displayName, std::int32_t width,
                              IUID* control) = 0;
  virtual HRESULT RemoveDataType(std::int32_t index) = 0;
  virtual HRESULT get_ControlCLSID(std::int32_t index, IUID** control) = 0;
};

struct IGPDataTableType : IUnknown {
  static constexpr GUID iid = "{6203AA34-826B-478C-8C77-A7A1D4100299}"_guid;
};
struct IGPDataTableTypeName : IUnknown {
  static constexpr GUID iid = "{7B8C2F63-955B-4714-850D-576F2D09D156}"_guid;
};

// Type ids by which tools tell a few types apart.
inline constexpr CLSID CLSID_DEFileType = "{C486AA07-9027-4D78-88FC-4A7A940BB367}"_guid;
inline constexpr CLSID CLSID_DERasterDatasetType = "{71414275-578C-466D-B0BE-699747D0D502}"_guid;
// Takes any catalog path or layer name and makes the fitting value of it.
inline constexpr CLSID CLSID_GPAnyDataType = "{7949875A-9A3F-4FB5-B4F3-388739153422}"_guid;
// The factory of the framework's own types.
inline constexpr CLSID CLSID_GPDataTypeFactory = "{E41CFD44-5741-4F2B-8ACE-1A49E146D329}"_guid;

struct IGPFileType : IUnknown {
  static constexpr GUID iid = "{5CEA7586-5550-418A-A6CB-9B8E67133C43}"_guid;
};
struct IGPSpatialReferenceType : IUnknown {
  static constexpr GUID iid = "{09E0ACF5-0DB8-4744-9B9F-6FC383426F71}"_guid;
};
// Single fields and lists of them, field information and mappings.
struct IGPFieldType : IUnknown {
  static constexpr GUID iid = "{B6A4A194-9307-4E42-9A29-7FF92B7C3EB7}"_guid;
};
struct IGPExpressionType : IUnknown {
  static constexpr GUID iid = "{C06D185D-F655-4DF9-89AD-E615DE44D064}"_guid;
};

// The type of a parameter that was stored without one.
inline constexpr CLSID CLSID_GPDefaultDataType = "{33292DAC-A6C4-40E3-89FA-F20FC4EC6EB9}"_guid;

// The data type with a name ("GPString", "DEFeatureClass"), from all installed factories; null
// when no factory knows it. "FeatureClass" finds "DEFeatureClass".
ComPtr<IGPDataType> dataTypeByName(const wchar_t* name);

}  // namespace qiro
