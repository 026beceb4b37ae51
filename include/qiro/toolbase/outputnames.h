// Names for outputs that do not exist yet. An empty workspace is that of the environments.
#pragma once

#include <optional>

#include "platform/geodatabase/takennames.h"
#include "platform/gp/environment.h"
#include "platform/text/string.h"

namespace qiro {

struct IGPUtilities;

// "xx0", "xx1", …: the prefix (else "xx"), a number and the suffix, whose extension holds; in folders feature
// classes get ".shp". Free is a name under which nothing of any kind lies.
HRESULT CreateScratchNameBase(IGPUtilities* utilities, IGPEnvironmentManager* environments, String prefix,
                              String suffix, String dataType, String workspace, String& name);
// The name itself when nothing is there, else with the first number that makes it free: "roads0.shp".
HRESULT CreateUniqueNameBase(IGPUtilities* utilities, IGPEnvironmentManager* environments, String baseName,
                             String workspace, String& name);

// Whether new data may be called so (Place::isFree). A relative path belongs to the workspace of the thread. This and
// what follows throw a Failure where nobody can look: a name that is not found then is not free.
bool IsNameFree(IGPUtilities* utilities, const wchar_t* path);
// The same for who is about to make data there: other threads and processes that ask get another name, as
// long as this one lives.
bool TakeFreeName(IGPUtilities* utilities, const wchar_t* path);
// Takes the first free one of the paths that have a number between the two texts: 0, 1, …
HRESULT TakeFirstFreeName(IGPUtilities* utilities, const String& before, const String& after, String& path);

// For who proposes a name, and tries one after the other in one place: after a few that are taken, it reads which are.
class FreeNames {
 public:
  explicit FreeNames(IGPUtilities* utilities) : utilities_(utilities) {}
  bool takeIfFree(const wchar_t* path);

 private:
  bool isKnownToBeTaken(const wchar_t* path);

  IGPUtilities* utilities_;
  int tried_ = 0;
  std::optional<TakenNames> taken_;
};

}  // namespace qiro
