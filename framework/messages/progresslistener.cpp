// Keeps how far a tool is in a file, which the server shows its clients.
#include "platform/gp/progresslistener.h"

#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/json/json.h"
#include "platform/os/files.h"

namespace qiro {
namespace {

// The path may come with a stranger's settings: no other file is lost by it.
bool isFree(const std::wstring& path) {
  std::string bytes;
  return !FileExists(path) ||
         (!isFolder(path) && readFile(path, bytes) && bytes.starts_with("{\"percent\":"));
}

class ProgressListener final : public Object<IProgressListener> {
 public:
  HRESULT Initialise(const wchar_t* address) override {
    if (!address) return E_POINTER;
    return answer([&] {
      const std::filesystem::path path(toUtf8(address));
      if (!path.is_absolute() || !path.has_filename() || !isFolder(fromUtf8(path.parent_path().string())) ||
          !isFree(address))
        return S_FALSE;
      return path_ = address, S_OK;
    });
  }
  HRESULT Report(const wchar_t* message, std::int32_t percent) override {
    if (path_.empty()) return E_UNEXPECTED;
    return answer([&] {
      const auto state = create<IJSONObject>(CLSID_JSONObject);
      check(state->AddLong(L"percent", percent));
      check(state->AddText(L"message", message ? message : L""));
      return writeFileWhole(path_, jsonText(*state)) ? S_OK : lastErrorCode();
    });
  }

 private:
  std::wstring path_;
};

const ClassRegistration registration =
    registerClass<ProgressListener>(CLSID_ProgressListener, L"qiro.ProgressListener");

}  // namespace
}  // namespace qiro
