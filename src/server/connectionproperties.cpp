#include "qiro/server/connectionproperties.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/connection.h"
#include "platform/text/told.h"
#include "src/server/connectionrecord.h"

namespace qiro::GeoprocessingUtil {

HRESULT GetWorkspaceConnectionInfo(IWorkspace* workspace, String& server, String& instance, String& database,
                                   String& user, String& password, bool* isOSAuthentication) {
  if (!workspace) return E_POINTER;
  ComPtr<IPropertySet> properties;
  RETURN_IF_FAILED(workspace->get_ConnectionProperties(properties.out()));
  return GetWorkspaceConnectionInfoEx(properties.get(), server, instance, database, user, password,
                                      isOSAuthentication);
}

HRESULT GetWorkspaceConnectionInfoEx(IPropertySet* properties, String& server, String& instance,
                                     String& database, String& user, String& password,
                                     bool* isOSAuthentication) {
  if (!properties) return E_POINTER;
  Encrypt cipher;
  ConnectionPropertyRecord record;
  ReadConnectionProperties(properties, &cipher, record);  // what was read counts, whatever comes after it
  server = record.server, instance = record.instance, database = record.database;
  user = record.user, password = record.password;
  if (isOSAuthentication) *isOSAuthentication = record.isOSAuthentication;
  return S_OK;
}

HRESULT SetHiddenConnectionPropertiesFlags(IPropertySet* properties, IUnknown* target) {
  if (!properties || !target) return E_POINTER;
  Encrypt cipher;
  ConnectionPropertyRecord record;
  RETURN_IF_FAILED(ReadConnectionProperties(properties, &cipher, record));
  const VARIANT_BOOL login = toVariantBool(record.user.IsEmpty() || record.password.IsEmpty());
  const VARIANT_BOOL version = toVariantBool(record.version.IsEmpty());
  const VARIANT_BOOL marker = toVariantBool(record.historicalKind == HistoricalKind::none);

  if (const auto flags = query<IConnectionFlags>(target)) {
    flags->put_SkipLogin(login);
    flags->put_SkipVersion(version);
    flags->put_SkipHistoricalMarker(marker);
  } else if (const auto second = query<IConnectionFlagsSecond>(target)) {
    // These keep their login in another object.
    const auto companion = told(target, &IConnectionFlagsCompanion::get_Companion);
    if (const auto its = query<IConnectionFlagsSecond>(companion)) its->put_SkipLogin(login);
    second->put_SkipVersion(version);
    second->put_SkipHistoricalMarker(marker);
  }
  return S_OK;
}

void EncryptString(String text, String& result) {
  Encrypt cipher;
  Variant bytes;
  result.Empty();
  if (SUCCEEDED(cipher.EncryptString(text.view(), bytes.out()))) cipher.ToString(bytes, result);
}

void DecryptString(String text, String& result) {
  Encrypt cipher;
  Variant bytes;
  BString clear;
  if (SUCCEEDED(cipher.FromString(text.view(), bytes.out()))) cipher.DecryptString(bytes, clear.out());
  result = clear.view();
}

}  // namespace qiro::GeoprocessingUtil
