// A raster catalog: feature classes whose rows hold a raster each, or refer to one outside. It is a table
// like others and answers ITable, IFeatureClass and IDataset too.
//
//   ComPtr<IRasterDataset> item;
//   RETURN_IF_FAILED(putCatalogItem({catalog, -1, L"sheet 12", raster}, item.out()));   // a new row
//   RETURN_IF_FAILED(openCatalogItem(catalog, 12, item.out()));
#pragma once

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

struct IRasterDataset;
struct IRasterDef;
struct IRasterStorageDef;
struct ISpatialReference;
struct ITrackCancel;

struct IRasterCatalog : IUnknown {
  static constexpr GUID iid = "{61C6C610-2F8E-4D8D-A5B6-5C77E5545633}"_guid;
  virtual HRESULT get_RasterFieldIndex(std::int32_t* index) = 0;
  virtual HRESULT get_NameFieldIndex(std::int32_t* index) = 0;                    // -1 for none
  virtual HRESULT get_RasterSpatialReference(ISpatialReference** reference) = 0;  // of the rasters
  virtual HRESULT get_RasterFieldName(BSTR* name) = 0;
  virtual HRESULT get_RasterDef(IRasterDef** definition) = 0;  // whether it keeps the cells itself
};

struct CatalogItem {
  IRasterCatalog* catalog = nullptr;
  std::int32_t rowId = -1;  // of an existing row, whose raster is replaced; negative for a new one
  const wchar_t* name = nullptr;
  IUnknown* raster = nullptr;  // a raster, or a dataset that the row refers to
  IRasterStorageDef* storage = nullptr;
  ITrackCancel* cancel = nullptr;
};
// Stores the row with the raster, its name and its footprint. The file comes first, then the row; an old file
// goes last.
HRESULT putCatalogItem(const CatalogItem& item, IRasterDataset** dataset);
// From now on rows that are copied into the catalog bring their rasters, wherever these lie.
HRESULT keepRastersItself(IRasterCatalog* catalog);
// The same, and the rows that it has get theirs now.
HRESULT bringRasters(IRasterCatalog* catalog);
HRESULT openCatalogItem(IRasterCatalog* catalog, std::int32_t rowId, IRasterDataset** dataset);

}  // namespace qiro
