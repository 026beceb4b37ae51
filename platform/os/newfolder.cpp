/*
 * Makes the folder with `mkdtemp`, which replaces the six X's in `name` itself, so that `name` is
 * the finished path afterwards.
 */
#include "platform/os/newfolder.h"

#include <cerrno>
#include <cstdlib>

#include "platform/com/answer.h"
#include "platform/os/files.h"

namespace qiro {

std::wstring newTemporaryFolder() {
  std::string name = toUtf8(temporaryFolder()) + "/qiroXXXXXX";
  if (::mkdtemp(name.data())) return fromUtf8(name);
  // Saved before further calls can change errno.
  setLastError(static_cast<std::uint32_t>(errno));
  throw Failure{lastErrorCode(),
                L"No folder can be made in '" + temporaryFolder() + L"': " + errorText(lastError())};
}

}  // namespace qiro
