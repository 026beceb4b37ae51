/*
 * Carries a raster's attribute table inside the raster file. attachTable appends the table's files
 * and a fixed trailer with their lengths and a mark; detachTable reads the trailer from the end,
 * writes the files out again and cuts the raster back to its old length. The trailer is written as
 * it lies in memory, so both sides must agree on its layout.
 */
#include "src/server/attachedtable.h"

#include <array>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "platform/com/answer.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/raster/rasterstore.h"

namespace qiro {
namespace {

constexpr std::array kFiles = {L".dbf", L".cpg"};  // the rows, and the letters that their texts are in

// The last bytes of the file: how long the files before them are.
struct Trailer {
  // In the order of kFiles, which is also the order of the bytes in the file.
  std::array<std::uint64_t, kFiles.size()> sizes{};
  std::array<char, 8> mark = kMark;

  static constexpr std::array<char, 8> kMark = {'Q', 'i', 'r', 'o', 'V', 'A', 'T', '1'};
  std::uint64_t all() const { return sizes[0] + sizes[1]; }
};

std::wstring beside(const String& raster, std::size_t file) {
  return raster.str() + kTableEnding + kFiles[file];
}

}  // namespace

void attachTable(const String& raster) {
  std::string bytes, one;
  Trailer trailer;
  for (std::size_t i = 0; i < kFiles.size(); ++i) {
    // A missing or unreadable file counts as empty and gets size 0.
    if (!FileExists(beside(raster, i)) || !readFile(beside(raster, i), one)) one.clear();
    trailer.sizes[i] = one.size();
    bytes += one;
  }
  // Without rows nothing is appended, even if the .cpg file exists.
  if (trailer.sizes[0] == 0) return;
  std::ofstream file(toSystemPath(raster.view()), std::ios::binary | std::ios::app);
  file.write(bytes.data(), static_cast<std::streamsize>(bytes.size()));
  file.write(reinterpret_cast<const char*>(&trailer), sizeof trailer);
  if (!file.flush())
    throw Failure{STG_E_MEDIUMFULL, L"The attribute table of '" + raster.str() + L"' cannot be written."};
}

void detachTable(const String& raster) {
  const std::int64_t size = fileSize(raster.view()), end = size - static_cast<std::int64_t>(sizeof(Trailer));
  Trailer trailer;
  std::ifstream file(toSystemPath(raster.view()), std::ios::binary);
  if (end < 0 || !file.seekg(end) || !file.read(reinterpret_cast<char*>(&trailer), sizeof trailer) ||
      trailer.mark != Trailer::kMark)
    return;
  // The file may be a stranger's.
  const auto room = static_cast<std::uint64_t>(end);
  // Subtracts instead of adding, since a sum of two foreign sizes could overflow. With room 100
  // and sizes 60 and 50, the second test finds 50 > 40.
  if (trailer.sizes[0] > room || trailer.sizes[1] > room - trailer.sizes[0])
    throw Failure{E_INVALIDARG, L"The attribute table of '" + raster.str() + L"' is damaged."};
  // In a file of 1000 bytes with a 24-byte trailer, room is 976; sizes 300 and 5 give begin 671.
  const std::uint64_t begin = room - trailer.all();
  file.seekg(static_cast<std::streamoff>(begin));
  for (std::size_t i = 0; i < kFiles.size(); ++i) {
    std::string bytes(trailer.sizes[i], '\0');
    file.read(bytes.data(), static_cast<std::streamsize>(bytes.size()));
    if (!bytes.empty() && !writeFileHere(beside(raster, i), bytes))
      throw Failure{lastErrorCode(), L"The attribute table of '" + raster.str() + L"' cannot be written: " +
                                         errorText(lastError())};
  }
  // Cutting comes last, so a failed write above leaves the table in the raster. The stream is
  // closed first, as Windows may refuse to shorten an open file.
  file.close();
  std::filesystem::resize_file(toSystemPath(raster.view()), begin);
}

}  // namespace qiro
