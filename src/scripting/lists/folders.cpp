// Folders: their visible entries, and those of them that are workspaces.
#include <algorithm>
#include <vector>

#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/os/directorycursor.h"
#include "platform/text/filesystempath.h"
#include "src/scripting/lists/namelist.h"

namespace qiro {
namespace {

enum class Workspace { fileGeodatabase, personalGeodatabase, connection, folder, coverage, any };

constexpr TypeWord<Workspace> kWords[] = {
    {L"filegdb", Workspace::fileGeodatabase}, {L"access", Workspace::personalGeodatabase},
    {L"pld", Workspace::connection},          {L"folder", Workspace::folder},
    {L"coverage", Workspace::coverage},       {L"all", Workspace::any}};

bool accepts(IWorkspaceFactory* factory, const String& path) {
  VARIANT_BOOL is = VARIANT_FALSE;
  return factory && SUCCEEDED(factory->IsWorkspace(path, &is)) && is;
}

bool anyAccepts(const String& path) {
  CategoryMgr factories(CATID_FileWorkspaceFactories);
  for (ComPtr<IWorkspaceFactory> factory; factories.CreateNext(IWorkspaceFactory::iid, factory.outVoid());)
    if (accepts(factory.get(), path)) return true;
  return false;
}

// Folders that belong to one dataset of an older kind.
bool isPartOfDataset(const FileSystemPath& folder) {
  const auto holds = [&](const wchar_t* file) {
    FileSystemPath path(folder);
    path.AppendFile(file);
    return path.Exists();
  };
  const String extension = folder.GetExtension();
  if (!extension.IsEmpty())
    return extension.CompareNoCase(L".idb") == 0 || extension.CompareNoCase(L".nd") == 0;
  if (folder.GetFile().CompareNoCase(L"info") == 0 && holds(L"arc.dir")) return true;
  for (const wchar_t* const file :
       {L"dbltic.adf", L"tic.adf", L"dblbnd.adf", L"bnd.adf", L"tdenv.adf", L"tdenv8.adf", L"tdenv9.adf"})
    if (holds(file)) return true;
  return false;
}

class WorkspaceTest {
 public:
  explicit WorkspaceTest(Workspace wanted) : wanted_(wanted) {}

  bool operator()(const FileSystemPath& path, bool isFolder) const {
    switch (wanted_) {
      case Workspace::any:
        return isFolder || anyAccepts(path);
      case Workspace::folder:
        return isFolder && !accepts(geodatabases_.get(), path);
      case Workspace::fileGeodatabase:
        return accepts(geodatabases_.get(), path);
      default:
        return accepts(other_.get(), path);
    }
  }

 private:
  Workspace wanted_;
  ComPtr<IWorkspaceFactory> geodatabases_ = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  // Null where there is no such kind: nothing is one.
  ComPtr<IWorkspaceFactory> other_ =
      create<IWorkspaceFactory>(wanted_ == Workspace::personalGeodatabase ? CLSID_AccessWorkspaceFactory
                                : wanted_ == Workspace::connection        ? CLSID_PldWorkspaceFactory
                                                                          : CLSID_CoverageWorkspaceFactory);
};

// A folder has them in an order of its own, which is another one in each copy of it.
std::vector<String> entriesOf(const String& folder) {
  std::vector<String> names;
  for (DirectoryCursor entry(folder.view()); entry.Next();)
    if (!entry.IsDots() && !entry.IsHidden()) names.emplace_back(entry.GetName());
  std::ranges::sort(names, LessNoCase{});
  return names;
}

}  // namespace

void listFiles(NameList& list) {
  for (const String& name : entriesOf(list.wanted().path))
    if (!isBesideDatabase(name.view())) list.add(name);
}

void listWorkspaces(NameList& list) {
  if (!FileSystemPath(list.wanted().path).IsDirectory()) return;
  const auto geodatabases = create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory);
  if (accepts(geodatabases.get(), list.wanted().path)) return;  // what lies in its folder is its own
  const WorkspaceTest isWanted(meaningOf(kWords, list.wanted().type, L"Workspace type is invalid"));
  for (const String& name : entriesOf(list.wanted().path)) {
    if (!list.matches(name)) continue;
    FileSystemPath path(list.wanted().path);
    path.AppendFile(name);
    const bool isFolder = path.IsDirectory();
    if (!(isFolder && isPartOfDataset(path)) && isWanted(path, isFolder)) list.addPath(path);
  }
}

}  // namespace qiro
