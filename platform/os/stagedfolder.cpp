#include "platform/os/stagedfolder.h"

#include <vector>

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro {

namespace fs = std::filesystem;

StagedFolder::StagedFolder(const std::wstring& folder)
    : folder_(folder), path_(GetTempName(folder, L".transfer-")) {
  if (path_.empty() || !CreateDirectoryW(path_)) {
    throw Failure{lastErrorCode(),
                  L"Nothing can be written into the folder '" + folder + L"': " + errorText(lastError())};
  }
}

StagedFolder::~StagedFolder() { removeTree(path_); }

void StagedFolder::moveOut() { moveOut(fs::path()); }
void StagedFolder::moveOutAs(const std::wstring& name) { moveOut(fs::path(toUtf8(name))); }

void StagedFolder::moveOut(const fs::path& name) {
  const fs::path folder = toSystemPath(folder_);
  std::vector<fs::path> moved;
  std::error_code error;
  for (const auto& entry : fs::directory_iterator(toSystemPath(path_))) {
    const fs::path target = folder / (name.empty() ? entry.path().filename() : name);
    // A link fails where a file of the name exists; renaming would replace it.
    fs::create_hard_link(entry.path(), target, error);
    if (error && error != std::errc::file_exists && !fs::exists(target))
      fs::rename(entry.path(), target, error);
    if (!error) {
      moved.push_back(target);
      continue;
    }
    std::error_code ignored;
    for (const fs::path& each : moved) fs::remove(each, ignored);
    throw Failure{HRESULT_FROM_WIN32(80),
                  L"'" + fromUtf8(target.string()) + L"' cannot be written: " + fromUtf8(error.message())};
  }
}

}  // namespace qiro
