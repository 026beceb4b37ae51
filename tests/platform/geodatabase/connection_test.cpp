// Connections to servers: as properties, as texts, as files, and what they open.
#include "platform/geodatabase/connection.h"

#include <sys/stat.h>

#include <fstream>

#include "platform/com/clone.h"
#include "platform/com/stream.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace/serverlogin.h"
#include "platform/objects/encrypt.h"
#include "platform/os/files.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

// What the tests share: a folder for files, the factory, and its interface for texts. The tests
// read passwords through passwordOf, which tells a password that cannot be had from one that can.
class Connection : public ::testing::Test {
 protected:
  using Values = std::initializer_list<std::pair<const wchar_t*, Variant>>;

  static ComPtr<IPropertySet> properties(Values values) {
    auto set = create<IPropertySet>(CLSID_PropertySet);
    for (const auto& [name, value] : values) set->SetProperty(name, value);
    return set;
  }
  // Copies the characters out before the BString that owns them goes.
  std::wstring textOf(IPropertySet* connection) {
    BString text;
    EXPECT_OK(texts->ToString(connection, text.out()));
    return std::wstring(text.view());
  }
  // Gives null for a text that describes no connection, as FromString succeeds there all the same.
  // Whoever uses the result at once must pass a text that is understood.
  ComPtr<IPropertySet> fromText(const wchar_t* text) {
    ComPtr<IPropertySet> connection;
    EXPECT_OK(texts->FromString(text, connection.out()));
    return connection;
  }
  // Does not look at the result of GetProperty, so a missing property shows only in what the
  // caller compares.
  static std::wstring part(IPropertySet* connection, const wchar_t* name) {
    Variant value;
    connection->GetProperty(name, value.out());
    return value.text().str();
  }
  // Expects the password as an array of bytes, its encrypted form, and so does not suit one that
  // was given as clear text. If connectionPassword throws, answer turns that into a failure code
  // and the word "refused" comes back, which lets tests compare both outcomes in the same way.
  static std::wstring passwordOf(IPropertySet* connection) {
    Variant value;
    BString clear;
    EXPECT_OK(connection->GetProperty(L"PASSWORD", value.out()));
    EXPECT_EQ(value.vt, VT_ARRAY | VT_UI1);
    return answer([&] { clear = BString(connectionPassword(*connection).c_str()); }) == S_OK
               ? std::wstring(clear.view())
               : L"refused";
  }
  // The words of the refusal.
  std::string refusalOf(const wchar_t* text) {
    ComPtr<IWorkspace> workspace;
    // Failures are negative HRESULTs. The words are fetched right after the call, before another
    // one can replace them.
    EXPECT_LT(query<IWorkspaceFactoryOpenText>(factory)->OpenFromString(text, 0, workspace.out()), 0);
    return pendingError();
  }

  TemporaryFolder folder;
  ComPtr<IWorkspaceFactory> factory = create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory);
  // Must be declared after factory, since members are made in this order and this one is asked
  // from it.
  ComPtr<IWorkspaceFactoryConnectionText> texts = query<IWorkspaceFactoryConnectionText>(factory);
};

TEST_F(Connection, BecomesATextAndComesBack) {
  // The DATABASE holds the signs that divide the text itself, a semicolon, an equals sign, quotes
  // and a line break, and so shows whether values are quoted. The empty VERSION has to come back
  // too. The date 45292.25 is 2024-01-01 at 6 o'clock, so that a lost time of day would be
  // noticed.
  const auto given = properties({{L"SERVER", Variant(L"db.example.org")},
                                 {L"DATABASE", Variant(L"a;b=\"c\" \n")},
                                 {L"USER", Variant(L"änna")},
                                 {L"VERSION", Variant(L"")},
                                 {L"HISTORICAL_TIMESTAMP", Variant::date(45292.25)},
                                 {L"PASSWORD", Variant(L"s3cret;")}});
  const std::wstring text = textOf(given.get());
  EXPECT_EQ(text.find(L"s3cret"), std::wstring::npos);
  const auto back = fromText(text.c_str());
  for (const wchar_t* const name : {L"SERVER", L"DATABASE", L"USER", L"VERSION"})
    EXPECT_EQ(part(back.get(), name), part(given.get(), name));
  Variant time;
  EXPECT_OK(back->GetProperty(L"HISTORICAL_TIMESTAMP", time.out()));
  EXPECT_EQ(time, Variant::date(45292.25));
  EXPECT_EQ(passwordOf(back.get()), L"s3cret;");
  // Only the beginning is compared. In the given order 30 characters reach to the end of the word
  // DATABASE, so the encrypted password plays no part.
  EXPECT_EQ(textOf(back.get()).substr(0, 30), text.substr(0, 30));

  // A text that somebody typed may have blanks around names and values and a password in clear,
  // which stays a plain text and is therefore read with part and not with passwordOf.
  EXPECT_EQ(part(fromText(L" server = x ; PASSWORD=clear").get(), L"PASSWORD"), L"clear");
  // Nothing at all, a path, a piece without an equals sign and an encrypted password that is not
  // made of hex digits: each makes the whole text no connection, instead of one with a part
  // missing.
  for (const wchar_t* const none : {L"", L"/data/city.gdb", L"SERVER=x;nonsense", L"ENCRYPTED_PASSWORD=xyz"})
    EXPECT_FALSE(fromText(none)) << narrow(none);
}

TEST_F(Connection, IsWrittenIntoFiles) {
  const auto writer = query<IConnectionFileWriter>(factory);
  const auto given = properties({{L"SERVER", Variant(L"db")}, {L"PASSWORD", Variant(L"s3cret")}});
  const std::wstring path = folder.file(L"city.PLD");
  // VARIANT_FALSE forbids replacing a file, which makes no difference here as there is none yet.
  // The second Write to this path fails for it, and the third replaces the file with VARIANT_TRUE.
  ASSERT_OK(writer->Write(given.get(), path.c_str(), VARIANT_FALSE, 0));
  std::string bytes;
  ASSERT_TRUE(readFile(path, bytes));
  // Looks at the raw bytes, as reading through the factory would not show how the password is
  // stored.
  EXPECT_EQ(bytes.find("s3cret"), std::string::npos);
  VARIANT_BOOL is = VARIANT_FALSE;
  EXPECT_OK(factory->IsWorkspace(path.c_str(), &is));
  EXPECT_TRUE(is);
  ComPtr<IPropertySet> back;
  ASSERT_OK(factory->ReadConnectionPropertiesFromFile(path.c_str(), back.out()));
  EXPECT_EQ(passwordOf(back.get()), L"s3cret");

  EXPECT_LT(writer->Write(given.get(), path.c_str(), VARIANT_FALSE, 0), 0);
  EXPECT_NE(pendingError().find("exists already"), std::string::npos);
  EXPECT_OK(writer->Write(properties({{L"SERVER", Variant(L"other")}}).get(), path.c_str(), VARIANT_TRUE, 0));
  ASSERT_OK(factory->ReadConnectionPropertiesFromFile(path.c_str(), back.out()));
  // The new server proves that the file was really replaced, and not just that Write reported
  // success.
  EXPECT_EQ(part(back.get(), L"SERVER"), L"other");

  // The stream is a temporary that closes at the end of the statement, so the bytes are in the
  // file before the factory reads it.
  std::ofstream(folder.path() / "junk.pld") << "\x01\x02 nothing";
  EXPECT_LT(factory->ReadConnectionPropertiesFromFile(folder.file(L"junk.pld").c_str(), back.out()), 0);
  EXPECT_NE(pendingError().find("is no connection file"), std::string::npos);
}

// Names of workspaces go into files of maps and layers.
TEST_F(Connection, IsKeptInNamesWithoutItsPassword) {
  const auto name = create<IWorkspaceName2>(CLSID_WorkspaceName);
  const auto given = properties(
      {{L"SERVER", Variant(L"db")}, {L"DATABASE", Variant(L"city")}, {L"PASSWORD", Variant(L"s3cret")}});
  ASSERT_OK(name->put_WorkspaceFactoryProgID(L"qiroDataSourcesGDB.PldWorkspaceFactory"));
  ASSERT_OK(name->putref_ConnectionProperties(given.get()));
  BString path, text;
  EXPECT_OK(name->get_PathName(path.out()));
  // No file belongs to this connection, so the path is empty and not an error.
  EXPECT_EQ(path.view(), L"");
  EXPECT_OK(name->get_ConnectionString(text.out()));
  // The parts stand in the order in which they were set, with the password under another key
  // because it is encrypted.
  EXPECT_TRUE(text.view().starts_with(L"SERVER=db;DATABASE=city;ENCRYPTED_PASSWORD="));

  const auto copy = create<IWorkspaceName2>(CLSID_WorkspaceName);
  const auto stream = create<IStream>(CLSID_MemoryStream);
  ASSERT_OK(query<IPersistStream>(name)->Save(stream.get(), 0));
  // Save leaves the stream at its end. Without going back to the start, Load would find nothing to
  // read.
  ASSERT_OK(stream->Seek({}, STREAM_SEEK_SET, nullptr));
  ASSERT_OK(query<IPersistStream>(copy)->Load(stream.get()));
  ComPtr<IPropertySet> kept;
  ASSERT_OK(copy->get_ConnectionProperties(kept.out()));
  // The password goes through the stream in encrypted form, and the copy can still give it back.
  EXPECT_EQ(passwordOf(kept.get()), L"s3cret");
  VARIANT_BOOL equal = VARIANT_FALSE;
  EXPECT_OK(query<IClone>(copy)->IsEqual(query<IClone>(name).get(), &equal));
  EXPECT_TRUE(equal);

  // Equality has to depend on the connection: after it is replaced, the copy no longer equals the
  // name it was loaded from.
  ASSERT_OK(copy->put_ConnectionString(L"SERVER=other;DATABASE=city"));
  EXPECT_OK(query<IClone>(copy)->IsEqual(query<IClone>(name).get(), &equal));
  EXPECT_FALSE(equal);
}

TEST_F(Connection, RefusesWhatThereIsNotByItsName) {
  // Each text is refused for one part, and the words have to name what is wrong with it. The time
  // zone with -c in it matters because the zone is handed to the server inside an option of that
  // form, where a blank would let a second option in. The two cases with a password in DATABASE or
  // SERVER are those where a whole connection string was put into a single part.
  const struct {
    const wchar_t* text;
    const char* words;
  } cases[] = {
      {L"DATABASE=x;VERSION=anna.draft", "no version 'anna.draft'"},
      {L"DATABASE=x;HISTORICAL_NAME=New Year", "no marker 'New Year'"},
      {L"DATABASE=x;HISTORICAL_TIMESTAMP=2024-01-01T00:00:00.000Z", "no marker '"},
      {L"DATABASE=x;BRANCH=b", "no branch 'b'"},
      {L"DATABASE=x;INSTANCE=pld:oracle:db", "of the kind 'oracle'"},
      {L"DATABASE=x;DBCLIENT=db2", "of the kind 'db2'"},
      {L"DATABASE=x;AUTHENTICATION_MODE=CARD", "called 'CARD'"},
      {L"DATABASE=x;ENVIRONMENT=sslmode=require password=secret", "no setting 'password'."},
      {L"DATABASE=x;ENVIRONMENT=timezone='UTC -c role=anna'", "is no name of a time zone."},
      {L"SERVER=db.example.org;DATABASE=postgresql://anna:hidden@db/x",
       "The DATABASE of a connection has a password"},
      {L"SERVER=db password = hidden;DATABASE=x", "The SERVER of a connection has a password"},
      {L"no connection", "describes no connection"},
  };
  for (const auto& each : cases) {
    const std::string words = refusalOf(each.text);
    // Searches for a piece of the message, so that the words around it may change.
    EXPECT_NE(words.find(each.words), std::string::npos) << words;
  }
}

// A stored password is for its server and user. Those that were stored before that are for any, until they
// are stored again.
TEST_F(Connection, KeepsAPasswordForItsServer) {
  const auto given = properties(
      {{L"SERVER", Variant(L"db")}, {L"USER", Variant(L"anna")}, {L"PASSWORD", Variant(L"s3cret")}});
  // Writing the connection as text is what encrypts the password and ties it to the other
  // properties.
  const auto stored = fromText(textOf(given.get()).c_str());
  EXPECT_EQ(passwordOf(stored.get()), L"s3cret");
  // PORT, SERVICE and DATABASE were not given at all, so adding one later counts as a change just
  // as much as replacing the server or the user.
  for (const wchar_t* const part : {L"SERVER", L"USER", L"PORT", L"SERVICE", L"DATABASE"}) {
    // A fresh connection for each round, so that exactly one property differs from what the
    // password was stored with.
    const auto other = fromText(textOf(given.get()).c_str());
    other->SetProperty(part, Variant(L"evil"));
    EXPECT_EQ(passwordOf(other.get()), L"refused") << narrow(part);
    // Writing the changed connection and reading it again must not tie the password to the new
    // place. Otherwise a detour through a text would undo the refusal.
    EXPECT_EQ(passwordOf(fromText(textOf(other.get()).c_str()).get()), L"refused");
  }
  Variant old;
  // Encrypts the password alone, with no word of server or user, which is the older form that is
  // accepted for any.
  ASSERT_OK(Encrypt().EncryptString(L"s3cret", old.out()));
  stored->SetProperty(L"PASSWORD", old);
  EXPECT_EQ(passwordOf(stored.get()), L"s3cret");
  // Going through a text stores the password anew and ties it to this server. That is why the same
  // change of SERVER is refused below.
  const auto again = fromText(textOf(stored.get()).c_str());
  EXPECT_EQ(passwordOf(again.get()), L"s3cret");
  again->SetProperty(L"SERVER", Variant(L"evil"));
  EXPECT_EQ(passwordOf(again.get()), L"refused");
}

TEST_F(Connection, NamesPortServiceAndHowTheServerIsChecked) {
  // ENVIRONMENT holds settings divided by blanks. Single quotes keep a value together that has a
  // blank itself, like the path of the certificate.
  const auto login =
      loginOf(*fromText(L"SERVER=db;PORT=6432;SERVICE=city;ENVIRONMENT=sslmode=verify-full "
                        L"sslrootcert='/etc/our keys/city.pem' timezone=Etc/GMT+9"));
  EXPECT_EQ(login.port, "6432");
  // The order counts, as vectors are compared: the service comes first, then the settings as they
  // were given. The time zone is no setting of libpq and so travels as an option for the server,
  // -c TimeZone=Etc/GMT+9.
  const std::vector<std::pair<std::string, std::string>> settings = {
      {"service", "city"},
      {"sslmode", "verify-full"},
      {"sslrootcert", "/etc/our keys/city.pem"},
      {"options", "-c TimeZone=Etc/GMT+9"}};
  EXPECT_EQ(login.settings, settings);
}

// libpq would load what such a key names, and wait for a pipe for ever.
TEST_F(Connection, NamesNoFilesThatHarm) {
  // Both are refused by name and not by looking at the file, as nothing exists at that path in
  // this test.
  for (const std::string setting : {"sslkey", "sslcert"}) {
    const std::wstring text = L"SERVER=db;ENVIRONMENT=sslmode=require " + fromUtf8(setting) + L"=/tmp/a.so:k";
    ComPtr<IWorkspace> workspace;
    EXPECT_LT(factory->Open(fromText(text.c_str()).get(), 0, workspace.out()), 0);
    EXPECT_NE(pendingError().find("'" + setting + "'"), std::string::npos);
  }
  // Opening a pipe for reading waits until somebody writes, and here nobody does. If the factory
  // opened it, the test would hang instead of failing. The ASSERT makes sure that it is a pipe and
  // not just a missing file.
  ASSERT_EQ(::mkfifo((folder.path() / "pipe").c_str(), 0600), 0);
  const std::wstring pipe = L"SERVER=db;ENVIRONMENT=sslrootcert=" + folder.file(L"pipe");
  ComPtr<IWorkspace> workspace;
  // Asks for this very code, since a failure to reach the server would also be negative and would
  // hide that the file was never looked at.
  EXPECT_EQ(factory->Open(fromText(pipe.c_str()).get(), 0, workspace.out()), E_INVALIDARG)
      << "without an end";
  pendingError();
}

// Another user's key, or a file that was changed.
TEST_F(Connection, TellsWhenAPasswordCannotBeRead) {
  const std::wstring path = folder.file(L"city.pld");
  // Written by hand with one property in each line, and with a password whose digits can be read
  // as hex but not decrypted.
  std::ofstream(folder.path() / "city.pld")
      << "SERVER=db\nUSER=anna\nENCRYPTED_PASSWORD=7169726f3100112233\n";
  ComPtr<IWorkspace> workspace;
  EXPECT_LT(factory->OpenFromFile(path.c_str(), 0, workspace.out()), 0);
  const std::string words = pendingError();
  // The message has to name both the file and the password, or the user could not tell which
  // stored connection needs a new one.
  EXPECT_NE(words.find("city.pld"), std::string::npos) << words;
  EXPECT_NE(words.find("password"), std::string::npos) << words;
}

// Adds a database on a real server, a new one for each test, since the fixture is made anew for
// each.
class ConnectionOnServer : public Connection {
 protected:
  // Gives null if opening fails, without a complaint of its own, since some tests want the
  // refusal. The caller finds the reason in pendingError.
  ComPtr<IWorkspace> open(IPropertySet* connection) {
    ComPtr<IWorkspace> workspace;
    factory->Open(connection, 0, workspace.out());
    return workspace;
  }
  // Another user, who needs a password.
  std::wstring makeUser(const char* password) {
    // Roles belong to the whole server and not to one database, so the name of the database keeps
    // users of different tests apart. The name goes into the SQL without quotes, where PostgreSQL
    // makes it lower case, and the password must not have a single quote.
    const std::string user = "anna_" + database.name();
    EXPECT_EQ(database.ask("CREATE ROLE " + user + " LOGIN PASSWORD '" + password + "'"), "");
    return fromUtf8(user);
  }

  ServerDatabase database;
};

TEST_F(ConnectionOnServer, OpensFromFilesTextsAndProperties) {
  ComPtr<IWorkspaceName> name;
  // Create gets the bare name city and writes city.pld, which the rest of the test opens.
  ASSERT_OK(
      factory->Create(folder.path().wstring().c_str(), L"city", database.connection().get(), 0, name.out()));
  const std::wstring path = folder.file(L"city.pld");
  ComPtr<IWorkspace> fromFile, again;
  ComPtr<IUnknown> fromName;
  ASSERT_OK(factory->OpenFromFile(path.c_str(), 0, fromFile.out()));
  ASSERT_OK(query<IName>(name)->Open(fromName.out()));
  // The file and the name that Create returned lead to one open workspace, not to two equal ones.
  EXPECT_TRUE(isSameObject(fromFile.get(), fromName.get()));
  BString text;
  ASSERT_OK(fromFile->get_PathName(text.out()));
  EXPECT_EQ(text.view(), path);
  ComPtr<IPropertySet> connection;
  ASSERT_OK(fromFile->get_ConnectionProperties(connection.out()));
  EXPECT_EQ(part(connection.get(), L"VERSION"), L"DEFAULT");

  // Without a file the connection alone leads back.
  ASSERT_OK(query<IWorkspaceFactoryOpenText>(factory)->OpenFromString(textOf(connection.get()).c_str(), 0,
                                                                      again.out()));
  ASSERT_OK(again->get_PathName(text.out()));
  EXPECT_EQ(text.view(), L"");
  ComPtr<IName> own;
  ASSERT_OK(query<IDataset>(again)->get_FullName(own.out()));
  ASSERT_OK(own->Open(fromName.out()));
  // The name that a workspace gives for itself must find the same object again, even where no file
  // stands behind it. The same holds for its properties in the next line.
  EXPECT_TRUE(isSameObject(again.get(), fromName.get()));
  EXPECT_TRUE(isSameObject(open(connection.get()).get(), again.get()));

  // Takes the workspace out of the cache but does not end it, as fromFile still holds it. For that
  // reason the new one cannot just happen to have the same address, and the comparison below is
  // reliable.
  ASSERT_OK(query<IWorkspaceFactoryCache>(factory)->RemoveWorkspace(fromFile.get()));
  ASSERT_OK(factory->OpenFromFile(path.c_str(), 0, again.out()));
  EXPECT_FALSE(isSameObject(fromFile.get(), again.get()));
}

TEST_F(ConnectionOnServer, TellsWhereItLeads) {
  const auto workspace = open(database.connection().get());
  // Stops here if there is no workspace, as everything below asks it for interfaces.
  ASSERT_TRUE(workspace) << pendingError();
  BString text, owner, table;
  std::int32_t kind = 0;
  const std::wstring name = fromUtf8(database.name());
  ASSERT_OK(query<IDatabaseUserInfo>(workspace)->get_ConnectedDatabase(text.out()));
  EXPECT_EQ(text.view(), name);
  ASSERT_OK(query<IDatabaseConnectionInfo>(workspace)->get_DbmsKind(&kind));
  EXPECT_EQ(kind, static_cast<std::int32_t>(DbmsKind::postgresql));
  const auto syntax = query<ISQLSyntax>(workspace);
  ASSERT_OK(query<IDatabaseUserInfo>(workspace)->get_ConnectedUser(owner.out()));
  // The owner is handed on as get_ConnectedUser gave it, and together they make public the middle
  // part.
  ASSERT_OK(syntax->QualifyTableName(name.c_str(), owner, L"roads", text.out()));
  EXPECT_EQ(text.view(), name + L".public.roads");
  ASSERT_OK(syntax->QualifyTableName(name.c_str(), owner, L"", table.out()));
  EXPECT_EQ(table, L"") << "a mere field has no table to stand behind";
  BString first, second;
  ASSERT_OK(syntax->ParseTableName(text, first.out(), second.out(), table.out()));
  EXPECT_EQ(table, L"roads");
  // A dot may be a part of a name: what stands before it is an owner where the database has it.
  database.ask("CREATE SCHEMA north");
  // Expected as database|owner|table. There is no schema roads, so roads.north is a table with a
  // dot in its name, while North.roads is split without regard to case and keeps its spelling.
  // With the database in front and public behind it, all the rest is the table, dot included.
  // Three parts are split as they stand even if the database is another one.
  const std::pair<std::wstring, std::wstring> cases[] = {
      {L"roads.north", L"||roads.north"},
      {L"North.roads", L"|North|roads"},
      {name + L".public.roads.north", name + L"|public|roads.north"},
      {name + L".north.roads", name + L"|north|roads"},
      {L"elsewhere.public.roads", L"elsewhere|public|roads"},
  };
  for (const auto& [full, parts] : cases) {
    ASSERT_OK(syntax->ParseTableName(full.c_str(), first.out(), second.out(), table.out()));
    EXPECT_EQ(std::wstring(first.view()) + L"|" + second.c_str() + L"|" + table.c_str(), parts);
  }
}

TEST_F(ConnectionOnServer, LogsInWithAPasswordThatIsStoredGivenOrInItsFile) {
  // The semicolon in the password would end the value in a connection text if it were not quoted,
  // which the file below puts to the test.
  const std::wstring user = makeUser("right;one");
  const auto connection = database.connection();
  connection->SetProperty(L"USER", Variant(user.c_str()));
  // Changes the one connection that the whole test uses, so the last password tried stays in it.
  const auto with = [&](const wchar_t* password) {
    connection->SetProperty(L"PASSWORD", Variant(password));
    return open(connection.get());
  };
  // Kept open on purpose: while it lives, the wrong password must not be answered with this
  // workspace.
  const auto opened = with(L"right;one");
  EXPECT_TRUE(opened) << pendingError();
  // Nobody gets in because another is.
  EXPECT_FALSE(with(L"wrong"));
  const std::string words = pendingError();
  EXPECT_NE(words.find(database.name()), std::string::npos) << words;
  // The words name the database, but must not give away the password that is right.
  EXPECT_EQ(words.find("right"), std::string::npos);

  ComPtr<IWorkspace> stored;
  // The attempt before left the wrong password in the connection.
  connection->SetProperty(L"PASSWORD", Variant(L"right;one"));
  ASSERT_OK(
      query<IConnectionFileWriter>(factory)->Write(connection.get(), folder.file(L"a.pld").c_str(), 0, 0));
  EXPECT_OK(factory->OpenFromFile(folder.file(L"a.pld").c_str(), 0, stored.out()));

  connection->RemoveProperty(L"PASSWORD");
  // Without any password the login has to fail, or the success with the file of passwords below
  // would prove nothing.
  EXPECT_FALSE(open(connection.get()));
  const std::string file = (folder.path() / "passwords").string();
  // The four stars stand for any host, port, database and user, and the password follows them.
  std::ofstream(file) << "*:*:*:*:right;one\n";
  // libpq passes over a file of passwords that the group or others may read.
  std::filesystem::permissions(file, std::filesystem::perms::owner_read);
  setenv("PGPASSFILE", file.c_str(), 1);
  // An EXPECT and not an ASSERT, so that the variable is taken away again even on failure. It
  // holds for the whole process and would reach the tests that follow.
  EXPECT_TRUE(open(connection.get())) << pendingError();
  unsetenv("PGPASSFILE");
}

}  // namespace
}  // namespace qiro::test
