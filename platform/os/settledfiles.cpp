/*
 * Chooses for each name between the folder itself and the one where its old file lies aside, both
 * for single files and for whole lists.
 */
#include "platform/os/settledfiles.h"

#include <algorithm>

#include "platform/os/unfinished.h"
#include "platform/os/utf8.h"

namespace qiro {

const std::filesystem::path& SettledFiles::folderOf(const std::string& name) const {
  const auto found = undecided_.find(name);
  return found == undecided_.end() ? folder_ : found->second;
}

FileNames SettledFiles::among(FileNames names) const {
  if (undecided_.empty()) return names;
  std::vector<std::wstring> settled = *names;
  // Undecided names all go first and return only where their old file exists, so none is listed
  // twice.
  std::erase_if(settled, [&](const std::wstring& name) { return isAside(toUtf8(name)); });
  for (const auto& [name, folder] : undecided_)
    if (unfinished::isThere(folder / name)) settled.push_back(fromUtf8(name));
  std::ranges::sort(settled);
  return std::make_shared<const std::vector<std::wstring>>(std::move(settled));
}

}  // namespace qiro
