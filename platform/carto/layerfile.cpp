/*
 * Saves a layer to a file and reads it back, with a memory stream between object and disk both
 * ways. Saving turns the whole layer into bytes before the file is touched, so a layer that cannot
 * be saved leaves an existing file alone. Opening loads the object, then adjusts its sources to
 * the path, and hands it out only if both succeed.
 */
#include "platform/carto/layer.h"
#include "platform/carto/relativesources.h"
#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/com/stream.h"
#include "platform/os/files.h"
#include "platform/text/documentplace.h"
#include "platform/text/objectstream.h"

namespace qiro {

HRESULT saveLayerFile(ILayer* layer, const wchar_t* path) {
  if (!layer || !path) return E_POINTER;
  const DocumentPlace place(path, false);  // layers say themselves whether their data moves along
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
  const DocumentPlace place(path, false);
  ComPtr<IStream> stream;
  ComPtr<ILayer> loaded;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  if (const HRESULT hr = query<IMemoryBlobFile>(stream)->LoadFromFile(path); FAILED(hr))
    return reportError(hr, L"The layer file '" + std::wstring(path) + L"' is not there, or cannot be read.");
  const HRESULT hr = LoadObject(loaded, stream.get());
  // Loading can succeed and still give no layer; that counts as failure too, with E_FAIL for want
  // of another code.
  if (FAILED(hr) || !loaded) {
    return reportError(FAILED(hr) ? hr : E_FAIL,
                       L"'" + std::wstring(path) + L"' is no layer file, or damaged.");
  }
  RETURN_IF_FAILED(answer([&] { repointSources(query<IUnknown>(loaded).get(), path); }));
  return loaded.copyTo(layer);
}

}  // namespace qiro
