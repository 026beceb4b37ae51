#include <filesystem>

#include "platform/carto/layer.h"
#include "platform/com/errorinfo.h"
#include "platform/com/stream.h"
#include "platform/geodatabase/name.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {

std::wstring textOf(const std::filesystem::path& path) { return fromUtf8(path.string()); }

// Points a source that lay beside the old folder to what lies the same way beside the new one. Where
// nothing does, the data stayed behind and the source is left alone.
void moveSource(IDataLayer* layer, const std::filesystem::path& folder) {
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

void moveSources(ILayer* layer, const std::filesystem::path& folder) {
  if (const auto data = query<IDataLayer>(layer)) moveSource(data.get(), folder);
  const auto members = query<ICompositeLayer>(layer);
  std::int32_t count = 0;
  if (members) members->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILayer> member;
    if (SUCCEEDED(members->get_Layer(i, member.out())) && member) moveSources(member.get(), folder);
  }
}

}  // namespace

HRESULT saveLayerFile(ILayer* layer, const wchar_t* path) {
  if (!layer || !path) return E_POINTER;
  ComPtr<IStream> stream;
  void* data = nullptr;
  ULONG size = 0;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  RETURN_IF_FAILED(SaveObject(layer, stream.get(), false));
  RETURN_IF_FAILED(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
  if (writeFileWhole(path, {static_cast<const char*>(data), size})) return S_OK;
  const HRESULT reason = lastErrorCode();
  return reportError(
      reason, L"The layer file '" + std::wstring(path) + L"' cannot be written: " + errorText(lastError()));
}

HRESULT openLayerFile(const wchar_t* path, ILayer** layer) {
  if (!layer || !path) return E_POINTER;
  *layer = nullptr;
  ComPtr<IStream> stream;
  ComPtr<ILayer> loaded;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  RETURN_IF_FAILED(query<IMemoryBlobFile>(stream)->LoadFromFile(path));
  const HRESULT hr = LoadObject(loaded, stream.get());
  if (FAILED(hr) || !loaded) {
    return reportError(FAILED(hr) ? hr : E_FAIL,
                       L"'" + std::wstring(path) + L"' is no layer file, or damaged.");
  }
  moveSources(loaded.get(), std::filesystem::absolute(toSystemPath(path)).parent_path());
  return loaded.copyTo(layer);
}

}  // namespace qiro
