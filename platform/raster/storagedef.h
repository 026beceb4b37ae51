// The object behind IRasterStorageDef.
#pragma once

#include "platform/com/valueobject.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterengine.h"
#include "platform/text/bstring.h"

namespace qiro {

// A plain holder of values: the setters take numbers as they come and check no range, so whoever
// uses them has to. The initial values below are what a caller gets who sets nothing.
class StorageDef final : public ValueObject<StorageDef, IRasterStorageDef> {
 public:
  // Compares field by field, so a new setting that should tell two definitions apart has to be
  // added here by hand.
  bool equals(const StorageDef& other) const {
    return tileWidth_ == other.tileWidth_ && tileHeight_ == other.tileHeight_ && levels_ == other.levels_ &&
           resampling_ == other.resampling_ && compression_ == other.compression_ &&
           quality_ == other.quality_ && options_ == other.options_;
  }

  HRESULT get_Origin(IPoint** origin) override { return origin_.copyTo(origin); }
  // Keeps the caller's object and no copy of it: a point that is changed later is changed here
  // too.
  HRESULT putref_Origin(IPoint* origin) override { return origin_ = origin, S_OK; }
  HRESULT get_CellSize(IPnt** size) override { return cellSize_.copyTo(size); }
  HRESULT putref_CellSize(IPnt* size) override { return cellSize_ = size, S_OK; }
  HRESULT get_TileWidth(std::int32_t* cells) override { return answerValue(tileWidth_, cells); }
  HRESULT put_TileWidth(std::int32_t cells) override { return tileWidth_ = cells, S_OK; }
  HRESULT get_TileHeight(std::int32_t* cells) override { return answerValue(tileHeight_, cells); }
  HRESULT put_TileHeight(std::int32_t cells) override { return tileHeight_ = cells, S_OK; }
  HRESULT get_PyramidLevel(std::int32_t* count) override { return answerValue(levels_, count); }
  HRESULT put_PyramidLevel(std::int32_t count) override { return levels_ = count, S_OK; }
  HRESULT get_PyramidResampling(rstResamplingTypes* method) override {
    return answerValue(resampling_, method);
  }
  HRESULT put_PyramidResampling(rstResamplingTypes method) override { return resampling_ = method, S_OK; }
  HRESULT get_CompressionType(std::int32_t* type) override { return answerValue(compression_, type); }
  HRESULT put_CompressionType(std::int32_t type) override { return compression_ = type, S_OK; }
  HRESULT get_CompressionQuality(std::int32_t* quality) override { return answerValue(quality_, quality); }
  HRESULT put_CompressionQuality(std::int32_t quality) override { return quality_ = quality, S_OK; }
  HRESULT get_CreationOptions(BSTR* options) override { return answerText(options_, options); }
  HRESULT put_CreationOptions(const wchar_t* options) override {
    // Copying text can run out of memory, and no exception may leave a COM method; setters of
    // plain numbers need no such guard. Null counts as empty text, since a std::wstring cannot be
    // assigned from a null pointer.
    return answer([&] { options_ = options ? options : L""; });
  }

 private:
  ComPtr<IPoint> origin_;
  ComPtr<IPnt> cellSize_;
  // Zero means that nobody has set a size; targetFile() hands it on as it is.
  std::int32_t tileWidth_ = 0, tileHeight_ = 0;
  std::int32_t levels_ = 0;
  rstResamplingTypes resampling_ = RSP_NearestNeighbor;
  std::int32_t compression_ = qiroCompressionNone;
  // Handed on by targetFile() whatever the compression is, even with none.
  std::int32_t quality_ = 75;
  std::wstring options_;
};

// What a definition, which may be null, says about a new file.
raster::TargetFile targetFile(const RasterFormat& format, IRasterStorageDef* storage);

}  // namespace qiro
