#include "platform/text/addresssecrets.h"

#include <algorithm>
#include <string>

namespace qiro {
namespace {

constexpr std::wstring_view kScheme = L"://";

// "access_token=abc". What a script fills in later is none: "token={}", "token=%s", "token=".
bool isSecret(std::wstring_view part) {
  const std::size_t sign = part.find(L'=');
  if (sign == part.npos || sign + 1 == part.size() || part[sign + 1] == L'{' || part[sign + 1] == L'%')
    return false;
  const String name(part.substr(0, sign));
  return std::ranges::any_of(std::initializer_list<const wchar_t*>{L"token", L"password", L"pwd", L"apikey"},
                             [&](const wchar_t* word) { return name.EndsWithNoCase(word); });
}

// "anna:secret@host/…" from behind the scheme on.
std::wstring withoutLogin(std::wstring_view address) {
  const std::wstring_view host = address.substr(0, address.find_first_of(L"/?#"));
  const std::size_t login = host.rfind(L'@'), colon = host.find(L':');
  if (login == host.npos || colon > login) return std::wstring(address);
  return std::wstring(address.substr(0, colon)).append(address.substr(login));
}

// What parts the parts of a query, or one address of a list from the next.
std::wstring_view signAt(std::wstring_view address, std::size_t at) {
  constexpr std::wstring_view escaped = L"&amp;";
  return address.substr(at, address.substr(at).starts_with(escaped) ? escaped.size() : 1);
}

std::wstring withoutSecretParts(const std::wstring& address) {
  const std::wstring_view all = address;
  const std::size_t question = all.find(L'?'), end = std::min(all.find(L'#'), all.size());
  if (question >= end) return address;
  std::wstring kept;
  bool isCut = false;
  for (std::size_t at = question + 1; at < end;) {
    const std::size_t behind = std::min(all.find_first_of(L"&;", at), end);
    const std::wstring_view part = all.substr(at, behind - at);
    const std::wstring_view sign = behind < end ? signAt(all, behind) : std::wstring_view();
    at = behind + std::max<std::size_t>(sign.size(), 1);
    if (!isSecret(part)) {
      kept.append(part).append(sign);
      continue;
    }
    isCut = true;
    if (sign.starts_with(L'&')) continue;
    while (kept.ends_with(L'&') || kept.ends_with(L"&amp;")) kept.resize(kept.rfind(L'&'));
    kept.append(sign);
  }
  if (!isCut) return address;
  const bool hasParts = !kept.empty() && kept.front() != L';';
  return address.substr(0, question + hasParts) + kept + address.substr(end);
}

}  // namespace

String withoutSecrets(const String& text, const std::function<void(const String& address)>& onCut) {
  const std::wstring_view all = text.view();
  std::wstring result;
  std::size_t done = 0;
  for (std::size_t at = all.find(kScheme); at != all.npos; at = all.find(kScheme, done)) {
    const std::size_t begin = at + kScheme.size();
    const std::size_t end =
        std::min({all.find_first_of(L"\"'<> \t\r\n\\`", begin), all.find(kScheme, begin), all.size()});
    const std::wstring address(all.substr(begin, end - begin));
    const std::wstring now = withoutSecretParts(withoutLogin(address));
    result.append(all.substr(done, begin - done)).append(now);
    done = end;
    if (now != address) onCut(String(now));
  }
  return done == 0 ? text : String(result.append(all.substr(done)));
}

}  // namespace qiro
