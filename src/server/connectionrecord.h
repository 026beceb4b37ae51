// The properties of a connection to a database, read with their defaults and completed.
//
//   Encrypt cipher;
//   ConnectionPropertyRecord record;
//   RETURN_IF_FAILED(ReadConnectionProperties(properties, &cipher, record));
//
// The password stands here in the clear: keep a record no longer than it is needed, and write none of it
// down.
#pragma once

#include "platform/com/propertyset.h"
#include "platform/objects/encrypt.h"
#include "platform/text/variantvalue.h"

namespace qiro {

enum class VersionKind : std::int32_t { named, historical, branch };
enum class HistoricalKind : std::int32_t { none, byName, byTime };

struct ConnectionPropertyRecord {
  String server;
  String dbClient;  // "postgresql"
  String dbConnectionProperties;
  String projectInstance;
  String environment;
  String instance;  // "pld:postgresql:HOST"
  String database;
  String user;
  String password;
  bool isOSAuthentication = false;
  VersionKind versionKind = VersionKind::named;
  String version;
  String branch;
  HistoricalKind historicalKind = HistoricalKind::none;
  Variant historicalMarker;   // a text, or the time as a date or a number
  String isGeodatabase;       // "true" or "false"
  std::int32_t revision = 0;  // 1 or 2: how the instance is written
};

// Without a cipher the password is left out. 0x80040268 for an unknown way to log in: what stands before the
// login has been read by then.
HRESULT ReadConnectionProperties(IPropertySet* properties, Encrypt* cipher, ConnectionPropertyRecord& record);

// Fills in the kind of database and its connection text from the instance, or the instance from these.
void CompleteConnPropsRec(ConnectionPropertyRecord& record);

void ReadTrimmedStringProperty(IPropertySet* properties, const wchar_t* key, String& text, bool& found);
HRESULT ReadPasswordProperty(IPropertySet* properties, Encrypt* cipher, String& password);
// A historical marker by its name, or none for an empty text.
void SetOptionalBstrVariant(ConnectionPropertyRecord& record, const wchar_t* text);

}  // namespace qiro
