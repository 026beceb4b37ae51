// What raster tools ask the framework for: opened data behind their values, its extents and cell sizes, and
// numbers that stand for data.
#pragma once

#include "platform/gp/messages.h"
#include "platform/gp/rastervalues.h"
#include "platform/raster/analysisenvironment.h"
#include "platform/raster/nameandlabel.h"

namespace qiro {

struct IDataElement;
struct IDataset;
struct IDERasterBand;
struct IDERasterDataset;
struct IDETable;
struct IGPEnvironmentManager;
struct IName;
struct IRaster;
struct IRasterBand;
struct IRasterDescriptor;
struct ITable;

// Keywords of raster tools as numbers. 1 is what an unknown keyword gives.
enum qiroGeoAnalysisResampleEnum : std::int32_t {
  qiroGeoAnalysisResampleNearest = 1,
  qiroGeoAnalysisResampleBilinear = 2,
  qiroGeoAnalysisResampleCubic = 3,
};
enum rstMosaicOperatorType : std::int32_t {
  rstMosaicFirst = 1,
  rstMosaicLast = 2,
  rstMosaicMinimum = 3,
  rstMosaicMaximum = 4,
  rstMosaicMean = 5,
  rstMosaicBlend = 6,
};
enum qiroGeoTransTypeEnum : std::int32_t {
  qiroGeoTransPolyOrder1 = 1,
  qiroGeoTransPolyOrder2 = 2,
  qiroGeoTransPolyOrder3 = 3,
  qiroGeoTransAdjust = 4,
  qiroGeoTransSpline = 5,
};

// Elements may be rasters, bands, raster layers, feature classes and layers, and numbers. Opening a null
// element is a failure.
struct IRasterSupport : IUnknown {
  static constexpr GUID iid = "{21607D20-7084-4D37-8EC9-F9033C796F48}"_guid;
  virtual HRESULT IsRaster(IUnknown* element, VARIANT_BOOL* answer) = 0;
  virtual HRESULT OpenTable(IDETable* element, ITable** table) = 0;
  virtual HRESULT OpenGeoDataset(IUnknown* element, IGeoDataset** dataset) = 0;
  virtual HRESULT OpenRasterDataset(IDERasterDataset* element, IRaster** raster) = 0;
  virtual HRESULT OpenRasterBand(IDERasterBand* element, IRasterBand** band) = 0;
  // A raster whose cells are the values of a field of its attribute table, where the clause holds; a layer of
  // the features that meet the clause. Both texts may be null.
  virtual HRESULT OpenSelectedData(IUnknown* element, const wchar_t* field, const wchar_t* whereClause,
                                   IGeoDataset** dataset) = 0;
  virtual HRESULT MakeRasterDescriptor(IUnknown* element, const wchar_t* field, const wchar_t* whereClause,
                                       IRasterDescriptor** descriptor) = 0;
  virtual HRESULT GetRasterOfLayer(IUnknown* layer, IRaster** raster) = 0;  // null when there is none

  // In a reference, or, for null, in the data's own. Features have no cell size (0), numbers no extent
  // (null). IGPCellSize values have a cell size too.
  virtual HRESULT GetExtent(IUnknown* element, ISpatialReference* reference, IEnvelope** extent) = 0;
  virtual HRESULT GetCellSize(IUnknown* element, ISpatialReference* reference, double* size) = 0;
  // Moves an extent's lower left corner onto the cells of a raster, outwards; tells whether it lay on them.
  virtual HRESULT SnapExtent(IEnvelope* extent, IUnknown* snapRaster, VARIANT_BOOL* wasAligned) = 0;
  virtual HRESULT GetBand(IGPValue* value,
                          IDERasterBand** band) = 0;  // the first one, described; may be null

  virtual HRESULT GetResampling(const wchar_t* keyword, qiroGeoAnalysisResampleEnum* value) = 0;
  virtual HRESULT GetMosaicOperator(const wchar_t* keyword, rstMosaicOperatorType* value) = 0;
  virtual HRESULT GetTransformation(const wchar_t* keyword, qiroGeoTransTypeEnum* value) = 0;

  virtual HRESULT MakeMessage(std::int32_t type, std::int32_t code, IGPMessage** message) = 0;
  virtual HRESULT SaveDataset(IGeoDataset* dataset, IName* name, IGPEnvironmentManager* environments,
                              IDataset** saved) = 0;
  // The settings of a call with extent, cell size and coordinate system as the datasets have them.
  virtual HRESULT MakeOutputEnvironments(IGPEnvironmentManager* environments, IArray* datasets,
                                         IGPEnvironmentManager** result) = 0;
};
inline constexpr CLSID CLSID_RasterSupport = "{5919840A-FB1B-4FFB-856D-261745416D93}"_guid;

// A raster as an operator takes it, with the field that its values come from. It answers IGeoDataset too.
struct IRasterDescriptor : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B424}"_guid;
  virtual HRESULT get_Raster(IRaster** raster) = 0;
  virtual HRESULT get_FieldName(BSTR* name) = 0;  // empty for the cells themselves
};

// As INameAndLabel, for data of others that takes both in another way.
struct INameAndLabel2 : IUnknown {
  static constexpr GUID iid = "{EDCA61AB-3AC2-11D3-9F4C-00C04F8ED1D7}"_guid;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT put_Label(const wchar_t* label) = 0;
};

// Existence and opening by catalog path, for one kind of data at a time.
struct IDatasetAccess : IUnknown {
  static constexpr GUID iid = "{39FCBA4F-FAD5-4360-A91E-F6C995205676}"_guid;
  virtual HRESULT Exists(const wchar_t* path, IDataElement* kind,
                         VARIANT_BOOL* exists) = 0;  // null: any kind
  virtual HRESULT GetDataset(IDataElement* element, IUnknown** dataset) = 0;
};
inline constexpr CLSID CLSID_DatasetAccess = "{F0C2AA3E-B2F1-4208-9843-6A3C70A4680A}"_guid;

// A number where data is expected: a raster of one value that goes on forever.
enum qiroConstantKind : std::int32_t { qiroWholeConstant = 1, qiroFloatingConstant = 2 };
struct IConstantValue : IUnknown {
  static constexpr GUID iid = "{B81BA228-6C79-4A69-BB30-BA35BCD9E710}"_guid;
  virtual HRESULT SetValue(std::int32_t kind, const VARIANT& number) = 0;
  virtual HRESULT get_IsInteger(VARIANT_BOOL* integer) = 0;
};
struct IConstantRaster : IUnknown {
  static constexpr GUID iid = "{B1AFE378-C308-4CC8-8AD2-9E0CAB9F7880}"_guid;
  virtual HRESULT get_Raster(IRaster** raster) = 0;
};
// IConstantValue, IConstantRaster, IGPValue, IDEGeoDataset
inline constexpr CLSID CLSID_ConstantValue = "{FFA58E93-059A-435F-AF2B-5A348A882C29}"_guid;

// A raster whose cells are the values of a field of another one's attribute table. It answers IGeoDataset.
struct IFieldRaster : IUnknown {
  static constexpr GUID iid = "{296E7F60-D1C8-11D2-9F3C-00C04F8ED1D7}"_guid;
  virtual HRESULT Create(IGPEnvironmentManager* environments, IUnknown* raster, const wchar_t* field) = 0;
};
inline constexpr CLSID CLSID_FieldRaster = "{296E7F5F-D1C8-11D2-9F3C-00C04F8ED1D7}"_guid;

// Fills the elements of rasters and bands from the data.
struct IRasterPropertyCopier : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B425}"_guid;
  virtual HRESULT CopyBandProperties(IRasterBand* band, IDERasterBand* element) = 0;
  virtual HRESULT CopyDatasetProperties(IUnknown* dataset, IDERasterDataset* element) = 0;
};
inline constexpr CLSID CLSID_RasterPropertyCopier = "{DF5DAF98-6E9D-4703-81B8-F543AC47FAAF}"_guid;

// Places for rasters that only have a name, where a server keeps a store of them.
struct IRasterStoreHelper : IUnknown {
  static constexpr GUID iid = "{6B0E2D51-8C43-4F7A-9D15-3E7A60C2B426}"_guid;
  virtual HRESULT GetStorePath(const wchar_t* relativePath, BSTR* path) = 0;  // empty without a store
};
inline constexpr CLSID CLSID_RasterStoreHelper = "{3AA17A49-B95F-4FD0-AF9A-C66BD4D225FF}"_guid;

struct GSXErrorMgr {
  // Makes a message of the catalogue the error of the call; answers `code`.
  static HRESULT SetGpmMessageString2(HRESULT code, std::int32_t message, REFGUID source,
                                      const wchar_t* first, const wchar_t* second);
};
// The code with which outputs that could not be put in their place are reported.
inline constexpr HRESULT GP_E_RASTER_OUTPUT = detail::code(0x80041098);

}  // namespace qiro
