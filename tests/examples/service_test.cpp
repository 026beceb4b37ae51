// The sample host of services, asked by another program.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <regex>
#include <set>
#include <sstream>

#include "tests/examples/askedservice.h"
#include "tests/support/environment.h"

namespace qiro::test {
namespace {

class AskedService : public ::testing::Test {
 protected:
  AskedService() {
    std::filesystem::create_directory(data), std::filesystem::copy(sampleData("africa.gpkg"), data);
  }
  std::string ask(const std::string& form) const {
    return answerOf("(" + begin + "curl -sS " + form + " $url/run)");
  }

  const TemporaryFolder folder;
  const std::string data = folder.path().string() + "/data";
  std::string serving(const std::string& tool) const { return servingOf(tool, data, folder.path().string()); }
  const std::string begin = serving("CopyFeatures_sample");
};

TEST_F(AskedService, AnswersWithDataOrTheReason) {
  answerOf("python3 - <<'END'\nimport sqlite3\ndata = sqlite3.connect('" + data + R"(/africa.gpkg')
for name, in data.execute("SELECT name FROM sqlite_master WHERE type = 'trigger'").fetchall():
    data.execute("DROP TRIGGER " + name)  # they need functions that SQLite alone lacks
data.execute("UPDATE countries SET area_km2 = NULL")
data.commit()
END
)");

  const std::string copied = ask("-d in_features=africa.gpkg/countries -d where=landlocked=1");
  EXPECT_NE(copied.find(R"("type":"FeatureCollection")"), std::string::npos) << copied.substr(0, 500);
  EXPECT_NE(copied.find(R"("name":"Zambia")"), std::string::npos) << copied.substr(0, 500);
  EXPECT_EQ(copied.find("Kenya"), std::string::npos);
  EXPECT_NE(copied.find(R"("area_km2":null)"), std::string::npos) << copied.substr(0, 500);
  const std::string program = ask(
      R"(-H 'Content-Type: application/json' -d '{"in_features": "africa.gpkg/cities", "where": "name = '"'Lagos'"'"}')");
  EXPECT_NE(program.find(R"("name":"Lagos")"), std::string::npos) << program.substr(0, 500);
  EXPECT_EQ(program.find("Juba"), std::string::npos);
  EXPECT_NE(program.find(R"("population":9000000})"), std::string::npos) << program;  // whole, with 64 bits
  // A run that fails shows nothing of the one before it.
  const std::string ends =
      answerOf("(" + begin + "for layer in cities nothing; do curl -sS -o '" + folder.path().string() +
               "/answer' -d in_features=africa.gpkg/$layer $url/run; curl -sS $url/progress; done)");
  EXPECT_EQ(ends, R"({"percent":100,"message":""}{})");
  std::filesystem::remove("countries_CopyFeatures.kmz");
  const std::string fetched = answerOf(
      "(" + begin +
      "curl -s $(curl -sS -d in_features=africa.gpkg/countries $url/files | grep -o 'http[^\"]*') | cut -zc 1-2 | head -c 2)");
  EXPECT_EQ(fetched, "PK");
  EXPECT_FALSE(std::filesystem::exists("countries_CopyFeatures.kmz")) << "in the folder of the service";
  const std::string refused = ask("-d in_features=africa.gpkg/nothing");
  EXPECT_NE(refused.find("africa.gpkg/nothing"), std::string::npos) << refused;
  EXPECT_EQ(refused.find(data), std::string::npos) << refused;
  const std::string outside = ask("-d in_features=../url");
  EXPECT_NE(outside.find("takes no data"), std::string::npos) << outside;
  EXPECT_EQ(outside.find(data), std::string::npos) << outside;
  const std::string misspelt = ask("-d in_features=africa.gpkg/countries -d wehre=landlocked=1");
  EXPECT_NE(misspelt.find("no input 'wehre'"), std::string::npos) << misspelt;
  const std::string missing = ask("-d where=landlocked=1");
  EXPECT_NE(missing.find("Input Features needs a value."), std::string::npos) << missing;
  EXPECT_EQ(missing.find("Output"), std::string::npos) << "clients name none: " << missing;

  // Browsers write headers in small letters; those who are silent hold up nobody.
  const std::string small = answerOf("(" + begin + R"(python3 - $url <<'END'
import socket, sys
place = ("127.0.0.1", int(sys.argv[1].rsplit(":", 1)[1]))
*silent, client = (socket.create_connection(place) for _ in range(50))
form = b"in_features=africa.gpkg/countries&where=name%3D%27x%27"
client.sendall(b"POST /run HTTP/1.1\r\nhost: x\r\nconnection: close\r\n"
               b"content-type: application/x-www-form-urlencoded\r\ncontent-length: 54\r\n\r\n" + form[:20])
client.sendall(form[20:])
print(client.makefile().read())
END
))");
  EXPECT_NE(small.find(R"("features":[])"), std::string::npos) << small;
}

// What a service sends for a form, and what it says of the tool. `data`: the folder whose names clients know.
std::string toldOf(const std::string& tool, const std::string& data, const std::string& folder,
                   const std::string& form) {
  return answerOf("(" + servingOf(tool, data, folder) + "curl -sS $url/; curl -sS " + form + " $url/run)");
}

TEST(SampleService, TakesListsAndTables) {
  const TemporaryFolder folder;
  const std::string place = folder.path().string(), data = sampleData("").string();
  std::ofstream(folder.path() / "garden.pyt")
      << "import tovask\n"
         "tools = [{'name': 'Plant', 'parameters': [\n"
         "    {'name': 'beds', 'type': 'GPMultiValue(GPFeatureLayer)'},\n"
         "    {'name': 'plants', 'type': 'GPValueTable(GPString,GPLong)'},\n"
         "    {'name': 'said', 'direction': 'Output', 'need': 'Derived'}]}]\n"
         "def Plant():\n"
         "    beds = [len(list(tovask.SearchCursor(bed))) for bed in tovask.GetParameterValues(0)]\n"
         "    tovask.SetParameterAsText(2, str([beds, tovask.GetParameterValues(1)]))\n";
  EXPECT_EQ(toldOf(place + "/garden.pyt/Plant", data, place,
                   "-d 'beds=africa.gpkg/cities;africa.gpkg/countries' -d \"plants='old oak' 1;rose 3\""),
            R"({"beds":"GPMultiValue:GPString","plants":"GPValueTable","said":"GPString"})"
            R"({"said":"[[400, 57], [['old oak', '1'], ['rose', '3']]]"})");
}

// Two that share a port would each get some of the requests.
TEST_F(AskedService, HasItsPortAlone) {
  const std::string told = answerOf("(" + begin + "timeout 20 '" SERVICE "' Near_sample '" + data + "' '" +
                                    folder.path().string() + "/other' ${url##*:} 2>&1; echo $?)");
  EXPECT_NE(told.find(" is taken.\n1"), std::string::npos) << told;
}

// Programs send lists of JSON, browsers a name again and again; what cannot be taken is refused by its name.
TEST_F(AskedService, TakesAndGivesWhateverListsHold) {
  std::filesystem::copy(data + "/africa.gpkg", data + "/old town.gpkg");
  std::ofstream(folder.path() / "garden.pyt")
      << "import tovask\n"
         "tools = [{'name': 'Plant', 'parameters': [\n"
         "    {'name': 'names', 'type': 'GPMultiValue(GPString)', 'need': 'Optional'},\n"
         "    {'name': 'beds', 'type': 'GPValueTable(GPFeatureLayer,GPLong)', 'need': 'Optional'},\n"
         "    {'name': 'word', 'type': 'GPString', 'need': 'Optional'},\n"
         "    {'name': 'rows', 'type': 'GPRecordSet', 'need': 'Optional'},\n"
         "    {'name': 'sets', 'type': 'GPMultiValue(GPFeatureRecordSetLayer)', 'need': 'Optional'},\n"
         "    {'name': 'said', 'direction': 'Output', 'need': 'Derived'},\n"
         "    {'name': 'all', 'type': 'GPMultiValue(DEFeatureClass)', 'direction': 'Output', 'need': 'Derived'},\n"
         "    {'name': 'view', 'type': 'DERasterDataset', 'direction': 'Output', 'need': 'Derived'},\n"
         "    {'name': 'back', 'type': 'GPFeatureLayer', 'direction': 'Output', 'need': 'Derived'},\n"
         "    {'name': 'backs', 'type': 'GPMultiValue(GPRecordSet)', 'direction': 'Output', 'need': 'Derived'},\n"
         "    {'name': 'area', 'type': 'GPDouble', 'direction': 'Output', 'need': 'Derived'}]}]\n"
         "def Plant():\n"
         "    beds = tovask.GetParameterValues(1)\n"
         "    said = [[len(list(tovask.SearchCursor(bed))), number] for bed, number in beds]\n"
         "    rows = [tovask.GetParameterAsText(3)] * bool(tovask.GetParameterAsText(3)) + tovask.GetParameterValues(4)\n"
         "    said += [len(list(tovask.SearchCursor(each))) for each in rows] + [tovask.GetParameterAsText(2)]\n"
         "    if rows:\n"
         "        tovask.CopyFeatures_sample(rows[0], 'in_memory/own')  # which no request before has left there\n"
         "        rows[0] = tovask.SelectByLocation_sample(rows[0], 'INTERSECT', 'in_memory/own')\n"
         "    tovask.SetParameterAsText(8, str(rows[0]) if rows else '')\n"
         "    tovask.SetParameterAsText(9, ';'.join(map(str, rows)))\n"
         "    tovask.SetParameterAsText(10, '2.5')\n"
         "    tovask.SetParameterAsText(5, str([tovask.GetParameterValues(0), said]))\n"
         "    tovask.SetParameterAsText(6, ';'.join(\"'%s'\" % bed for bed, number in beds))\n";
  std::filesystem::create_directory(data + "/cities");  // a word that is called like it stays a word
  const std::string json = "-H Content-Type:application/json -d ";
  const struct {
    std::string form, answer;
  } cases[] = {
      {"-d names=Egypt -d 'names=a;b'", "[['Egypt', 'a;b'], ['']]"},
      {"-d 'names=Egypt;Kenya'", "[['Egypt', 'Kenya'], ['']]"},
      {"-d 'names=cities;..' -d word=.", "[['cities', '..'], ['.']]"},
      {json + R"('{"names": ["Egypt", "a;b", 3, true], "word": false}')",
       "[['Egypt', 'a;b', '3', 'true'], ['false']]"},
      {R"(-d "beds='old town.gpkg/cities' 1;africa.gpkg/countries 2")", "[[], [[400, '1'], [57, '2'], '']]"},
      {json + R"('{"beds": [["old town.gpkg/cities", 1], ["africa.gpkg/countries", 2]]}')",
       "[[], [[400, '1'], [57, '2'], '']]"},
      {json +
           R"('{"rows": "africa.gpkg/countries", "sets": ["africa.gpkg/cities", "africa.gpkg/countries"]}')",
       "[[], [57, 400, 57, '']]"},
      {"-d rows=africa.gpkg/countries", "[[], [57, '']]"},
      {json + R"('{"names": [{"a": "b"}]}')", "'names' is no text"},
      {"-d beds='nothing 1'", "'beds': The service takes no data"},
      {json + R"('{"word": ["a", "b"]}')", "'word' takes one value alone"},
      {json + R"('{"word": {"a": "b"}}')", "'word' is no text"},
      {json + R"('{"beds": [["africa.gpkg/cities"]]}')", "'beds' has 2 cells"},
      {"-d 'beds=africa.gpkg/cities 1 2'", "'beds' has 2 cells"},
  };
  std::string asked = serving(folder.path().string() + "/garden.pyt/Plant"), answers;
  for (const auto& [form, answer] : cases) asked += "curl -sS " + form + " $url/run; echo; ";
  std::istringstream lines(answerOf("(" + asked + ")"));
  EXPECT_TRUE(std::filesystem::is_empty(folder.path() / "jobs")) << "no answer leads to a file there";
  for (const auto& [form, answer] : cases) {
    std::getline(lines, answers);
    EXPECT_NE(answers.find(answer), std::string::npos) << form << answers.substr(0, 500);
    if (answer.starts_with("[")) {
      EXPECT_NE(answers.find(R"("area":2.5)"), std::string::npos) << answers;
    }
    if (answer.find("[57, 400, 57") != std::string::npos) {  // rows that it was given, and gives back
      EXPECT_NE(answers.find(R"("back":{"type":"FeatureCollection")"), std::string::npos);
      EXPECT_NE(answers.find(R"("backs":[{"type":"FeatureCollection")"), std::string::npos);
    }
    if (answer.find("[400, '1']") == std::string::npos) continue;
    const std::size_t first = answers.find(R"("all":[{"type":"FeatureCollection")");
    EXPECT_NE(first, std::string::npos) << answers.substr(0, 500);
    EXPECT_NE(answers.find(R"({"type":"FeatureCollection")", first + 10), std::string::npos)
        << "of the second";
    EXPECT_NE(answers.find(R"("view":"")"), std::string::npos) << "a picture that the tool has left empty";
  }
}

TEST(SampleService, GivesRastersAsTheToolHasMadeThem) {
  const TemporaryFolder folder;
  const std::string place = folder.path().string();
  const std::string told =
      toldOf("Slope_raster", sampleData("").string(), place, "-d in_raster=elevation.tif");
  EXPECT_NE(told.find(".tif"), std::string::npos) << told;
  EXPECT_EQ(
      answerOf("find '" + place + "' -name '*.tif' -exec gdalsrsinfo -o epsg {} \\; | sort -u | tr -d '\\n'"),
      "EPSG:32636");
}

TEST_F(AskedService, KeepsTheFilesOfAnAnswerForAnHour) {
  const std::string files = "curl -sS -d in_features=africa.gpkg/countries $url/files >/dev/null; ",
                    jobs = "'" + folder.path().string() + "/jobs'";
  EXPECT_EQ(
      answerOf("(" + begin + "mkdir -p " + jobs + "/mine; " + files + files + "ls " + jobs +
               " | wc -l; touch -d '2 hours ago' " + jobs + "/*; " + files + "ls " + jobs + " | wc -l)"),
      "3\n2\n");
}

TEST_F(AskedService, LeavesTheFolderOfARunThatTakesLongerToItsService) {
  std::ofstream(folder.path() / "garden.pyt")
      << "import os, time, tovask\n"
         "toolbox = {'alias': 'garden'}\n"
         "tools = [{'name': 'Grow', 'parameters': [{'name': 'towns', 'type': 'GPFeatureLayer'},\n"
         "    {'name': 'out', 'type': 'DEFeatureClass', 'direction': 'Output'}]}]\n"
         "def Grow():\n"
         "    tovask.CopyFeatures_sample(tovask.GetParameterAsText(0), '%scratchGDB%/half')\n"
         "    here = os.path.dirname(__file__)\n"
         "    open(here + '/begun', 'w').close()\n"
         "    while not os.path.exists(here + '/asked'):\n"
         "        time.sleep(0.1)\n"
         "    tovask.CopyFeatures_sample('%scratchGDB%/half', tovask.GetParameterAsText(1))\n";
  const std::string place = folder.path().string();
  EXPECT_EQ(answerOf("cd '" + place + "'; (" + serving(place + "/garden.pyt/Grow") +
                     "curl -sS -d towns=africa.gpkg/cities $url/run > told & run=$!; "
                     "until [ -e begun ]; do sleep 0.1; done; touch -d '2 hours ago' jobs/*; (" +
                     begin + "curl -sS -d in_features=africa.gpkg/cities $url/run > /dev/null); " +
                     "touch asked; wait $run; grep -o Lagos told || cat told)"),
            "Lagos\n");
}

// Each had three files open from then on.
TEST_F(AskedService, ForgetsWhatARequestHasSelected) {
  for (int i = 1; i <= 4; ++i)
    std::filesystem::copy(sampleData("africa.gpkg"), data + "/" + std::to_string(i) + ".gpkg");
  EXPECT_EQ(answerOf("(" + serving("SelectByLocation_sample") +
                     "for i in 1 2 3 4; do curl -sS -d in_layer=$i.gpkg/cities -d relationship=INTERSECT -d "
                     "selecting_features=$i.gpkg/countries $url/run | grep -o FeatureCollection; done; ls -l "
                     "/proc/$!/fd | grep -o '[0-9].gpkg$' | sort -u) | tr '\\n' ' '"),
            "FeatureCollection FeatureCollection FeatureCollection FeatureCollection 4.gpkg ");
}

// Five have gone before their turn, and one in the middle of his, while the tool has workers.
TEST_F(AskedService, WorksForThoseWhoWait) {
  std::ofstream(folder.path() / "garden.pyt")
      << "import time, tovask\n"
         "from concurrent.futures import ProcessPoolExecutor\n"
         "tools = [{'name': 'Grow', 'parameters': [\n"
         "    {'name': 'seconds', 'type': 'GPLong'},\n"
         "    {'name': 'day', 'type': 'GPDate', 'need': 'Optional'},\n"
         "    {'name': 'plants', 'type': 'DEFeatureClass', 'direction': 'Output'},\n"
         "    {'name': 'said', 'direction': 'Output', 'need': 'Derived'}]}]\n"
         "def Grow():\n"
         "    with ProcessPoolExecutor(1) as pool:\n"
         "        time.sleep(pool.submit(int, tovask.GetParameterAsText(0)).result())\n"
         "    tovask.SetParameterAsText(3, tovask.GetParameterAsText(1))\n"
         "    tovask.CopyFeatures_sample(r'" +
             data + "/africa.gpkg/countries', tovask.GetParameterAsText(2), \"name = 'Chad'\")\n";
  const std::string told = answerOf(
      "(" + serving(folder.path().string() + "/garden.pyt/Grow") +
      "curl -sS -m 1 -d seconds=60 $url/run & sleep 0.3; "
      "for i in 1 2 3 4 5; do curl -sS -m 0.4 -d seconds=60 $url/run & done; sleep 1; "
      "curl -sS -m 30 -H Content-Type:application/json -d '{\"seconds\": 0, \"day\": 1709294400000}' $url/run; "
      "curl -sS -m 30 -d seconds=2,5 $url/run) 2>/dev/null");
  for (
      const char* const part :
      {R"("plants":{"type":"FeatureCollection")", R"("name":"Chad")", R"("said":"2024-03-01 12:00:00")",
       R"({"code":-2147024809,"error":"The input 'seconds': It takes a whole number, like 12, and not '2,5'."})"})
    EXPECT_NE(told.find(part), std::string::npos) << part << "\n" << told.substr(0, 1000);
}

// A name alone means a place of the request's own, in a folder with any letters.
TEST_F(AskedService, WritesNowhereForAllRequests) {
  const std::string place = folder.path().string() + "/Gr\u00fcnfl\u00e4che";
  std::filesystem::create_directory(place);
  std::ofstream(place + "/garden.pyt")
      << "import tovask\n"
         "tools = [{'name': 'Plant', 'parameters': [\n"
         "    {'name': 'country'},\n"
         "    {'name': 'plants', 'type': 'DEFeatureClass', 'direction': 'Output', 'value': 'plants'}]}]\n"
         "def Plant():\n"
         "    tovask.CopyFeatures_sample(r'" +
             data +
             "/africa.gpkg/countries', tovask.GetParameterAsText(1), \"name = '%s'\" % tovask.GetParameterAsText(0))\n";
  const std::string told =
      answerOf("(" + servingOf(place + "/garden.pyt/Plant", data, place) +
               "for country in Chad Zambia; do curl -sS -d country=$country $url/run; done)");
  for (const char* const country : {R"("name":"Chad")", R"("name":"Zambia")"})
    EXPECT_NE(told.find(country), std::string::npos) << told.substr(0, 1000);
}

// The tool always writes to the same place, and two processes serve it.
TEST_F(AskedService, GivesNobodyWhatAnotherServiceHasMade) {
  const std::string place = folder.path().string();
  std::ofstream(folder.path() / "garden.pyt")
      << "import time, tovask\n"
         "tools = [{'name': 'Pick', 'parameters': [\n"
         "    {'name': 'country'},\n"
         "    {'name': 'picked', 'type': 'DEFeatureClass', 'direction': 'Output', 'need': 'Derived'},\n"
         "    {'name': 'said', 'direction': 'Output', 'need': 'Derived'}]}]\n"
         "def Pick():\n"
         "    tovask.env.overwriteOutput = True\n"
         "    where = \"name = '%s'\" % tovask.GetParameterAsText(0)\n"
         "    tovask.CopyFeatures_sample(r'" +
             data + "/africa.gpkg/countries', r'" + place +
             "/picked.shp', where)\n"
             "    time.sleep(3)\n"
             "    tovask.SetParameterAsText(1, r'" +
             place +
             "/picked.shp')\n"
             "    tovask.SetParameterAsText(2, [row.name for row in tovask.SearchCursor(r'" +
             place + "/picked.shp')][0])\n";
  const auto asking = [&](const std::string& country) {
    std::filesystem::create_directory(folder.path() / country);
    return "(" + servingOf(place + "/garden.pyt/Pick", data, place + "/" + country) + "until [ $(find '" +
           place + "' -name url -size +0 | wc -l) = 2 ]; do sleep 0.1; done; curl -sS -d country=" + country +
           " $url/run; echo) > '" + place + "/" + country + ".json' & ";
  };
  answerOf("(" + asking("Chad") + asking("Zambia") + "wait)");
  for (const std::string country : {"Chad", "Zambia"}) {
    const std::string told = answerOf("cat '" + place + "/" + country + ".json'");
    EXPECT_NE(told.find("\"name\":\"" + country + "\""), std::string::npos) << told.substr(0, 500);
    EXPECT_NE(told.find("\"said\":\"" + country + "\""), std::string::npos) << told.substr(0, 500);
  }
}

// The tool writes beside itself, each time under the same name.
TEST_F(AskedService, ShowsAFileToWhoHasGotItsAddress) {
  std::ofstream(folder.path() / "garden.pyt")
      << "import os, tovask\n"
         "tools = [{'name': 'Note', 'parameters': [{'name': 'text'},\n"
         "    {'name': 'note', 'type': 'DEFile', 'direction': 'Output', 'need': 'Derived'}]}]\n"
         "def Note():\n"
         "    path = os.path.join(os.path.dirname(__file__), 'note.txt')\n"
         "    with open(path, 'w') as note:\n"
         "        note.write(tovask.GetParameterAsText(0))\n"
         "    tovask.SetParameterAsText(1, path)\n";
  std::istringstream told(answerOf(
      "(" + serving(folder.path().string() + "/garden.pyt/Note") +
      "for text in ours theirs; do address=$(curl -sS -d text=$text $url/run | grep -o 'http[^\"]*'); "
      "echo $address $(curl -sS $address); done)"));
  std::set<std::string> folders;
  for (const std::string text : {"ours", "theirs"}) {
    std::string address, fetched;
    told >> address >> fetched;
    EXPECT_EQ(fetched, text) << address;
    std::smatch parts;
    EXPECT_TRUE(std::regex_match(address, parts, std::regex(".*/(j[0-9a-f]{32})/[^/]*note\\.txt")))
        << address;
    folders.insert(parts[1]);
  }
  EXPECT_EQ(folders.size(), 2U);
}

// The tool has a password in its source, and an error that comes through another tool.
TEST_F(AskedService, TellsClientsWhyAToolHasFailedAndItsOwnerWhere) {
  const std::string place = folder.path().string() + "/own tools", log = place + "/log";
  std::filesystem::create_directory(place);
  std::ofstream(place + "/garden.pyt")
      << "import os, sqlite3, tovask\n"
         "tools = [{'name': 'Find', 'parameters': [{'name': 'owner'}]},\n"
         "         {'name': 'Ask', 'parameters': [{'name': 'owner'}]}]\n"
         "def Find():\n"
         "    owner = tovask.GetParameterAsText(0)\n"
         "    if owner == 'nobody':\n"
         "        open('file://' + os.path.dirname(__file__) + \"/O'Neill/town/owners.csv\")\n"
         "    sqlite3.connect(':memory:').execute(\"select 'pw=secret' where 'a' = '%s'\" % owner)\n"
         "def Ask():\n"
         "    tovask.AddToolbox(__file__)\n"
         "    tovask.Find(tovask.GetParameterAsText(0))  # secret\n";
  for (const std::string tool : {"Find", "Ask"})
    for (const auto& [owner, reason] :
         {std::pair("O'Neill", R"(near \"Neill\": syntax error)"),
          std::pair("nobody", R"(No such file or directory: \"owners.csv\")")}) {
      const std::string told = answerOf("(exec 2> '" + log + "'; " + serving(place + "/garden.pyt/" + tool) +
                                        "curl -sS --data-urlencode \"owner=" + owner + "\" $url/run)");
      EXPECT_NE(told.find(reason), std::string::npos) << told;
      for (const char* const own : {"secret", "garden.pyt", "/", "tools", "line ", "Traceback"})
        EXPECT_EQ(told.find(own), std::string::npos) << own << "\n" << told;
      const std::string whole = answerOf("cat '" + log + "'");
      EXPECT_NE(whole.find("File \"" + place + "/garden.pyt\", line "), std::string::npos) << whole;
      EXPECT_EQ(whole.find("secret"), std::string::npos) << whole;
    }
}

TEST_F(AskedService, IsStoppedByNoRequest) {
  const std::string form = folder.path().string() + "/form";
  const auto sent = [&](const std::string& how) {
    return ask("-m 20 " + how + " --data-binary '@" + form + "'");
  };
  std::ofstream(form) << "in_features=africa.gpkg/countries&where=landlocked=1 AND name<>'"
                      << std::string(20000, 'a') << "'";
  EXPECT_NE(sent("").find("Zambia"), std::string::npos) << "a long form";
  std::ofstream(form) << R"({"in_features": ")" << std::string(70 << 20, 'a') << R"("})";
  for (const char* const how : {"", "-H 'Transfer-Encoding: chunked' -H 'Expect:'"})
    EXPECT_NE(sent(std::string("-H 'Content-Type: application/json' ") + how).find("64 MB at most"),
              std::string::npos)
        << how;
  // A letter each, and a hundred bytes of memory.
  std::ofstream(form) << std::string(60 << 20, '&');
  EXPECT_NE(sent("").find("100,000 values"), std::string::npos);
  std::string parts;
  while (parts.size() < 40 << 20) parts += "--b\r\nContent-Disposition: form-data\r\n\r\n\r\n";
  std::ofstream(form) << parts << "--b--\r\n";
  EXPECT_NE(sent("-H 'Content-Type: multipart/form-data;boundary=b'").find("64 MB at most"),
            std::string::npos);
  std::string up, hex = "name";
  for (int i = 0; i < 4000; ++i) up += "../";
  for (int i = 0; i < 26; ++i) hex = "hex(" + hex + ")";
  std::ofstream(form) << "in_features=" << up;
  EXPECT_NE(sent("").find("takes no data"), std::string::npos);
  std::ofstream(form) << "in_features=africa.gpkg/countries&where=length(" << hex << ")>0";
  const std::string refused = sent("");
  EXPECT_NE(refused.find("many times as long"), std::string::npos) << refused;
  std::ofstream(form) << "in_features=africa.gpkg/countries&where=landlocked=1%00 AND name='Mali'";
  EXPECT_NE(sent("").find("cannot hold the character 0"), std::string::npos) << "the rest would not count";
  std::string paths;
  while (paths.size() < 4 << 20) paths += "'/a' ";
  std::ofstream(form) << "in_features=" << paths;
  EXPECT_NE(sent("").find("error"), std::string::npos) << "others wait as long";
}

}  // namespace
}  // namespace qiro::test
