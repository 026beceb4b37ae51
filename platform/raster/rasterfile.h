// Stored rasters: opening them, and writing new ones into a workspace.
#pragma once

#include "platform/raster/attributetable.h"
#include "platform/raster/rasterobject.h"
#include "platform/raster/rasterstore.h"
#include "platform/text/variantvalue.h"

namespace qiro {

// The raster of a name; throws when there is none. One that is not permanent goes with its last reference.
ComPtr<IRasterDataset> openRaster(IWorkspace* workspace, std::wstring_view name, bool permanent = true);

// The keyword of the format that a raster has in a workspace: geodatabases and the memory have one of their
// own, whatever was asked for.
std::wstring formatIn(IWorkspace* workspace, std::wstring_view wanted);

struct SaveRaster {
  raster::View view;
  raster::Extras extras;
  std::wstring name;
  IWorkspace* workspace = nullptr;
  std::wstring format;  // a keyword
  IRasterStorageDef* storage = nullptr;
  std::int32_t threads = 1;
  raster::Progress progress = {};
  RasterObject* origin = nullptr;  // whose attribute table and metadata go along
};
ComPtr<IRasterDataset> saveRaster(SaveRaster request);

// Throws when a raster has the name already that a copy in the format would get there.
void refuseTakenName(const std::wstring& name, IWorkspace* workspace, std::wstring_view format);
// Copies the files of a raster, which so stays as it is. Null when the new one has another format.
ComPtr<IRasterDataset> copyStoredRaster(const std::wstring& path, const std::wstring& name,
                                        IWorkspace* workspace, std::wstring_view format);

// Writes a raster into a geodatabase without giving it a name; answers its file there. It belongs to a row.
std::wstring saveUnnamed(IWorkspace* workspace, IRaster* raster, IRasterStorageDef* storage,
                         ITrackCancel* cancel);
std::wstring workspaceFile(IWorkspace* workspace, const std::wstring& name);  // the path of such a file

// An empty one, of which all cells are missing.
struct CreateRaster {
  raster::Layout layout;
  std::wstring name;
  IWorkspace* workspace = nullptr;
  std::wstring format;
  IRasterStorageDef* storage = nullptr;
  bool permanent = true;
};
ComPtr<IRasterDataset> createRaster(const CreateRaster& request);

Variant firstOf(const VARIANT& array);

HRESULT enumerateBands(IRasterBandCollection& bands, IEnumRasterBand** list);

}  // namespace qiro
