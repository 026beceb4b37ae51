#include "platform/server/serveradmin.h"

#include <vector>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/server/requests.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

class DataSpaceItem final : public Object<IDiscoveryDataSpaceItem> {
 public:
  explicit DataSpaceItem(ComPtr<IJSONObject> item) : item_(std::move(item)) {}

  HRESULT get_Path(BSTR* path) override { return answerText(textIn(item_.get(), L"path"), path); }
  HRESULT get_ClientPath(BSTR* path) override { return answerText(textIn(item_.get(), L"clientPath"), path); }
  HRESULT get_Kind(qiroDataItemKind* kind) override {
    const std::wstring type = textIn(item_.get(), L"type");
    return answerValue(type == L"database"    ? qiroDataItemDatabase
                       : type == L"fileShare" ? qiroDataItemFileShare
                                              : qiroDataItemFolder,
                       kind);
  }
  HRESULT get_Information(IPropertySet** information) override {
    if (!information) return E_POINTER;
    *information = nullptr;
    const auto info = objectIn(item_.get(), L"info");
    if (!info) return S_OK;
    return answer([&] { return requests::propertiesOf(*info).copyTo(information); });
  }

 private:
  const ComPtr<IJSONObject> item_;
};

class EnumItems final : public Object<IEnumDataSpaceItem> {
 public:
  explicit EnumItems(std::vector<ComPtr<IJSONObject>> items) : items_(std::move(items)) {}

  HRESULT Next(IDiscoveryDataSpaceItem** item) override {
    if (!item) return E_POINTER;
    *item = nullptr;
    if (next_ == items_.size()) return S_FALSE;
    return answer([&] { return make<DataSpaceItem>(items_[next_++]).copyTo(item); });
  }
  HRESULT Reset() override { return next_ = 0, S_OK; }

 private:
  const std::vector<ComPtr<IJSONObject>> items_;
  std::size_t next_ = 0;
};

class ServerAdmin final : public Object<IDiscoveryServerObjectAdmin> {
 public:
  ServerAdmin(std::wstring server, ComPtr<IMessageConnection> connection)
      : server_(std::move(server)), connection_(std::move(connection)) {}

  HRESULT ItemsUnder(const wchar_t* path, IEnumDataSpaceItem** items) override {
    if (!path || !items) return E_POINTER;
    *items = nullptr;
    return answer([&] { return make<EnumItems>(itemsAt(L"parentPath", path)).copyTo(items); });
  }
  HRESULT FindItem(const wchar_t* path, IDiscoveryDataSpaceItem** item) override {
    if (!path || !item) return E_POINTER;
    *item = nullptr;
    return answer([&] {
      const auto found = itemsAt(L"path", path);
      if (found.empty())
        throw Failure{STG_E_FILENOTFOUND, L"The server has no data store '" + std::wstring(path) + L"'."};
      return make<DataSpaceItem>(found.front()).copyTo(item);
    });
  }
  HRESULT get_HostingServer(IJSONObject** description) override {
    if (!description) return E_POINTER;
    *description = nullptr;
    return answer(
        [&] { return requests::ask(*connection_, server_ + requests::kHostingServer).copyTo(description); });
  }

 private:
  std::vector<ComPtr<IJSONObject>> itemsAt(const wchar_t* how, const wchar_t* path) const {
    const auto parameters = requests::parametersOf({{how, path}, {L"f", L"json"}});
    const auto reply = requests::ask(*connection_, server_ + requests::kDataItems, parameters.get());
    const auto items = arrayIn(reply.get(), L"items");
    if (!items) throw Failure{E_FAIL, L"'" + server_ + L"' does not tell its data stores."};
    return objectsIn(items.get());
  }

  const std::wstring server_;
  const ComPtr<IMessageConnection> connection_;
};

}  // namespace

ComPtr<IDiscoveryServerObjectAdmin> makeServerAdmin(std::wstring server,
                                                    ComPtr<IMessageConnection> connection) {
  return make<ServerAdmin>(std::move(server), std::move(connection));
}

}  // namespace qiro
