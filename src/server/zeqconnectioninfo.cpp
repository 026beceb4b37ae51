#include "src/server/zeqconnectioninfo.h"

#include <string>

#include "platform/geodatabase/connection.h"
#include "src/server/connectionrecord.h"
#include "src/support/connectionkeywords.h"

namespace qiro {
namespace {

using namespace ConnectionKeywords;

constexpr struct {
  const wchar_t* keyword;
  DbmsKind kind;
} kKeywords[] = {
    {c_db2, DbmsKind::db2},
    {c_db2zos, DbmsKind::db2zos},
    {c_informix, DbmsKind::informix},
    {c_oracle, DbmsKind::oracle},
    {c_postgresql, DbmsKind::postgresql},
    {c_sqlserver, DbmsKind::sqlserver},
    {c_netezza, DbmsKind::netezza},
    {c_teradata, DbmsKind::teradata},
    {c_hana, DbmsKind::hana},
    {c_altibase, DbmsKind::altibase},
    {c_dameng, DbmsKind::dameng},
};

// Codes that go down as the results go up, from the first of each run.
constexpr struct {
  std::int32_t first, last;
  std::uint32_t result;
} kRuns[] = {
    {-1, -6, 0x80041501},       {-7, -21, 0x80041508},      {-22, -22, 0x80041518},
    {-23, -35, 0x8004151A},     {-36, -36, 0x80041528},     {-37, -37, 0x80040351},
    {-38, -41, 0x8004152A},     {-42, -222, 0x8004152F},    {-223, -224, 0x8004160B},
    {-225, -252, 0x800415E6},   {-253, -257, 0x8004160D},   {-303, -303, 0x80041613},
    {-327, -327, 0x80041615},   {-563, -563, 0x80041614},   {-565, -566, 0x80041616},
    {-1000, -1008, 0x80041602}, {-1009, -1009, 0x80041612},
};

std::int32_t kindOf(ZEQ_CONNECTIONINFO handle) {
  std::int32_t kind = 0;
  ZEQ_connectioninfo_get_connection_type(handle, &kind);
  return kind;
}

}  // namespace

// What fails here leaves the texts empty that are asked for later.
ZeqConnectionInfo::ZeqConnectionInfo(const ConnectionPropertyRecord& record) {
  ZEQ_connectioninfo_create(&handle_);
  ZEQ_connectioninfo_set_connection_stringsW(handle_, record.server, record.instance, record.database,
                                             record.user, record.password);
  if (!record.instance.IsEmpty() || record.dbClient.IsEmpty() || record.dbConnectionProperties.IsEmpty())
    return;
  SetConnectionType(record.dbClient);
  SetProperty(ZEQ_DB_CONNECTION_PROPERTIES, record.dbConnectionProperties);
  if (!record.projectInstance.IsEmpty()) SetProperty(ZEQ_PROJECT_INSTANCE, record.projectInstance);
  if (!record.environment.IsEmpty()) SetProperty(ZEQ_ENVIRONMENT, record.environment);
}
ZeqConnectionInfo::~ZeqConnectionInfo() { ZEQ_connectioninfo_free(handle_); }

bool ZeqConnectionInfo::HasConnectionType() const { return kindOf(handle_) != 0; }

HRESULT ZeqConnectionInfo::GetConnectionType(String& keyword) const {
  keyword.Empty();
  for (const auto& [name, kind] : kKeywords) {
    if (kindOf(handle_) == static_cast<std::int32_t>(kind)) keyword = name;
  }
  keyword.MakeLower();
  return S_OK;
}

HRESULT ZeqConnectionInfo::SetConnectionType(const String& keyword) {
  for (const auto& [name, kind] : kKeywords) {
    if (keyword.CompareNoCase(name) != 0) continue;
    ZEQ_connectioninfo_set_connection_type(handle_, static_cast<std::int32_t>(kind));
    return S_OK;
  }
  return E_FAIL;
}

HRESULT ZeqConnectionInfo::GetProperty(std::int32_t id, String& text) const {
  text.Empty();
  std::int32_t length = 0;
  if (const auto code = ZEQ_connectioninfo_get_property_len(handle_, id, &length))
    return MiddlewareErrorToHResult(code);
  if (length < 1) return S_FALSE;
  std::wstring buffer(static_cast<std::size_t>(length), L'\0');  // with room for the zero behind it
  if (const auto code = ZEQ_connectioninfo_get_propertyW(handle_, id, buffer.data()))
    return MiddlewareErrorToHResult(code);
  text = buffer;
  return S_OK;
}

HRESULT ZeqConnectionInfo::SetProperty(std::int32_t id, const String& text) {
  return MiddlewareErrorToHResult(ZEQ_connectioninfo_set_propertyW(handle_, id, text));
}

HRESULT MiddlewareErrorToHResult(std::int32_t code) {
  if (code == 0) return S_OK;
  for (const auto& [first, last, result] : kRuns) {
    if (code <= first && code >= last)
      return static_cast<HRESULT>(result + static_cast<std::uint32_t>(first - code));
  }
  return static_cast<HRESULT>(0x80040000U | (0x10000U - static_cast<std::uint32_t>(code)));
}

}  // namespace qiro
