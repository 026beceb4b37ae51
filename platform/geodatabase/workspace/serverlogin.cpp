/*
 * Turns the properties of a connection into the login that a server store is opened with. loginOf
 * first refuses what the geodatabase cannot offer and texts with a password in them, then fills
 * one ServerLogin step by step: host and port, database, user, settings. Nothing is connected
 * here; what is wrong is thrown as a Failure with words for the user. Settings pass only if their
 * names are on a list, since they go on to libpq.
 */
#include "platform/geodatabase/workspace/serverlogin.h"

#include <algorithm>
#include <filesystem>

#include "platform/base/characters.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

constexpr HRESULT E_UNKNOWN_LOGIN = static_cast<HRESULT>(0x80040268);
constexpr std::wstring_view kKind = L"postgresql";
constexpr std::wstring_view kDirect = L"pld:";

// Settings of libpq that only say how the server proves who it is.
constexpr std::string_view kSettings[] = {"sslmode", "sslrootcert", "sslcrl", "gssencmode", "krbsrvname"};

// How we prove who we are is the user's own to say: a connection may be a stranger's, and libpq takes a key for
// the name of a program library.
constexpr std::string_view kUsersOwn[] = {"sslkey", "sslcert"};

// In which the dates of columns that know their zone are read; without it the database's own counts.
constexpr std::string_view kTimeZone = "timezone";

std::string utf8Part(IPropertySet& connection, const wchar_t* name) {
  return toUtf8(connectionPart(connection, name));
}

void requireKind(std::wstring_view kind) {
  if (!equalNoCase(kind, kKind))
    throw Failure{E_INVALIDARG, L"Databases of the kind '" + std::wstring(kind) + L"' cannot be opened."};
}

// An empty part passes. Others are refused and not passed over, or the user would see the present
// data and take it for the version, branch or moment he asked for.
void requireDefaultVersion(IPropertySet& connection) {
  const std::wstring version = connectionPart(connection, L"VERSION");
  if (!version.empty() && !equalNoCase(version, kDefaultVersion)) {
    throw Failure{E_INVALIDARG, L"The geodatabase has no version '" + version + L"'; its only one is '" +
                                    kDefaultVersion + L"'."};
  }
  const std::wstring branch = connectionPart(connection, L"BRANCH");
  if (!branch.empty()) throw Failure{E_INVALIDARG, L"The geodatabase has no branch '" + branch + L"'."};
  for (const wchar_t* const marker : {L"HISTORICAL_NAME", L"HISTORICAL_TIMESTAMP"}) {
    const std::wstring value = connectionPart(connection, marker);
    if (!value.empty())
      throw Failure{E_INVALIDARG, L"The geodatabase keeps no history; there is no marker '" + value + L"'."};
  }
}

// "anna:secret@host" and "host password=secret": such a text would be repeated in messages, and kept as it
// is.
void refuseHiddenPassword(IPropertySet& connection) {
  for (const wchar_t* const name : {L"SERVER", L"DATABASE", L"INSTANCE", L"DB_CONNECTION_PROPERTIES"}) {
    String text(connectionPart(connection, name).c_str());
    // Blanks go, so that "password = x" is found as well.
    text.Replace(L" ", L"");
    text.Replace(L"://", L"");
    const std::int32_t colon = text.Find(L':');
    const bool hasLogin = colon >= 0 && text.Find(L'@', colon) >= 0;
    if (hasLogin || text.FindNoCase(L"password=") >= 0 || text.FindNoCase(L"pwd=") >= 0)
      throw Failure{E_INVALIDARG, L"The " + std::wstring(name) +
                                      L" of a connection has a password in it. It belongs to PASSWORD."};
  }
}

// "HOST,PORT". A plain instance is a port, or the name of a service that says nothing here.
void readHost(IPropertySet& connection, store::ServerLogin& login) {
  // For the place, DB_CONNECTION_PROPERTIES goes before an instance with "pld:", and that before
  // SERVER. For the port, PORT goes before the number after the comma, and that before a plain
  // instance.
  std::wstring place = connectionPart(connection, L"SERVER");
  const std::wstring client = connectionPart(connection, L"DBCLIENT");
  const std::wstring properties = connectionPart(connection, L"DB_CONNECTION_PROPERTIES");
  const std::wstring instance = connectionPart(connection, L"INSTANCE");
  if (!client.empty()) requireKind(client);
  if (!properties.empty()) {
    place = properties;
  } else if (equalNoCase(std::wstring_view(instance).substr(0, kDirect.size()), kDirect)) {
    // "pld:postgresql:db1,5433" leaves "postgresql:db1,5433": the kind is tested and the place
    // becomes "db1,5433", so host db1 and port 5433. Without a second colon the whole rest is the
    // kind, and SERVER stays the place.
    const std::wstring_view rest = std::wstring_view(instance).substr(kDirect.size());
    const std::size_t colon = rest.find(L':');
    requireKind(rest.substr(0, colon));
    if (colon != std::wstring_view::npos) place = rest.substr(colon + 1);
  } else if (!instance.empty() && instance.find_first_not_of(L"0123456789") == std::wstring::npos) {
    login.port = toUtf8(instance);
  }
  const std::size_t comma = place.find(L',');
  login.host = toUtf8(place.substr(0, comma));
  if (comma != std::wstring::npos) login.port = toUtf8(place.substr(comma + 1));
  if (const std::string port = utf8Part(connection, L"PORT"); !port.empty()) login.port = port;
  // Can be set by this property alone: requireSetting refuses "service" in ENVIRONMENT.
  if (const std::string service = utf8Part(connection, L"SERVICE"); !service.empty())
    login.settings.emplace_back("service", service);
}

void readUser(IPropertySet& connection, store::ServerLogin& login) {
  const std::wstring mode = connectionPart(connection, L"AUTHENTICATION_MODE");
  // User and password stay empty here, even if the connection names them. An empty mode counts as
  // DBMS.
  if (equalNoCase(mode, L"OSA")) return;  // the system's user
  if (!mode.empty() && !equalNoCase(mode, L"DBMS"))
    throw Failure{E_UNKNOWN_LOGIN, L"There is no way to log in called '" + mode + L"'."};
  login.user = utf8Part(connection, L"USER");
  login.password = toUtf8(connectionPassword(connection));
}

// Options of the server: a value that is more than a name of a zone could set others.
std::pair<std::string, std::string> zoneSetting(const std::string& zone) {
  constexpr const char* kSigns = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789/_+-";
  // "Europe/Berlin" and "Etc/GMT+1" pass. A blank does not, as another "-c" could follow it. An
  // empty text has no wrong sign, so it needs the test of its own below.
  const bool isName = zone.find_first_not_of(kSigns) == std::string::npos;
  if (!isName || zone.empty())
    throw Failure{E_INVALIDARG, L"'" + fromUtf8(zone) + L"' is no name of a time zone."};
  return {"options", "-c TimeZone=" + zone};
}

void requireSetting(const std::string& name) {
  // Tested before the list, which lacks these names too, so that the user reads where his key
  // belongs. Names are compared exactly: "SSLMODE" is not found.
  if (std::ranges::find(kUsersOwn, name) != std::end(kUsersOwn)) {
    throw Failure{E_INVALIDARG, L"A connection cannot say '" + fromUtf8(name) +
                                    L"'. The user's own certificate and key lie in the folder .postgresql of "
                                    L"his home, or PGSSLCERT and PGSSLKEY name them."};
  }
  if (name != kTimeZone && std::ranges::find(kSettings, name) == std::end(kSettings))
    throw Failure{E_INVALIDARG, L"A connection has no setting '" + fromUtf8(name) + L"'."};
}

// Reading one would never end, and libpq does not stop at any time-out there.
void refusePipe(const std::string& certificates) {
  // With an error code a missing file does not throw; it counts as no pipe and is left to libpq.
  // Links are followed, so one that leads to a pipe is refused.
  std::error_code none;
  if (std::filesystem::is_fifo(certificates, none))
    throw Failure{E_INVALIDARG, L"'" + fromUtf8(certificates) + L"' is no file of certificates."};
}

void readSettings(IPropertySet& connection, store::ServerLogin& login) {
  const std::string text = utf8Part(connection, L"ENVIRONMENT");
  constexpr const char* blanks = " \t\r\n";
  // In "sslmode=require timezone='Europe/Berlin'" the first name ends at 7 and its value at 15.
  // The second starts at 16, its quoted value runs from 26 to 39, and at becomes 40, the end. A
  // name given twice is kept twice, in order.
  for (std::size_t at = text.find_first_not_of(blanks); at != std::string::npos;
       at = text.find_first_not_of(blanks, at)) {
    // The name ends at a blank too, so "sslmode = require" is refused as having no value. With
    // neither sign nor blank, min turns npos into the size.
    const std::size_t sign = std::min(text.find_first_of("= \t\r\n", at), text.size());
    const std::string name = text.substr(at, sign - at);
    requireSetting(name);
    if (sign == text.size() || text[sign] != '=')
      throw Failure{E_INVALIDARG, L"The setting '" + fromUtf8(name) + L"' of a connection has no value."};
    const char quote = sign + 1 < text.size() ? text[sign + 1] : '\0';
    const bool isQuoted = quote == '\'' || quote == '"';
    // One further when a quote opens the value; a quoted value may contain blanks.
    const std::size_t start = sign + 1 + isQuoted;
    // Without a closing quote the value runs to the end of the text.
    const std::size_t end =
        std::min(isQuoted ? text.find(quote, start) : text.find_first_of(blanks, start), text.size());
    const std::string value = text.substr(start, end - start);
    if (name == "sslrootcert" || name == "sslcrl") refusePipe(value);
    // The time zone is no setting of libpq's own, so it travels inside "options".
    login.settings.push_back(name == kTimeZone ? zoneSetting(value) : std::pair(name, value));
    at = std::min(end + isQuoted, text.size());
  }
}

}  // namespace

store::ServerLogin loginOf(IPropertySet& connection) {
  requireDefaultVersion(connection);
  // Before readHost, whose messages can repeat parts of these texts.
  refuseHiddenPassword(connection);
  store::ServerLogin login;
  readHost(connection, login);
  login.database = utf8Part(connection, L"DATABASE");
  readUser(connection, login);
  readSettings(connection, login);
  return login;
}

}  // namespace qiro
