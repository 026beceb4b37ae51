// What may be made where.
#include <chrono>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/chosennames.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

bool holdsData(DataKind kind) {
  return kind == DataKind::workspace || kind == DataKind::folder || kind == DataKind::featureDataset ||
         kind == DataKind::catalog;
}

// Tables and feature classes take each other's places; in a folder that would tear a shapefile apart.
bool isLike(DataKind there, DataKind wanted, bool inFolder) {
  switch (wanted) {
    case DataKind::table:
      return there == DataKind::table || (there == DataKind::features && !inFolder);
    case DataKind::features:
      return there == DataKind::table || there == DataKind::features;
    case DataKind::file:  // whatever is one thing
      return !holdsData(there);
    case DataKind::folder:
    case DataKind::workspace:
      return there == DataKind::folder || there == DataKind::workspace || there == DataKind::file;
    default:
      return there == wanted;
  }
}

// A geodatabase in a single file has nowhere to put a raster's cells.
String wordsAgainst(IWorkspace* workspace, DataKind wanted) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (!own || (wanted != DataKind::raster && wanted != DataKind::catalog)) return {};
  if (wanted == DataKind::catalog && !own->takesRasterCatalogs())
    return String(L"'" + own->store().path() + L"' keeps no raster catalogs.");
  return String(own->flawForRasters());
}

// Why a test of a name has failed; empty when it has not.
String wordsOf(HRESULT tested) {
  if (SUCCEEDED(tested)) return {};
  const String words = takeErrorText();
  return words.IsEmpty() ? String(L"Choose another name.") : words;
}

// What the workspace has against a new name.
String wordsAgainst(IWorkspace* workspace, const String& name) {
  const auto names = query<INewTableNames>(workspace);
  return names ? wordsOf(names->TestNewName(name)) : String();
}

// Of geodatabases; the rasters of a catalog have names of their own.
WorkspaceObject* ownerOfName(const Place& place, IWorkspace* workspace) {
  const bool isItem = !place.container().IsEmpty() && place.holder().kind() == DataKind::catalog;
  return place.isInFolder() || place.name().IsEmpty() || isItem ? nullptr
                                                                : dynamic_cast<WorkspaceObject*>(workspace);
}

// Asks the owner of a name about it. What a database cannot answer, it will refuse when the data is made.
bool is(bool (store::WorkspaceStore::*question)(std::wstring_view), WorkspaceObject* owner,
        const String& name) {
  const KeptError quiet;
  bool yes = false;
  if (owner) answer([&] { yes = (owner->store().*question)(name.view()); });
  return yes;
}

// A name that nothing can have is taken by nothing: that is told by `flawOfName`.
bool isTakenIn(WorkspaceObject& owner, const String& name) {
  try {
    return owner.store().isNameTaken(name.view());
  } catch (const Failure& failure) {
    if (failure.code != E_INVALIDARG) throw;
    return false;
  }
}

// Also one that cannot be read, as that of another program.
bool hasGeodatabase(const String& path) {
  const KeptError quiet;
  try {
    return static_cast<bool>(Place::at(path + L".gdb", L"").lookedUp());
  } catch (const Failure&) {
    return true;
  }
}

// What others are just putting there may look like something else for a moment: half of it like data of
// another kind in a folder, and in a geodatabase like a name that is taken by no data.
struct Settled {
  DataKind there;
  bool isTaken;  // by something that is no data
};
Settled settled(const Place& place, DataKind there, DataKind wanted, WorkspaceObject* owner) {
  constexpr int kAttempts = 4;
  for (int i = 1;; ++i, there = place.kind()) {
    const bool isHalf = place.isInFolder() && there == DataKind::file && !isLike(there, wanted, true);
    const bool isTaken =
        there == DataKind::nothing && is(&store::WorkspaceStore::isNameTaken, owner, place.name());
    if (i == kAttempts || !(isHalf || isTaken)) return {there, isTaken};
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

// `lying`: what a look into the place has found; `above`: what holds it, and its kind.
ComPtr<IName> namesakeOf(const Place& place, const ComPtr<IName>& lying, const Place& above, DataKind kind) {
  // The rasters of a catalog may be called like datasets elsewhere.
  if (place.isInFolder() || place.name().IsEmpty() || kind == DataKind::catalog) return nullptr;
  const auto found = place.container().IsEmpty() ? lying : above.called(place.name()).existing();
  return found && Place::of(found.get()).holder() != above ? found : nullptr;
}

}  // namespace

ComPtr<IName> Place::namesake() const {
  if (isInFolder()) return nullptr;
  const Place above = holder();
  return above ? namesakeOf(*this, existing(), above, above.kind()) : nullptr;
}

bool Place::isFree() const {
  if (!way_ || lookedUp() || (!container().IsEmpty() && namesake())) return false;
  const auto opened = workspace();
  if (!opened) lookedUp();  // the geodatabase may have gone out of reach meanwhile
  if (auto* const owner = ownerOfName(*this, opened.get()); owner && isTakenIn(*owner, name())) return false;
  FileSystemPath table(path());
  if (!isInFolder() || table.GetExtension(false).CompareNoCase(L"shp") != 0) return true;
  table.SetExtension(L"dbf");
  return !at(table, L"").lookedUp();
}

bool Place::takeIfFree() const {
  const bool isHereAlone = factory() == CLSID_InMemoryWorkspaceFactory;
  // Who makes a geodatabase of the name need not write its ending.
  const auto isFreeForAll = [&] { return isFree() && !(isInFolder() && hasGeodatabase(path())); };
  // Others may have made something there since, and have gone.
  return isFreeForAll() && (isHereAlone ? chooseNameHere : chooseName)(identity()) && isFreeForAll();
}

std::optional<Fault> Place::refusal(DataKind wanted, bool overwrite) const {
  const KeptError quiet;
  const Place above = holder();
  const DataKind holding = above.kind();
  if (!holdsData(holding)) return Fault{Fault::noContainer, above.path()};
  const auto lying = existing();
  if (const auto other = namesakeOf(*this, lying, above, holding))
    return Fault{Fault::nameTaken, name(), of(other.get()).holder().path()};
  const auto opened = workspace();
  auto* const own = ownerOfName(*this, opened.get());
  const auto [there, isTaken] = settled(*this, kindOf(lying.get()), wanted, own);
  if (there != DataKind::nothing) {
    const bool isOther = isInFolder() && wanted != DataKind::file &&
                         isOnlyCalledLikeData(toSystemPath(catalogPathOf(lying.get()).view()));
    if (isOther || !isLike(there, wanted, isInFolder()) || is(&store::WorkspaceStore::isView, own, name()))
      return Fault{Fault::otherKind, path()};
    if (!overwrite) return Fault{Fault::exists, path()};
  }
  if (const String words = isInFolder() ? String() : wordsAgainst(opened.get(), wanted); !words.IsEmpty())
    return Fault{Fault::badName, name(), words};
  // A file is written by its tool, also where a workspace would read a table from it.
  const bool isPlainFile = wanted == DataKind::file && isInFolder();
  if (const String words = isPlainFile ? String() : wordsAgainst(opened.get(), name()); !words.IsEmpty())
    return Fault{Fault::badName, name(), words};
  if (isTaken) return Fault{Fault::nameTaken, name(), above.path()};
  return {};
}

bool Place::takes(DataKind wanted) const {
  const KeptError quiet;
  return wordsAgainst(workspace().get(), wanted).IsEmpty();
}

String Place::flawOfName() const {
  const KeptError quiet;
  const auto opened = workspace();
  auto* const own = ownerOfName(*this, opened.get());
  return own ? wordsOf(answer([&] { own->store().testNewName(name().view()); })) : String();
}

}  // namespace qiro
