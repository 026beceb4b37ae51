#include "platform/os/unzip.h"

#include <zip.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <filesystem>
#include <fstream>
#include <functional>
#include <memory>

#include "platform/com/answer.h"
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
  while (written && (count = zip_fread(file.get(), piece.data(), piece.size())) > 0)
    written.write(piece.data(), count);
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

}  // namespace

std::vector<std::string> filesInZip(std::wstring_view path) {
  std::vector<std::string> names = namesIn(openArchive(path).get());
  std::erase_if(names, std::not_fn(isFile));
  return names;
}

void unpackZip(std::wstring_view path, std::wstring_view folder) {
  const Archive archive = openArchive(path);
  const std::vector<std::string> names = namesIn(archive.get());
  for (const std::string& name : names) {
    if (!staysInside(name))
      throw Failure{E_INVALIDARG, L"The archive '" + std::wstring(path) + L"' is refused: '" +
                                      fromUtf8(name) + L"' leads out of its folder."};
  }
  const std::filesystem::path target = toSystemPath(folder);
  for (std::size_t i = 0; i < names.size(); ++i)
    if (isFile(names[i])) unpackFile(archive.get(), i, target / names[i]);
}

}  // namespace qiro
