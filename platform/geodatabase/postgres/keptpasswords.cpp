/*
 * Decides whether a login may use the password that libpq would find for it. The options that
 * libpq fills in are read twice at most, once from the environment and once for a named service,
 * and each time reduced to hosts, addresses and a password. The host of the login is then held
 * against the hosts of whichever of the two the password came from.
 */
#include "platform/geodatabase/postgres/keptpasswords.h"

#include <libpq-fe.h>

#include <algorithm>
#include <memory>
#include <ranges>
#include <string_view>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/os/utf8.h"

namespace qiro::store::postgres {
namespace {

struct KeptPassword {
  std::string hosts, addresses;  // lists with commas; both empty: this machine
  std::string password;
};

// Takes over the options and frees them. An option without a value becomes an empty text, and so
// do all of them if libpq returns null.
KeptPassword keptIn(PQconninfoOption* found) {
  const std::unique_ptr<PQconninfoOption, void (*)(PQconninfoOption*)> options(found, PQconninfoFree);
  const auto valueOf = [&](std::string_view name) {
    for (const PQconninfoOption* each = found; each && each->keyword; ++each)
      if (each->keyword == name && each->val) return std::string(each->val);
    return std::string();
  };
  return {valueOf("host"), valueOf("hostaddr"), valueOf("password")};
}

// What libpq finds for somebody who names this service and nothing else. It tells that only of connections, so
// this is one that cannot begin.
KeptPassword keptForService(const std::string& service) {
  // The impossible `sslmode` makes libpq refuse before it contacts a server, but the options it
  // has gathered can still be read.
  const char* const names[] = {"service", "sslmode", nullptr};
  const char* const values[] = {service.c_str(), "never to be begun", nullptr};
  const std::unique_ptr<PGconn, void (*)(PGconn*)> connection(PQconnectStartParams(names, values, 0),
                                                              PQfinish);
  return keptIn(PQconninfo(connection.get()));
}

// An empty host, a socket path or abstract socket, and the loopback names all count as one host,
// so `localhost` matches `::1`.
bool isThisMachine(std::string_view host) {
  return host.empty() || host.starts_with('/') || host.starts_with('@') || host == "localhost" ||
         host == "127.0.0.1" || host == "::1";
}

bool isFor(const KeptPassword& kept, const std::string& host) {
  if (kept.hosts.empty() && kept.addresses.empty()) return isThisMachine(host);
  const auto names = [&](const std::string& list) {
    return !list.empty() && std::ranges::any_of(std::views::split(list, ','), [&](auto part) {
      const std::string_view each(part.begin(), part.end());
      return equalNoCase(fromUtf8(each), fromUtf8(host)) || (isThisMachine(each) && isThisMachine(host));
    });
  };
  return names(kept.hosts) || names(kept.addresses);
}

}  // namespace

bool mayFindPassword(const ServerLogin& login) {
  const auto named =
      std::ranges::find(login.settings, "service", &std::pair<std::string, std::string>::first);
  const bool hasService = named != login.settings.end();
  const KeptPassword usual = keptIn(PQconndefaults());
  const KeptPassword found = hasService ? keptForService(named->second) : usual;
  // Without this the login would name two servers, and it would be unclear whose password is
  // meant.
  if (hasService && !login.host.empty() && !isFor(found, login.host))
    throw Failure{E_ACCESSDENIED, L"The service '" + fromUtf8(named->second) + L"' is not for the server '" +
                                      fromUtf8(login.host) + L"'. Name only one of them in the connection."};
  // What a service leaves open libpq fills from the environment. The same password in both is
  // therefore held to the environment's host.
  const bool isOfEnvironment = found.password == usual.password;
  // With neither host nor service, libpq goes to its own default server, which is the one its
  // password is kept for.
  if (login.host.empty()) return !hasService || !isOfEnvironment || isFor(usual, found.hosts);
  // With PGHOST `db1`, a login to `db2` without a service compares `db2` with `db1` and gets
  // false.
  return isFor(isOfEnvironment ? usual : found, login.host);
}

}  // namespace qiro::store::postgres
