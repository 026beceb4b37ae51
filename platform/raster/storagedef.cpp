/*
 * Registers the class behind IRasterStorageDef and copies tile size and compression from such an
 * object into a TargetFile; without an object, the TargetFile keeps its own defaults for them.
 */
#include "platform/raster/storagedef.h"

#include "platform/com/createinstance.h"

namespace qiro {

const ClassRegistration storageRegistration =
    registerClass<StorageDef>(CLSID_RasterStorageDef, L"qiro.RasterStorageDef");

raster::TargetFile targetFile(const RasterFormat& format, IRasterStorageDef* storage) {
  raster::TargetFile file;
  file.format = &format;
  if (!storage) return file;
  check(storage->get_TileWidth(&file.tileWidth));
  check(storage->get_TileHeight(&file.tileHeight));
  check(storage->get_CompressionType(&file.compression));
  check(storage->get_CompressionQuality(&file.quality));
  return file;
}

}  // namespace qiro
