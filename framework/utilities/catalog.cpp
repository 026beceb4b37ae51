#include "framework/utilities/catalog.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/os/files.h"

namespace qiro {

String outputCatalogPath(const String& text, const String& currentWorkspace) {
  return Place::at(text, currentWorkspace, DataKind::file).path();
}
String fullCatalogPath(const String& text, const String& currentWorkspace) {
  return Place::at(text, currentWorkspace).path();
}

ComPtr<IName> existingName(const String& path, const String& currentWorkspace) {
  return Place::at(path, currentWorkspace).existing();
}

HRESULT openDatasetAt(const String& path, ComPtr<IUnknown>& dataset) {
  if (const auto name = existingName(path)) return name->Open(dataset.out());
  // A server that is not reached has reasons of its own.
  const Place place = Place::at(path, L"");
  ComPtr<IUnknown> server;
  if (place.factory() == CLSID_PldWorkspaceFactory && FileExists(place.workspacePath().view()))
    RETURN_IF_FAILED(place.workspaceName()->Open(server.out()));
  return reportError(STG_E_FILENOTFOUND, L"'" + path.str() + L"' does not exist.");
}

}  // namespace qiro
