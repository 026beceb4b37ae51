/*
 * Turns path texts into places and names, and opens the data behind them. Lookups try the name as
 * written first and then, in a remote database, what the server itself finds under it. When both
 * find nothing, the place is looked up once more, so that a failed connection is not reported as
 * missing data.
 */
#include "framework/utilities/catalog.h"

#include "platform/carto/layer.h"
#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"

namespace qiro {

String outputCatalogPath(const String& text, const String& currentWorkspace) {
  return Place::at(text, currentWorkspace, DataKind::file).path();
}
// Layers and map documents are told by their class id, the others by interface. An element that
// cannot be persisted keeps the zeroed id and matches neither.
bool liesInFolders(IUnknown* element) {
  CLSID kind{};
  if (const auto stored = query<IPersistStream>(element)) stored->GetClassID(&kind);
  return query<IDEFile>(element) || query<IDEFolder>(element) || query<IDEWorkspace>(element) ||
         kind == CLSID_DELayer || kind == CLSID_DEMapDocument;
}
// With a database as current workspace, an element that lies in folders gets the current directory
// instead.
String workspaceFor(IUnknown* element, const String& currentWorkspace) {
  const bool isDatabase = !GPCatalogPath(currentWorkspace).GetDatabase().IsEmpty();
  return isDatabase && liesInFolders(element) ? String(currentDirectory()) : currentWorkspace;
}
String fullCatalogPath(const String& text, const String& currentWorkspace) {
  return Place::at(text, currentWorkspace).path();
}

ComPtr<IName> existingName(const String& path, const String& currentWorkspace) {
  return Place::at(path, currentWorkspace).existing();
}

namespace {

// Opens the table by its bare name, asks the dataset what it is called, and looks that name up.
// Places in folders or with a container are left out before any workspace is opened.
ComPtr<IName> nameOfOtherOwner(const Place& place) {
  if (!place || place.isInFolder() || place.name().IsEmpty() || !place.container().IsEmpty()) return nullptr;
  const KeptError quiet;  // that nothing is there is an answer
  const auto workspace = place.workspace();
  qiroWorkspaceType type = qiroLocalDatabaseWorkspace;
  ComPtr<ITable> table;
  BString name;
  if (!workspace || FAILED(workspace->get_Type(&type)) || type != qiroRemoteDatabaseWorkspace) return nullptr;
  // Rasters are tables of tiles.
  if (FAILED(query<IFeatureWorkspace>(workspace)->OpenTable(place.name(), table.out())) ||
      FAILED(query<IDataset>(table)->get_Name(name.out())))
    return nullptr;
  return place.called(name.c_str()).existing();
}

ComPtr<IName> meantBy(const Place& place) {
  const auto own = place.existing();
  return own ? own : nameOfOtherOwner(place);
}

// Behind a look that has found nothing: a server that is not reached and a damaged geodatabase have reasons of their own.
HRESULT lookAgain(const Place& place) {
  // Only a thrown failure counts here. A lookup that ends normally gives success even if it found
  // nothing.
  return answer([&] { place.lookedUp(); });
}

}  // namespace

ComPtr<IName> meantName(const String& path, const String& currentWorkspace) {
  return meantBy(Place::at(path, currentWorkspace));
}

// With mayBeNew, a table found only through another owner counts as absent, so the name is still
// free for new output.
bool isThere(const Place& place, bool mayBeNew) {
  try {
    if (place.lookedUp()) return true;
  } catch (const Failure& hindrance) {
    // A lock goes on to the caller instead of passing for absence. Failures not named here fall
    // through to the search below.
    if (hindrance.code == E_LOCKED_BY_OTHERS) throw;
    if (hindrance.code == STG_E_READFAULT || hindrance.code == E_ACCESSDENIED)
      return false;  // nor will it open once more
  }
  return !mayBeNew && nameOfOtherOwner(place);
}

// S_FALSE means no name, nothing at the source, or an open that gave no object. Other failures are
// returned with their error text left in place.
HRESULT lookForData(IUnknown* layer) {
  const auto name = told(layer, &IDataLayer::get_DataSourceName);
  ComPtr<IUnknown> data;
  const HRESULT opened = name ? name->Open(data.out()) : S_FALSE;
  const bool isGone = opened == STG_E_FILENOTFOUND || opened == E_INVALIDARG;
  if (FAILED(opened) && !isGone) return opened;
  // The text is taken and dropped, so a source that is merely gone leaves no error behind.
  return takeErrorText(), data ? S_OK : S_FALSE;
}

HRESULT openedLayerFile(const String& path, ComPtr<ILayer>& layer) {
  RETURN_IF_FAILED(ClientWords::refuseFile(path));
  RETURN_IF_FAILED(ClientWords::refuse(Place::at(path, L"")));
  return openLayerFile(path, layer.out());
}

// Refusal is checked twice: for the place as written, before anything is looked up, and for the
// one found, which may have a different name.
HRESULT openDatasetAt(const String& path, ComPtr<IUnknown>& dataset) {
  const Place place = Place::at(path, L"");
  RETURN_IF_FAILED(ClientWords::refuse(place));
  if (const auto name = meantBy(place)) {
    RETURN_IF_FAILED(ClientWords::refuse(Place::of(name.get())));
    return name->Open(dataset.out());
  }
  return refuseMissing(place, path);
}

// The reason from the second look goes first; "does not exist" is reported only when that look
// succeeds.
HRESULT refuseMissing(const Place& place, const String& path) {
  RETURN_IF_FAILED(lookAgain(place));
  return reportError(STG_E_FILENOTFOUND, L"'" + path.str() + L"' does not exist.");
}

// Empty when the data opens, and also when it is simply not there: only a failed open or lookup
// yields a text.
String flawOfData(const String& path, const String& currentWorkspace) {
  const KeptError quiet;
  const Place place = Place::at(path, currentWorkspace);
  const auto name = meantBy(place);
  ComPtr<IUnknown> data;
  return FAILED(name ? name->Open(data.out()) : lookAgain(place)) ? takeErrorText() : String();
}

}  // namespace qiro
