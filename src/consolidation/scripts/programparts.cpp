/*
 * Tells apart the paths that scripts name: a geodatabase itself, a folder outside of any, a Python
 * file, or something that exists as a file or as data. Two helpers do more than look: one creates
 * a folder, the other opens a workspace. Both report trouble as a thrown Failure, except that a
 * connection file whose database cannot be opened gives null.
 */
#include "src/consolidation/scripts/programparts.h"

#include "platform/com/answer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/os/files.h"
#include "platform/text/errortext.h"
#include "src/consolidation/scripts/scripttexts.h"

namespace qiro::consolidation {

// True for "/town/town.gdb" but not for "/town/town.gdb/lots", whose geodatabase is just the front
// part of the path.
bool isDatabase(const String& path) { return GPCatalogPath(path).GetDatabase() == path; }
bool isPlainFolder(const String& path) {
  return isFolder(path.view()) && GPCatalogPath(path).GetDatabase().IsEmpty();
}
bool isScript(const String& path) { return path.EndsWithNoCase(L".py") || path.EndsWithNoCase(L".pyw"); }
bool isHere(const PackageRun& run, const String& path) {
  return FileExists(path.view()) || !dataPath(run, {}, path).IsEmpty();
}

void makeFolder(const String& folder) {
  if (!CreateDirectories(folder.view()))
    throw Failure{lastErrorCode(), L"The folder '" + folder.str() + L"' cannot be made."};
}

ComPtr<IWorkspace> workspaceAt(const PackageRun& run, const String& database) {
  ComPtr<IUnknown> opened;
  const HRESULT hr = run.utilities->OpenDatasetFromPath(database, opened.out());
  // The error text of the failed attempt is taken away here, because null is an answer that
  // callers handle and not a failure of the run.
  if (FAILED(hr) && hasConnectionFile(database)) return takeErrorText(), nullptr;
  check(hr);
  const auto workspace = query<IWorkspace>(opened);
  if (!workspace) throw Failure{E_FAIL, L"'" + database.str() + L"' is no geodatabase."};
  return workspace;
}

}  // namespace qiro::consolidation
