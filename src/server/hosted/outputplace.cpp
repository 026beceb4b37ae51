#include "src/server/hosted/outputplace.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/text/catalogpath.h"

namespace qiro {

OutputPlace::OutputPlace(const wchar_t* catalogPath) {
  const GPCatalogPath path{String(catalogPath)};
  const String file = path.GetDatabase(), inner = path.GetInnerPath();
  if (!file.EndsWithNoCase(L".pld") || file.GetLength() <= 4 || inner.IsEmpty()) return;
  connectionFile = file;
  const std::wstring_view within = inner.view();
  table = String(within.substr(within.find_last_of(L"/\\") + 1));  // it may lie in a feature dataset
}

ComPtr<IWorkspace> OutputPlace::open() const {
  const auto factory = create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  if (!factory) throw E_FAIL;
  check(factory->OpenFromFile(connectionFile, 0, workspace.out()));
  return workspace;
}

}  // namespace qiro
