#include "platform/server/reply.h"

#include "platform/com/answer.h"
#include "platform/server/messageconnection.h"
#include "platform/server/noreply.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

// Codes with which services say, in the text of their answer, that a token is missing or out of date.
constexpr std::wstring_view kTokenCodes[] = {L"498", L"499", L"401", L"403"};

constexpr std::size_t kMostWords = 2000;

// What stands before the server has had no answer from it, which may still do what it was asked.
bool isFromGateway(long status) { return status == 502 || status == 504; }

bool isAboutLogin(long status, IJSONObject* reply) {
  const std::wstring code = textIn(objectIn(reply, L"error").get(), L"code");
  for (const std::wstring_view each : kTokenCodes) {
    if (code == each) return true;
  }
  return status == 401 || status == 403;
}

ComPtr<IJSONObject> jsonOrNone(const http::Address& address, std::string text, std::string_view unread = {}) {
  try {
    return parseJson(std::move(text), unread);
  } catch (const Failure& failure) {
    if (failure.code == E_OUTOFMEMORY) refuseLength(address);
    return nullptr;
  }
}

}  // namespace

void refuseLength(const http::Address& address) {
  throw Failure{E_REPLY_TOO_LONG, L"'" + address.shown() + L"' answers with more than can be read."};
}

std::wstring errorIn(IJSONObject* reply) {
  if (!hasValue(reply, L"error")) return L"";
  const auto error = objectIn(reply, L"error");
  std::wstring words = error ? textIn(error.get(), L"message") : textIn(reply, L"error");
  const auto details = arrayIn(error.get(), L"details");
  std::int32_t count = 0;
  if (details) details->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString detail;
    if (FAILED(details->GetText(i, detail.out(), nullptr)) || detail.IsEmpty() || detail == words.c_str())
      continue;
    words += (words.empty() ? L"" : L" ") + std::wstring(detail.view());
  }
  if (words.size() > kMostWords) words.resize(kMostWords);  // it is to be read by people
  return words.empty() ? L"The server gives no reason." : words;
}

namespace {

void refuse(const http::Address& address, const http::Answer& answer, IJSONObject* reply) {
  const bool reportsError = hasValue(reply, L"error") && !hasMember(reply, L"success");
  if (answer.status < 400 && !reportsError) return;
  const std::wstring words = errorIn(reply);
  throw Failure{isAboutLogin(answer.status, reply) ? E_LOGIN_REFUSED
                : isFromGateway(answer.status)     ? E_NO_REPLY_IN_TIME
                                                   : E_FAIL,
                L"'" + address.shown() + L"' " +
                    (words.empty() ? L"answers with the status " + std::to_wstring(answer.status) + L"."
                                   : L"reports an error: " + words)};
}

}  // namespace

void refuseError(const http::Address& address, const http::Answer& answer, const std::string& text) {
  const bool mayBeJson = answer.status >= 400 || answer.contentType.find("json") != std::string::npos;
  refuse(address, answer, mayBeJson ? jsonOrNone(address, text).get() : nullptr);
}

ComPtr<IJSONObject> readReply(const http::Address& address, const http::Answer& answer, std::string text,
                              std::int32_t flags) {
  const auto reply = jsonOrNone(address, std::move(text),
                                flags & kManyRows  ? "features"
                                : flags & kManyIds ? "objectIds"
                                                   : "");
  if (!reply || !(flags & kWholeReply)) refuse(address, answer, reply.get());
  if (!reply) throw Failure{E_FAIL, L"'" + address.shown() + L"' does not answer with JSON."};
  return reply;
}

}  // namespace qiro
