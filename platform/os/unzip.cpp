/*
 * Reads archives with libzip and unpacks them in two stages. unpackZip checks all names and stated
 * sizes before it writes anything. Then unpackFile writes each file to the path that UnpackedFiles
 * gives it in a hidden folder, and only when all are complete does takePlaces rename them to where
 * they belong, with the files that they replace kept aside. When something throws on the way, the
 * destructor of UnpackedFiles takes the renames back and brings the old files again. filesInZip
 * only lists names.
 */
#include "platform/os/unzip.h"

#include <zip.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <ranges>
#include <utility>

#include "platform/com/answer.h"
#include "platform/os/asidefiles.h"
#include "platform/os/begunfolder.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/os/leftstates.h"
#include "platform/os/unfinished.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

// One deleter for both handles. zip_discard closes an archive without writing anything back. An
// opened file lives only inside unpackFile, so it is closed before its archive.
struct Close {
  void operator()(zip_t* archive) const { zip_discard(archive); }
  void operator()(zip_file_t* file) const { zip_fclose(file); }
};
using Archive = std::unique_ptr<zip_t, Close>;

Archive openArchive(std::wstring_view path) {
  int error = 0;
  Archive archive(zip_open(toSystemPath(path).c_str(), ZIP_RDONLY, &error));
  if (!archive)
    throw Failure{STG_E_INVALIDHEADER, L"'" + std::wstring(path) + L"' is no archive, or damaged."};
  return archive;
}

// Relative, and never up.
bool staysInside(const std::string& name) {
  const fs::path path(name);
  // Each part is compared as a whole: "a/../b" is refused although it would end inside, while
  // "a..b" passes.
  return path.is_relative() && std::ranges::none_of(path, [](const auto& part) { return part == ".."; });
}

zip_stat_t sizesOf(zip_t* archive, zip_uint64_t index) {
  zip_stat_t sizes;
  constexpr zip_uint64_t needed = ZIP_STAT_SIZE | ZIP_STAT_COMP_SIZE;
  // `valid` tells which fields are filled. Without both sizes the limits further down would have
  // nothing to count with.
  if (zip_stat_index(archive, index, 0, &sizes) != 0 || (sizes.valid & needed) != needed)
    throw Failure{STG_E_INVALIDHEADER, L"A file in the archive has no size."};
  return sizes;
}

// Scripts may look for the newest of them.
void keepTime(zip_t* archive, zip_uint64_t index, const fs::path& file) {
  const zip_stat_t about = sizesOf(archive, index);
  std::error_code ignored;
  if (!(about.valid & ZIP_STAT_MTIME)) return;
  const auto time = std::chrono::system_clock::from_time_t(about.mtime);
  fs::last_write_time(file, std::chrono::file_clock::from_sys(time), ignored);
}

// Never more than the archive has said before.
void unpackFile(zip_t* archive, zip_uint64_t index, const fs::path& target) {
  const auto refuse = [&](const std::wstring& reason) {
    throw Failure{STG_E_READFAULT,
                  L"'" + fromUtf8(target.filename().string()) + L"' cannot be unpacked: " + reason};
  };
  const std::unique_ptr<zip_file_t, Close> file(zip_fopen_index(archive, index, 0));
  if (!file) refuse(fromUtf8(zip_strerror(archive)));
  fs::create_directories(target.parent_path());
  std::ofstream written(target, std::ios::binary);
  std::array<char, 1 << 16> piece;
  zip_int64_t count = 0;
  zip_uint64_t left = sizesOf(archive, index).size;
  while (written && (count = zip_fread(file.get(), piece.data(), piece.size())) > 0) {
    // If 100 bytes are stated and 90 have come, a piece of 11 throws before it is written. The
    // check also keeps the unsigned `left` from wrapping around.
    if (static_cast<zip_uint64_t>(count) > left) refuse(L"it is longer than the archive says.");
    left -= static_cast<zip_uint64_t>(count);
    written.write(piece.data(), count);
  }
  // The loop ends at the end of the file, at a read error and when writing fails, so each failure
  // is asked for here. What is still buffered may fail only at the flush.
  if (count < 0) refuse(fromUtf8(zip_file_strerror(file.get())));
  if (!written.flush()) refuse(errorText(static_cast<std::uint32_t>(errno)));
  // Closed before its time is set, since a later write would make the file new again.
  written.close();
  keepTime(archive, index, target);
}

// Folders end in "/" and are no files. Some programs write "\\" between folders.
std::vector<std::string> namesIn(zip_t* archive) {
  // Folders and entries without a name stay in the list, because unpackZip uses the position of a
  // name as the index of its entry. As "\" is replaced here, staysInside sees the ".." in "..\x"
  // as a part of its own.
  std::vector<std::string> names;
  const zip_int64_t count = zip_get_num_entries(archive, 0);
  for (zip_int64_t i = 0; i < count; ++i) {
    const char* const name = zip_get_name(archive, static_cast<zip_uint64_t>(i), ZIP_FL_ENC_GUESS);
    std::ranges::replace(names.emplace_back(name ? name : ""), '\\', '/');
  }
  return names;
}
// What a run had on its way where the archive was made is no data.
bool isFile(const std::string& name) {
  return !name.empty() && !name.ends_with('/') &&
         std::ranges::none_of(fs::path(name), HiddenFolder::isHolder);
}

// What an archive of a few bytes makes of a whole disk is no data. Real data seldom shrinks to a hundredth;
// what does, an empty raster perhaps, may take a tenth of the free room.
void refuseImplausible(zip_t* archive, std::uint64_t length, std::uint64_t room) {
  constexpr std::uint64_t block = 4096, usualShrinkage = 100, shareOfRoom = 10;
  std::uint64_t packed = 0, unpacked = 0;
  const zip_int64_t count = zip_get_num_entries(archive, 0);
  const auto megabytes = [](std::uint64_t bytes) { return std::to_wstring(bytes >> 20U) + L" MB"; };
  for (zip_int64_t i = 0; i < count; ++i) {
    const zip_stat_t sizes = sizesOf(archive, static_cast<zip_uint64_t>(i));
    // packed never exceeds length, so this difference cannot wrap around, as a sum of stated sizes
    // could.
    if (sizes.comp_size > length - packed)
      throw Failure{STG_E_INVALIDHEADER, L"its files are longer than itself."};
    packed += sizes.comp_size;
    if (sizes.size > room - unpacked)
      throw Failure{STG_E_MEDIUMFULL, L"it needs more than the " + megabytes(room) + L" that are free."};
    // Counts whole blocks and one more at the end: 5000 bytes take 8192, an empty file 4096. The
    // cap at `room` keeps the difference above from wrapping around.
    unpacked = std::min(room, unpacked + (sizes.size / block + 1) * block);
  }
  // Both must hold. With 1000 MB free, 1 MB that grows to 200 MB is refused: a hundredth of it is
  // 2 MB, more than the archive, and 200 MB is more than a tenth of the room. With 3000 MB free it
  // passes.
  if (unpacked / usualShrinkage > length && unpacked > room / shareOfRoom)
    throw Failure{STG_E_MEDIUMFULL, L"its " + megabytes(length) + L" would grow to " + megabytes(unpacked) +
                                        L", of " + megabytes(room) + L" that are free."};
}

// Files in a hidden folder beside their places. They take these all together, or none does. Whoever dies
// meanwhile has replaced all files of a folder, or none.
class UnpackedFiles {
 public:
  explicit UnpackedFiles(const fs::path& target) : target_(target), hidden_(target) {}
  ~UnpackedFiles() {
    const KeptError quiet;
    std::error_code ignored;
    // New files leave in reverse order before the old ones return, because both need the same
    // names. After a success both lists are empty, and only the hidden folder goes.
    for (const auto& [from, to] : moved_ | std::views::reverse) fs::rename(to, from, ignored);
    for (const auto& old : replaced_) answer([&] { old->bringBack(); });
    hidden_.remove();
  }
  UnpackedFiles(const UnpackedFiles&) = delete;
  UnpackedFiles& operator=(const UnpackedFiles&) = delete;

  fs::path pathFor(const std::string& name) const { return hidden_.path() / kUnpacked / name; }

  // All is on the disk before anything old goes.
  void takePlaces() {
    std::vector<fs::path> unpacked;
    for (const auto& entry : fs::recursive_directory_iterator(hidden_.path())) unpacked.push_back(entry);
    save(unpacked);
    takePlaces(hidden_.path() / kUnpacked, target_);
    // These are the folders in which names have changed. Only after they are saved are the old
    // files given up.
    save(changed_);
    moved_.clear();  // from here on each folder has its own record
    while (!replaced_.empty()) {
      replaced_.back()->drop();
      replaced_.pop_back();
    }
  }

 private:
  static constexpr const char* kUnpacked = "unpacked";

  static void save(const std::vector<fs::path>& paths) {
    std::vector<std::wstring> all;
    for (const fs::path& path : paths) all.push_back(fromUtf8(path.string()));
    requireSaved(all);
  }

  // What a dead program has left there comes back first.
  void takePlaces(const fs::path& from, const fs::path& folder) {
    AsideFiles::endAbandoned(folder, Tidying::ofAll, [](const AsideFiles::Names&) { return true; });
    AsideFiles::Names names;
    for (const fs::path& entry : unfinished::entriesOf(from)) {
      const fs::path place = folder / entry.filename();
      const bool isFolder = fs::is_directory(entry), isTaken = unfinished::isThere(place);
      if (isTaken && fs::is_directory(place) != isFolder)
        throw Failure{STG_E_ACCESSDENIED,
                      L"'" + fromUtf8(place.string()) + (isFolder ? L"' is no folder." : L"' is a folder.")};
      // Say the archive has "a/x" and "b/y", and the target has "a/x" only. Then "a" is entered
      // and its "x" replaced, while "b" moves as a whole with one rename.
      if (isFolder && isTaken)
        takePlaces(entry, place);
      else if (isFolder)
        move(entry, place);
      else
        names.mayCome.push_back(entry.filename());
      if (!isFolder && isTaken) names.old.push_back(entry.filename());
    }
    changed_.push_back(folder);
    // A copy, because `names` is moved into the record and the files still have to be moved after
    // that.
    const std::vector<std::string> files = names.mayCome;
    // Where no old file is in the way no record is made, and moved_ alone can undo the moves.
    if (!names.old.empty()) replace(from, folder, std::move(names));
    for (const std::string& name : files) move(from / name, folder / name);
  }
  // The record knows each new file: what others change there is theirs.
  void replace(const fs::path& from, const fs::path& folder, AsideFiles::Names names) {
    for (const std::string& name : names.old) AsideFiles::waitForOthers(folder, name);
    const std::vector<std::string> files = names.mayCome;
    replaced_.push_back(std::make_unique<AsideFiles>(folder, std::move(names)));
    // The states are noted while the files still lie in `from`; takePlaces moves them only after
    // this returns.
    const LeftStates left(replaced_.back()->place().parent_path());
    for (const std::string& name : files) left.note(from / name);
  }
  void move(const fs::path& from, const fs::path& to) {
    fs::rename(from, to);
    // Entered after the rename, so that the destructor takes back only what has happened.
    moved_.emplace_back(from, to);
  }

  const fs::path target_;
  HiddenFolder hidden_;
  std::vector<std::unique_ptr<AsideFiles>> replaced_;  // until all have their places
  std::vector<std::pair<fs::path, fs::path>> moved_;
  std::vector<fs::path> changed_;  // folders
};

}  // namespace

std::vector<std::string> filesInZip(std::wstring_view path) {
  std::vector<std::string> names = namesIn(openArchive(path).get());
  std::erase_if(names, std::not_fn(isFile));
  return names;
}

void unpackZip(std::wstring_view path, std::wstring_view folder) {
  const Archive archive = openArchive(path);
  const std::vector<std::string> names = namesIn(archive.get());
  const fs::path target = toSystemPath(folder);
  const auto refuse = [&](HRESULT code, const std::wstring& reason) {
    throw Failure{code, L"The archive '" + std::wstring(path) + L"' is refused: " + reason};
  };
  // Folders are checked too, and all before UnpackedFiles exists, so a refusal leaves nothing
  // behind.
  for (const std::string& name : names)
    if (!staysInside(name)) refuse(E_INVALIDARG, L"'" + fromUtf8(name) + L"' leads out of its folder.");
  try {
    refuseImplausible(archive.get(), static_cast<std::uint64_t>(fileSize(path)), fs::space(target).available);
  } catch (const Failure& failure) {
    // refuseImplausible does not know the path, so its words are thrown again behind the name of
    // the archive.
    refuse(failure.code, failure.words);
  }
  UnpackedFiles unpacked(target);
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (!isFile(names[i])) continue;
    const fs::path place = unpacked.pathFor(names[i]);
    unpackFile(archive.get(), i, place);
    // Its mark would close what lies in the folder already.
    if (place.filename() == ".begun" && BegunFolder::isHalf(place.parent_path()))
      refuse(STG_E_INVALIDHEADER, L"it was made of a package that is not whole. Ask for a new one.");
  }
  // Until here the files of the target are untouched: a throw in the loop costs only the hidden
  // folder.
  unpacked.takePlaces();
}

}  // namespace qiro
