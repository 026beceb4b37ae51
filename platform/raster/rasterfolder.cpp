// Rasters as files of a folder. A new one is written in a hidden folder beside its place, under its final
// name: some formats keep that name in their headers.
#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>

#include "platform/com/errorinfo.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geodatabase/files/deadruns.h"
#include "platform/geometry/systemfile.h"
#include "platform/os/asidefiles.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
#include "platform/os/foldernames.h"
#include "platform/os/settledfiles.h"
#include "platform/raster/rasterengine.h"
#include "platform/raster/rasterfiles.h"
#include "platform/raster/rasterpart.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// Others may be replacing it: what is there now may be gone a moment later, and back after that.
template <class Look>
auto lookAgain(Look look) {
  // The first look that finds something ends the loop, so three looks are made only when the first
  // two are empty. An empty third one is the answer, and the callers take it as nothing there.
  constexpr int kTimes = 3;
  auto found = look();
  for (int i = 1; i < kTimes && found.empty(); ++i) found = look();
  return found;
}

// Owns the names that lie aside for one raster and hands the store's calls on to AsideFiles.
// setAside fills it with an existing raster, awaitNew with what an earlier one left.
class AsideRaster final : public store::AsideDataset {
 public:
  AsideRaster(const fs::path& folder, AsideFiles::Names names) : files_(folder, std::move(names)) {}
  void drop() override { files_.drop(); }
  void bringBack() override { files_.bringBack(); }
  AsideFiles& files() override { return files_; }

 private:
  AsideFiles files_;
};

// A new raster goes through begin, which answers a path in a draft folder, and then through keep
// or drop with that same path, which ends the draft. Whatever changes a raster that is there
// already gets its path from ownPathOf, whoever only reads gets it from pathOf.
class RasterFolder final : public RasterStore {
 public:
  explicit RasterFolder(std::wstring folder) : folder_(std::move(folder)) {}

  std::vector<std::wstring> names() override {
    const auto all = std::make_shared<std::vector<std::wstring>>();
    std::vector<std::wstring> found;
    std::error_code ignored;
    // A folder that cannot be opened gives an empty list and no error. Links to files are followed
    // here and count as files.
    for (const auto& entry : fs::directory_iterator(toSystemPath(folder_), ignored))
      if (entry.is_regular_file(ignored)) all->push_back(fromUtf8(entry.path().filename().string()));
    // SettledFiles is made after the folder has been read, and tells for each name in which folder
    // a reader finds the file. That is why the paths below come from placeIn and not from place.
    const SettledFiles settled(toSystemPath(folder_));
    const FileNames files = settled.among(all);
    for (const std::wstring& name : *files)
      if (name.front() != L'.' && isRasterFile(placeIn(settled, name))) addRastersOf(settled, name, found);
    std::ranges::sort(found);
    return found;
  }
  std::vector<std::wstring> namesLike(std::wstring_view name) override {
    return lookAgain([&] { return namesNow(name); });
  }

  std::wstring pathOf(std::wstring_view name) override {
    const fs::path folder = toSystemPath(folder_);
    // Both places are asked again in each look, since a raster may move from one to the other in
    // between.
    const std::wstring path = lookAgain([&] {
      const std::wstring settled = placeIn(SettledFiles(folder), name);
      return isRasterFile(settled) ? settled : asideOfOthers(name);
    });
    // With nothing found the plain place goes to checked, which looks there a last time and throws
    // the failure that names the raster and the folder.
    return checked(name, path.empty() ? place(name) : path);
  }
  // What is written beside a raster that lies aside would go with it.
  std::wstring pathToChange(std::wstring_view name) override {
    const fs::path folder = toSystemPath(folder_);
    const std::string file = toUtf8(fileOfRaster(name));
    // Only a raster that lies in its own place and is not aside is answered at once. For all
    // others the wait comes first, and ownPathOf then throws if there is still none.
    if (isRasterFile(place(name)) && !SettledFiles(folder).isAside(file)) return checked(name, place(name));
    AsideFiles::waitForOthers(folder, file);
    return ownPathOf(name);
  }

  std::wstring finalName(std::wstring_view name, const RasterFormat& format) override {
    return fileName(name, format);
  }
  std::wstring begin(std::wstring_view name, const RasterFormat& format) override {
    const std::wstring full = fileName(name, format);
    auto draft = std::make_unique<DraftFiles>(toSystemPath(folder_));
    {
      // While another process puts a raster in the place of its old one, what lies there would be none.
      const HiddenFolder::Turn turn(toSystemPath(folder_));
      // The turn is held for this check alone and ends with the block, so that others do not wait
      // while the cells are written.
      refuseForeign(full);
    }
    // The path is also the key under which keep and drop find the draft again, so callers have to
    // hand it back unchanged.
    const std::wstring path = fromUtf8((draft->place() / toUtf8(full)).string());
    const std::lock_guard lock(mutex_);
    drafts_[path] = std::move(draft);
    return path;
  }

  std::vector<std::string> begunFiles(const std::wstring& path) override {
    const fs::path raster = toUtf8(path);
    // The raster itself comes first, whatever order the folder is listed in; the loop leaves it
    // out so that it is not there twice.
    std::vector<std::string> files = {raster.filename()};
    for (const auto& entry : fs::directory_iterator(raster.parent_path()))
      if (entry.path() != raster) files.push_back(entry.path().filename());
    return files;
  }

  std::wstring keep(std::wstring_view, const std::wstring& path) override {
    // The name comes from the path and not from the first argument, as begin may have added an
    // extension.
    const std::wstring name = fromUtf8(fs::path(toUtf8(path)).filename().string());
    // Another program may have put a file there since begin. The check comes before the draft is
    // taken, so after a refusal drop still finds it.
    refuseForeign(name);
    // The path must be one that begin answered and that has been neither kept nor dropped.
    const auto draft = takeDraft(path);
    const fs::path target = toSystemPath(folder_) / toUtf8(name);
    const bool isTaken = AsideFiles::isAwaited(target) ? fs::exists(target) : FileExists(place(name));
    // Only files of the old raster that no other dataset reads are handed over to go; the shared
    // ones are left out. Where no raster lies, remains of an earlier one go instead, or the new
    // raster would be read with them.
    keepRaster(*draft, target, isTaken ? namesOfRaster(ownPathOf(name)).old : leftBesideRaster(place(name)));
    return name;
  }
  std::optional<HiddenFolder::Turn> turnAt(std::wstring_view name) override {
    return AsideFiles::turnFor(toSystemPath(folder_), toUtf8(name));
  }
  // The draft that takeDraft answers is held by nobody and ends here. A path that is not known
  // does nothing.
  void drop(const std::wstring& path) noexcept override { takeDraft(path); }

  void remove(std::wstring_view name) override {
    // Refused before ownPathOf is asked, which may already move files in the folder.
    refusePart(name);
    AsideFiles::remove(toSystemPath(folder_), namesOfRaster(ownPathOf(name)).old);
  }

  std::unique_ptr<store::AsideDataset> setAside(std::wstring_view name) override {
    refusePart(name);
    const std::wstring path = ownPathOf(name);
    AsideFiles::Names names = namesOfRaster(path);
    // These are the names that a new raster may bring, whether the old one had them or not.
    names.mayCome = filesOf(fs::path(toUtf8(path)).filename().string());
    return std::make_unique<AsideRaster>(toSystemPath(folder_), std::move(names));
  }
  // Nothing is added to the name here, so it has to be the final one, with its extension.
  std::unique_ptr<store::AsideDataset> awaitNew(std::wstring_view name) override {
    return std::make_unique<AsideRaster>(
        toSystemPath(folder_), AsideFiles::Names{leftBesideRaster(place(name)), filesOf(toUtf8(name))});
  }

  std::wstring rename(std::wstring_view name, std::wstring_view newName) override {
    refusePart(name);
    const std::wstring from = ownPathOf(name);
    const std::wstring extension = FileSystemPath(from).GetExtension().str();
    const RasterFormat* const read = rasterFormatOfFile(from);
    // A file that starts like a TIFF counts as GRID whatever its extension says, and so does one
    // whose extension belongs to no format.
    const RasterFormat& format = startsLikeTiff(from) || !read ? *rasterFormat(L"GRID") : *read;
    FileSystemPath renamed{newName};
    // The old extension goes along: "dem.bil" renamed to "relief" becomes "relief.bil". This has
    // to come before fileName, which would add the usual extension of the format instead.
    if (renamed.GetExtension().IsEmpty()) renamed.SetExtension(extension.c_str());
    const std::wstring full = fileName(renamed.view(), format);
    renameRasterFiles(from, place(full));
    return full;
  }

 private:
  // No other file is looked into.
  std::vector<std::wstring> namesNow(std::wstring_view name) {
    std::error_code missing;
    const FileNames all = fileNamesIn(toSystemPath(folder_), missing);
    const SettledFiles settled(toSystemPath(folder_));
    const FileNames files = settled.among(all);
    std::vector<std::wstring> found;
    for (const std::wstring& file : *files) {
      // Letters are compared without case, so "Relief.bil" and "relief.bil" may both be found. For
      // a raster within a file, all rasters of that file are added.
      if (equalNoCase(file, fileOfRaster(name)) && file.front() != L'.' &&
          isRasterFile(placeIn(settled, file)))
        addRastersOf(settled, file, found);
    }
    // One that waits aside is given by its file alone; its parts are not listed.
    if (found.empty() && !asideOfOthers(name).empty()) found.emplace_back(fileOfRaster(name));
    return found;
  }
  // Where the old file waits as long as another process of this machine puts a new one there; empty for none.
  std::wstring asideOfOthers(std::wstring_view name) const {
    const fs::path old = AsideFiles::placeOfOthers(toSystemPath(folder_), toUtf8(fileOfRaster(name)));
    const std::wstring path = fromUtf8(old.string()) + L"/" + std::wstring(name);
    return !old.empty() && isRasterFile(path) ? path : std::wstring();
  }

  // What other programs would take for a raster's. A new one may have what the old one had not.
  static std::vector<std::string> filesOf(const std::string& raster) {
    std::vector<std::string> files = {raster};
    for (const SideFile& side : besideRasters())
      if (side.isBehindName) files.push_back(raster + toUtf8(side.ending));
    return files;
  }

  // A file with several rasters gives one name for each, as "file:part". One that cannot be
  // opened, or has no parts, is listed under its own name.
  static void addRastersOf(const SettledFiles& settled, const std::wstring& file,
                           std::vector<std::wstring>& names) {
    std::vector<std::wstring> parts;
    if (const RasterFormat* const format = rasterFormatOfFile(file); format && format->holdsSeveral()) {
      const KeptError quiet;  // a damaged one is there all the same
      answer([&] { parts = raster::engine().rastersIn(placeIn(settled, file)); });
    }
    for (const std::wstring& part : parts) names.push_back(file + L":" + part);
    if (parts.empty()) names.push_back(file);
  }
  static void refusePart(std::wstring_view name) {
    if (!partOfFile(name).empty())
      throw Failure{E_ACCESSDENIED,
                    L"'" + std::wstring(name) + L"' lies in a file with other rasters, which is only read."};
  }

  std::wstring place(std::wstring_view name) const { return folder_ + L"/" + std::wstring(name); }
  // Where who only reads finds it.
  static std::wstring placeIn(const SettledFiles& files, std::wstring_view name) {
    // The folder is looked up by the file alone, but the whole name is put behind it, so a part
    // stays in the path.
    return fromUtf8(files.folderOf(toUtf8(fileOfRaster(name))).string()) + L"/" + std::wstring(name);
  }
  std::wstring checked(std::wstring_view name, const std::wstring& path) const {
    // A name with a slash of either kind could lead to another folder, and counts as not found.
    if (name.empty() || name.find_first_of(L"/\\") != std::wstring_view::npos || !isRasterFile(path))
      throw Failure{STG_E_FILENOTFOUND,
                    L"There is no raster '" + std::wstring(name) + L"' in '" + folder_ + L"'."};
    // The part is no piece of a path on the disk, so it is taken off before toSystemPath and put
    // back after it.
    const std::wstring file = fromUtf8(toSystemPath(std::wstring(fileOfRaster(path))).string());
    const std::wstring_view part = partOfFile(path);
    return part.empty() ? file : file + L":" + std::wstring(part);
  }
  // The same for who is about to change it: what a dead run has aside comes back first.
  std::wstring ownPathOf(std::wstring_view name) const {
    // This has to come before the check, or a raster that a dead run left aside would be reported
    // as missing.
    store::endDeadRuns(toSystemPath(folder_), Tidying::ofAll);
    return checked(name, place(name));
  }

  // Without an extension a name gets that of the format. One that is read as the format stays, and
  // one that belongs to another format is refused. Any other ending counts as part of the name:
  // for the extension "bil", "relief.v2" becomes "relief.v2.bil" if no format has "v2".
  static std::wstring fileName(std::wstring_view name, const RasterFormat& format) {
    FileSystemPath full{name};
    if (name.empty() || name.find_first_of(L"/\\") != std::wstring_view::npos)
      throw Failure{E_INVALIDARG, L"'" + std::wstring(name) + L"' is no name for a raster."};
    if (full.GetExtension().IsEmpty() && *format.extension) full.SetExtension(format.extension);
    if (isReadAs(full.view(), format)) return full.str();
    if (rasterFormatOfFile(full.view()))
      throw Failure{E_INVALIDARG, L"'" + full.str() + L"' is no name for a raster of the format '" +
                                      format.keyword + L"'. Its extension is '" + format.extension + L"'."};
    return full.str() + L"." + format.extension;
  }
  // The extension tells how a file is read; TIFF files are known by their first bytes too.
  static bool isReadAs(std::wstring_view file, const RasterFormat& format) {
    const std::string_view driver = format.driver ? format.driver : "";
    const RasterFormat* const read = rasterFormatOfFile(file);
    // This comes before the exception for TIFF: under such an extension a file would be searched
    // for several rasters.
    if (read && read->holdsSeveral() && driver != read->driver) return false;
    // Drivers are compared and not keywords, so formats with the same driver accept each other's
    // extensions.
    return driver == "GTiff" || (read && read->driver && driver == read->driver);
  }
  // A raster takes the place of a raster and of nothing else.
  void refuseForeign(std::wstring_view name) const {
    // A file that only has the name of a raster counts as foreign too, and is not replaced. Where
    // no file lies, nothing is refused.
    const bool isRaster = isRasterFile(place(name)) && !isOnlyCalledLikeData(toSystemPath(place(name)));
    if (!isRaster && FileExists(place(name)))
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + place(name) + L"' exists and is no raster."};
  }
  // Taking the draft out under the lock gives it to one caller alone. Its files are moved or
  // deleted after the lock is released, so other rasters need not wait for that.
  std::unique_ptr<DraftFiles> takeDraft(const std::wstring& path) {
    const std::lock_guard lock(mutex_);
    const auto found = drafts_.find(path);
    if (found == drafts_.end()) return nullptr;
    auto draft = std::move(found->second);
    drafts_.erase(found);
    return draft;
  }

  std::wstring folder_;
  // Guards drafts_ alone; the files in the folder are guarded by turns, which other processes
  // respect as well.
  std::mutex mutex_;
  std::map<std::wstring, std::unique_ptr<DraftFiles>> drafts_;  // by the paths of their rasters
};

}  // namespace

std::unique_ptr<RasterStore> rasterFolder(std::wstring folder) {
  return std::make_unique<RasterFolder>(std::move(folder));
}

}  // namespace qiro
