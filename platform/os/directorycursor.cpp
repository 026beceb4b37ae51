/*
 * Walks through a folder with readdir, one fitting entry for each call of Next(), which keeps the
 * name that the questions about path, kind and size then use. A folder that cannot be opened has a
 * null stream, and the walk ends at once.
 */
#include "platform/os/directorycursor.h"

#include <dirent.h>

#include "platform/base/wildcard.h"
#include "platform/os/files.h"

namespace qiro {
struct DirectoryCursor::Folder {
  explicit Folder(const char* path) : stream(::opendir(path)) {}
  ~Folder() {
    if (stream) ::closedir(stream);
  }
  DIR* stream;
};

DirectoryCursor::DirectoryCursor(std::wstring_view folder, std::wstring_view pattern)
    : folder_(std::make_unique<Folder>(toSystemPath(folder).c_str())),
      path_(fromUtf8(toSystemPath(folder).string())),
      // "*.*" has always meant every name, with a dot or without.
      pattern_(pattern == L"*.*" ? L"*" : pattern) {
  if (!path_.ends_with(L'/')) path_ += L'/';
}

DirectoryCursor::~DirectoryCursor() = default;

bool DirectoryCursor::Next() {
  while (const dirent* const entry = folder_->stream ? ::readdir(folder_->stream) : nullptr) {
    name_ = fromUtf8(entry->d_name);
    if (pattern_.empty() || matchesWildcard(name_, pattern_)) return true;
  }
  // From here on GetPath() gives the folder alone, with its slash.
  name_.clear();
  return false;
}

std::wstring DirectoryCursor::GetPath() const { return path_ + name_; }
bool DirectoryCursor::IsDirectory() const { return isFolder(GetPath()); }
std::int64_t DirectoryCursor::GetSize() const { return fileSize(GetPath()); }

}  // namespace qiro
