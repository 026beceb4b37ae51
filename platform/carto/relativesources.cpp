/*
 * Repoints the data sources of a layer, and of the layers inside it, after their file has moved.
 * repointAll walks the tree; for a layer with data it first tries the old relative way from the
 * new folder, then applies the folder and copy that a living SourcesInCopy has put into `copied`.
 */
#include "platform/carto/relativesources.h"

#include <filesystem>

#include "platform/carto/layer.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/elements.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/name.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

std::wstring textOf(const std::filesystem::path& path) { return fromUtf8(path.string()); }

// Nothing is opened: of a database it is enough that it is there.
bool isThere(IDatasetName* dataset, const std::wstring& workspace) {
  // In a plain folder the dataset is an entry of its own: folder /d and name a.tif look for
  // /d/a.tif. Otherwise the workspace path itself is looked for.
  const bool isPlainFolder = isFolder(workspace) && !isGeodatabaseFolder(workspace);
  return FileExists(isPlainFolder ? workspace + L"/" + told(dataset, &IDatasetName::get_Name).str()
                                  : workspace);
}

void repointSource(IDataLayer* layer, const std::filesystem::path& folder) {
  BString base, path;
  ComPtr<IName> name;
  ComPtr<IWorkspaceName> workspace;
  if (FAILED(layer->get_RelativeBase(base.out())) || base.IsEmpty()) return;
  const auto before = toSystemPath(base.view());
  if (before == folder) return;
  layer->get_DataSourceName(name.out());
  const auto dataset = query<IDatasetName>(name);
  if (dataset) dataset->get_WorkspaceName(workspace.out());
  // What was found already may lie beside another folder than the file's own: in a package that is the package's.
  if (!workspace || FAILED(workspace->get_PathName(path.out())) || isThere(dataset.get(), path.c_str()))
    return;
  // From /old/maps, data in /old/data has the way ../data, which leads from /new/maps to
  // /new/data. The way is empty when there is no relative path, as between an absolute and a
  // relative one.
  const auto way = toSystemPath(path.view()).lexically_relative(before);
  const auto moved = (folder / way).lexically_normal();
  if (way.empty() || !isThere(dataset.get(), textOf(moved))) return;
  workspace->put_PathName(textOf(moved).c_str());
  // Changed only together with the source: one that was left alone keeps its old folder, so a
  // later call can still work out its way.
  layer->put_RelativeBase(textOf(folder).c_str());
}

const OfCaller<const std::pair<std::wstring, std::wstring>> copied;

// Also what is joined to it.
void takeFromCopy(IUnknown* layer) {
  const auto* const places = copied.get();
  if (!places || places->first == places->second) return;
  check(repointNames(layer, [&](IName* name, qiroDataLink) -> HRESULT {
    const auto dataset = query<IDatasetName>(name);
    const auto workspace = cloneOf(workspaceBehind(name));  // other names may have the same one
    const std::wstring path = plainPath(told(workspace, &IWorkspaceName::get_PathName).view());
    if (!dataset || path.empty() || !isWrittenIn(path, places->first)) return S_FALSE;
    // With /a/p copied to /tmp/c, /a/p/x.gdb becomes /tmp/c/x.gdb. The cut by length needs both
    // paths in their plain form.
    RETURN_IF_FAILED(workspace->put_PathName((places->second + path.substr(places->first.size())).c_str()));
    return putWorkspace(*dataset, workspace.get());
  }));
}

void repointAll(IUnknown* layer, const std::filesystem::path& folder) {
  // In this order, a source that the first step brings into the copied folder is led on into the
  // copy by the second.
  if (const auto data = query<IDataLayer>(layer)) repointSource(data.get(), folder), takeFromCopy(layer);
  const auto members = query<ICompositeLayer>(layer);
  for (const ComPtr<ILayer>& member : elementsOf(members)) {
    if (member) repointAll(member.get(), folder);
  }
}

}  // namespace

void repointSources(IUnknown* layerOrTable, const std::wstring& file) {
  repointAll(layerOrTable, std::filesystem::absolute(toSystemPath(file)).parent_path());
}

// An empty folder passes on the pair already in force, so an inner scope without a copy leaves the
// outer one working.
SourcesInCopy::SourcesInCopy(const std::wstring& folder, const std::wstring& copy)
    : scope_(copied, folder.empty() ? copied.shared()
                                    : std::make_shared<const std::pair<std::wstring, std::wstring>>(
                                          plainPath(folder), copy)) {}

}  // namespace qiro
