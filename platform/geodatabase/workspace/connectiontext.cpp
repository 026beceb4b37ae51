/*
 * Turns connection properties into text of the form NAME=value and back, and makes copies of them
 * for storing or handing on. A password leaves as ENCRYPTED_PASSWORD in the text and comes back
 * under PASSWORD, still encrypted, until connectionPassword decrypts it. Encrypting and decrypting
 * both pass the text of connectionPlace, so a stored password belongs to the server and user it
 * was stored for. Values are read through valueOf, which unwraps protected ones.
 */
#include "platform/geodatabase/connectiontext.h"

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/store/celldate.h"
#include "platform/objects/encrypt.h"
#include "platform/os/utf8.h"
#include "platform/text/property.h"

namespace qiro {
namespace {

constexpr const wchar_t* kPassword = L"PASSWORD";
constexpr const wchar_t* kEncryptedPassword = L"ENCRYPTED_PASSWORD";
constexpr const wchar_t* kTimestamp = L"HISTORICAL_TIMESTAMP";
// Names and order both shape the text of connectionPlace. A change here makes passwords stored
// before unreadable, and also changes which connections isSameConnection takes for one.
constexpr const wchar_t* kPlaceParts[] = {
    L"SERVER",   L"PORT", L"INSTANCE", L"DBCLIENT", L"DB_CONNECTION_PROPERTIES", L"SERVICE",
    L"DATABASE", L"USER", L"URL",      L"MACHINE"};  // the last two lead to servers of services
constexpr std::wstring_view kBlanks = L" \t\r\n";

std::wstring_view trimmed(std::wstring_view text) {
  const std::size_t first = text.find_first_not_of(kBlanks);
  if (first == std::wstring_view::npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

// With quotes where the value alone would be read otherwise.
std::wstring writtenValue(const std::wstring& value) {
  // Blanks at the ends, separators and quotes would be lost or misread by takeValue. Quotes inside
  // are doubled: a;"b" is written as "a;""b""".
  if (trimmed(value) == value && value.find_first_of(L";\"\n") == std::wstring::npos) return value;
  std::wstring result = L"\"";
  for (const wchar_t c : value) result += c == L'"' ? std::wstring(2, c) : std::wstring(1, c);
  return result + L"\"";
}

// Takes a value off the front of the text, with the separator behind it.
std::wstring takeValue(std::wstring_view& text) {
  std::wstring value;
  // Line ends are not skipped here, since they separate: in "A=", line end, "B=1" the value of A
  // is empty, and skipping would make it "B=1".
  text.remove_prefix(std::min(text.find_first_not_of(L" \t"), text.size()));
  if (text.starts_with(L'"')) {
    for (text.remove_prefix(1); !text.empty(); text.remove_prefix(1)) {
      if (text.front() == L'"') {
        text.remove_prefix(1);
        // A second quote right behind the first stands for one quote in the value; a single one
        // closes it. Where none closes it, the value runs to the end of the text.
        if (!text.starts_with(L'"')) break;
      }
      value += text.front();
    }
  }
  // Whatever stands between a closing quote and the separator is dropped.
  const std::size_t end = text.find_first_of(L";\n");
  if (value.empty()) value = trimmed(text.substr(0, end));
  text.remove_prefix(end == std::wstring_view::npos ? text.size() : end + 1);
  return value;
}

// Keeps connectionOf from taking other texts with an equals sign for connections: in "C:\a=b" the
// colon and the backslash are no letters of a key.
bool isKey(std::wstring_view text) {
  return !text.empty() &&
         std::ranges::all_of(text, [](wchar_t c) { return isLetterOrDigit(c) || c == L'_' || c == L'-'; });
}

// A value that may be protected in memory, as it is.
Variant valueOf(IPropertySet& connection, const wchar_t* name) {
  Variant value;
  // A property that is missing reads as an empty Variant.
  if (FAILED(connection.GetProperty(name, value.out()))) return {};
  if (const auto secured = query<ISecuredValue>(value.object())) check(secured->GetValue(value.out()));
  return value;
}

// Gives the failure back instead of throwing, as encrypted goes on with the old value and
// connectionPassword reports it.
HRESULT decrypted(IPropertySet& connection, const Variant& password, BString& clear) {
  return Encrypt().DecryptString(password, clear.out(), connectionPlace(connection));
}

// One that is stored already is stored anew, unless it is another user's.
Variant encrypted(IPropertySet& connection, const Variant& password) {
  BString clear;
  const KeptError quiet;
  // Clear text goes on to be encrypted; any other value must first be decrypted for this
  // connection. If that fails it is returned unchanged, as is an empty one.
  if (password.isEmpty() || (!password.isText() && FAILED(decrypted(connection, password, clear))))
    return password;
  Variant result;
  check(Encrypt().EncryptString(password.isText() ? password.text().view() : clear.view(), result.out(),
                                connectionPlace(connection)));
  return result;
}

// Names only, because callers get the values from valueOf, unwrapped.
std::vector<std::wstring> namesOf(IPropertySet& connection) {
  std::vector<std::wstring> result;
  for (const Property& property : propertiesOf(connection)) result.push_back(property.name.str());
  return result;
}

}  // namespace

// For connectionOf to read the result, the separator must be a semicolon or a line end; takeValue
// knows no others.
std::wstring connectionText(IPropertySet& connection, wchar_t separator) {
  std::wstring text;
  const auto add = [&](const std::wstring& name, const std::wstring& value) {
    if (!text.empty()) text += separator;
    text += name + L"=" + writtenValue(value);
  };
  for (const std::wstring& name : namesOf(connection)) {
    const Variant value = valueOf(connection, name.c_str());
    if (equalNoCase(name, kPassword)) {
      String digits;
      // An empty password leaves no entry at all.
      if (value.isEmpty() || (value.isText() && value.text().IsEmpty())) continue;
      check(Encrypt().ToString(encrypted(connection, value), digits));
      add(kEncryptedPassword, digits.str());
    } else if (value.vt == VT_DATE) {
      // On the way back only HISTORICAL_TIMESTAMP becomes a date again; dates under other names
      // return as text.
      add(name, fromUtf8(store::formatDate(value.number())));
    } else {
      add(name, value.text().str());
    }
  }
  return text;
}

// Null for a text that is empty or has a part that is not NAME=value, so a caller can tell
// connections from other texts.
ComPtr<IPropertySet> connectionOf(std::wstring_view text) {
  const auto connection = create<IPropertySet>(CLSID_PropertySet);
  bool any = false;
  for (text = trimmed(text); !text.empty(); text = trimmed(text)) {
    const std::size_t sign = text.find(L'=');
    const std::wstring name(trimmed(text.substr(0, sign)));
    if (sign == std::wstring_view::npos || !isKey(name)) return nullptr;
    text.remove_prefix(sign + 1);
    const std::wstring value = takeValue(text);
    // A timestamp that cannot be parsed is kept as text.
    const auto date = equalNoCase(name, kTimestamp) ? store::parseDate(toUtf8(value)) : std::nullopt;
    Variant password;
    if (equalNoCase(name, kEncryptedPassword)) {
      if (FAILED(Encrypt().FromString(value, password.out()))) return nullptr;
      check(connection->SetProperty(kPassword, password));
    } else {
      check(connection->SetProperty(name.c_str(),
                                    date ? Variant::date(*date) : Variant(std::wstring_view(value))));
    }
    any = true;
  }
  return any ? connection : nullptr;
}

// Each part takes one line, even when it is missing, so a value cannot pass for that of another
// part. SERVER "Db1" and USER "Ann" give "db1", six empty lines, "ann" and two empty lines. Case
// does not count.
std::string connectionPlace(IPropertySet& connection) {
  String place;
  for (const wchar_t* const part : kPlaceParts) place += String(connectionPart(connection, part) + L"\n");
  place.MakeLower();
  return toUtf8(place.view());
}

// A missing part and a blank one both read as empty, and so compare equal.
std::wstring connectionPart(IPropertySet& connection, const wchar_t* name) {
  return std::wstring(trimmed(valueOf(connection, name).text().view()));
}

std::wstring connectionPassword(IPropertySet& connection) {
  const Variant value = valueOf(connection, kPassword);
  if (value.isEmpty()) return {};
  if (value.isText()) return value.text().str();
  BString clear;
  // Thrown rather than answered with an empty text, which would look like a connection without a
  // password.
  if (FAILED(decrypted(connection, value, clear))) {
    throw Failure{
        E_ACCESSDENIED,
        L"The stored password was not stored by this user or for this server, or is damaged; store it "
        L"anew."};
  }
  return std::wstring(clear.view());
}

ComPtr<IPropertySet> sealedConnection(IPropertySet& connection) {
  const auto copy = create<IPropertySet>(CLSID_PropertySet);
  for (const std::wstring& name : namesOf(connection)) {
    const Variant value = valueOf(connection, name.c_str());
    // Encrypted for the place of the original: the copy is still being filled and may lack its
    // server or user here.
    check(
        copy->SetProperty(name.c_str(), equalNoCase(name, kPassword) ? encrypted(connection, value) : value));
  }
  return copy;
}

// Leaves out the password under both of its names and copies everything else.
ComPtr<IPropertySet> connectionForOthers(IPropertySet& connection) {
  const auto copy = create<IPropertySet>(CLSID_PropertySet);
  for (const std::wstring& name : namesOf(connection)) {
    if (!equalNoCase(name, kPassword) && !equalNoCase(name, kEncryptedPassword))
      check(copy->SetProperty(name.c_str(), valueOf(connection, name.c_str())));
  }
  return copy;
}

// Passwords and other properties do not count. VERSION does, though it is not among the parts that
// a stored password is bound to.
bool isSameConnection(IPropertySet& a, IPropertySet& b) {
  const auto isSame = [&](const wchar_t* part) {
    return equalNoCase(connectionPart(a, part), connectionPart(b, part));
  };
  return std::ranges::all_of(kPlaceParts, isSame) && isSame(L"VERSION");
}

}  // namespace qiro
