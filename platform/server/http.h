// One request over the network, and addresses taken apart.
//
//   http::Request request(http::addressOf(L"https://example.org/roads/0"));
//   request.form = "f=json";
//   request.take = [&](std::string_view piece) { reply += piece; };
//   const http::Answer answer = http::fetch(request);
//
// The network's client stands behind a shared library of its own, which is loaded with the first address.
// Addresses are taken apart by the one who asks them: what is checked here is the host that is asked there.
#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace qiro::http {

// Of http or https, without a user and a password in it.
struct Address {
  std::string scheme, host, port;  // small letters; the port is empty when it is the usual one
  std::string path;                // begins with "/"; as it is sent
  std::string query;               // without its "?"

  std::string text() const;
  std::wstring shown() const;  // for messages: without the query, which may hold a secret
  bool isSameHost(const Address& other) const { return host == other.host; }
};

struct Request {
  explicit Request(Address asked) : address(std::move(asked)) {}

  Address address;
  std::optional<std::string> form;  // what is posted; without it the address is read
  std::string token, referer;
  std::chrono::seconds timeout{300};                 // for all of it
  std::chrono::seconds silence{60};                  // the longest time without a byte
  std::function<void(std::string_view piece)> take;  // the body; what it throws ends the request
  // Set where a stranger has named the address: hosts that only this machine can see are asked only where this
  // says so, behind a redirect too.
  std::function<bool(const Address& address)> mayBeInner;
};

struct Answer {
  long status = 0;
  std::string contentType;
};

// Answers also when the server reports an error. Everything else that goes wrong throws a Failure with the
// address: a server that is not there or is silent, a wrong certificate, a connection that is cut, a
// cancelled tool. Redirects are followed; for forms and logins only those that stay on the host and port, or lead
// from http to https at the same path of the host.
Answer fetch(const Request& request);

// Throws a Failure with the text for what is no such address.
Address addressOf(std::wstring_view text);

// A text as part of an address or of a form: "a b/ü" becomes "a%20b%2F%C3%BC".
std::string escaped(std::string_view utf8);

// What that library exports, by name.
struct Client {
  Answer (*fetch)(const Request& request);
  Address (*addressOf)(std::wstring_view text);
};
inline constexpr const char* kGetClient = "qiroHttpClient";

}  // namespace qiro::http
