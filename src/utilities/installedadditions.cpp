#include "src/utilities/installedadditions.h"

#include "platform/com/createinstance.h"
#include "platform/gp/toolbox.h"
#include "platform/os/directorycursor.h"
#include "platform/os/installation.h"
#include "platform/os/registry.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

constexpr const wchar_t* kRuntimeKey = L"Software\\Python\\PythonCore\\2.7\\InstallPath";

FileSystemPath below(FileSystemPath folder, const wchar_t* name) {
  folder.AppendFile(name);
  return folder;
}

std::vector<FileSystemPath> foldersIn(const FileSystemPath& folder, const wchar_t* pattern) {
  std::vector<FileSystemPath> folders;
  for (DirectoryCursor entry(folder.view(), pattern); entry.Next();) {
    if (!entry.IsDots() && !entry.IsHidden() && entry.IsDirectory()) folders.emplace_back(entry.GetPath());
  }
  return folders;
}

std::vector<FileSystemPath> runtimes() {
  const FileSystemPath installation(QIROSxS::GetCurrentInstallDir());
  for (const wchar_t* const own : {L"Python32", L"bin/Python"}) {
    if (const auto runtime = below(installation, own); !installation.IsEmpty() && runtime.IsDirectory())
      return {runtime};
  }
  const FileSystemPath named(GetRegString(kRuntimeKey, L"", L""));
  if (!named.IsEmpty()) return {named};
  return {L"/usr/local", L"/usr"};
}

// Where a runtime keeps its packages: "lib/site-packages", or a folder for each of its versions.
std::vector<FileSystemPath> packageFoldersOf(const FileSystemPath& runtime) {
  std::vector<FileSystemPath> homes = foldersIn(below(runtime, L"lib"), L"python*"), folders;
  homes.insert(homes.begin(), below(runtime, L"lib"));
  for (const FileSystemPath& home : homes) {
    for (const wchar_t* const name : {L"site-packages", L"dist-packages"}) {
      if (auto folder = below(home, name); folder.IsDirectory()) folders.push_back(std::move(folder));
    }
  }
  return folders;
}

}  // namespace

std::vector<FileSystemPath> extensionFolders() {
  std::vector<FileSystemPath> folders;
  CategoryMgr extensions(CATID_InstalledExtensions);
  for (ComPtr<IInstalledExtension> each; extensions.CreateNext(IInstalledExtension::iid, each.outVoid());) {
    BString folder;
    if (SUCCEEDED(each->get_InstallFolder(folder.out())) && !folder.IsEmpty())
      folders.emplace_back(folder.c_str());
  }
  return folders;
}

std::vector<FileSystemPath> scriptingPackageFolders() {
  std::vector<FileSystemPath> folders;
  for (const FileSystemPath& runtime : runtimes()) {
    for (const FileSystemPath& packages : packageFoldersOf(runtime)) {
      for (const FileSystemPath& package : foldersIn(packages, L"*")) {
        if (auto own = below(package, L"qiro"); own.IsDirectory()) folders.push_back(std::move(own));
      }
    }
  }
  return folders;
}

}  // namespace qiro
