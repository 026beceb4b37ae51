/*
 * Goes through a message line by line and, where one holds "PASSWORD=", cuts out the quoted
 * stretch around it and puts only the server's name there. Without quotes the whole line is
 * replaced. Other lines pass unchanged, and line feeds stay where they were.
 */
#include "platform/text/withoutpasswords.h"

#include <algorithm>

#include "platform/base/characters.h"

namespace qiro {
namespace {

std::size_t findNoCase(std::wstring_view text, std::wstring_view wanted) {
  const auto found = std::search(text.begin(), text.end(), wanted.begin(), wanted.end(), sameNoCase);
  return found == text.end() ? std::wstring_view::npos : static_cast<std::size_t>(found - text.begin());
}

std::wstring_view serverIn(std::wstring_view connection) {
  constexpr std::wstring_view key = L"SERVER=";
  const std::size_t at = findNoCase(connection, key);
  if (at == std::wstring_view::npos) return L"a server";
  const std::wstring_view value = connection.substr(at + key.size());
  return value.substr(0, value.find(L';'));
}

// Nobody knows where a password ends: all goes up to the last quote.
std::wstring lineWithout(std::wstring_view line) {
  const std::size_t at = findNoCase(line, L"PASSWORD=");
  if (at == std::wstring_view::npos) return std::wstring(line);
  const std::size_t quote = line.substr(0, at).rfind(L'\'');
  const std::size_t start = quote == std::wstring_view::npos ? 0 : quote + 1;
  const std::size_t last = line.rfind(L'\'');
  // A last quote before the password is the opening one without a partner: all up to the end of
  // the line goes then.
  const std::size_t end = last == std::wstring_view::npos || last < at ? line.size() : last;
  return std::wstring(line.substr(0, start)) + std::wstring(serverIn(line.substr(start, end - start))) +
         std::wstring(line.substr(end));
}

}  // namespace

std::wstring withoutPasswords(std::wstring_view message) {
  std::wstring result;
  while (!message.empty()) {
    const std::size_t end = std::min(message.find(L'\n'), message.size());
    result += lineWithout(message.substr(0, end));
    if (end < message.size()) result += L'\n';
    // The last line may have no line feed; `end + 1` would then reach past the end, which
    // remove_prefix does not allow.
    message.remove_prefix(std::min(end + 1, message.size()));
  }
  return result;
}

}  // namespace qiro
