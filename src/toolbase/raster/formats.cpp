// Formats of raster outputs, which follow from their paths, and how new rasters are stored.
#include <algorithm>
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/rastervalues.h"
#include "platform/os/files.h"
#include "platform/raster/cells.h"
#include "platform/raster/formats.h"
#include "platform/raster/rasterdataset.h"
#include "platform/text/filesystempath.h"
#include "platform/text/numbers.h"
#include "qiro/outputs/rasters.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/workspaces.h"
#include "src/toolbase/raster/rastersettings.h"
#include "src/toolbase/settings.h"

namespace qiro {
namespace {

enum : std::int32_t { kUnsuitedPixelType = 446, kWrongCompressionText = 218 };

struct ExtensionFormat {
  const wchar_t* extension;
  const wchar_t* format;
  bool asBeginning = false;
  // Such an extension fills in a format that is missing, and never changes one that was chosen.
  bool onlyWhenEmpty = false;
};
constexpr ExtensionFormat kExtensions[] = {
    {L"tif", L"TIFF"},
    {L"img", L"IMAGINE Image", false, true},
    {L"bmp", L"BMP"},
    {L"gif", L"GIF"},
    {L"png", L"PNG"},
    {L"jpg", L"JPEG"},
    {L"jp2", L"JP2"},
    {L"bil", L"BIL"},
    {L"bsq", L"BSQ"},
    {L"bip", L"BIP"},
    {L"dat", L"ENVI", false, true},
    {L"mrf", L"MRF"},
    {L"crf", L"CACHE"},
    {L"cache", L"CACHE"},
    {L"dt", L"DTED", true},
};

const ExtensionFormat* formatOf(const String& extension) {
  for (const ExtensionFormat& row : kExtensions) {
    if (row.asBeginning ? extension.StartsWithNoCase(row.extension)
                        : extension.CompareNoCase(row.extension) == 0)
      return &row;
  }
  return nullptr;
}

bool isKeyword(const wchar_t* format, const wchar_t* keyword) {
  return equalNoCase(format ? format : L"", keyword);
}

// Cells of a tile that a cloud raster is kept in, and how many tiles go into one packet: about 4 MB of them.
constexpr std::int32_t kCloudTile = 512;
constexpr double kPacketBytes = 4 << 20;

std::int32_t packetSize(rstPixelType type, std::int32_t bands, std::int32_t columns, std::int32_t rows,
                        std::int32_t tile) {
  const auto tilesOn = [&](std::int32_t cells) { return (std::max(cells, 1) + tile - 1) / tile; };
  const double tileBytes = static_cast<double>(raster::cellBytes(type)) * std::max(bands, 1) * tile * tile;
  const auto side = static_cast<std::int32_t>(std::sqrt(kPacketBytes / tileBytes));
  return std::clamp(side, 1, std::max(tilesOn(columns), tilesOn(rows)));
}

bool acceptsJpeg(rstPixelType type) { return type == PixelU8 || type == PixelU16; }
bool acceptsJpeg2000(rstPixelType type) { return type >= PixelU8 && type <= PixelS16; }

struct CompressionSetting {
  std::int32_t kind = 0, quality = 0;
  double precision = 0;
};

void applyCompression(IGPRasterGDBEnvCompression& setting, IRasterStorageDef& storage) {
  CompressionSetting given;
  if (FAILED(setting.get_Kind(&given.kind)) || FAILED(setting.get_Quality(&given.quality))) return;
  if (given.kind == qiroCompressionLERC) {
    setting.get_Precision(&given.precision);
    constexpr double most = std::numeric_limits<std::int32_t>::max();
    given.quality = static_cast<std::int32_t>(std::clamp(given.precision * 1000000 + 0.5, 0.0, most));
    storage.put_CreationOptions((L"OPTIONS=LERC_PREC=" + ToString(given.precision).str()).c_str());
  }
  storage.put_CompressionType(raster::storedCompression(given.kind));
  storage.put_CompressionQuality(given.quality);
}

}  // namespace

namespace raster {

HRESULT reportCode(std::int32_t code) {
  const auto errors = create<IGPErrorService>(CLSID_GPErrorService);
  return errors ? errors->ReportByCode(qiroGPMessageTypeError, code) : E_FAIL;
}

std::int32_t storedCompression(std::int32_t kind) { return kind >= 3 && kind <= 10 ? kind + 1 : kind; }
rstResamplingTypes storedResampling(std::int32_t method) {
  return method == 2 ? RSP_BilinearInterpolation : method == 3 ? RSP_CubicConvolution : RSP_NearestNeighbor;
}

}  // namespace raster

HRESULT GPFunctionBase::DeriveRasterFormat(const wchar_t* path, BSTR* format) {
  if (!path) return E_INVALIDARG;
  if (isAddress(path)) return answerText(L"CACHE", format);
  const String extension = GPCatalogPath(path).GetExtension(false);
  if (extension.StartsWithNoCase(L"toc")) return answerText(L"RPFTOC", format);
  const ExtensionFormat* const row = formatOf(extension);
  return answerText(row ? row->format : L"GRID", format);
}

HRESULT GPFunctionBase::UpdateRasterFormat(const wchar_t* path, IArray* parameters, std::int32_t index) {
  if (!path) return E_INVALIDARG;
  BString current;
  GetBSTRValue(parameters, index, current.out());
  const bool chosen = !current.view().empty();
  String format(current.view());
  const String extension = GPCatalogPath(path).GetExtension(false);
  const ExtensionFormat* row = formatOf(extension);
  if (!row && extension.StartsWithNoCase(L"dat")) row = formatOf(L"dat");
  if (isAddress(path))
    format = L"CACHE";
  else if (row && !(row->onlyWhenEmpty && chosen))
    format = row->format;
  else if (extension.IsEmpty() && !chosen)
    format = L"GRID";
  if (format.CompareNoCase(current.c_str()) != 0) SetBSTRValue(parameters, index, format);
  return S_OK;
}

bool GPFunctionBase::IsCloudRasterDataset(IGPValue* value) {
  const auto element = query<IDERasterDataset>(value);
  BString format;
  ComPtr<IName> name;
  if (!element || FAILED(element->get_Format(format.out()))) return false;
  if (!isKeyword(format.c_str(), L"CACHE") && !isKeyword(format.c_str(), L"CRF")) return false;
  const auto holder = query<IDataElementName>(value);
  return holder && SUCCEEDED(holder->get_NameObject(name.out())) && name;
}

HRESULT GPFunctionBase::CanCreateCopyAs(const wchar_t* path, const wchar_t* format, rstPixelType pixelType,
                                        std::int32_t bandCount, VARIANT_BOOL hasColorMap,
                                        rstPixelType& storedType) {
  const String extension = GPCatalogPath(path).GetExtension(false);
  const String wanted = format && *format ? String(format) : extension;
  storedType = storedPixelType(wanted.view(), pixelType, bandCount, hasColorMap != VARIANT_FALSE);
  if (storedType == PixelUnknown && pixelType == PixelF64)
    storedType = storedPixelType(wanted.view(), PixelF32, bandCount, false);
  return S_OK;
}

HRESULT GPFunctionBase::InitializeStorageDefinition(IRasterStorageDef* storage, IPoint* origin,
                                                    const wchar_t* format, rstPixelType pixelType,
                                                    std::int32_t bandCount, std::int32_t columnCount,
                                                    std::int32_t rowCount) {
  if (!storage) return S_OK;
  ComPtr<IPoint> known;
  storage->get_Origin(known.out());
  if (!known) storage->putref_Origin(origin);
  if (!isKeyword(format, L"CACHE")) return S_OK;
  std::int32_t width = 0, height = 0;
  storage->get_TileWidth(&width);
  storage->get_TileHeight(&height);
  const std::int32_t tile = std::max({kCloudTile, width, height});
  storage->put_TileWidth(tile);
  storage->put_TileHeight(tile);
  const std::int32_t packet = packetSize(pixelType, bandCount, columnCount, rowCount, tile);
  storage->put_CreationOptions(String::formatted(L"PACKETSIZE=%d", packet));
  return S_OK;
}

HRESULT GPFunctionBase::ApplyRasterGDBEnvironmentToRasterStorageDef(IGPEnvironmentManager* environments,
                                                                    IRasterStorageDef* storage) {
  if (!environments || !storage) return S_OK;
  std::int32_t width = 0, height = 0, levels = 0, resampling = 0;
  if (const auto tiles =
          query<IGPRasterGDBEnvTileSize>(filledSetting(environments, GPEnvConstants::c_tileSize))) {
    if (SUCCEEDED(tiles->get_Width(&width))) storage->put_TileWidth(width);
    if (SUCCEEDED(tiles->get_Height(&height))) storage->put_TileHeight(height);
  }
  if (const auto pyramid =
          query<IGPRasterGDBEnvPyramid>(filledSetting(environments, GPEnvConstants::c_pyramid))) {
    if (SUCCEEDED(pyramid->get_Resampling(&resampling)))
      storage->put_PyramidResampling(raster::storedResampling(resampling));
    if (SUCCEEDED(pyramid->get_LevelCount(&levels))) storage->put_PyramidLevel(levels);
  }
  if (const auto compression =
          query<IGPRasterGDBEnvCompression>(filledSetting(environments, GPEnvConstants::c_compression)))
    applyCompression(*compression, *storage);
  return S_OK;
}

HRESULT GPFunctionBase::TestRasterGDBCompression(IRasterStorageDef* storage, rstPixelType pixelType) {
  if (pixelType >= PixelComplexInteger) return raster::reportCode(kUnsuitedPixelType);
  std::int32_t type = qiroCompressionNone;
  if (storage) storage->get_CompressionType(&type);
  const bool accepted = type == qiroCompressionJPEG       ? acceptsJpeg(pixelType)
                        : type == qiroCompressionJPEG2000 ? acceptsJpeg2000(pixelType)
                                                          : true;
  if (accepted) return S_OK;
  SetErrorInfo(0, nullptr);  // what was pending has nothing to do with it
  return GPChainOtherError(E_FAIL, String(kWrongCompressionText, resourceModule()));
}

}  // namespace qiro
