/*
 * Keeps what belongs to a raster beside its cells as a few files in a temporary folder, which
 * lives as long as the object. The files come either from a packed text of bytes or from an
 * original raster, of which a single cell is saved together with its descriptions. Packing goes
 * through the endings in a fixed order and writes a size before each file's bytes; unpacking
 * relies on the same order and the same size type.
 */
#include "platform/raster/filesbeside.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <filesystem>

#include "platform/com/answer.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/files.h"
#include "platform/os/newfolder.h"
#include "platform/raster/rasterstore.h"

namespace qiro::raster {
namespace {

// Behind the raster's own name; in this order they are packed.
constexpr std::array kEndings = {L"", L".aux.xml", L".vat.dbf", L".vat.cpg"};
using Size = std::uint64_t;

// One cell of a raster, as its file would say it.
View cornerOf(const std::shared_ptr<RasterFile>& original) {
  View view{original, {}, original->layout()};
  view.layout.grid.columns = view.layout.grid.rows = 1;
  return view;
}

// Entry 0 belongs to the first band; a band without statistics keeps an empty entry, so that the
// positions stay right.
std::vector<std::optional<BandStatistics>> statisticsOf(const RasterFile& file) {
  std::vector<std::optional<BandStatistics>> statistics;
  for (std::int32_t band = 0; band < file.layout().bands; ++band) statistics.push_back(file.statistics(band));
  return statistics;
}

bool hasValue(const std::optional<BandStatistics>& band) { return band.has_value(); }

// Errors are dropped, because this runs in the destructor and while another failure is on its way.
void removeFolder(const std::wstring& folder) {
  std::error_code ignored;
  std::filesystem::remove_all(toSystemPath(folder), ignored);
}

}  // namespace

FilesBeside::FilesBeside(std::string_view packed)
    : folder_(newTemporaryFolder()), path_(folder_ + L"/raster.tif") {
  for (const wchar_t* const ending : kEndings) {
    Size size = 0;
    const bool isWhole = packed.size() >= sizeof size;
    // The size is copied out because it may stand at any address in the text, aligned or not.
    if (isWhole) std::memcpy(&size, packed.data(), sizeof size), packed.remove_prefix(sizeof size);
    const bool isThere = isWhole && size <= packed.size();
    // A size of 0 means that there was no such file, and none is written. A size of 5 with 3 bytes
    // left is refused before anything is cut off.
    if (!isThere || (size > 0 && !writeFileWhole(path_ + ending, packed.substr(0, size)))) {
      // The destructor does not run for an object whose constructor throws, so the folder has to
      // go here.
      removeFolder(folder_);
      throw Failure{E_FAIL, L"What the server keeps beside a raster cannot be read."};
    }
    packed.remove_prefix(size);
  }
}

FilesBeside::FilesBeside(const std::shared_ptr<RasterFile>& original)
    : folder_(newTemporaryFolder()), path_(folder_ + L"/raster.tif") {
  try {
    const TargetFile file{.path = path_, .format = rasterFormat(L"TIFF")};
    engine().save(cornerOf(original), file, original->extras(), {});
    const auto statistics = statisticsOf(*original);
    // This comes after saving, since the statistics are put to the file at path_.
    if (std::ranges::any_of(statistics, hasValue)) engine().putStatistics(path_, statistics);
    if (!original->files().empty()) bringTable(original->path());
  } catch (...) {
    removeFolder(folder_);
    throw;
  }
}

FilesBeside::~FilesBeside() { removeFolder(folder_); }

void FilesBeside::bringTable(const std::wstring& original) const {
  std::string bytes;
  for (const wchar_t* const ending : {L".vat.dbf", L".vat.cpg"}) {
    // A table that is missing or empty is no error; only a copy that cannot be written is.
    if (readOwnFile(original, original + ending, bytes) && !bytes.empty() &&
        !writeFileWhole(path_ + ending, bytes))
      throw Failure{lastErrorCode(), L"The attribute table of '" + original + L"' cannot be copied."};
  }
}

SaidBeside FilesBeside::said() const {
  const auto file = engine().open(path_);
  return {file->extras(), statisticsOf(*file), file->layout().system};
}

bool FilesBeside::sayAnything() const {
  const auto [extras, statistics, system] = said();
  const auto isNamed = [](const BandMeaning& band) {
    // A scale of 1 and an offset of 0 change no value, so they count as nothing said.
    return band.color >= kRed || !band.categories.empty() || !band.name.empty() || band.scale != 1 ||
           band.offset != 0 || !band.unit.empty();
  };
  return !extras.colors.empty() || !extras.properties.empty() || std::ranges::any_of(extras.bands, isNamed) ||
         std::ranges::any_of(statistics, hasValue) || FileExists(path_ + kTableEnding + L".dbf") ||
         (system && !system->withHeights().empty());
}

std::string FilesBeside::packed() const {
  std::string packed, bytes;
  for (const wchar_t* const ending : kEndings) {
    // The buffer is shared by all endings; without clearing it, a missing file would repeat the
    // bytes of the one before.
    if (!FileExists(path_ + ending) || !readFile(path_ + ending, bytes)) bytes.clear();
    // Missing files still take 8 bytes. A raster file of 400 bytes alone gives 8 + 400 + 3 * 8 =
    // 432.
    const Size size = bytes.size();
    packed.append(reinterpret_cast<const char*>(&size), sizeof size) += bytes;
  }
  return packed;
}

}  // namespace qiro::raster
