// What may be made where.
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/place.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

bool holdsData(DataKind kind) {
  return kind == DataKind::workspace || kind == DataKind::folder || kind == DataKind::featureDataset ||
         kind == DataKind::catalog;
}

// Tables and feature classes take each other's places.
bool isLike(DataKind there, DataKind wanted) {
  const auto hasRows = [](DataKind kind) { return kind == DataKind::table || kind == DataKind::features; };
  return there == wanted || (hasRows(there) && hasRows(wanted));
}

// What the workspace has against a new name.
String wordsAgainst(IWorkspace* workspace, const String& name) {
  const auto names = query<INewTableNames>(workspace);
  ComPtr<IErrorInfo> error;
  BString words;
  if (!names || SUCCEEDED(names->TestNewName(name))) return {};
  if (GetErrorInfo(0, error.out()) == S_OK && error) error->GetDescription(words.out());
  return words.IsEmpty() ? String(L"Choose another name.") : String(words.c_str());
}

}  // namespace

std::optional<Fault> Place::refusal(DataKind wanted, bool overwrite) const {
  const KeptError quiet;
  const Place above = holder();
  if (!holdsData(above.kind())) return Fault{Fault::noContainer, above.path()};
  auto found = existing();
  // One geodatabase has each name once, whatever holds the dataset.
  const bool isMember = !isInFolder() && above.kind() != DataKind::catalog;
  if (!found && isMember && !container().IsEmpty()) found = inContainer(L"", name()).existing();
  if (found) {
    const Place other = of(found.get());
    if (isMember && other.holder() != above) return Fault{Fault::nameTaken, name(), other.holder().path()};
    if (!isLike(kindOf(found.get()), wanted)) return Fault{Fault::otherKind, path()};
    if (!overwrite) return Fault{Fault::exists, path()};
  }
  if (const String words = wordsAgainst(workspace().get(), name()); !words.IsEmpty())
    return Fault{Fault::badName, name(), words};
  return {};
}

}  // namespace qiro
