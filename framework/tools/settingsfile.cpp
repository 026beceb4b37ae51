/*
 * Keeps environment settings in a file by way of a stream in memory. Loading first reads the file
 * into an object of its own, so a missing or unreadable file leaves the caller's settings
 * untouched. Only then does it take over the flags, clear what was set and set what the file has.
 */
#include "framework/tools/settingsfile.h"

#include "framework/environment/settings.h"
#include "framework/environment/setvalues.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/stream.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// What was not set when the file was written is not set afterwards. Files know no secrets.
void forgetSetValues(IGPEnvironmentManager* environments) {
  for (const auto& setting : setValuesOf(environments)) {
    const SettingInfo* const info = findSetting(told(setting, &IGPEnvironment::get_Name));
    // Secrets stay set, since the file could not give them back. A setting that findSetting does
    // not know is removed like the ordinary ones.
    if (!info || !info->secret) check(environments->Remove(setting.get()));
  }
}

}  // namespace

HRESULT saveSettings(IGPEnvironmentManager* environments, const wchar_t* path) {
  if (!environments || !path) return E_POINTER;
  ComPtr<IStream> stream;
  void* data = nullptr;
  ULONG size = 0;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  RETURN_IF_FAILED(SaveObject(environments, stream.get(), false));
  RETURN_IF_FAILED(query<IMemoryBlob>(stream)->ExportToMemory(&data, &size));
  if (writeFileWhole(path, {static_cast<const char*>(data), size})) return S_OK;
  // Fetched before the message is built, as making strings may change the thread's last error.
  const HRESULT reason = lastErrorCode();
  return reportError(reason, L"The settings cannot be written to '" + std::wstring(path) + L"'.");
}

HRESULT loadSettings(IGPEnvironmentManager* environments, const wchar_t* path) {
  if (!environments || !path) return E_POINTER;
  ComPtr<IStream> stream;
  ComPtr<IGPEnvironmentManager> read;
  RETURN_IF_FAILED(CreateMemoryStream(stream.out()));
  const HRESULT loaded = query<IMemoryBlobFile>(stream)->LoadFromFile(path);
  if (loaded == STG_E_FILENOTFOUND)
    return reportError(loaded, L"There is no file '" + std::wstring(path) + L"'.");
  // Content that cannot be loaded and a stream that yields no settings object get the same
  // message; only a missing file has its own.
  if (FAILED(loaded) || FAILED(LoadObject(read, stream.get())) || !read)
    return reportError(E_FAIL, L"'" + std::wstring(path) + L"' holds no settings.");
  RETURN_IF_FAILED(takeFlags(read.get(), environments));
  return answer([&] {
    // Must come first, or it would remove what was just taken over. With A and B set before and B
    // and C in the file, B and C are set afterwards, both with the file's values.
    forgetSetValues(environments);
    takeSetValues(read.get(), environments);
  });
}

}  // namespace qiro
