#include "platform/os/sharedfiles.h"

#include <algorithm>
#include <cctype>
#include <span>
#include <string>
#include <string_view>

namespace qiro {
namespace {

namespace fs = std::filesystem;
using Endings = std::span<const std::string_view>;

constexpr std::string_view kOfSystem[] = {".prj"}, kOfCells[] = {".hdr", ".clr", ".stx"},
                           kOfPlace[] = {".wld"}, kOfTiff[] = {".tfw"}, kOfJpeg[] = {".jgw"};
constexpr std::string_view kCells[] = {".bil", ".bip", ".bsq", ".flt", ".dat", ".raw", ".bin"};
constexpr std::string_view kPictures[] = {".tif", ".tiff", ".jpg", ".jpeg", ".png",
                                          ".gif", ".bmp",  ".jp2", ".img",  ".asc"};
constexpr std::string_view kShapes[] = {".shp"}, kTiff[] = {".tif", ".tiff"}, kJpeg[] = {".jpg", ".jpeg"};

struct Reading {
  Endings files, readers;
};
constexpr Reading kReadings[] = {
    {kOfSystem, kShapes}, {kOfSystem, kCells},   {kOfSystem, kPictures}, {kOfCells, kCells},
    {kOfPlace, kCells},   {kOfPlace, kPictures}, {kOfTiff, kTiff},       {kOfJpeg, kJpeg},
};

std::string withLetters(std::string_view text, int (*change)(int)) {
  std::string changed;
  for (const char letter : text) changed += static_cast<char>(change(static_cast<unsigned char>(letter)));
  return changed;
}

}  // namespace

bool isReadByOthers(const fs::path& dataset, const fs::path& file) {
  if (file.stem() != dataset.stem()) return false;
  const std::string ending = withLetters(file.extension().string(), std::tolower);
  const auto isThere = [&](const std::string& reader) {
    std::error_code ignored;
    return reader != dataset.extension() && fs::exists(fs::path(dataset).replace_extension(reader), ignored);
  };
  return std::ranges::any_of(kReadings, [&](const Reading& reading) {
    return std::ranges::count(reading.files, ending) > 0 &&
           std::ranges::any_of(reading.readers, [&](std::string_view reader) {
             return isThere(std::string(reader)) || isThere(withLetters(reader, std::toupper));
           });
  });
}

}  // namespace qiro
