/*
 * Sends requests to servers and hands back their reply as JSON or writes it to a file. SendRequest
 * and Download both start with requestTo, which decides whether the login goes along, then let the
 * pieces of the reply flow into `take`, where the size is limited, and judge the answer
 * afterwards. Both fetch inside withoutToken, so that failures do not carry the token outside. The
 * login is read from the property set anew for each request, so a change in the set counts from
 * the next one on.
 */
#include "platform/server/messageconnection.h"

#include <algorithm>
#include <atomic>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/os/newfile.h"
#include "platform/os/utf8.h"
#include "platform/server/http.h"
#include "platform/server/reply.h"
#include "platform/text/property.h"

namespace qiro {
namespace {

// 134217728 bytes, for replies held in memory; downloads have limits_.mostBytes instead.
constexpr std::size_t kMostReply = 128 << 20;
constexpr std::size_t kMostErrorText = 64 << 10;

// A login may come from a client: it must not end its line and begin another one of the request.
std::string loginPart(IPropertySet* properties, const wchar_t* name) {
  std::string text = toUtf8(textIn(properties, name).view());
  // Refuses the bytes 0 to 31. Where char is signed, the bytes of letters beyond ASCII are
  // negative, and the test for 0 lets them pass.
  if (std::ranges::any_of(text, [](char c) { return c >= 0 && c < ' '; }))
    throw Failure{E_INVALIDARG, L"The login of the connection has signs in it that none has."};
  return text;
}

// Joins the parameters as f=json&ids=7, with names and values escaped. Null or empty parameters
// give an empty form.
std::string formOf(IRESTParameters* parameters) {
  std::string form;
  std::int32_t count = 0;
  if (parameters) check(parameters->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString name, value;
    check(parameters->GetParameter(i, name.out(), value.out()));
    form += (form.empty() ? "" : "&") + http::escaped(toUtf8(name.view())) + "=" +
            http::escaped(toUtf8(value.view()));
  }
  return form;
}

// Servers may repeat a token in the words of an error.
template <class Steps>
void withoutToken(const std::string& token, Steps&& steps) {
  try {
    steps();
  } catch (Failure& failure) {
    String words(failure.words);
    if (!token.empty()) words.Replace(fromUtf8(token), L"…");
    failure.words = words.str();
    throw;
  }
}

class MessageConnection final : public Object<IMessageConnection> {
 public:
  HRESULT get_Properties(IPropertySet** properties) override { return properties_.copyTo(properties); }
  HRESULT putref_Properties(IPropertySet* properties) override { return properties_ = properties, S_OK; }
  HRESULT get_Timeout(std::int32_t* seconds) override { return answerValue(seconds_, seconds); }
  HRESULT put_Timeout(std::int32_t seconds) override {
    if (seconds <= 0) return reportError(E_INVALIDARG, L"A request needs at least a second.");
    return seconds_ = seconds, S_OK;
  }

  HRESULT RewriteUrl(const wchar_t* url, BSTR* rewritten) override {
    if (!url || !rewritten) return E_POINTER;
    *rewritten = nullptr;
    return answer([&] {
      std::string text = http::addressOf(url).text();
      while (text.ends_with('/')) text.pop_back();  // operations are appended with theirs
      // The text is compared after its slashes at the end are gone, so an address that differs
      // only by them counts as rewritten.
      return answerText(fromUtf8(text) == url ? L"" : fromUtf8(text), rewritten);
    });
  }
  HRESULT put_ServerUrl(const wchar_t* url) override {
    return answer([&] {
      server_.reset();
      if (url && *url) server_ = http::addressOf(url);
    });
  }

  HRESULT SendRequest(const wchar_t* url, std::int32_t flags, IRESTParameters* parameters,
                      IJSONObject** reply) override {
    if (!url || !reply) return E_POINTER;
    *reply = nullptr;
    return answer([&] {
      http::Request request = requestTo(url);
      request.form = formOf(parameters);
      std::string text;
      text.reserve(longest_);  // batches of rows are about as long as those before them
      // The function refers to `request` and `text` on this stack, so neither may move while the
      // fetch runs.
      request.take = [&](std::string_view piece) {
        // Checked before the piece is added, so `text` does not grow beyond the limit.
        if (text.size() + piece.size() > kMostReply) refuseLength(request.address);
        text += piece;
      };
      withoutToken(request.token, [&] {
        const http::Answer answered = http::fetch(request);
        // The length must be taken before `text` is moved away in the next step. It only guides
        // the reserve of later requests.
        longest_ = std::max(longest_.load(), text.size());
        check(readReply(request.address, answered, std::move(text), flags).copyTo(reply));
      });
    });
  }

  HRESULT Download(const wchar_t* url, const wchar_t* path) override {
    if (!url || !path) return E_POINTER;
    return answer([&] {
      http::Request request = requestTo(url);
      // The new file counts only after finish() below. Every failure before it, a refused size or
      // an error in the reply, leaves by an exception and skips that step.
      NewFile file(path);
      std::uint64_t size = 0;
      request.mayBeInner = limits_.mayBeInner;
      request.take = [&](std::string_view piece) {
        // The size includes the piece at hand, which is not written if it goes too far. Exactly
        // mostBytes is still allowed.
        if ((size += piece.size()) > limits_.mostBytes) refuseSize(request.address);
        file.write(piece);
      };
      withoutToken(request.token, [&] {
        const http::Answer answered = http::fetch(request);
        // An error may arrive as the content of the file, so its first 65536 bytes are looked at
        // before the file is finished.
        refuseError(request.address, answered, file.beginning(kMostErrorText));
      });
      file.finish();
    });
  }

  HRESULT LimitDownloads(const DownloadLimits& limits) override { return limits_ = limits, S_OK; }

  HRESULT putref_Login(IUnknown* login) override {
    if (!login) return E_POINTER;
    // A property set changes the login alone and leaves the server as it was. Another connection
    // hands over its server as well, so its login stays bound to the same host.
    if (const auto properties = query<IPropertySet>(login)) return properties_ = properties, S_OK;
    const auto* const other = dynamic_cast<MessageConnection*>(login);
    if (!other) return E_INVALIDARG;
    properties_ = other->properties_, server_ = other->server_;
    return S_OK;
  }

 private:
  [[noreturn]] void refuseSize(const http::Address& address) const {
    // The limit is told in whole MB: 52428800 bytes read as 50.
    throw Failure{E_REPLY_TOO_LONG, L"The file at '" + address.shown() + L"' is larger than " +
                                        std::to_wstring(limits_.mostBytes >> 20) +
                                        L" MB, the most that is fetched."};
  }
  http::Request requestTo(const wchar_t* url) const {
    http::Request request(http::addressOf(url));
    request.timeout = std::chrono::seconds(seconds_);
    // For another host than the login's the request goes out without token and referer, but with
    // the timeout.
    if (server_ && !server_->isSameHost(request.address)) return request;
    request.token = loginPart(properties_.get(), L"externalToken");
    request.referer = loginPart(properties_.get(), L"externalReferer");
    return request;
  }

  ComPtr<IPropertySet> properties_;
  std::int32_t seconds_ = 300;
  std::atomic<std::size_t> longest_ = 0;  // reply so far
  std::optional<http::Address> server_;
  DownloadLimits limits_;
};
const ClassRegistration registration =
    registerClass<MessageConnection>(CLSID_MessageConnection, L"qiro.MessageConnection");

}  // namespace
}  // namespace qiro
