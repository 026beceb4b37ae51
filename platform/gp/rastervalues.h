// Raster layers and the raster settings as parameter values, and the data types of raster tools.
#pragma once

#include "platform/gp/datatype.h"

namespace qiro {

struct ILayer;
enum qiroFieldType : std::int32_t;
enum qiroGeometryType : std::int32_t;

struct IGPRasterLayer : IUnknown {
  static constexpr GUID iid = "{9D08ED26-AB4C-45D5-9F4E-32677670F7A0}"_guid;
  virtual HRESULT get_Field(BSTR* field) = 0;
  virtual HRESULT put_Field(const wchar_t* field) = 0;
  virtual HRESULT get_Layer(IUnknown** layer) = 0;  // may be null
  virtual HRESULT putref_Layer(IUnknown* layer) = 0;
  virtual HRESULT get_BandCount(std::int32_t* count) = 0;
  virtual HRESULT put_BandCount(std::int32_t count) = 0;
  virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
  virtual HRESULT put_IsInteger(VARIANT_BOOL integer) = 0;
  virtual HRESULT get_HasTable(VARIANT_BOOL* has) = 0;
  virtual HRESULT put_HasTable(VARIANT_BOOL has) = 0;
  virtual HRESULT GetCellSize(double* x, double* y) = 0;
  virtual HRESULT PutCellSize(double x, double y) = 0;
};
// IGPRasterLayer and what all layer values answer. Its type makes them from texts.
inline constexpr CLSID CLSID_GPRasterLayer = "{BE68996E-63CC-4C51-A52E-FF33B96E1D70}"_guid;
inline constexpr CLSID CLSID_GPRasterLayerType = "{0C105826-8474-4771-8EAD-989325C9514B}"_guid;

// Marks the layer value of a mosaic dataset.
struct IGPMosaicLayer : IUnknown {
  static constexpr GUID iid = "{A4F784E6-B91E-49FA-AEC5-E7F185636352}"_guid;
};

struct IGPCellSizeXY : IUnknown {
  static constexpr GUID iid = "{D875B5E5-CD4C-44D4-81E4-47875FBC92EC}"_guid;
  virtual HRESULT get_X(double* x) = 0;
  virtual HRESULT put_X(double x) = 0;
  virtual HRESULT get_Y(double* y) = 0;
  virtual HRESULT put_Y(double y) = 0;
};
inline constexpr CLSID CLSID_GPCellSizeXY = "{F72A695E-ADEF-48C7-873C-8B8346D4FBC4}"_guid;

// A NetCDF file and the rasters in it: an element whose catalog path is the file's.
struct INetCDFWorkspace;
struct IGPNetCDFWorkspace : IUnknown {
  static constexpr GUID iid = "{989FAB73-2AF7-4823-9BE0-5732BF089AA6}"_guid;
  virtual HRESULT get_NetCDFWorkspace(INetCDFWorkspace** workspace) = 0;  // a failure when it is not there
  virtual HRESULT putref_NetCDFWorkspace(INetCDFWorkspace* workspace) = 0;
};
inline constexpr CLSID CLSID_GPNetCDFWorkspace = "{F6971BE4-C149-4707-BCC7-5FECFBE82AE8}"_guid;

// The environment settings for rasters that are written.
struct IGPRasterGDBEnvCompression : IUnknown {
  static constexpr GUID iid = "{6053D719-3737-4AFB-A07E-42569122716A}"_guid;
  virtual HRESULT get_Kind(std::int32_t* kind) = 0;
  virtual HRESULT put_Kind(std::int32_t kind) = 0;
  virtual HRESULT get_Quality(std::int32_t* quality) = 0;
  virtual HRESULT put_Quality(std::int32_t quality) = 0;
  virtual HRESULT get_Precision(double* precision) = 0;
  virtual HRESULT put_Precision(double precision) = 0;
};
struct IGPRasterGDBEnvPyramid : IUnknown {
  static constexpr GUID iid = "{CDC8B4FD-912B-46A0-A9DD-0ED7ECD17BFE}"_guid;
  virtual HRESULT get_LevelCount(std::int32_t* count) = 0;  // 0 none, -1 all
  virtual HRESULT put_LevelCount(std::int32_t count) = 0;
  virtual HRESULT get_Resampling(std::int32_t* method) = 0;  // 1 nearest, 2 bilinear, 3 cubic
  virtual HRESULT put_Resampling(std::int32_t method) = 0;
  virtual HRESULT get_Compression(std::int32_t* kind) = 0;
  virtual HRESULT put_Compression(std::int32_t kind) = 0;
  virtual HRESULT get_Quality(std::int32_t* quality) = 0;
  virtual HRESULT put_Quality(std::int32_t quality) = 0;
  virtual HRESULT get_SkipFirst(VARIANT_BOOL* skip) = 0;
  virtual HRESULT put_SkipFirst(VARIANT_BOOL skip) = 0;
};
struct IGPRasterGDBEnvTileSize : IUnknown {
  static constexpr GUID iid = "{D998A97E-449A-48B3-A5B9-033D331E8FE3}"_guid;
  virtual HRESULT get_Width(std::int32_t* width) = 0;
  virtual HRESULT put_Width(std::int32_t width) = 0;
  virtual HRESULT get_Height(std::int32_t* height) = 0;
  virtual HRESULT put_Height(std::int32_t height) = 0;
};
struct IGPRasterStatisticsEnv : IUnknown {
  static constexpr GUID iid = "{E99FBA2A-BCF5-4605-8811-2CE144ECEEB9}"_guid;
  virtual HRESULT get_Calculate(VARIANT_BOOL* calculate) = 0;
  virtual HRESULT put_Calculate(VARIANT_BOOL calculate) = 0;
  virtual HRESULT get_SkipX(std::int32_t* cells) = 0;
  virtual HRESULT put_SkipX(std::int32_t cells) = 0;
  virtual HRESULT get_SkipY(std::int32_t* cells) = 0;
  virtual HRESULT put_SkipY(std::int32_t cells) = 0;
  virtual HRESULT get_IgnoreValues(BSTR* values) = 0;  // whole numbers, separated by ";"
  virtual HRESULT put_IgnoreValues(const wchar_t* values) = 0;
};
inline constexpr CLSID CLSID_GPRasterCompression = "{41D8B694-AFA9-4139-B080-CDF8D3BF0963}"_guid;
inline constexpr CLSID CLSID_GPRasterPyramid = "{93104E67-B0EC-48AE-88C6-C726CA0581D2}"_guid;
inline constexpr CLSID CLSID_GPRasterTileSize = "{1A39168F-C5B1-42B4-B72E-DF834D404B80}"_guid;
inline constexpr CLSID CLSID_GPRasterStatisticsEnv = "{363DCA15-1A5F-4281-AE4B-21A6CC968A52}"_guid;

// What a raster tool takes as geographic data: rasters, features, numbers. Nothing is taken before it is
// allowed; a domain that allows nothing takes all.
struct IGPGSXGeoDataDomain : IUnknown {
  static constexpr GUID iid = "{C20FA807-C504-446C-8279-39A9170C8FFE}"_guid;
  virtual HRESULT AllowRasters(VARIANT_BOOL integerOnly, VARIANT_BOOL numbersToo) = 0;
  virtual HRESULT AllowFeatures() = 0;  // of all geometry types
  virtual HRESULT AllowPointFeatures() = 0;
  virtual HRESULT AllowLineFeatures() = 0;
  virtual HRESULT AllowPolygonFeatures() = 0;
  virtual HRESULT AddGeometryType(qiroGeometryType type) = 0;
  virtual HRESULT AddDataType(IGPDataType* type) = 0;  // one more kind of data
  // Fields of a type may give the values, or may not, beside those of whole numbers.
  virtual HRESULT AllowFieldType(qiroFieldType type) = 0;
  virtual HRESULT RefuseFieldType(qiroFieldType type) = 0;
  virtual HRESULT PutRasterOption(VARIANT_BOOL integerOnly, VARIANT_BOOL withTable) = 0;
  virtual HRESULT PutFeatureOption(VARIANT_BOOL mixedTypes) = 0;
  virtual HRESULT AllowMultipatchInput() = 0;
  virtual HRESULT AllowMultipatchOutput() = 0;
  virtual HRESULT get_DefaultField(BSTR* name) = 0;  // empty for none
  virtual HRESULT put_DefaultField(const wchar_t* name) = 0;
};
inline constexpr CLSID CLSID_GPGSXGeoDataDomain = "{616F905F-756D-46C1-A5E9-A77076C8C740}"_guid;

// Numbers above a limit, as cell sizes and factors are.
struct IGPNumericDomain : IUnknown {
  static constexpr GUID iid = "{8314B3A2-0001-450B-A503-7B152D2A6E28}"_guid;
  virtual HRESULT put_HasLimit(VARIANT_BOOL has) = 0;
  virtual HRESULT put_Limit(double limit) = 0;
  virtual HRESULT put_IncludesLimit(VARIANT_BOOL includes) = 0;
};
inline constexpr CLSID CLSID_GPNumericDomain = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B427}"_guid;

// The types of such parameters. What they take is their domain's business.
struct IGPGSXGeoDataType : IUnknown {
  static constexpr GUID iid = "{4CE720E4-8F20-4F20-97E8-88F73539C4DC}"_guid;
  virtual HRESULT putref_Domain(IGPGSXGeoDataDomain* domain) = 0;
};
inline constexpr CLSID CLSID_GPGSXGeoDataType = "{1ECB7EA1-271A-4DAD-861C-DA32D045F913}"_guid;
struct IGPRasterDataType : IUnknown {
  static constexpr GUID iid = "{9C1CC19E-910A-49BF-B74B-38896D343B0D}"_guid;
  virtual HRESULT putref_Domain(IGPGSXGeoDataDomain* domain) = 0;
};
inline constexpr CLSID CLSID_GPRasterFormulatedType = "{31C46933-B2CF-4226-A708-B798DA44EA51}"_guid;
// Marks types of rasters, whose lists raster tools take as inputs.
struct IGPRasterMemberType : IUnknown {
  static constexpr GUID iid = "{4926A958-7885-484C-811B-2C8B12B0C1A2}"_guid;
};
inline constexpr CLSID CLSID_GPSurfaceType = "{F0B41A32-EE77-4B16-A5EE-16BCE3D8F3CC}"_guid;

}  // namespace qiro
