// The page that plays a service host, against the portal of the tests.
#include <gtest/gtest.h>

#include "platform/geodatabase/connectiontext.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackportal.h"

namespace qiro::test {
namespace {

// Runs the command through the shell and reads its standard output to the end; what goes to the
// error stream is missing unless the command redirects it. The character is kept as an int, since
// EOF has to differ from every byte. If no pipe can be opened the result is empty, and pclose
// waits until the command has ended.
std::string outputOf(const std::string& command) {
  std::string output;
  std::FILE* const pipe = popen(command.c_str(), "r");
  for (int c; pipe && (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  if (pipe) pclose(pipe);
  return output;
}

TEST(HostedLayersExample, PublishesWhatItsToolMadeOnServer) {
  const ServerDatabase database;
  const TemporaryFolder folder;
  const std::string text = toUtf8(connectionText(*database.connection()));
  // The column hidden equals id, so a filter on it can be followed by number. The square roots
  // give coordinates with long fractions, which would show a loss of precision when the copy is
  // compared.
  EXPECT_EQ(database.ask(
                "CREATE TABLE towns (id int PRIMARY KEY, name text, hidden int, geom geometry(Point, 4326)); "
                "INSERT INTO towns SELECT i, 'town ' || i, i, ST_SetSRID(ST_MakePoint(sqrt(i), i), 4326) "
                "FROM generate_series(1, 50) i"),
            "");
  LoopbackPortal portal(database);
  // The definition filters by hidden, which is not among the fields of the layer, so the filter
  // has to work on a column that callers do not see.
  portal.tell("services", R"([{"name": "Towns", "layers": [{"id": 0, "name": "towns", "table": "towns", )"
                          R"("fields": ["id", "name"], "definitionQuery": "hidden > 2"}]}])");
  // The managed database is the same one that holds towns, which lets the SQL below join the copy
  // with its source. The connection text is quoted as JSON because it is put inside another
  // document.
  portal.tell("dataItems", R"([{"path": "/enterpriseDatabases/org1/managed", "type": "database", "info": )"
                           R"({"connectionString": )" +
                               toUtf8(quotedJson(fromUtf8(text))) + "}}]");
  const std::string server = narrow(portal.server(L""));
  ASSERT_TRUE(writeFileWhole(folder.file(L"managed.pld"), text));
  // The url is the address of the services cut off before "/rest"; the database is named by the
  // file written just above.
  ASSERT_TRUE(writeFileWhole(folder.file(L"server.json"),
                             R"({"url": ")" + server.substr(0, server.find("/rest")) +
                                 R"(", "token": "own-token", "isHostingServer": true, "portal": ")" +
                                 narrow(portal.portal()) + R"(", "database": ")" + folder.path().string() +
                                 R"(/managed.pld"})"));
  ASSERT_TRUE(writeFileWhole(
      folder.file(L"request.json"),
      R"({"layer": {"url": ")" + server +
          R"(/Towns/FeatureServer/0"}, "where": "id < 9", )"
          R"("outputName": {"serviceProperties": {"name": "Few towns"}}, "token": "user-token", )"
          R"("user": "ada", "organisation": "org1"})"));
  const std::string place = folder.path().string();
  // HOSTED_LAYERS has to be a string literal to join with the next one. The error stream is merged
  // in, so a failing run shows its reason in the message of the assertion below.
  const std::string answer =
      outputOf(HOSTED_LAYERS " '" + place + "/server.json' < '" + place + "/request.json' 2>&1");
  ASSERT_TRUE(answer.starts_with("{")) << answer;
  const auto layer = objectsIn(arrayIn(parseJson(answer).get(), L"layers").get()).at(0);
  const std::string url = narrow(textIn(objectIn(layer.get(), L"output").get(), L"url"));
  EXPECT_EQ(url, server + "/Few%20towns/FeatureServer/0");
  // The definition leaves the ids from 3 on and the request those below 9, so six remain. The url
  // can go to the shell unquoted, as its blank is already written %20.
  EXPECT_EQ(outputOf("curl -s -d returnIdsOnly=true " + url + "/query"),
            R"({"objectIdFieldName": "id", "objectIds": [3, 4, 5, 6, 7, 8]})");
  // The name of the new table is not known beforehand, so it is looked up by its pattern; the
  // query after it needs exactly one match.
  const std::string copied = database.ask("SELECT relname FROM pg_class WHERE relname ~ '^copied_[0-9]+$'");
  // Names are unique in towns, so the join pairs each copied row with one source: six rows, six
  // names and equal geometries.
  EXPECT_EQ(database.ask("SELECT count(*), count(name), bool_and(c.geom = t.geom) FROM " + copied +
                         " c JOIN towns t USING (name)"),
            "6|6|t");

  // Rows that come back inside the answer leave nothing behind.
  ASSERT_TRUE(writeFileWhole(folder.file(L"request.json"),
                             R"({"layer": {"url": ")" + server +
                                 R"(/Towns/FeatureServer/0"}, "where": "id < 9", "outputName": {}, )"
                                 R"("token": "user-token", "user": "ada", "organisation": "org1"})"));
  // The outputName is empty this time, so no service is asked for and the rows are expected in the
  // answer itself; town 8 is the last that id < 9 lets through.
  const std::string rows =
      outputOf(HOSTED_LAYERS " '" + place + "/server.json' < '" + place + "/request.json' 2>&1");
  EXPECT_NE(rows.find("town 8"), std::string::npos) << rows;
  // The list of tables must still be the single name from the first run; another copy would add a
  // second one.
  EXPECT_EQ(database.ask("SELECT relname FROM pg_class WHERE relname ~ '^copied_[0-9]+$'"), copied);
}

}  // namespace
}  // namespace qiro::test
