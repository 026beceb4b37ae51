#include "qiro/utilities/toolboxfiles.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <limits>
#include <thread>

#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/parameter.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "src/utilities/report.h"
#include "src/utilities/variabletexts.h"

namespace qiro::GeoprocessingUtil {
namespace {

constexpr std::int32_t kFolderNotCreated = 695;
constexpr int kTries = 100;
constexpr std::chrono::milliseconds kPause{100};

String onDisk(const String& catalogPath) {
  const auto catalog = create<ICatalogHelper>(CLSID_CatalogHelper);
  BString path;
  if (catalog) catalog->ToFilePath(catalogPath, path.out());
  return path.IsEmpty() ? catalogPath : String(path.c_str());
}

// Other failures stay as they are, however long one waits.
bool mayPass(std::uint32_t error) {
  return error == EBUSY || error == EAGAIN || error == EINTR || error == ESTALE || error == ETIMEDOUT;
}

}  // namespace

bool GenerateNewToolbox(String basePath, String& path, bool toolboxFirst) {
  const wchar_t* const ending = toolboxFirst ? L".tbx" : L".pyt";
  const wchar_t* const other = toolboxFirst ? L".pyt" : L".tbx";
  String name = basePath;
  for (std::uint32_t number = 2; number < std::numeric_limits<std::uint32_t>::max(); ++number) {
    if (!FileExists((name + ending).view()) && !FileExists((name + other).view())) {
      path = name + ending;
      return true;
    }
    name = String::formatted(L"%s (%u)", basePath, number);
  }
  return false;
}

bool EnsureFolderIsNotGDB(IGPEnvironmentManager* environments, const wchar_t* path) {
  const GPCatalogPath folder(onDisk(withVariables(path, environments)));
  if (folder.Exists() && !folder.IsDirectory()) return false;
  return !isGeodatabaseFolder(folder.view());
}

HRESULT GetScriptToolPath(IGPTool* tool, BSTR* path) {
  if (!path) return E_POINTER;
  *path = nullptr;
  const auto script = query<IGPScriptTool>(tool);
  if (!script) return S_FALSE;
  return answer([&] {
    VARIANT_BOOL embedded = VARIANT_FALSE;
    ComPtr<IUnknown> owner;
    BString text;
    if (SUCCEEDED(script->get_IsEmbedded(&embedded)) && embedded) script->get_Owner(owner.out());
    if (const auto place = query<IWorkspacePath>(owner)) place->get_PathName(text.out());
    if (text.IsEmpty()) script->get_FileName(text.out());
    if (text.IsEmpty()) return E_FAIL;
    const GPCatalogPath full(onDisk(text.c_str()));
    return answerText(owner ? full.view() : full.GetPath().view(), path);
  });
}

HRESULT CreateDirectoryW(const String& path) {
  for (int i = 0; i < kTries; ++i) {
    if (qiro::CreateDirectoryW(path.view())) return S_OK;
    if (!mayPass(lastError())) break;
    std::this_thread::sleep_for(kPause);
  }
  if (isFolder(path.view())) return S_FALSE;
  report(qiroGPMessageTypeError, kFolderNotCreated);
  return E_FAIL;
}

}  // namespace qiro::GeoprocessingUtil
