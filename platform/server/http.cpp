/*
 * Passes requests and addresses on to the client in a shared library, which is loaded on first
 * use, and itself only puts addresses together and escapes text.
 */
#include "platform/server/http.h"

#include "platform/com/answer.h"
#include "platform/os/module.h"
#include "platform/os/utf8.h"

namespace qiro::http {
namespace {

// Loaded once for the whole process. If loading throws, the static stays unset and the next call
// tries again.
const Client& client() {
  static const Client loaded = [] {
    std::wstring reason;
    const auto get = reinterpret_cast<Client (*)()>(functionBeside(L"serverclient.so", kGetClient, reason));
    if (!get) throw Failure{TYPE_E_CANTLOADLIBRARY, L"No server can be asked: " + reason};
    return get();
  }();
  return loaded;
}

}  // namespace

std::string Address::text() const {
  return scheme + "://" + host + (port.empty() ? "" : ":" + port) + path + (query.empty() ? "" : "?" + query);
}
std::wstring Address::shown() const {
  return fromUtf8(scheme + "://" + host + (port.empty() ? "" : ":" + port) + path);
}

Answer fetch(const Request& request) { return client().fetch(request); }
Address addressOf(std::wstring_view text) { return client().addressOf(text); }

std::string escaped(std::string_view utf8) {
  constexpr char kDigits[] = "0123456789ABCDEF";
  std::string result;
  for (const char c : utf8) {
    // Unsigned, as bytes above 127 could be negative as char and give a wrong index below.
    const auto byte = static_cast<unsigned char>(c);
    const bool plain = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z') ||
                       c == '-' || c == '.' || c == '_' || c == '~';
    if (plain) {
      result += c;
    } else {
      result += '%';
      // High half first: "/" is 0x2F, so 2 and 15 give "%2F".
      result += kDigits[byte >> 4];
      result += kDigits[byte & 15];
    }
  }
  return result;
}

}  // namespace qiro::http
