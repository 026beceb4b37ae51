#include "platform/os/unzip.h"

#include <zip.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>
#include <set>
#include <utility>

#include "platform/com/answer.h"
#include "platform/os/begunfolder.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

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
  const std::filesystem::path path(name);
  return path.is_relative() && std::ranges::none_of(path, [](const auto& part) { return part == ".."; });
}

zip_stat_t sizesOf(zip_t* archive, zip_uint64_t index) {
  zip_stat_t sizes;
  constexpr zip_uint64_t needed = ZIP_STAT_SIZE | ZIP_STAT_COMP_SIZE;
  if (zip_stat_index(archive, index, 0, &sizes) != 0 || (sizes.valid & needed) != needed)
    throw Failure{STG_E_INVALIDHEADER, L"A file in the archive has no size."};
  return sizes;
}

// Never more than the archive has said before.
void unpackFile(zip_t* archive, zip_uint64_t index, const std::filesystem::path& target) {
  const auto refuse = [&](const std::wstring& reason) {
    throw Failure{STG_E_READFAULT,
                  L"'" + fromUtf8(target.filename().string()) + L"' cannot be unpacked: " + reason};
  };
  const std::unique_ptr<zip_file_t, Close> file(zip_fopen_index(archive, index, 0));
  if (!file) refuse(fromUtf8(zip_strerror(archive)));
  std::filesystem::create_directories(target.parent_path());
  std::ofstream written(target, std::ios::binary);
  std::array<char, 1 << 16> piece;
  zip_int64_t count = 0;
  zip_uint64_t left = sizesOf(archive, index).size;
  while (written && (count = zip_fread(file.get(), piece.data(), piece.size())) > 0) {
    if (static_cast<zip_uint64_t>(count) > left) refuse(L"it is longer than the archive says.");
    left -= static_cast<zip_uint64_t>(count);
    written.write(piece.data(), count);
  }
  if (count < 0) refuse(fromUtf8(zip_file_strerror(file.get())));
  if (!written.flush()) refuse(errorText(static_cast<std::uint32_t>(errno)));
}

// Folders end in "/" and are no files. Some programs write "\\" between folders.
std::vector<std::string> namesIn(zip_t* archive) {
  std::vector<std::string> names;
  const zip_int64_t count = zip_get_num_entries(archive, 0);
  for (zip_int64_t i = 0; i < count; ++i) {
    const char* const name = zip_get_name(archive, static_cast<zip_uint64_t>(i), ZIP_FL_ENC_GUESS);
    std::ranges::replace(names.emplace_back(name ? name : ""), '\\', '/');
  }
  return names;
}
bool isFile(const std::string& name) { return !name.empty() && !name.ends_with('/'); }

// What an archive of a few bytes makes of a whole disk is no data. Real data seldom shrinks to a hundredth;
// what does, an empty raster perhaps, may take a tenth of the free room.
void refuseImplausible(zip_t* archive, std::uint64_t length, std::uint64_t room) {
  constexpr std::uint64_t block = 4096, usualShrinkage = 100, shareOfRoom = 10;
  std::uint64_t packed = 0, unpacked = 0;
  const zip_int64_t count = zip_get_num_entries(archive, 0);
  const auto megabytes = [](std::uint64_t bytes) { return std::to_wstring(bytes >> 20U) + L" MB"; };
  for (zip_int64_t i = 0; i < count; ++i) {
    const zip_stat_t sizes = sizesOf(archive, static_cast<zip_uint64_t>(i));
    if (sizes.comp_size > length - packed)
      throw Failure{STG_E_INVALIDHEADER, L"its files are longer than itself."};
    packed += sizes.comp_size;
    if (sizes.size > room - unpacked)
      throw Failure{STG_E_MEDIUMFULL, L"it needs more than the " + megabytes(room) + L" that are free."};
    unpacked = std::min(room, unpacked + (sizes.size / block + 1) * block);
  }
  if (unpacked / usualShrinkage > length && unpacked > room / shareOfRoom)
    throw Failure{STG_E_MEDIUMFULL, L"its " + megabytes(length) + L" would grow to " + megabytes(unpacked) +
                                        L", of " + megabytes(room) + L" that are free."};
}

// Files in a hidden folder beside their places. They take these all together, or none does.
class UnpackedFiles {
 public:
  explicit UnpackedFiles(const std::filesystem::path& target) : target_(target) {
    std::string folder = (target / ".unpacked.XXXXXX").string();
    if (!::mkdtemp(folder.data()))
      throw Failure{STG_E_ACCESSDENIED, L"Nothing can be written into the folder '" +
                                            fromUtf8(target.string()) + L"': " +
                                            errorText(static_cast<std::uint32_t>(errno))};
    hidden_ = folder;
  }
  ~UnpackedFiles() {
    std::error_code ignored;
    while (!moved_.empty()) {
      const auto [from, to] = moved_.back();
      std::filesystem::rename(to, from, ignored);
      moved_.pop_back();
    }
    for (auto folder = folders_.rbegin(); folder != folders_.rend(); ++folder)
      std::filesystem::remove(*folder, ignored);
    std::filesystem::remove_all(hidden_, ignored);
  }
  UnpackedFiles(const UnpackedFiles&) = delete;
  UnpackedFiles& operator=(const UnpackedFiles&) = delete;

  std::filesystem::path pathFor(const std::string& name) {
    names_.insert(std::filesystem::path(name).lexically_normal());
    return hidden_ / "new" / name;
  }
  void takePlaces() {
    for (const std::filesystem::path& name : names_) {
      makeFolder((target_ / name).parent_path());
      if (std::filesystem::is_directory(target_ / name))
        throw Failure{STG_E_ACCESSDENIED, L"'" + fromUtf8((target_ / name).string()) + L"' is a folder."};
      const std::filesystem::path old = hidden_ / std::to_string(moved_.size());
      if (std::filesystem::exists(std::filesystem::symlink_status(target_ / name))) move(target_ / name, old);
      move(hidden_ / "new" / name, target_ / name);
    }
    moved_.clear(), folders_.clear();
  }

 private:
  void move(const std::filesystem::path& from, const std::filesystem::path& to) {
    std::filesystem::rename(from, to);
    moved_.emplace_back(from, to);
  }
  void makeFolder(const std::filesystem::path& folder) {
    if (std::filesystem::exists(folder)) return;
    makeFolder(folder.parent_path());
    std::filesystem::create_directory(folder);
    folders_.push_back(folder);
  }

  const std::filesystem::path target_;
  std::filesystem::path hidden_;
  std::set<std::filesystem::path> names_;
  std::vector<std::pair<std::filesystem::path, std::filesystem::path>> moved_;  // until all have their places
  std::vector<std::filesystem::path> folders_;                                  // made for them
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
  const std::filesystem::path target = toSystemPath(folder);
  const auto refuse = [&](HRESULT code, const std::wstring& reason) {
    throw Failure{code, L"The archive '" + std::wstring(path) + L"' is refused: " + reason};
  };
  for (const std::string& name : names)
    if (!staysInside(name)) refuse(E_INVALIDARG, L"'" + fromUtf8(name) + L"' leads out of its folder.");
  try {
    refuseImplausible(archive.get(), static_cast<std::uint64_t>(fileSize(path)),
                      std::filesystem::space(target).available);
  } catch (const Failure& failure) {
    refuse(failure.code, failure.words);
  }
  UnpackedFiles unpacked(target);
  for (std::size_t i = 0; i < names.size(); ++i) {
    if (!isFile(names[i])) continue;
    const std::filesystem::path place = unpacked.pathFor(names[i]);
    unpackFile(archive.get(), i, place);
    // Its mark would close what lies in the folder already.
    if (place.filename() == ".begun" && BegunFolder::isHalf(place.parent_path()))
      refuse(STG_E_INVALIDHEADER, L"it was made of a package that is not whole. Ask for a new one.");
  }
  unpacked.takePlaces();
}

}  // namespace qiro
