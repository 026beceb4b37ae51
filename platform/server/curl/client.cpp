// The network's client: libcurl, told not to do what it does by itself.
#include <curl/curl.h>
#include <sys/socket.h>

#include <algorithm>
#include <exception>
#include <limits>
#include <memory>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/os/utf8.h"
#include "platform/server/http.h"
#include "platform/server/inneraddress.h"
#include "platform/server/noreply.h"

namespace qiro::http {
namespace {

constexpr int kMostRedirects = 10;

struct End {
  void operator()(CURLU* url) const { curl_url_cleanup(url); }
  void operator()(CURL* handle) const { curl_easy_cleanup(handle); }
  void operator()(curl_slist* list) const { curl_slist_free_all(list); }
};
using Url = std::unique_ptr<CURLU, End>;

std::string partOf(CURLU* url, CURLUPart part, unsigned flags = 0) {
  char* text = nullptr;
  if (curl_url_get(url, part, &text, flags) != CURLUE_OK) return {};
  std::string result = text;
  curl_free(text);
  return result;
}

std::string lower(std::string text) {
  std::ranges::transform(text, text.begin(),
                         [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; });
  return text;
}

// The text up to its query.
std::wstring shownText(std::wstring_view text) { return std::wstring(text.substr(0, text.find(L'?'))); }

Address partsOf(CURLU* url, const std::wstring& shown) {
  Address address;
  address.scheme = lower(partOf(url, CURLUPART_SCHEME));
  if (address.scheme != "http" && address.scheme != "https")
    throw Failure{E_INVALIDARG, L"'" + shown + L"' is no address of http or https."};
  address.host = lower(partOf(url, CURLUPART_HOST));
  address.port = partOf(url, CURLUPART_PORT, CURLU_NO_DEFAULT_PORT);
  address.path = partOf(url, CURLUPART_PATH);
  address.query = partOf(url, CURLUPART_QUERY);
  return address;
}

Address parseAddress(std::wstring_view text) {
  const std::wstring shown = shownText(text);
  const Url url(curl_url());
  // A login in an address would be repeated in messages.
  constexpr unsigned kFlags = CURLU_DISALLOW_USER | CURLU_URLENCODE | CURLU_NON_SUPPORT_SCHEME;
  const CURLUcode code = curl_url_set(url.get(), CURLUPART_URL, toUtf8(text).c_str(), kFlags);
  if (code == CURLUE_USER_NOT_ALLOWED)
    throw Failure{E_INVALIDARG, L"An address has a user name in it. The login belongs to the connection."};
  if (code != CURLUE_OK) throw Failure{E_INVALIDARG, L"'" + shown + L"' is no address of http or https."};
  return partsOf(url.get(), shown);
}

// One exchange with one server. Each has a connection of its own: on one that was used before, curl would
// send a form again by itself when the server ends it without an answer, and the server may have done what it
// asks already.
class Exchange {
 public:
  Exchange(const Request& request, const Address& address, const std::optional<std::string>& form)
      : request_(request), address_(address), handle_(curl_easy_init()) {
    if (!handle_) throw Failure{E_OUTOFMEMORY, L"No request can be made."};
    set(CURLOPT_URL, address.text().c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_ACCEPT_ENCODING, "");
    set(CURLOPT_BUFFERSIZE, kBuffer);
    set(CURLOPT_ERRORBUFFER, words_);
    if (form) {
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(form->size()));
      set(CURLOPT_POSTFIELDS, form->c_str());
    }
    set(CURLOPT_WRITEFUNCTION, &Exchange::write);
    set(CURLOPT_WRITEDATA, this);
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFOFUNCTION, &Exchange::goOn);
    set(CURLOPT_XFERINFODATA, this);
    header("Expect:");  // the form goes at once
    if (request.mayBeInner && !request.mayBeInner(address)) stayOutside();
  }

  void logIn() {
    if (!request_.token.empty()) header("Authorization: Bearer " + request_.token);
    if (!request_.referer.empty()) set(CURLOPT_REFERER, request_.referer.c_str());
  }

  void run(std::chrono::milliseconds left) {
    const std::chrono::milliseconds silence = request_.silence;
    set(CURLOPT_TIMEOUT_MS, static_cast<long>(std::clamp<std::int64_t>(left.count(), 1, kLongest)));
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(std::min(silence, kToConnect).count()));
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, static_cast<long>(request_.silence.count()));
    set(CURLOPT_HTTPHEADER, headers_.get());
    const CURLcode code = curl_easy_perform(handle_.get());
    if (thrown_) std::rethrow_exception(thrown_);
    if (cancelled_) throw Failure{E_ABORT, L"The request to '" + address_.shown() + L"' was cancelled."};
    if (code != CURLE_OK && isInner_)
      throw Failure{E_ACCESSDENIED, L"'" + address_.shown() +
                                        L"' lies on this machine or in its own network: nothing is fetched "
                                        L"from there for others."};
    if (code != CURLE_OK) {
      throw Failure{code == CURLE_OPERATION_TIMEDOUT ? E_NO_REPLY_IN_TIME : E_FAIL,
                    L"'" + address_.shown() + L"' cannot be reached: " +
                        fromUtf8(*words_ ? words_ : curl_easy_strerror(code))};
    }
  }

  long status() const {
    long status = 0;
    curl_easy_getinfo(handle_.get(), CURLINFO_RESPONSE_CODE, &status);
    return status;
  }
  // Where the server sends the client instead; empty when it does not.
  std::string elsewhere() const { return text(CURLINFO_REDIRECT_URL); }
  std::string contentType() const { return text(CURLINFO_CONTENT_TYPE); }

 private:
  static constexpr std::chrono::milliseconds kToConnect{30000};
  static constexpr long kBuffer = 512 << 10;  // of long answers; each turn may have to wait for the processor
  static constexpr std::int64_t kLongest = std::numeric_limits<std::int32_t>::max();  // that curl takes

  template <class T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(handle_.get(), option, value);
  }
  void header(const std::string& line) {
    headers_.reset(curl_slist_append(headers_.release(), line.c_str()));
  }
  std::string text(CURLINFO what) const {
    const char* found = nullptr;
    curl_easy_getinfo(handle_.get(), what, &found);
    return found ? found : "";
  }

  // The address counts that the name had when it was looked up. A proxy would look it up itself.
  void stayOutside() {
    set(CURLOPT_PROXY, "");
    set(CURLOPT_OPENSOCKETFUNCTION, &Exchange::openOutside);
    set(CURLOPT_OPENSOCKETDATA, this);
  }
  static curl_socket_t openOutside(void* self, curlsocktype, curl_sockaddr* to) {
    const bool isInner = isInnerAddress(to->addr);
    if (isInner) static_cast<Exchange*>(self)->isInner_ = true;
    return isInner ? CURL_SOCKET_BAD : socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol);
  }

  static std::size_t write(char* bytes, std::size_t size, std::size_t count, void* self) {
    auto& exchange = *static_cast<Exchange*>(self);
    try {
      const bool isRedirect = exchange.status() / 100 == 3;  // its page is nobody's
      if (exchange.request_.take && !isRedirect) exchange.request_.take({bytes, size * count});
      return size * count;
    } catch (...) {
      exchange.thrown_ = std::current_exception();
      return 0;
    }
  }
  static int goOn(void* self, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
    auto& exchange = *static_cast<Exchange*>(self);
    exchange.cancelled_ = RunningTracker::isCancelled();
    return exchange.cancelled_;
  }

  const Request& request_;
  const Address& address_;
  std::unique_ptr<CURL, End> handle_;
  std::unique_ptr<curl_slist, End> headers_;
  char words_[CURL_ERROR_SIZE] = "";
  std::exception_ptr thrown_;
  bool cancelled_ = false;
  bool isInner_ = false;  // an address of the host that was not asked
};

// Many servers answer http only to say that they want https: that is the same place, and safer.
bool isMadeSafe(const Address& from, const Address& to) {
  return from.isSameHost(to) && from.scheme == "http" && to.scheme == "https" && from.path == to.path;
}

// Whether what was meant for one address may go to another one. Beside a server may be a stranger's, on
// another port.
bool isSamePlace(const Address& from, const Address& to) {
  return (from.isSameHost(to) && from.scheme == to.scheme && from.port == to.port) || isMadeSafe(from, to);
}

Answer fetchAddress(const Request& request) {
  using Clock = std::chrono::steady_clock;
  const auto end = Clock::now() + request.timeout;
  Address address = request.address;
  std::optional<std::string> form = request.form;
  const bool hasSecrets = request.form || !request.token.empty();
  bool isAsked = true;  // still the server that the request is for
  for (int redirects = 0; redirects <= kMostRedirects; ++redirects) {
    Exchange exchange(request, address, form);
    if (isAsked) exchange.logIn();
    exchange.run(std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()));
    const long status = exchange.status();
    const std::string elsewhere = exchange.elsewhere();
    if (elsewhere.empty()) return {status, exchange.contentType()};

    const Address next = parseAddress(fromUtf8(elsewhere));
    isAsked = isAsked && isSamePlace(address, next);
    if (hasSecrets && !isAsked) {
      throw Failure{E_ACCESSDENIED, L"'" + address.shown() + L"' leads to '" + next.shown() +
                                        L"', which is not given what was meant for the first."};
    }
    const bool isRepeated = status == 307 || status == 308 || (status != 303 && isMadeSafe(address, next));
    if (!isRepeated) form.reset();
    address = next;
  }
  throw Failure{E_FAIL,
                L"'" + request.address.shown() + L"' leads from one address to the next without end."};
}

}  // namespace
}  // namespace qiro::http

extern "C" qiro::http::Client qiroHttpClient() {
  using namespace qiro::http;
  static const CURLcode started = curl_global_init(CURL_GLOBAL_DEFAULT);
  static_cast<void>(started);
  return {fetchAddress, parseAddress};
}
