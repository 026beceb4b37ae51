/*
 * Holds the parts of a database connection behind a handle, for callers that use plain functions
 * with number results. The kind and the address can be given in two forms: as one instance text
 * such as "pld:postgresql:HOST", or as a kind and a property of their own. Whichever form is
 * missing is worked out from the other when it is read, and is not stored. A caller creates the
 * record, fills it, asks for a length before the text itself, and frees the record at the end.
 */
#include "platform/geodatabase/connectioninfo.h"

#include <map>
#include <string>
#include <string_view>

#include "platform/base/characters.h"
#include "platform/geodatabase/connection.h"

namespace qiro {

struct ZeqConnectionInfoRecord {
  std::wstring server, database, user, password;
  DbmsKind kind = DbmsKind::none;
  std::map<std::int32_t, std::wstring> properties;
};

namespace {

constexpr std::wstring_view kDirect = L"pld:";

// How instances name the kinds. A version may follow: "oracle10g".
constexpr struct {
  // Compared as the beginning of a name, in this order: "db2zos" must stand before "db2", which
  // would match it too.
  std::wstring_view name;
  DbmsKind kind;
} kKinds[] = {
    {L"db2zos", DbmsKind::db2zos},
    {L"db2", DbmsKind::db2},
    {L"informix", DbmsKind::informix},
    {L"oracle", DbmsKind::oracle},
    {L"postgresql", DbmsKind::postgresql},
    {L"sqlserver", DbmsKind::sqlserver},
    {L"netezza", DbmsKind::netezza},
    {L"teradata", DbmsKind::teradata},
    {L"hana", DbmsKind::hana},
    {L"altibase", DbmsKind::altibase},
    {L"dameng", DbmsKind::dameng},
};

// Guards the property functions; other numbers get ZEQ_INVALID_PROPERTY and do not reach the map.
bool isKnown(std::int32_t id) {
  return id == ZEQ_INSTANCE || id == ZEQ_ENVIRONMENT || id == ZEQ_PROJECT_INSTANCE ||
         id == ZEQ_DB_CONNECTION_PROPERTIES;
}

// Uses find, so that reading adds no entry; what was not set reads as empty.
std::wstring given(const ZeqConnectionInfoRecord& info, std::int32_t id) {
  const auto found = info.properties.find(id);
  return found == info.properties.end() ? L"" : found->second;
}

// "postgresql" and "HOST" of "pld:postgresql:HOST"; both empty for another instance.
struct Direct {
  std::wstring_view kind, place;
};
// The parts are views into the instance, whose text must outlive them. Only the first colon after
// the prefix divides: "pld:oracle:HOST:P" gives "oracle" and "HOST:P", and "pld:oracle" gives a
// kind without a place. A text shorter than the prefix is no match.
Direct partsOf(std::wstring_view instance) {
  if (!equalNoCase(instance.substr(0, kDirect.size()), kDirect)) return {};
  instance.remove_prefix(kDirect.size());
  const std::size_t colon = instance.find(L':');
  if (colon == std::wstring_view::npos) return {instance, {}};
  return {instance.substr(0, colon), instance.substr(colon + 1)};
}

DbmsKind kindOf(const ZeqConnectionInfoRecord& info) {
  // A kind that was set wins over whatever the instance says.
  if (info.kind != DbmsKind::none) return info.kind;
  // Kept in a variable because named points into it.
  const std::wstring instance = given(info, ZEQ_INSTANCE);
  const std::wstring_view named = partsOf(instance).kind;
  for (const auto& [name, kind] : kKinds) {
    // Only as many letters as the entry has are compared, so "oracle10g" is cut to "oracle". An
    // empty kind matches no entry.
    if (equalNoCase(named.substr(0, name.size()), name)) return kind;
  }
  return DbmsKind::none;
}

// Needs both a kind that was set and a place, or the result is empty. Kind postgresql, place
// "HOST" and project "P" give "pld:postgresql:HOST:P"; without a project the last colon goes too.
std::wstring composedInstance(const ZeqConnectionInfoRecord& info) {
  const std::wstring place = given(info, ZEQ_DB_CONNECTION_PROPERTIES);
  const std::wstring project = given(info, ZEQ_PROJECT_INSTANCE);
  for (const auto& [name, kind] : kKinds) {
    if (kind != info.kind || place.empty()) continue;
    return std::wstring(kDirect) + std::wstring(name) + L":" + place +
           (project.empty() ? L"" : L":" + project);
  }
  return {};
}

// What was set comes first, but an empty value counts as not set: an instance given as null is
// stored empty and is still composed here. The environment and the project instance have nothing
// to be derived from.
std::wstring propertyOf(const ZeqConnectionInfoRecord& info, std::int32_t id) {
  std::wstring value = given(info, id);
  if (!value.empty()) return value;
  if (id == ZEQ_INSTANCE) return composedInstance(info);
  if (id == ZEQ_DB_CONNECTION_PROPERTIES) return std::wstring(partsOf(given(info, ZEQ_INSTANCE)).place);
  return {};
}

}  // namespace

// The caller owns the record and gives it back with ZEQ_connectioninfo_free.
std::int32_t ZEQ_connectioninfo_create(ZEQ_CONNECTIONINFO* info) {
  if (!info) return ZEQ_INVALID_HANDLE;
  *info = new ZeqConnectionInfoRecord;
  return 0;
}
void ZEQ_connectioninfo_free(ZEQ_CONNECTIONINFO info) { delete info; }

// Null texts become empty ones. All five values are replaced, while the kind and the other
// properties stay.
std::int32_t ZEQ_connectioninfo_set_connection_stringsW(ZEQ_CONNECTIONINFO info, const wchar_t* server,
                                                        const wchar_t* instance, const wchar_t* database,
                                                        const wchar_t* user, const wchar_t* password) {
  if (!info) return ZEQ_INVALID_HANDLE;
  const auto textOr = [](const wchar_t* text) { return std::wstring(text ? text : L""); };
  info->server = textOr(server), info->database = textOr(database);
  info->user = textOr(user), info->password = textOr(password);
  info->properties[ZEQ_INSTANCE] = textOr(instance);
  return 0;
}

// An unknown kind is no error: it gives the number of DbmsKind::none and the result 0.
std::int32_t ZEQ_connectioninfo_get_connection_type(ZEQ_CONNECTIONINFO info, std::int32_t* kind) {
  if (!info || !kind) return ZEQ_INVALID_HANDLE;
  *kind = static_cast<std::int32_t>(kindOf(*info));
  return 0;
}
std::int32_t ZEQ_connectioninfo_set_connection_type(ZEQ_CONNECTIONINFO info, std::int32_t kind) {
  if (!info) return ZEQ_INVALID_HANDLE;
  // Setting DbmsKind::none lets kindOf read the instance again.
  info->kind = static_cast<DbmsKind>(kind);
  return 0;
}

// Counts without the closing zero: for "HOST" it gives 4, and the buffer for
// ZEQ_connectioninfo_get_propertyW needs 5. Setting anything in between may change a derived
// value, and so its length.
std::int32_t ZEQ_connectioninfo_get_property_len(ZEQ_CONNECTIONINFO info, std::int32_t id,
                                                 std::int32_t* length) {
  if (!info || !length) return ZEQ_INVALID_HANDLE;
  if (!isKnown(id)) return ZEQ_INVALID_PROPERTY;
  *length = static_cast<std::int32_t>(propertyOf(*info, id).size());
  return 0;
}
std::int32_t ZEQ_connectioninfo_get_propertyW(ZEQ_CONNECTIONINFO info, std::int32_t id, wchar_t* text) {
  if (!info || !text) return ZEQ_INVALID_HANDLE;
  if (!isKnown(id)) return ZEQ_INVALID_PROPERTY;
  const std::wstring value = propertyOf(*info, id);
  value.copy(text, value.size());
  // copy writes no closing zero. An empty value writes this zero alone.
  text[value.size()] = 0;
  return 0;
}
// Null or an empty text removes the value in effect, and a derived one may show in its place.
std::int32_t ZEQ_connectioninfo_set_propertyW(ZEQ_CONNECTIONINFO info, std::int32_t id, const wchar_t* text) {
  if (!info) return ZEQ_INVALID_HANDLE;
  if (!isKnown(id)) return ZEQ_INVALID_PROPERTY;
  info->properties[id] = text ? text : L"";
  return 0;
}

// Compares the letters, with case; null is answered with false.
bool ZEQ_rdbms_dc_driver_is_installed(const char* name) {
  return name && std::string_view(name) == "PostgreSQL";
}

}  // namespace qiro
