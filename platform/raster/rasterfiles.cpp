#include "platform/raster/rasterfiles.h"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <optional>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geometry/systemfile.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
#include "platform/os/foldernames.h"
#include "platform/os/smallletters.h"
#include "platform/os/twins.h"
#include "platform/raster/rasterstore.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

bool isInMemory(const std::wstring& path) { return path.starts_with(L"/vsimem/"); }
fs::path systemPath(const std::wstring& path) {
  return isInMemory(path) ? fs::path(toUtf8(path)) : toSystemPath(path);
}
std::wstring textOf(const fs::path& path) { return fromUtf8(path.string()); }

// Links count by themselves, wherever they lead.
bool isThere(const fs::path& file) {
  std::error_code ignored;
  return fs::exists(fs::symlink_status(file, ignored));
}

// A new name is taken as it is written, whatever there is in other letters.
fs::path pathOfNew(const std::wstring& path) {
  const fs::path written(toUtf8(path));
  return isInMemory(path) ? written : toSystemPath(textOf(written.parent_path())) / written.filename();
}

// Under a new name drivers find small endings alone: "RELIEF.PRJ" is read with "relief.bil", and "b.PRJ" with no "b.bil".
// One in large letters keeps them beside its namesake.
std::wstring endingInCopy(const fs::path& part, const std::wstring& ending) {
  const std::string name = part.filename().string(), small = inSmallLetters(toUtf8(ending));
  const fs::path other = part.parent_path() / (name.substr(0, name.size() - toUtf8(ending).size()) + small);
  std::error_code ignored;
  return isThere(other) && !fs::equivalent(other, part, ignored) ? ending : fromUtf8(small);
}

// A file beside a raster has its name, with or without the extension, in any letters, and something behind it. One that is
// called otherwise has its cells, and gets its name.
std::wstring nameInCopy(const std::wstring& file, const std::wstring& from, const std::wstring& to) {
  const fs::path old = systemPath(from), copy = pathOfNew(to), part = systemPath(file);
  const std::wstring name = textOf(part.filename());
  const auto behind = [&](const fs::path& start) -> std::optional<std::wstring> {
    const std::wstring begin = textOf(start);
    const bool isIt =
        equalNoCase(name.substr(0, begin.size()), begin) &&
        (name.size() == begin.size() || name[begin.size()] == L'.' || name[begin.size()] == L'_');
    return isIt ? std::optional(name.substr(begin.size())) : std::nullopt;
  };
  const auto behindWhole = behind(old.filename());
  const std::wstring ending =
      behindWhole ? *behindWhole : behind(old.stem()).value_or(textOf(part.extension()));
  const std::wstring start = textOf(behindWhole ? copy.filename() : copy.stem());
  return textOf(copy.parent_path() / toUtf8(start + endingInCopy(part, ending)));
}

// The links that lead to the files of a raster, and have their names.
std::vector<std::wstring> linksTo(const std::vector<std::wstring>& files, const std::wstring& link) {
  std::vector<std::wstring> links = {link};
  std::error_code ignored;
  for (const std::wstring& file : files) {
    const fs::path beside = toSystemPath(nameInCopy(file, files.front(), link));
    if (textOf(beside) != link && fs::is_symlink(beside, ignored)) links.push_back(textOf(beside));
  }
  return links;
}

// Headers of some rasters name the files beside them, of which the largest holds cells alone.
bool endsIn(const std::wstring& file, std::wstring_view ending) {
  return equalNoCase(textOf(fs::path(toUtf8(file)).extension()), ending);
}
bool isSpilled(const std::wstring& file) { return endsIn(file, L".ige"); }
bool nameEachOther(const std::vector<std::wstring>& files) {
  return !isLink(files.front()) && raster::engine().namesParts(files.front()) &&
         std::ranges::any_of(files, [](const std::wstring& file) {
           return isSpilled(file) || endsIn(file, L".rrd") || endsIn(file, L".rde");
         });
}

// Under which name such a raster lies with them in another folder until all of them get their new ones: it says how they are
// called, and only that is changed in it.
fs::path nameToBegin(const std::vector<std::wstring>& files) {
  const fs::path raster = systemPath(files.front()).filename();
  const auto spilled = std::ranges::find_if(files, isSpilled);
  return spilled == files.end()
             ? raster
             : fs::path(systemPath(*spilled).stem().string() + raster.extension().string());
}

// Where nobody looks yet.
void renameBegunFiles(const fs::path& from, const fs::path& to) {
  if (from == to) return;
  const std::vector<std::wstring> files = filesOfRaster(textOf(from));
  raster::engine().renameWithParts(textOf(from), textOf(to));
  for (const std::wstring& file : files)
    if (isThere(fs::path(toUtf8(file))))
      fs::rename(fs::path(toUtf8(file)), fs::path(toUtf8(nameInCopy(file, files.front(), textOf(to)))));
}

// What lies beside a raster, in any letters. A geodatabase may have thousands of files in its folder, and all of them were
// written here: its names are not gone through for each.
class LyingFiles {
 public:
  explicit LyingFiles(fs::path raster) : raster_(std::move(raster)) {
    std::error_code ignored;
    if (!fs::exists(folder() / "geodatabase.gpkg", ignored))
      names_ = FolderNames::in(folder().empty() ? "." : folder(), ignored);
  }
  // Empty where there is none.
  fs::path find(const fs::path& file) const {
    if (isThere(file)) return fs::is_directory(file) ? fs::path() : file;
    const std::string name = names_ ? names_->entryNoCase(file.filename().string()) : std::string();
    const fs::path found = folder() / name;
    return name.empty() || fs::is_directory(found) || isOfNamesake(raster_, found) ? fs::path() : found;
  }

 private:
  fs::path folder() const { return raster_.parent_path(); }

  fs::path raster_;
  std::shared_ptr<const FolderNames> names_;
};

std::wstring elsewhere(const std::wstring& file) {
  return L"the file '" + textOf(systemPath(file).filename()) + L"', which leads elsewhere";
}

}  // namespace

std::vector<std::wstring> filesOfRaster(const std::wstring& path) {
  const std::wstring place = isInMemory(path) ? path : placeOfData(path);
  std::vector<std::wstring> files = {place};
  {
    const KeptError quiet;  // one that is damaged is deleted and replaced like others
    answer([&] { files = raster::engine().open(place)->files(); });
  }
  if (isInMemory(path)) return files;
  std::vector<std::wstring> mayBeThere = worldFilesOf(place);
  mayBeThere.push_back(place + L".hdr");  // of cells that are cut off, too
  for (const SideFile& side : besideRasters())
    if (side.isBehindName) mayBeThere.push_back(place + std::wstring(side.ending));
  const LyingFiles lying(toUtf8(place));
  for (const std::wstring& beside : mayBeThere) {
    const std::wstring file = textOf(lying.find(toUtf8(beside)));
    if (!file.empty() && std::ranges::find(files, file) == files.end()) files.push_back(file);
  }
  return place == textOf(systemPath(path)) ? files : linksTo(files, textOf(systemPath(path)));
}

void saveRasterFiles(const std::vector<std::wstring>& files) {
  if (const std::wstring lost = saveTogether(files); !lost.empty())
    throw Failure{lastErrorCode(), L"'" + lost + L"' cannot be written."};
}

AsideFiles::Names namesOfRaster(const std::wstring& path) {
  AsideFiles::Names names;
  const std::vector<std::wstring> files = filesOfRaster(path);
  const fs::path raster = toSystemPath(files.front());
  for (const std::wstring& file : files) {
    const fs::path part = toSystemPath(file);
    if (isThere(part)) (isReadByOthers(raster, part) ? names.shared : names.old).push_back(part.filename());
  }
  return names;
}

namespace {

// The index of an ".mrf" tells where each tile lies in the file with its cells, and the last one ends that. Numbers have
// their first byte in front.
bool isIndexOf(const fs::path& index, const fs::path& cells) {
  std::ifstream file(index, std::ios::binary);
  const auto next = [&] {
    std::uint64_t number = 0;
    for (int i = 0; i < 8; ++i) number = number << 8 | static_cast<std::uint8_t>(file.get());
    return number;
  };
  std::error_code ignored;
  const std::uint64_t size = fs::file_size(cells, ignored);
  std::uint64_t end = 0;
  while (file.peek() != std::ifstream::traits_type::eof()) {
    const std::uint64_t place = next(), length = next();
    if (!file || place > size || length > size - place) return false;
    if (length > 0) end = std::max(end, place + length);
  }
  return end > 0 && end == size;
}

// Many programs have files of such names: these two say themselves that they belong together.
std::vector<std::string> tilesLeftOf(const fs::path& raster) {
  const auto beside = [&](std::wstring_view ending) {
    return toSystemPath(textOf(fs::path(raster).replace_extension(toUtf8(ending))));
  };
  const fs::path index = beside(L".idx");
  for (const SideFile& side : besideRasters()) {
    const fs::path cells = beside(side.ending);
    if (side.tells == SideFile::tiles && cells != index && isIndexOf(index, cells))
      return {index.filename().string(), cells.filename().string()};
  }
  return {};
}

}  // namespace

std::vector<std::string> leftBesideRaster(const std::wstring& path) {
  const fs::path raster = pathOfNew(path);
  const std::string name = raster.filename().string(), stem = raster.stem().string();
  const RasterFormat* const format = rasterFormatOfFile(path);
  const std::string_view driver = format && format->driver ? format->driver : "";
  std::vector<std::string> beside = {name + ".hdr", stem + ".aux", stem + ".rrd", stem + ".rde"};
  for (const std::wstring_view ending : kOfScenes) beside.push_back(stem + toUtf8(ending));
  for (const std::wstring& world : worldFilesOf(fromUtf8(name))) beside.push_back(toUtf8(world));
  for (const SideFile& side : besideRasters()) {
    const bool isOfCells = side.tells == SideFile::cells || side.tells == SideFile::system;
    if (side.isBehindName || (isOfCells && driver == "ENVI"))
      beside.push_back((side.isBehindName ? name : stem) + toUtf8(side.ending));
  }
  std::vector<std::string> left = leftToNobody(raster, beside);
  std::erase_if(left, [&](const std::string& file) {
    const std::wstring place = textOf(raster.parent_path() / file);
    return (endsIn(place, L".rrd") || endsIn(place, L".rde")) && !startsLikeImagine(place);
  });
  if (driver == "MRF" && !FileExists(textOf(raster)))
    std::ranges::move(tilesLeftOf(raster), std::back_inserter(left));
  return left;
}

namespace {

// World files that others read too stay for those, and the new one says by itself where it lies.
void keepPlaceBesideOthers(const fs::path& target, const fs::path& draft,
                           const std::vector<std::string>& going) {
  for (const std::wstring& world : worldFilesOf(textOf(target))) {
    const fs::path shared(toUtf8(world));
    const bool bringsOne = isThere(draft.parent_path() / shared.filename());
    const bool stays = isThere(shared) && std::ranges::count(going, shared.filename().string()) == 0;
    if (stays && !bringsOne) raster::engine().keepPlaceBeside(world, textOf(draft));
  }
}

}  // namespace

void keepRaster(DraftFiles& files, const fs::path& target, const std::vector<std::string>& old) {
  const fs::path draft = files.place() / target.filename();
  shareSystemFile(target, draft, old);
  refuseOtherHeader(target, draft);
  keepPlaceBesideOthers(target, draft, old);
  old.empty() ? files.keep(target.filename()) : files.keepInsteadOf(old, target.filename());
}

void renameRasterFiles(const std::wstring& from, const std::wstring& to) {
  const std::vector<std::wstring> files = filesOfRaster(from);
  const fs::path raster = toSystemPath(files.front()), target = pathOfNew(to);
  DraftFiles renamed(raster.parent_path());
  // The same file in other letters is no other one.
  if (isThere(target) && !equalNoCase(textOf(target), textOf(raster)))
    throw Failure{HRESULT_FROM_WIN32(80), L"'" + textOf(target) + L"' exists already."};
  std::vector<std::string> old = leftBesideRaster(textOf(target));
  // Files that name each other are written anew, all others only get another name.
  const bool areNamed = nameEachOther(files);
  const fs::path begun = renamed.place() / (areNamed ? nameToBegin(files) : target.filename());
  for (const std::wstring& file : files) {
    const fs::path part = systemPath(file), copy = toUtf8(nameInCopy(file, files.front(), textOf(begun)));
    const bool isShared = isReadByOthers(raster, part);
    if (!isShared) old.push_back(part.filename());
    areNamed && !isSpilled(file) ? void(fs::copy_file(part, copy)) : putTwice(part, copy);
  }
  renameBegunFiles(begun, renamed.place() / target.filename());
  keepRaster(renamed, target, old);
}

static constexpr const wchar_t* kLostEnd = L"the end of the picture, which its file has lost";

// A picture has a mark at its end, and none after its cells have begun. Readers fill up what a cut one lacks.
static bool isCutOff(const std::wstring& path) {
  constexpr std::size_t kPart = 1 << 16;
  const RasterFormat* const format = rasterFormatOfFile(path);
  std::ifstream file(toSystemPath(path), std::ios::binary | std::ios::ate);
  if (!format || format->keyword != std::wstring_view(L"JPEG") || !file) return false;
  std::string part;
  for (auto end = static_cast<std::size_t>(file.tellg()); end > 1;) {
    const std::size_t start = end > kPart ? end - kPart : 0;
    part.resize(end - start);
    file.seekg(static_cast<std::streamoff>(start))
        .read(part.data(), static_cast<std::streamsize>(part.size()));
    const std::size_t last = part.rfind("\xFF\xD9"), cells = part.rfind("\xFF\xDA");
    if (last != part.npos || cells != part.npos)
      return last == part.npos || (cells != part.npos && cells > last);
    end = start > 0 ? start + 1 : 0;  // a mark may lie on the border
  }
  return true;
}

std::vector<std::wstring> missingAtSource(const std::wstring& path) {
  std::vector<std::wstring> missing;
  if (isInMemory(path)) return missing;
  const std::wstring place = placeOfData(path);
  if (isCutOff(place)) missing.emplace_back(kLostEnd);
  for (const SideFile& side : besideRasters()) {
    const std::wstring document = place + std::wstring(side.ending);
    if (!side.isRead && isLink(document) && !isOwnFile(place, document))
      missing.push_back(elsewhere(document));
  }
  return missing;
}

std::vector<std::wstring> copyRasterFiles(const std::wstring& from, const std::wstring& to,
                                          const raster::Progress& progress) {
  raster::Engine& engine = raster::engine();
  std::vector<std::wstring> files = filesOfRaster(isInMemory(from) ? from : placeOfData(from));
  if (const std::wstring named = engine.cellsNamedBy(files.front()); !named.empty()) {
    const std::wstring cells =
        textOf(systemPath(named));  // maybe in other letters, which drivers do not find
    if (!isThere(toUtf8(cells)))
      throw Failure{STG_E_FILENOTFOUND, L"'" + from + L"' cannot be copied: its cells lie in '" + cells +
                                            L"', which does not exist."};
    if (std::ranges::count(files, cells) == 0) files.push_back(cells);
  }
  // Files that name each other get their new names together.
  const bool areNamed = engine.namesParts(files.front());
  const std::wstring first = areNamed ? textOf(systemPath(to).parent_path() / nameToBegin(files)) : to;
  std::vector<std::wstring> missing;
  for (const std::wstring& file : files) {
    // What leads elsewhere only looks as if it belonged to the raster.
    if (isInMemory(file) || isOwnFile(files.front(), file))
      engine.copyFile(file, nameInCopy(file, files.front(), first), progress);
    else
      missing.push_back(elsewhere(file));
  }
  if (areNamed) renameBegunFiles(toSystemPath(first), pathOfNew(to));
  std::ranges::move(engine.complete(to, files.front()), std::back_inserter(missing));
  if (!isInMemory(from) && isCutOff(files.front())) missing.emplace_back(kLostEnd);
  return missing;
}

}  // namespace qiro
