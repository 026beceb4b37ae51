// What connections to databases are made of, whatever way they are written.
#include "qiro/server/connectionproperties.h"

#include <gtest/gtest.h>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/workspace/serverlogin.h"
#include "platform/os/utf8.h"
#include "src/server/connectionrecord.h"
#include "src/server/dbmstables.h"
#include "src/server/zeqconnectioninfo.h"

namespace qiro::test {
namespace {

// Feeds connection texts to the code that reads, completes and hides connection properties, and
// compares what comes out. recordOf() parses a text, reads it into a record and checks the result
// code, by default S_OK; it returns the record after a failure too, so a test can look at what was
// filled until then. The tests on passwords and left-out parts call GeoprocessingUtil directly,
// with small COM objects defined here as its partners. The last two cover the numbering of
// database errors and the table of database kinds.
ConnectionPropertyRecord recordOf(const wchar_t* text, HRESULT expected = S_OK) {
  Encrypt cipher;
  ConnectionPropertyRecord record;
  EXPECT_EQ(ReadConnectionProperties(connectionOf(text).get(), &cipher, record), expected);
  return record;
}

TEST(ConnectionProperties, AreCompleted) {
  // An instance is composed from client and place when the text gives only those, as in
  // "pld:postgresql:db", but stays empty in the row with Rev1.0. In the other direction client and
  // place are taken out of the instance, and a nested prefix is dropped from the place:
  // "pld:oracle:PLD:oracle10g:gisdb" gives "gisdb", and "pld:oracle:pld:x" gives "x".
  const struct {
    const wchar_t* text;
    const wchar_t *instance, *client, *place;
    std::int32_t revision;
  } cases[] = {
      {L"SERVER= db ;INSTANCE=5151;DATABASE=city", L"5151", L"", L"", 1},
      {L"INSTANCE=pld:postgresql:db.example.org,5433", L"pld:postgresql:db.example.org,5433", L"postgresql",
       L"db.example.org,5433", 1},
      {L"DBCLIENT=PostgreSQL;DB_CONNECTION_PROPERTIES=db", L"pld:postgresql:db", L"PostgreSQL", L"db", 1},
      {L"INSTANCE=pld:sqlserver:db$main", L"pld:sqlserver:db$main", L"sqlserver", L"db$main", 2},
      {L"DBCLIENT=oracle;DB_CONNECTION_PROPERTIES=gisdb;CONNPROP-REV=Rev1.0", L"", L"oracle", L"gisdb", 1},
      {L"INSTANCE=pld:oracle:PLD:oracle10g:gisdb", L"pld:oracle:PLD:oracle10g:gisdb", L"oracle", L"gisdb", 1},
      {L"INSTANCE=pld:oracle:pld:oracle:gisdb", L"pld:oracle:pld:oracle:gisdb", L"oracle", L"gisdb", 1},
      {L"INSTANCE=pld:oracle:pld:x", L"pld:oracle:pld:x", L"oracle", L"x", 1},
  };
  for (const auto& [text, instance, client, place, revision] : cases) {
    const ConnectionPropertyRecord record = recordOf(text);
    EXPECT_EQ(record.instance, instance) << toUtf8(text);
    EXPECT_EQ(record.dbClient, client) << toUtf8(text);
    EXPECT_EQ(record.dbConnectionProperties, place) << toUtf8(text);
    EXPECT_EQ(record.revision, revision) << toUtf8(text);
  }
  // The instance that is composed leads where the connection leads.
  const auto composed = recordOf(L"DBCLIENT=postgresql;DB_CONNECTION_PROPERTIES=db,5433").instance;
  // The composed text goes back in as the only property, and the comma in it must part again into
  // host "db" and port "5433".
  const auto login = loginOf(*connectionOf(L"INSTANCE=" + composed.str()));
  EXPECT_EQ(login.host + " " + login.port, "db 5433");
}

TEST(ConnectionProperties, SayWhichVersionAndLogin) {
  // The cases show which property wins: VERSION over BRANCH, and HISTORICAL_NAME over BRANCH. An
  // empty name with a time that cannot be parsed counts as no historical marker and falls back to
  // 0.
  const auto versionOf = [](const wchar_t* text) { return static_cast<int>(recordOf(text).versionKind); };
  EXPECT_EQ(versionOf(L"SERVER=a"), 0);
  EXPECT_EQ(versionOf(L"VERSION=x;BRANCH=b"), 0);
  EXPECT_EQ(versionOf(L"BRANCH=b"), 2);
  EXPECT_EQ(versionOf(L"HISTORICAL_NAME=\"New year\";BRANCH=b"), 1);
  EXPECT_EQ(versionOf(L"HISTORICAL_NAME=;HISTORICAL_TIMESTAMP=\"not a time\""), 0);
  EXPECT_EQ(recordOf(L"HISTORICAL_TIMESTAMP=2024-02-03T00:00:00Z").historicalKind, HistoricalKind::byTime);
  // A missing value means "true", the spelling is brought to lower case, and a word such as "yes"
  // becomes "false".
  EXPECT_EQ(recordOf(L"SERVER=a").isGeodatabase, L"true");
  EXPECT_EQ(recordOf(L"IS_GEODATABASE=TRUE").isGeodatabase, L"true");
  EXPECT_EQ(recordOf(L"IS_GEODATABASE=yes").isGeodatabase, L"false");
  EXPECT_EQ(recordOf(L"DBCLIENT=oracle;POST_INSTANCE=p").projectInstance, L"p");
  // Without the Oracle client the same property is dropped from the record.
  EXPECT_EQ(recordOf(L"POST_INSTANCE=p").projectInstance, L"");

  // Login by the operating system discards the user and password that were given but keeps the
  // version.
  const auto system = recordOf(L"AUTHENTICATION_MODE=osa;USER=anna;PASSWORD=x;VERSION=v");
  EXPECT_TRUE(system.isOSAuthentication && system.user.IsEmpty() && system.password.IsEmpty());
  EXPECT_EQ(system.version, L"v");
  // An unknown mode fails the reading, yet the record keeps the database; user and version stay
  // empty.
  const auto unknown =
      recordOf(L"DATABASE=d;AUTHENTICATION_MODE=card;USER=anna;VERSION=v", static_cast<HRESULT>(0x80040268));
  EXPECT_TRUE(unknown.database == L"d" && unknown.user.IsEmpty() && unknown.version.IsEmpty());
}

// A password may be stored as an object instead of a text; this one hands out its plain value
// through GetValue.
struct Protected final : Object<ISecuredValue> {
  HRESULT GetValue(VARIANT* value) override { return Variant(L"hidden").copyTo(value); }
};

TEST(ConnectionProperties, GiveThePasswordToItsUser) {
  const auto connection = connectionOf(L"SERVER=s;INSTANCE=i;DATABASE=d;USER=u;PASSWORD=geheim");
  String server, instance, database, user, password;
  // Starts as true so that the check for false below proves the call writes it.
  bool system = true;
  // Fills the variables outside by reference, so the check of server, instance and the rest sees
  // what the latest read left there.
  const auto read = [&](const ComPtr<IPropertySet>& from) {
    EXPECT_EQ(GeoprocessingUtil::GetWorkspaceConnectionInfoEx(from.get(), server, instance, database, user,
                                                              password, &system),
              S_OK);
    return password.str();
  };
  EXPECT_EQ(read(connection), L"geheim");
  EXPECT_TRUE(server == L"s" && instance == L"i" && database == L"d" && user == L"u" && !system);
  EXPECT_EQ(read(sealedConnection(*connection)), L"geheim");
  connection->SetProperty(L"PASSWORD", Variant(make<Protected>().get()));
  EXPECT_EQ(read(connection), L"hidden");
  // A number is no password: the call still succeeds, and the "hidden" left by the read before is
  // cleared.
  connection->SetProperty(L"PASSWORD", Variant(5));
  EXPECT_EQ(read(connection), L"");

  String hidden, again;
  GeoprocessingUtil::EncryptString(L"Straße", hidden);
  EXPECT_TRUE(!hidden.IsEmpty() && hidden.Find(L"Stra") < 0);
  GeoprocessingUtil::DecryptString(hidden, again);
  EXPECT_EQ(again, L"Straße");
  // The variable still holds the word from the round trip, so an empty text shows that a failed
  // decryption clears its output.
  GeoprocessingUtil::DecryptString(L"zz", again);
  EXPECT_TRUE(again.IsEmpty());
}

// Writes one character per setter call, the letter if the part is skipped and a dash if not, so
// the text also proves the number and order of the calls.
struct Flags final : Object<IConnectionFlags> {
  std::string told;
  HRESULT tell(char name, VARIANT_BOOL skip) { return told += skip ? name : '-', S_OK; }
  HRESULT put_SkipLogin(VARIANT_BOOL skip) override { return tell('l', skip); }
  HRESULT put_SkipVersion(VARIANT_BOOL skip) override { return tell('v', skip); }
  HRESULT put_SkipHistoricalMarker(VARIANT_BOOL skip) override { return tell('h', skip); }
};

TEST(ConnectionProperties, TellWhatTheyLeaveOut) {
  const auto told = [](const wchar_t* text) {
    const auto flags = make<Flags>();
    GeoprocessingUtil::SetHiddenConnectionPropertiesFlags(connectionOf(text).get(), flags->unknown());
    return flags->told;
  };
  // Login and historical name are present and give dashes; the version is missing and gives "v".
  EXPECT_EQ(told(L"USER=u;PASSWORD=p;HISTORICAL_NAME=n"), "-v-");
  // A user without a password counts as a missing login, hence "l".
  EXPECT_EQ(told(L"USER=u;VERSION=v"), "l-h");
  // With an unknown mode no setter is called at all.
  EXPECT_EQ(told(L"AUTHENTICATION_MODE=card"), "");
}

// Codes without an entry of their own are subtracted from 0x80050000: -258 gives 0x80050102 and 5
// gives 0x8004FFFB. The others do not follow one offset: -6 ends in 06 but -7 in 08, so each needs
// its own row.
TEST(DatabaseClient, NumbersItsErrorsAsResults) {
  const struct {
    std::int32_t code;
    // Unsigned because the failure values exceed the signed range, where the braces would reject
    // them as narrowing; the comparison casts them to HRESULT.
    std::uint32_t result;
  } cases[] = {{0, 0},
               {-1, 0x80041501},
               {-6, 0x80041506},
               {-7, 0x80041508},
               {-37, 0x80040351},
               {-222, 0x800415E3},
               {-224, 0x8004160C},
               {-252, 0x80041601},
               {-1009, 0x80041612},
               {-258, 0x80050102},
               {5, 0x8004FFFB}};
  for (const auto& [code, result] : cases)
    EXPECT_EQ(MiddlewareErrorToHResult(code), static_cast<HRESULT>(result)) << code;
}

TEST(DatabaseClient, KnowsKindsByKeywordAndName) {
  ZeqConnectionInfo info{ConnectionPropertyRecord{}};
  String keyword;
  EXPECT_EQ(info.GetConnectionType(keyword), S_OK);
  EXPECT_TRUE(keyword.IsEmpty());
  EXPECT_EQ(info.SetConnectionType(L"SqlServer"), S_OK);
  // The refused name must leave the type as it was: the keyword read next is still "sqlserver", in
  // lower case whatever the spelling given.
  EXPECT_EQ(info.SetConnectionType(L"SQLite"), E_FAIL);
  info.GetConnectionType(keyword);
  EXPECT_EQ(keyword, L"sqlserver");
  // A known property without a value answers S_FALSE, while an unknown number is an error.
  EXPECT_EQ(info.GetProperty(ZEQ_ENVIRONMENT, keyword), S_FALSE);
  EXPECT_EQ(info.GetProperty(99, keyword), static_cast<HRESULT>(0x80041502));

  EXPECT_EQ(dbmsTables().names.size(), 10u);
  // The kind "none" has a name too and is among the ten counted above.
  EXPECT_EQ(dbmsTables().names.at(DbmsKind::none), L"Application Server");
  EXPECT_EQ(dbmsTables().kinds.at(L"PostgreSQL"), DbmsKind::postgresql);
}

}  // namespace
}  // namespace qiro::test
