#include "platform/carto/relativesources.h"

#include <filesystem>

#include "platform/carto/layer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/name.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

std::wstring textOf(const std::filesystem::path& path) { return fromUtf8(path.string()); }

void repointSource(IDataLayer* layer, const std::filesystem::path& folder) {
  BString base, path;
  ComPtr<IName> name;
  ComPtr<IWorkspaceName> workspace;
  if (FAILED(layer->get_RelativeBase(base.out())) || base.IsEmpty()) return;
  const auto before = toSystemPath(base.view());
  if (before == folder) return;
  layer->get_DataSourceName(name.out());
  if (const auto dataset = query<IDatasetName>(name)) dataset->get_WorkspaceName(workspace.out());
  if (!workspace || FAILED(workspace->get_PathName(path.out()))) return;
  const auto way = toSystemPath(path.view()).lexically_relative(before);
  const auto moved = (folder / way).lexically_normal();
  if (way.empty() || !FileExists(textOf(moved))) return;
  workspace->put_PathName(textOf(moved).c_str());
  layer->put_RelativeBase(textOf(folder).c_str());
}

void repointAll(IUnknown* layer, const std::filesystem::path& folder) {
  if (const auto data = query<IDataLayer>(layer)) repointSource(data.get(), folder);
  const auto members = query<ICompositeLayer>(layer);
  for (const ComPtr<ILayer>& member : elementsOf(members)) {
    if (member) repointAll(member.get(), folder);
  }
}

}  // namespace

void repointSources(IUnknown* layerOrTable, const std::wstring& file) {
  repointAll(layerOrTable, std::filesystem::absolute(toSystemPath(file)).parent_path());
}

}  // namespace qiro
