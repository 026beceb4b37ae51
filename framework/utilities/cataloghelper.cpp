// Catalog paths as paths on disk, and as names of a kind of data.
#include "framework/utilities/catalog.h"
#include "framework/utilities/gputilities.h"
#include "platform/com/createinstance.h"

namespace qiro {
namespace {

// Paths below a database connection name no file: what is on disk is the connection file.
String fileOf(const String& path) {
  constexpr std::wstring_view ending = L".pld";
  const std::int32_t at = path.FindNoCase(ending);
  if (at < 0) return path;
  const std::size_t end = static_cast<std::size_t>(at) + ending.size();
  const bool isWhole = end == path.view().size() || path.view()[end] == L'/' || path.view()[end] == L'\\';
  return isWhole ? String(path.view().substr(0, end)) : path;
}

class CatalogHelper final : public Object<ICatalogHelper> {
 public:
  HRESULT ToFilePath(const wchar_t* catalogPath, BSTR* path) override {
    return answer(
        [&] { return answerText(fileOf(fullCatalogPath(catalogPath, currentWorkspace())).view(), path); });
  }
  HRESULT PathOfName(IName* name, BSTR* path) override {
    return answer([&] { return answerText((name ? catalogPathOf(name) : String()).view(), path); });
  }
  HRESULT NameOfPath(const wchar_t* path, IGPDataType*, IName** name) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    return utilities ? utilities->GetNameForPath(path, name) : E_FAIL;
  }
  // Nothing is kept open here: a workspace closes with its last user.
  HRESULT ReleaseWorkspace(IWorkspace*) override { return S_OK; }
};
const ClassRegistration registration =
    registerClass<CatalogHelper>(CLSID_CatalogHelper, L"qiro.CatalogHelper");

}  // namespace
}  // namespace qiro
