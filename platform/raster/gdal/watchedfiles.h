// The files that a driver opens for a raster, as the driver itself looks for them: it is given another name for the
// raster, under which nothing but the raster's own files can be opened.
//
//   const WatchedFiles watched(L"/data/large.img");
//   GDALOpenEx(watched.name().c_str(), …);   // and whatever else makes it look for files
//   if (!watched.foreign().empty()) …        // "/data/../home/secret.rrd"
//
// Only this thread reads under that name, and only while the object stands.
#pragma once

#include <string>

namespace qiro::raster {

class WatchedFiles {
 public:
  explicit WatchedFiles(const std::wstring& raster);  // its whole path, with no link at its end
  ~WatchedFiles();
  WatchedFiles(const WatchedFiles&) = delete;
  WatchedFiles& operator=(const WatchedFiles&) = delete;

  std::string name() const;
  std::wstring placeOf(const std::string& file) const;      // of one that the driver calls in that way
  const std::wstring& foreign() const { return foreign_; }  // the first one that it wanted and did not get

  static void prepare();  // once, before any thread uses the library below

 private:
  friend void* openWatched(void*, const char* file, const char* how);

  const std::wstring raster_;
  std::wstring foreign_;
};

}  // namespace qiro::raster
