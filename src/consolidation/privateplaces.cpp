#include "src/consolidation/privateplaces.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "platform/os/canonicalpath.h"
#include "platform/os/utf8.h"
#include "src/consolidation/warnings.h"
#include "src/server/registeredstores.h"

namespace qiro::consolidation {

bool isPrivate(const std::wstring& path, const std::wstring& from) {
  const std::wstring place = canonicalPath(path), folder = canonicalPath(from);
  for (const wchar_t* const system :
       {L"/boot", L"/dev", L"/etc", L"/proc", L"/run/secrets", L"/run/user", L"/sys"})
    if (liesIn(place, system) && !liesIn(folder, system)) return true;
  const std::filesystem::path parts(toUtf8(place)), shared(toUtf8(folder));
  const auto [own, ignored] = std::ranges::mismatch(parts, shared);
  return std::any_of(own, parts.end(), [](const auto& part) { return part.native().starts_with('.'); });
}

bool mayBring(Session& session, const String& path) {
  const String& folder = session.tools.toolboxFolder;
  if (folder.IsEmpty()) return true;  // the user's own run, or his map
  const auto [known, isNew] = session.tools.named.try_emplace({folder.str(), path.str()});
  if (!isNew) return known->second;
  known->second = !isPrivate(path.str(), folder.str());
  if (!known->second)
    warn(L"The toolbox names '" + path +
         L"', a private place of this machine. It does not come along: add it " +
         L"to the package's own files if it should.");
  else if (!liesIn(canonicalPath(path.view()), canonicalPath(folder.view())) && !holdsHome(path))
    tell(L"The toolbox uses '" + path + L"' from outside of its folder: it comes along.");
  return known->second;
}

bool holdsHome(const String& folder) {
  const char* const home = std::getenv("HOME");
  const std::wstring place = canonicalPath(folder.view());
  return place == L"/" || (home && *home && liesIn(canonicalPath(fromUtf8(home)), place));
}

}  // namespace qiro::consolidation
