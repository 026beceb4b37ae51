#include "src/server/connectionrecord.h"

#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/connectiontext.h"
#include "src/server/zeqconnectioninfo.h"
#include "src/support/connectionkeywords.h"

namespace qiro {
namespace {

using namespace ConnectionKeywords;

constexpr HRESULT E_UNKNOWN_LOGIN = static_cast<HRESULT>(0x80040268);
constexpr const wchar_t* kOldProjectInstance = L"POST_INSTANCE";
constexpr std::wstring_view kDirect = L"pld:";

bool read(IPropertySet* properties, const wchar_t* key, String& text) {
  bool found = false;
  ReadTrimmedStringProperty(properties, key, text, found);
  return found;
}

std::int32_t revisionOf(const String& text) {
  const wchar_t* const revisions[] = {c_rev1, c_rev2, c_rev3};
  for (std::int32_t i = 0; i < 3; ++i) {
    if (text.CompareNoCase(revisions[i]) == 0) return i + 1;
  }
  return 0;
}

void readClient(IPropertySet* properties, ConnectionPropertyRecord& record) {
  if (!read(properties, c_dbclient, record.dbClient)) return;
  read(properties, c_dbConnectionProperties, record.dbConnectionProperties);
  if (!read(properties, c_projectInstance, record.projectInstance))
    read(properties, kOldProjectInstance, record.projectInstance);
  read(properties, c_environment, record.environment);
}

HRESULT readLogin(IPropertySet* properties, Encrypt* cipher, ConnectionPropertyRecord& record) {
  String mode;
  const bool hasMode = read(properties, c_authenticationMode, mode);
  record.isOSAuthentication = hasMode && mode.CompareNoCase(c_osa) == 0;
  if (hasMode && !record.isOSAuthentication && mode.CompareNoCase(c_dbms) != 0) return E_UNKNOWN_LOGIN;
  if (record.isOSAuthentication) return S_OK;
  read(properties, c_user, record.user);
  if (cipher) ReadPasswordProperty(properties, cipher, record.password);
  return S_OK;
}

void readVersion(IPropertySet* properties, ConnectionPropertyRecord& record) {
  String marker;
  read(properties, c_version, record.version);
  read(properties, c_historicalName, marker);
  SetOptionalBstrVariant(record, marker);
  if (record.historicalKind == HistoricalKind::none) {
    Variant time;
    properties->GetProperty(c_historicalTimestamp, time.out());
    if (time.vt == VT_DATE || time.vt == VT_R8)
      record.historicalKind = HistoricalKind::byTime, record.historicalMarker = time;
  }
  read(properties, c_branch, record.branch);
  record.versionKind = !record.version.IsEmpty()                       ? VersionKind::named
                       : record.historicalKind != HistoricalKind::none ? VersionKind::historical
                       : !record.branch.IsEmpty()                      ? VersionKind::branch
                                                                       : VersionKind::named;
}

void takeClient(const ZeqConnectionInfo& info, ConnectionPropertyRecord& record) {
  info.GetConnectionType(record.dbClient);
  info.GetProperty(ZEQ_DB_CONNECTION_PROPERTIES, record.dbConnectionProperties);
  info.GetProperty(ZEQ_PROJECT_INSTANCE, record.projectInstance);
  info.GetProperty(ZEQ_ENVIRONMENT, record.environment);
}

// "gisdb" of "pld:oracle10g:gisdb".
String placeBehindKind(const String& direct) {
  const int colon = direct.Find(L':', static_cast<int>(kDirect.size()));
  return direct.Mid(colon < 0 ? static_cast<int>(kDirect.size()) : colon + 1);
}

}  // namespace

void ReadTrimmedStringProperty(IPropertySet* properties, const wchar_t* key, String& text, bool& found) {
  text.Empty();
  found = false;
  Variant value;
  if (!properties || !key || !*key || FAILED(properties->GetProperty(key, value.out()))) return;
  found = true;
  if (value.isText()) text = value.text();
  text.Trim();
}

HRESULT ReadPasswordProperty(IPropertySet* properties, Encrypt* cipher, String& password) {
  password.Empty();
  if (!properties || !cipher) return E_POINTER;
  Variant value;
  RETURN_IF_FAILED(properties->GetProperty(c_password, value.out()));
  if (value.vt == VT_UNKNOWN) {
    const auto secured = query<ISecuredValue>(value.object());
    if (!secured) return E_NOINTERFACE;
    RETURN_IF_FAILED(secured->GetValue(value.out()));
  }
  if (value.isText()) return password = value.text(), S_OK;
  if (value.vt != (VT_ARRAY | VT_UI1)) return E_UNEXPECTED;
  BString clear;
  RETURN_IF_FAILED(cipher->DecryptString(value, clear.out(), connectionPlace(*properties)));
  password = clear.view();
  return S_OK;
}

void SetOptionalBstrVariant(ConnectionPropertyRecord& record, const wchar_t* text) {
  const bool isNamed = text && *text;
  record.historicalKind = isNamed ? HistoricalKind::byName : HistoricalKind::none;
  record.historicalMarker = isNamed ? Variant(text) : Variant();
}

HRESULT ReadConnectionProperties(IPropertySet* properties, Encrypt* cipher,
                                 ConnectionPropertyRecord& record) {
  if (!properties) return E_UNEXPECTED;
  read(properties, c_server, record.server);
  read(properties, c_instance, record.instance);
  readClient(properties, record);
  read(properties, c_database, record.database);
  String text;
  read(properties, c_connpropRev, text);
  record.revision = revisionOf(text);
  CompleteConnPropsRec(record);
  const bool saysKind = read(properties, c_isGeodatabase, text);
  record.isGeodatabase = !saysKind || text.CompareNoCase(L"true") == 0 ? L"true" : L"false";
  RETURN_IF_FAILED(readLogin(properties, cipher, record));
  readVersion(properties, record);
  return S_OK;
}

void CompleteConnPropsRec(ConnectionPropertyRecord& record) {
  ZeqConnectionInfo info(record);
  const bool hasClient = !record.dbClient.IsEmpty() && !record.dbConnectionProperties.IsEmpty();
  if (!hasClient && !record.instance.IsEmpty()) {
    if (info.HasConnectionType()) {
      takeClient(info, record);
      // An instance inside of the connection text is meant for this client again.
      if (record.dbConnectionProperties.StartsWithNoCase(kDirect)) {
        info.SetProperty(ZEQ_INSTANCE, L"pld:oracle:" + placeBehindKind(record.dbConnectionProperties));
        takeClient(info, record);
        record.revision = 1;
        return;
      }
    }
  } else if (record.dbClient.CompareNoCase(c_oracle) != 0 || record.revision != 1) {
    info.GetProperty(ZEQ_INSTANCE, record.instance);
  }
  record.revision = record.instance.Find(L'$') >= 0 ? 2 : 1;
}

}  // namespace qiro
