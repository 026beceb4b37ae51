#include "src/utilities/folderworkspaces.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"

namespace qiro {

ComPtr<IWorkspace> folderWorkspace(const String& folder, qiroDatasetType type) {
  const bool ofRasters = type == qiroDTRasterDataset || type == qiroDTRasterBand;
  const auto factory =
      create<IWorkspaceFactory>(ofRasters ? CLSID_RasterWorkspaceFactory : CLSID_ShapefileWorkspaceFactory);
  ComPtr<IWorkspace> workspace;
  if (!factory) throw E_FAIL;
  check(factory->OpenFromFile(folder, 0, workspace.out()));
  return workspace;
}

ComPtr<IWorkspace> openFolderWorkspace(const String& folder, qiroDatasetType type) {
  ComPtr<IWorkspace> workspace;
  answer([&] { workspace = folderWorkspace(folder, type); });
  return workspace;
}

ComPtr<IWorkspaceName> nameOfFolderWorkspace(IName* folder) {
  const auto file = query<IFileName>(folder);
  BString path;
  ComPtr<IName> name;
  if (!file || FAILED(file->get_Path(path.out())) || !isFolder(path.view())) return nullptr;
  if (const auto workspace = query<IDataset>(openFolderWorkspace(path.c_str())))
    workspace->get_FullName(name.out());
  return query<IWorkspaceName>(name);
}

}  // namespace qiro
