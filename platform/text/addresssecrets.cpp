#include "platform/text/addresssecrets.h"

#include <algorithm>
#include <cwctype>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/characters.h"

namespace qiro {
namespace {

constexpr std::wstring_view kSecrets[] = {L"token",   L"password", L"passwd", L"pwd",  L"apikey",
                                          L"api_key", L"api-key",  L"secret", L"_pass"};
constexpr std::wstring_view kOthers[] = {L"pagetoken",        L"page_token",        L"resumptiontoken",
                                         L"resumption_token", L"continuationtoken", L"continuation_token"};

constexpr std::size_t kNone = std::wstring_view::npos;
constexpr std::wstring_view kScheme = L"://", kEnds = L"\"'<> \t\r\n\\`";

struct Range {
  std::size_t begin = kNone, end = kNone;
};

bool endsWithNoCase(std::wstring_view text, std::wstring_view end) {
  return text.size() >= end.size() && equalNoCase(text.substr(text.size() - end.size()), end);
}

// The length of that of the signs which stands there; 0 for none.
std::size_t signAt(std::wstring_view text, std::size_t at, std::initializer_list<std::wstring_view> signs) {
  for (const std::wstring_view sign : signs)
    if (equalNoCase(text.substr(std::min(at, text.size()), sign.size()), sign)) return sign.size();
  return 0;
}
// Addresses stand in pages and in other texts, and in other addresses. Each of these has its own signs.
std::size_t joinAt(std::wstring_view text, std::size_t at) {
  return signAt(text, at, {L"&amp;", L"&#38;", L"&", L"\\u0026", L"%26"});
}
std::size_t beginAt(std::wstring_view text, std::size_t at) {
  const bool isInWord = at > 0 && kEnds.find(text[at - 1]) == kNone;  // "#token=1" may begin a remark
  const std::size_t sign = isInWord ? signAt(text, at, {L"#", L"%23"}) : 0;
  return sign ? sign : std::max(joinAt(text, at), signAt(text, at, {L"?", L"%3F"}));
}

bool isHex(wchar_t c) { return c < 0x80 && std::iswxdigit(static_cast<std::wint_t>(c)); }

// What a script or a reader fills in is none: "{}", "%s", "$token", "<token>", "your_token", "TOKEN".
bool isSecret(std::wstring_view value, std::wstring_view name) {
  if (value.empty() || equalNoCase(value, name) || equalNoCase(value.substr(0, 4), L"your")) return false;
  if (value[0] == L'%') return value.size() > 2 && isHex(value[1]) && isHex(value[2]);
  return std::iswalnum(static_cast<std::wint_t>(value[0])) ||
         std::wstring_view(L"-_~+/=!@").find(value[0]) != kNone;
}

// Of "access_token=abc" at this place; none for any other part.
std::size_t endOfSecret(std::wstring_view text, std::size_t at) {
  std::size_t end = at;
  while (end < text.size() && (std::iswalnum(static_cast<std::wint_t>(text[end])) || text[end] == L'_' ||
                               text[end] == L'-' || text[end] == L'.'))
    ++end;
  const std::wstring_view name = text.substr(at, end - at);
  const std::size_t sign = signAt(text, end, {L"=", L"%3D", L"\\u003d"});
  if (!sign || !isSecretName(name)) return kNone;
  const std::size_t begin = end + sign;
  end = std::min(text.find_first_of(L"&;#\"'<> \t\r\n\\`", begin), text.size());
  if (text[begin - sign] == L'%') end = std::min(end, text.find(L"%26", begin));
  return isSecret(text.substr(begin, end - begin), name) ? end : kNone;
}

// ":secret" of "anna:secret@host/…", which begins there.
Range passwordAt(std::wstring_view text, std::size_t at) {
  const std::wstring_view rest = text.substr(at),
                          host = rest.substr(0, rest.find_first_of(L"/?#\"'<> \t\r\n\\`"));
  const std::size_t login = host.rfind(L'@'), colon = host.find(L':');
  if (login == kNone || colon > login || !isSecret(host.substr(colon + 1, login - colon - 1), L"password"))
    return {};
  return {at + colon, at + login};
}

// All secret parts that follow each other there, with the signs that they need no more.
Range partsAt(std::wstring_view text, std::size_t at, std::size_t sign) {
  std::size_t next = at + sign;
  while (true) {
    const std::size_t end = endOfSecret(text, next);
    if (end == kNone) return next == at + sign ? Range() : Range{at + sign, next};
    const std::size_t join = joinAt(text, end);
    if (!join) return {at, end};
    next = end + join;
  }
}

std::vector<Range> secretsIn(std::wstring_view text) {
  std::vector<Range> found;
  for (std::size_t at = 0; (at = text.find_first_of(L":?#&\\%", at)) != kNone;) {
    const std::size_t scheme = signAt(text, at, {kScheme}), sign = scheme ? 0 : beginAt(text, at);
    const Range secret = scheme ? passwordAt(text, at + scheme) : sign ? partsAt(text, at, sign) : Range();
    if (secret.end != kNone) found.push_back(secret);
    at = secret.end != kNone ? secret.end : at + std::max<std::size_t>(scheme + sign, 1);
  }
  return found;
}

// The address around a place in a text, from behind its scheme on.
Range addressAround(std::wstring_view text, std::size_t at) {
  constexpr std::size_t kLongest = 2000;
  const std::size_t first = at > kLongest ? at - kLongest : 0;
  const std::wstring_view before = text.substr(first, at - first);
  const std::size_t line = before.find_last_of(L"\r\n"), scheme = before.rfind(kScheme);
  const bool hasScheme = scheme != kNone && (line == kNone || line < scheme);
  const std::size_t word = before.find_last_of(kEnds);
  const std::size_t begin = hasScheme ? scheme + kScheme.size() : word == kNone ? 0 : word + 1;
  return {first + begin, std::min(text.find_first_of(L";\"'<> \t\r\n\\`", at), text.size())};
}

}  // namespace

SecretNames secretNames() { return {kSecrets, kOthers}; }

bool isSecretName(std::wstring_view name) {
  const auto ends = [&](std::wstring_view end) { return endsWithNoCase(name, end); };
  return std::ranges::any_of(kSecrets, ends) && std::ranges::none_of(kOthers, ends);
}

String withoutSecrets(const String& text, const std::function<void(const String& address)>& onCut) {
  const std::wstring_view all = text.view();
  const std::vector<Range> secrets = secretsIn(all);
  if (secrets.empty()) return text;
  std::wstring result;
  std::vector<std::size_t> cuts;
  std::size_t done = 0;
  for (const Range& secret : secrets) {
    result.append(all.substr(done, secret.begin - done));
    cuts.push_back(result.size());
    done = secret.end;
  }
  result.append(all.substr(done));
  std::size_t told = kNone;
  for (const std::size_t cut : cuts) {
    const Range address = addressAround(result, cut);
    if (std::exchange(told, address.begin) != address.begin)
      onCut(String(std::wstring_view(result).substr(address.begin, address.end - address.begin)));
  }
  return String(result);
}

}  // namespace qiro
