// The factory of workspaces that are folders of files. `Store` keeps the files; it is made from the folder's
// path and the factory's class id.
#pragma once

#include "platform/geodatabase/datasetname.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/keptworkspaces.h"
#include "platform/geodatabase/workspace/factorybase.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"

namespace qiro {

// kClassId goes into each store and each workspace name made here, so that a lookup among the kept
// workspaces finds only stores of this kind.
template <class Store, const CLSID& kClassId, const auto& kProgId>
class FolderFactory final : public Object<FactoryBase> {
 public:
  FolderFactory() : Object(kClassId, kProgId, L"Folder") {}
  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override {
    return answerValue(qiroFileSystemWorkspace, type);
  }
  HRESULT IsWorkspace(const wchar_t* path, VARIANT_BOOL* is) override {
    return path ? answer([&] { return answerBool(isFolder(path), is); }) : E_POINTER;
  }
  HRESULT OpenFromFile(const wchar_t* path, std::int32_t, IWorkspace** workspace) override {
    if (!path || !workspace) return E_POINTER;
    *workspace = nullptr;
    return answer([&] {
      // An empty path means the current folder.
      const std::wstring place = *path ? path : L".";
      if (!isFolder(place)) throw Failure{STG_E_FILENOTFOUND, L"There is no folder '" + place + L"'."};
      // A kept workspace is taken only for an absolute path: "data" means another folder once the
      // current one changes, though its text still matches.
      if (const auto known = KeptWorkspaces::find(place, kClassId);
          known && !FileSystemPath(place).IsRelative())
        return known.copyTo(workspace);  // a run asks many times
      // A folder may be open as several kinds of workspace.
      return openWorkspace(
                 workspaceKey(place) + L"|" + kProgId,
                 [&] { return std::make_shared<Store>(place, kClassId); }, place)
          .copyTo(workspace);
    });
  }
  HRESULT Create(const wchar_t* parentFolder, const wchar_t* name, IPropertySet*, std::int32_t,
                 IWorkspaceName** workspace) override {
    if (!name) return E_POINTER;
    return answer([&] {
      FileSystemPath place(parentFolder);
      place.AppendFile(name);
      // Braces evaluate from left to right, so the error code is read before the message is built,
      // which could replace it.
      if (!CreateDirectoryW(place.view()))
        throw Failure{lastErrorCode(), L"The folder '" + place.str() + L"' cannot be created."};
      // The name is optional: with a null workspace the folder is made all the same.
      if (workspace) check(query<IWorkspaceName>(makeWorkspaceName(place.str(), kClassId)).copyTo(workspace));
    });
  }
  HRESULT Copy(IWorkspaceName* workspace, const wchar_t* folder, IWorkspaceName** copy,
               VARIANT_BOOL* copied) override {
    if (!workspace || !folder) return E_POINTER;
    // Set first, so that a failure in a later step leaves false.
    if (copied) *copied = VARIANT_FALSE;
    return answer([&] {
      BString from;
      check(workspace->get_PathName(from.out()));
      FileSystemPath to(folder);
      // The copy keeps the last part of the source path: "/data/roads" copied to "/backup" becomes
      // "/backup/roads".
      to.AppendFile(FileSystemPath(from.c_str()).GetFile());
      copyFolder(from.view(), to.view());
      // True as soon as the files are there. If making the name fails after that, the caller gets
      // an error and can still see that the copy was made.
      if (copied) *copied = VARIANT_TRUE;
      if (copy) check(query<IWorkspaceName>(makeWorkspaceName(to.str(), kClassId)).copyTo(copy));
    });
  }
  HRESULT Move(IWorkspaceName* workspace, const wchar_t* folder, VARIANT_BOOL* moved) override {
    if (!workspace || !folder) return E_POINTER;
    if (moved) *moved = VARIANT_FALSE;
    return answer([&] {
      BString from;
      check(workspace->get_PathName(from.out()));
      FileSystemPath to(folder);
      // As in Copy, the folder given is the new parent, not the new name.
      to.AppendFile(FileSystemPath(from.c_str()).GetFile());
      if (!MoveFileW(from.view(), to.view()))
        throw Failure{lastErrorCode(),
                      L"'" + std::wstring(from.view()) + L"' cannot be moved to '" + to.str() + L"'."};
      // The IWorkspaceName passed in is not changed here and still holds the old path.
      if (moved) *moved = VARIANT_TRUE;
    });
  }
};

}  // namespace qiro
