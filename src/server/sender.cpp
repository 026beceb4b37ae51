#include "src/server/sender.h"

#include <algorithm>
#include <mutex>
#include <set>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/utf8.h"
#include "qiro/server/toolvalues.h"
#include "src/server/publishedfolder.h"
#include "src/server/servicecontext.h"

namespace qiro {
namespace {

using GPServerUtil::ClientDownloads;

const OfCaller<const ClientDownloads> downloadsOfThread;

// A server may read "%2E%2E" in a path as a way out of its folder.
bool isBelow(const http::Address& address, const http::Address& folder) {
  const String path = unescapedPath(fromUtf8(address.path));
  return address.isSameHost(folder) && address.scheme == folder.scheme && address.port == folder.port &&
         isWrittenIn(path.view(), unescapedPath(fromUtf8(folder.path)).view());
}

class Published {
 public:
  void add(const String& address) {
    const auto isKnown = [own = http::addressOf(address.view())](const std::wstring& folder) {
      return isBelow(own, http::addressOf(folder));
    };
    const std::lock_guard lock(mutex_);
    if (std::ranges::none_of(addresses_, isKnown)) addresses_.insert(address.str());  // not that of each job
  }
  std::vector<String> all() {
    const std::lock_guard lock(mutex_);
    return {addresses_.begin(), addresses_.end()};
  }

 private:
  std::mutex mutex_;
  std::set<std::wstring> addresses_;
};
Published& published() {
  static Published one;
  return one;
}

}  // namespace

void notePublished(const String& address) {
  if (isAddress(address)) published().add(address);
}

Sender Sender::client() {
  std::vector<String> folders;
  if (const auto* const shared = sharedFolders().get()) folders = *shared;
  folders.push_back(scratchWorkspace());
  const auto* const own = downloadsOfThread.get();
  const ClientDownloads downloads = own ? *own : ClientDownloads();
  std::vector<http::Address> inner;
  for (const auto& addresses : {downloads.innerAddresses, published().all()})
    for (const String& each : addresses) inner.push_back(http::addressOf(each.view()));
  const auto mayBeInner = [inner = std::move(inner)](const http::Address& address) {
    return std::ranges::any_of(inner, [&](const auto& folder) { return isBelow(address, folder); });
  };
  return Sender(false, std::move(folders), {downloads.mostBytes, mayBeInner}, downloads.mostSeconds);
}

bool Sender::mayName(const String& path) const {
  return anyPath_ || std::ranges::any_of(folders_, [&](const String& folder) {
           return liesBelow(path.view(), folder.view());
         });
}

void Sender::download(IGDSData& data, const String& url, const String& target) const {
  const auto connection = create<IMessageConnection>(CLSID_MessageConnection);
  if (!connection) throw E_FAIL;
  check(connection->put_Timeout(seconds_));
  check(connection->LimitDownloads(limits_));
  HRESULT hr = connection->Download(url, target);
  ComPtr<IUnknown> login;
  if (hr == E_LOGIN_REFUSED && SUCCEEDED(data.get_Connection(login.out())) && login) {
    check(connection->putref_Login(login.get()));
    hr = connection->Download(url, target);
  }
  check(hr);
}

namespace GPServerUtil {

ClientFolders::ClientFolders(std::vector<String> folders, ClientDownloads downloads)
    : folders_(sharedFolders(), std::make_shared<const std::vector<String>>(std::move(folders))),
      downloads_(downloadsOfThread, std::make_shared<const ClientDownloads>(std::move(downloads))) {}

}  // namespace GPServerUtil
}  // namespace qiro
