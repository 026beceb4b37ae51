#include "platform/os/settledfiles.h"

#include <algorithm>

#include "platform/os/unfinished.h"
#include "platform/os/utf8.h"

namespace qiro {

const std::filesystem::path& SettledFiles::folderOf(const std::string& name) const {
  const auto found = undecided_.find(name);
  return found == undecided_.end() ? folder_ : found->second;
}

std::vector<std::wstring> SettledFiles::among(std::vector<std::wstring> names) const {
  if (undecided_.empty()) return names;
  std::erase_if(names, [&](const std::wstring& name) { return isAside(toUtf8(name)); });
  for (const auto& [name, folder] : undecided_)
    if (unfinished::isThere(folder / name)) names.push_back(fromUtf8(name));
  std::ranges::sort(names);
  return names;
}

}  // namespace qiro
