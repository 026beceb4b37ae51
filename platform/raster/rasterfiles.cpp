#include "platform/raster/rasterfiles.h"

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geometry/systemfile.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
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

// A file beside a raster has its name, with or without the extension, and something behind it.
std::wstring nameInCopy(const std::wstring& file, const std::wstring& from, const std::wstring& to) {
  const fs::path old = systemPath(from), copy = pathOfNew(to);
  const std::string name = systemPath(file).filename().string(), whole = old.filename().string();
  const std::string copied = name.starts_with(whole)
                                 ? copy.filename().string() + name.substr(whole.size())
                                 : copy.stem().string() + name.substr(old.stem().string().size());
  return textOf(copy.parent_path() / copied);
}

// The links that lead to the files of a raster, and have their names.
std::vector<std::wstring> linksTo(const std::vector<std::wstring>& files, const std::wstring& link) {
  std::vector<std::wstring> links = {link};
  std::error_code ignored;
  for (const std::wstring& file : files) {
    const std::wstring beside = nameInCopy(file, files.front(), link);
    if (beside != link && fs::is_symlink(toSystemPath(beside), ignored)) links.push_back(beside);
  }
  return links;
}

// Headers of some rasters name the files beside them, of which the largest holds cells alone.
constexpr std::string_view kSpilled = ".ige";
bool nameEachOther(const std::vector<std::wstring>& files) {
  return !isLink(files.front()) && raster::engine().namesParts(files.front()) &&
         std::ranges::any_of(files, [](const std::wstring& file) {
           const fs::path ending = fs::path(toUtf8(file)).extension();
           return ending == kSpilled || ending == ".rrd" || ending == ".rde";
         });
}

// Where nobody looks yet.
void renameBegunFiles(const fs::path& from, const fs::path& to) {
  const std::vector<std::wstring> files = filesOfRaster(textOf(from));
  raster::engine().renameWithParts(textOf(from), textOf(to));
  for (const std::wstring& file : files)
    if (isThere(fs::path(toUtf8(file))))
      fs::rename(fs::path(toUtf8(file)), fs::path(toUtf8(nameInCopy(file, files.front(), textOf(to)))));
}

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
  for (const RasterSideFile& side : besideRasters())
    if (side.isBehindName) mayBeThere.push_back(place + std::wstring(side.ending));
  for (const std::wstring& beside : mayBeThere) {
    const fs::path file(toUtf8(beside));
    if (isThere(file) && !fs::is_directory(file) && std::ranges::find(files, beside) == files.end())
      files.push_back(beside);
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

std::vector<std::string> leftBesideRaster(const std::wstring& path) {
  const fs::path raster = pathOfNew(path);
  const std::string name = raster.filename().string(), stem = raster.stem().string();
  std::vector<std::string> beside;
  for (const RasterSideFile& side : besideRasters())
    if (side.isBehindName) beside.push_back(name + toUtf8(side.ending));
  for (const std::wstring& world : worldFilesOf(fromUtf8(name))) beside.push_back(toUtf8(world));
  for (const char* const ending : {".aux", ".rrd", ".rde", ".tab", ".imd", ".rpb", "_rpc.txt"})
    beside.push_back(stem + ending);
  const RasterFormat* const format = rasterFormatOfFile(path);
  const bool isOfPlainCells = format && format->driver && std::string_view(format->driver) == "ENVI";
  for (const char* const ending : {".hdr", ".prj", ".clr", ".stx"})
    if (isOfPlainCells) beside.push_back(stem + ending);
  return leftToNobody(raster, beside);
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
  shareSystemFile(target, draft);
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
  for (const std::wstring& file : files) {
    const fs::path part = systemPath(file), copy = pathOfNew(nameInCopy(file, files.front(), to));
    const bool isShared = isReadByOthers(raster, part);
    if (!isShared) old.push_back(part.filename());
    if (areNamed && part.extension() != kSpilled)
      fs::copy_file(part, renamed.place() / part.filename());
    else
      putTwice(part, renamed.place() / (areNamed ? part : copy).filename());
  }
  if (areNamed) renameBegunFiles(renamed.place() / raster.filename(), renamed.place() / target.filename());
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
  for (const RasterSideFile& side : besideRasters()) {
    const std::wstring document = place + std::wstring(side.ending);
    if (!side.isRead && isLink(document) && !isOwnFile(place, document))
      missing.push_back(elsewhere(document));
  }
  return missing;
}

std::vector<std::wstring> copyRasterFiles(const std::wstring& from, const std::wstring& to,
                                          const raster::Progress& progress) {
  raster::Engine& engine = raster::engine();
  const std::vector<std::wstring> files = filesOfRaster(isInMemory(from) ? from : placeOfData(from));
  // Files that name each other get their new names together.
  const bool areNamed = engine.namesParts(files.front());
  const std::wstring first =
      areNamed ? textOf(systemPath(to).parent_path() / systemPath(files.front()).filename()) : to;
  std::vector<std::wstring> missing;
  for (const std::wstring& file : files) {
    // What leads elsewhere only looks as if it belonged to the raster.
    if (isInMemory(file) || isOwnFile(files.front(), file))
      engine.copyFile(file, nameInCopy(file, files.front(), first), progress);
    else
      missing.push_back(elsewhere(file));
  }
  if (first != to) renameBegunFiles(toSystemPath(first), pathOfNew(to));
  std::ranges::move(engine.complete(to, files.front()), std::back_inserter(missing));
  if (!isInMemory(from) && isCutOff(files.front())) missing.emplace_back(kLostEnd);
  return missing;
}

}  // namespace qiro
