// What a server keeps of a raster beside its cells: colours, names, texts, statistics, the attribute table. They
// are the files that every raster can have, around a single cell, and stand in the database as one text of bytes.
//
//   raster::FilesBeside files(kept);                      // on the disk, until the end of the object
//   raster::engine().putStatistics(files.path(), found);
//   kept = files.packed();
#pragma once

#include "platform/raster/rasterengine.h"

namespace qiro::raster {

struct SaidBeside {
  Extras extras;
  std::vector<std::optional<BandStatistics>> statistics;  // of each band
  std::shared_ptr<const CoordinateSystem> system;         // with its heights, which tiles do not name
};

class FilesBeside {
 public:
  explicit FilesBeside(std::string_view packed);                      // throws when it is none of ours
  explicit FilesBeside(const std::shared_ptr<RasterFile>& original);  // new ones, with all that it says
  ~FilesBeside();
  FilesBeside(const FilesBeside&) = delete;
  FilesBeside& operator=(const FilesBeside&) = delete;

  const std::wstring& path() const { return path_; }  // of a raster like the original, with one cell
  SaidBeside said() const;
  bool sayAnything() const;  // else nobody needs them
  std::string packed() const;

 private:
  void bringTable(const std::wstring& original) const;

  const std::wstring folder_, path_;
};

}  // namespace qiro::raster
