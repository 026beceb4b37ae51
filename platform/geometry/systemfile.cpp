/*
 * Keeps datasets that read one .prj file from changing each other's coordinate system. Texts are
 * compared by what they mean, not by their letters. shareSystemFile makes both checks with the
 * draft's text before it touches the draft's file, so a Failure from refuseOtherSystem leaves the
 * draft as it was.
 */
#include "platform/geometry/systemfile.h"

#include <algorithm>
#include <fstream>

#include "platform/com/answer.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/spatialreference.h"
#include "platform/os/draftfiles.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

std::string systemBeside(const fs::path& dataset) {
  const fs::path file = fs::path(dataset).replace_extension(".prj");
  return readOwnText(fromUtf8(dataset.string()), fromUtf8(file.string()));
}

// Equal texts need no parsing. Otherwise two texts that both yield no system count as the same,
// and one that yields a system never matches one that does not.
bool saySame(const std::string& one, const std::string& other) {
  if (one == other) return true;
  const auto first = coordinateSystemOf(spatialReferenceOf(fromUtf8(one)).get()),
             second = coordinateSystemOf(spatialReferenceOf(fromUtf8(other)).get());
  return first && second ? first->sameAs(*second) : !first && !second;
}

}  // namespace

void refuseOtherSystem(const fs::path& dataset, const std::string& system) {
  const fs::path other = otherReaderOfSystemFile(dataset);
  if (other.empty() || saySame(systemBeside(other), system)) return;
  const auto nameOf = [](const fs::path& file) { return L"'" + fromUtf8(file.filename().string()) + L"'"; };
  throw Failure{E_ACCESSDENIED, nameOf(dataset) + L" and " + nameOf(other) +
                                    L" have different coordinate systems and would both read theirs from " +
                                    nameOf(fs::path(dataset).replace_extension(".prj")) +
                                    L". Give one of them another name."};
}

bool sharesSystemOfOthers(const fs::path& dataset, const std::string& system,
                          const std::vector<std::string>& going) {
  const fs::path file = systemFileBeside(dataset);
  // A file in `going` binds nobody; the list holds bare file names, without folders.
  const bool stays = !file.empty() && std::ranges::count(going, file.filename().string()) == 0;
  if (!stays) return false;
  if (saySame(systemBeside(dataset), system)) return true;
  // Without a system of its own the dataset would still read the file that stays.
  if (system.empty() || !mayChangeSystemFile(dataset)) DraftFiles::refuseToChange(file);
  return false;
}

void shareSystemFile(const fs::path& dataset, const fs::path& draft, const std::vector<std::string>& going) {
  if (!readsSystemFile(draft)) return;
  const std::string system = systemBeside(draft), there = systemBeside(dataset);
  refuseOtherSystem(dataset, system);
  sharesSystemOfOthers(dataset, system, going);
  // Past this line both texts mean the same in different words, and the draft takes those already
  // there.
  if (system.empty() || there.empty() || system == there || !saySame(system, there)) return;
  const fs::path file = fs::path(draft).replace_extension(".prj");
  fs::remove(file);  // it may be another one's second name
  std::ofstream(file, std::ios::binary) << there;
}

}  // namespace qiro
