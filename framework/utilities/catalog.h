// Catalog paths as texts, for members that hand each other paths. Everybody else asks a Place.
#pragma once

#include "platform/geodatabase/place.h"
#include "platform/text/bstring.h"

namespace qiro {

struct ILayer;

// The full form of a path: a relative one is looked for in the current workspace, then in the current
// folder. What exists nowhere yet belongs into the current workspace.
String fullCatalogPath(const String& path, const String& currentWorkspace);
// The same for what a tool makes: it belongs into the current workspace and never takes the place of
// something in the current folder.
String outputCatalogPath(const String& path, const String& currentWorkspace);
// Files, folders and workspaces never lie in a geodatabase: from the elements that describe them.
bool liesInFolders(IUnknown* element);
// Where such an output goes that has no folder of its own: the workspace, or the current folder for what it cannot
// hold.
String workspaceFor(IUnknown* element, const String& currentWorkspace);

// The name of the existing dataset, workspace, folder or file; null when there is none.
ComPtr<IName> existingName(const String& path, const String& currentWorkspace = {});
// The same for who reads, or works on what is there: on a server the connection finds tables of other owners by
// their short names, as in its own statements. What is to be made never takes the place of those.
ComPtr<IName> meantName(const String& path, const String& currentWorkspace = {});
// Whether either of them finds something. Throws where others have locked the geodatabase, or its server lets nobody in
// for now: scripts make what is not there, and write over what they have not found.
bool isThere(const Place& place, bool mayBeNew);
// For a layer whose data was not found: S_FALSE where it is gone, S_OK where it has come back, or why nobody can tell.
HRESULT lookForData(IUnknown* layer);

// Both refuse what a client has named and the service does not offer.
HRESULT openedLayerFile(const String& path, ComPtr<ILayer>& layer);
HRESULT openDatasetAt(const String& path, ComPtr<IUnknown>& dataset);
// Of what was not found: that it does not exist, or why nobody can say so.
HRESULT refuseMissing(const Place& place, const String& path);
// Why something that is there cannot be opened; empty for what opens, and where nothing is.
String flawOfData(const String& path, const String& currentWorkspace);

}  // namespace qiro
