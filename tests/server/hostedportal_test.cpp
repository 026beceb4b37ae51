// The portal of the tests itself: what curl gets from it is what psql says.
#include <gtest/gtest.h>

#include "tests/support/geodatabase.h"
#include "tests/support/loopbackportal.h"

namespace qiro::test {
namespace {

std::string curl(const std::wstring& url, const std::string& form) {
  std::string output;
  const std::string command = "curl -s -d '" + form + "' '" + narrow(url) + "'";
  std::FILE* const pipe = popen(command.c_str(), "r");
  for (int c; (c = std::fgetc(pipe)) != EOF;) output += static_cast<char>(c);
  pclose(pipe);
  return output;
}

TEST(LoopbackPortals, TellWhatStandsInTheDatabaseOnServer) {
  const ServerDatabase database;
  EXPECT_EQ(
      database.ask("CREATE TABLE places (id int PRIMARY KEY, name text, seen timestamp, "
                   "geom geometry(PointZM, 4326)); INSERT INTO places VALUES "
                   "(7, 'a \"b\"', '2024-05-31 10:20:30.5', 'POINT ZM (0.1 2 3 4)'), (9, NULL, NULL, NULL)"),
      "");
  LoopbackPortal portal(database);
  portal.tell("services",
              R"([{"name": "Places", "layers": [{"id": 0, "name": "places", "table": "places"}]}])");
  const std::wstring layer = portal.server(L"/Places/FeatureServer/0");
  EXPECT_EQ(curl(layer + L"/query", "where=id>7&returnIdsOnly=true"),
            R"({"objectIdFieldName": "id", "objectIds": [9]})");
  const std::string rows = curl(layer + L"/query", "returnZ=true&returnM=true");
  EXPECT_NE(rows.find(R"("geometry": {"type": "Point", "coordinates": [0.1, 2.0, 3.0, 4.0], "hasM": true}, )"
                      R"("properties": {"id": 7, "name": "a \"b\"", "seen": 1717150830500}})"),
            std::string::npos)
      << rows;
  portal.failAt(1, "error", false);
  EXPECT_EQ(curl(layer, "f=json").find("error"), std::string::npos);
  EXPECT_NE(curl(layer, "f=json").find("error"), std::string::npos);
  EXPECT_EQ(textIn(portal.state().get(), L"requests"), L"2");
}

}  // namespace
}  // namespace qiro::test
