// Outputs of tools as layers that others open: all of them are there, or the portal is as it was.
#include <gtest/gtest.h>

#include <thread>

#include "platform/com/runningtracker.h"
#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/madetables.h"
#include "platform/geodatabase/newdata.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/replacement.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "qiro/server/hostedinputlayer.h"
#include "tests/support/askedtracker.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackportal.h"

namespace qiro::test {
namespace {

using HostedGPUtil::HostedGPFeatureOutput;

// The names keep the order they have in the object, so a comparison fails when members change
// places, too. Null counts as an object without members.
std::string membersOf(IJSONObject* json) {
  std::string names;
  std::int32_t count = 0;
  if (json) json->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    json->GetMember(i, name.out(), value.out());
    names += (i ? " " : "") + narrow(name.view());
  }
  return names;
}

// The tests in this fixture play the tool first and the output after it. The tool's tables lie in
// a database that the portal knows as the organisation's own, and afterwards both the portal's
// services and the list of tables are examined.
class HostedOutputOnServer : public ::testing::Test {
 protected:
  HostedOutputOnServer() : portal(database) {
    ServerLogger::writeThrough(
        [this](std::int32_t, std::int32_t, const std::wstring& text) { log += toUtf8(text) + "\n"; });
    // The same text goes into the connection file and into the portal's data item. A path through
    // managed.pld and the registered database are thus one and the same, and the tables need no
    // copying.
    const std::string text = toUtf8(connectionText(*database.connection()));
    EXPECT_TRUE(writeFileWhole(folder.file(L"managed.pld"), text));
    portal.tell("dataItems", R"([{"path": "/enterpriseDatabases/org1/managed", "type": "database", "info": )"
                             R"({"connectionString": )" +
                                 toUtf8(quotedJson(fromUtf8(text))) + "}}]");
    // This table stands for somebody else's data. It is in every list of tables that the tests
    // expect.
    EXPECT_EQ(database.ask("CREATE TABLE others (id int PRIMARY KEY); INSERT INTO others VALUES (1)"), "");
  }
  ~HostedOutputOnServer() override { ServerLogger::writeThrough({}); }

  // What a tool leaves in the organisation's database. What a run before it has left goes: that is the
  // answer.
  std::string runTool() const {
    // The list is taken before the old tables are dropped, in the same call. The other statements
    // return no rows, so the list is the whole answer; the first one keeps the notices of DROP
    // TABLE IF EXISTS quiet.
    const std::string before = database.ask(
        "SET client_min_messages = warning; " + kTables +
        "; DROP TABLE IF EXISTS roads, towns; "
        "CREATE TABLE roads (id int PRIMARY KEY, name text, town int, geom geometry(LineString, 4326)); "
        "CREATE TABLE towns (id int PRIMARY KEY, \"people's \"\"count\"\"\" int); "
        "INSERT INTO towns VALUES (7, 5); INSERT INTO roads SELECT i, 'road \"' || i, 7, "
        "ST_SetSRID(ST_MakeLine(ST_MakePoint(0, 0), ST_MakePoint(sqrt(i), i / 3.0)), 4326) "
        "FROM generate_series(1, 5) i");
    // psql has made the tables behind the library's back. Without this they would count as
    // foreign, and a failing run would leave them where they are.
    takeForMade("roads"), takeForMade("towns");
    return before;
  }
  std::wstring pathOf(const std::string& table) const {
    return folder.file(L"managed.pld") + L"/" + fromUtf8(table);
  }
  // Of psql's tables: as if the request's tool had made it.
  void takeForMade(const std::string& table) const {
    // Callers have their ServerRequestScope in force by now, as the note is meant for the request
    // whose output follows. ASSERT_TRUE leaves this method alone, not the test that called it.
    const auto made = query<ITable>(Place::at(pathOf(table).c_str(), L"").open());
    ASSERT_TRUE(made);
    MadeTables::note(*made);
  }
  std::string metadata(const std::string& ofRoads = "") {
    // The text for the roads goes behind the last of their properties and must begin with a comma.
    // The roads have the id 0 and the position 2, the towns the id 3 and the position 1, so that a
    // mix-up of ids, positions and places in the list shows. The relationship uses the script's id
    // 3 for the towns.
    const std::string place = folder.path().string() + "/managed.pld/";
    return R"({"layers": [{"id": 0, "catalogPath": ")" + place +
           R"(roads", "position": 2, "properties": {"alias": )"
           R"([{"name": "name", "alias": "The \"name\""}], "relationships": [{"name": "in", "role": )"
           R"("qiroRelRoleDestination", "relatedTableId": 3}])" +
           ofRoads + R"(}}, {"id": 3, "catalogPath": ")" + place +
           R"(towns", "position": 1, "name": "Towns"}]})";
  }
  HRESULT publish(const std::string& outputName, const std::string& script) {
    // The tool runs first, so tablesBefore tells what the run before this one has left. Each call
    // makes its own output object, and portalError is empty when that has no message for the
    // portal.
    tablesBefore = runTool();
    HostedGPFeatureOutput run;
    const HRESULT done =
        run.GetFeatureOutputJson(parseJson(outputName).get(), parseJson(script).get(), L"", result.out());
    BString message;
    run.GetPortalError(message.out());
    portalError =
        message.IsEmpty() ? "" : toUtf8(textIn(parseJson(toUtf8(message.view())).get(), L"messageCode"));
    return done;
  }
  std::string tables() { return database.ask(kTables); }
  ComPtr<IJSONObject> service(const wchar_t* name) {
    return objectIn(objectIn(portal.state().get(), L"services").get(), name);
  }

  // The members are built from the top: the portal needs the database, and the constructor's body
  // writes into the folder. kTables comes last, which is enough because the body does not use it.
  const ServerDatabase database;
  LoopbackPortal portal;
  const TemporaryFolder folder;
  ComPtr<IJSONObject> result;
  std::string portalError, log, tablesBefore;
  const std::string kTables =
      "SELECT string_agg(relname, ' ' ORDER BY relname) FROM pg_class "
      "WHERE relnamespace = 'public'::regnamespace AND relkind = 'r'";
};

TEST_F(HostedOutputOnServer, BecomesAServiceThatIsReadAgain) {
  const ServerRequestScope scope(portal.request());
  ASSERT_OK(publish(
      R"({"serviceProperties": {"name": "Traffic"}, "itemProperties": {"tags": "a,b"}})",
      metadata(
          R"(, "popupInfo": {"title": "{name}"}, "classificationDef": {"classificationField": "town"})")))
      << log;
  const auto traffic = service(L"Traffic");
  const auto layers = objectsIn(arrayIn(traffic.get(), L"layers").get());
  ASSERT_EQ(layers.size(), 2u);
  // The members are compared as one text, so their order belongs to what is expected, not just
  // their presence.
  EXPECT_EQ(
      membersOf(objectIn(layers[0].get(), L"asSent").get()),
      "adminLayerInfo geometryType extent hasM hasZ type minScale maxScale allowGeometryUpdates displayField "
      "description copyrightText defaultVisibility relationships isDataVersioned "
      "supportsRollbackOnFailureParameter supportsAdvancedQueries hasAttachments htmlPopupType typeIdField "
      "types "
      "templates supportedQueryFormats hasStaticData capabilities indexes objectIdField fields drawingInfo "
      "name");
  EXPECT_EQ(textIn(objectIn(traffic.get(), L"created").get(), L"createParameters"),
            LR"({"name":"Traffic","capabilities":"Query","maxRecordCount":2000,"hasStaticData":true})");
  EXPECT_EQ(textIn(objectIn(traffic.get(), L"created").get(), L"tags"), L"a,b");
  // The towns were 3 in the script and are 1 in the service, as layers are numbered by their place
  // in the list. References between them have to be renumbered along with them.
  EXPECT_EQ(jsonText(*objectsIn(arrayIn(layers[0].get(), L"relationships").get())[0]),
            R"({"name":"in","role":"qiroRelRoleDestination","relatedTableId":1})");
  EXPECT_EQ(jsonText(*objectIn(layers[0].get(), L"drawingInfo")),
            R"({"renderer":{"type":"classBreaks","field":"town","classBreakInfos":[]}})");
  // The popup is kept in the data of the item and found by the number of the layer, not in the
  // layer's definition.
  EXPECT_EQ(jsonText(*objectIn(traffic.get(), L"data")),
            R"({"layers":[{"id":0,"popupInfo":{"title":"{name}"}}]})");

  const auto outputs = objectsIn(arrayIn(result.get(), L"layers").get());
  EXPECT_EQ(membersOf(result.get()), "layers itemId token referer");
  ASSERT_EQ(outputs.size(), 2u);
  // The outputs come in the order of the script's layers and not of their positions, so the roads
  // with position 2 are first.
  EXPECT_EQ(textIn(outputs[0].get(), L"position"), L"2");
  const std::wstring url = textIn(objectIn(outputs[0].get(), L"output").get(), L"url");
  EXPECT_EQ(url, portal.server(L"/Traffic/FeatureServer/0"));
  const auto layer = make<HostedGPUtil::HostedGPInputLayer>();
  ComPtr<IRecordSet> records;
  ComPtr<ITable> roads;
  ComPtr<IFields> fields;
  ComPtr<IField> name;
  BString alias;
  std::int32_t at = -1;
  layer->Initialize(url.c_str(), nullptr, nullptr);
  ASSERT_OK(layer->GetRecordSet(nullptr, records.out()));
  ASSERT_OK(records->get_Table(roads.out()));
  // The names contain a quote and the alias two. They come through the script, the service and the
  // reading back only if each step escapes them in its own way.
  EXPECT_EQ(valuesOf(roads.get(), L"name"), "road \"1 road \"2 road \"3 road \"4 road \"5");
  roads->get_Fields(fields.out());
  fields->FindField(L"name", &at);
  fields->get_Field(at, name.out());
  name->get_AliasName(alias.out());
  EXPECT_EQ(alias, L"The \"name\"");

  // The table beside it, whose columns have names that need quotes.
  const std::wstring table = textIn(objectIn(outputs[1].get(), L"output").get(), L"url");
  ComPtr<ITable> towns;
  // The same object is initialized again, and the second address takes the place of the first.
  layer->Initialize(table.c_str(), nullptr, nullptr);
  ASSERT_OK(layer->GetRecordSet(nullptr, records.out()));
  ASSERT_OK(records->get_Table(towns.out()));
  EXPECT_EQ(valuesOf(towns.get(), L"people's \"count\""), "5");
  // A table without shapes must not claim to be a feature class.
  EXPECT_EQ(query<IFeatureClass>(towns), nullptr);
}

TEST_F(HostedOutputOnServer, KnowsWhatMayBePublishedWhere) {
  const ServerRequestScope scope(portal.request());
  portal.tell("isInside", "true");
  portal.tell("services", R"([{"name": "Mine"}, {"name": "Bobs", "owner": "bob"}])");
  // The additional text goes into serviceProperties behind the name, not into itemProperties.
  const auto itemOf = [](const char* name, const char* item, const std::string& more = "") {
    return R"({"serviceProperties": {"name": ")" + std::string(name) + "\"" + more +
           R"(}, "itemProperties": {"itemId": ")" + item + "\"}}";
  };
  // The items are numbered as the services were told: item1 is Mine, item2 Bobs. In the row
  // without words find looks for an empty text, which is found at 0, so there the code alone is
  // checked. The first name differs from Mine in case only and is taken all the same.
  const struct {
    std::string outputName;
    const char *words, *portalError;
  } refused[] = {
      {R"({"serviceProperties": {"name": "mine"}})", "There is a service 'mine' already.", "GPEXT_017"},
      {R"({"serviceProperties": {"name": "../services/Mine"}})", "No service can be called '../",
       "GPEXT_008"},
      {R"({"serviceProperties": {}})", "has no name", "GPEXT_003"},
      {R"({"serviceProperties": 5})", "", "GPEXT_003"},
      {itemOf("Other", "item1"), "Item title Mine does not match service name Other", ""},
      {itemOf("Mine", "item9"), "There is no such item.", ""},
      {itemOf("Bobs", "item2"), "The service belongs to somebody else.", ""},
      {itemOf("Mine", "item1", R"(, "serviceUrl": "http://127.0.0.4/rest/services/Mine/FeatureServer")"),
       "The portal does not know this server.", ""},
  };
  for (const auto& each : refused) {
    EXPECT_LT(publish(each.outputName, metadata()), 0) << each.outputName;
    EXPECT_NE(pendingError().find(each.words), std::string::npos) << each.outputName;
    EXPECT_EQ(portalError, each.portalError) << each.outputName;
    // A refused run has to drop roads and towns as well, although it has published nothing. They
    // were there when it began, since publish has run the tool before.
    EXPECT_EQ(tables(), "others") << each.outputName;
  }
  const std::string url = toUtf8(portal.server(L"/Mine/FeatureServer"));
  int id = 0;
  // Both forms are good: no address at all, and that of the service with a slash at its end. Each
  // run adds two layers, so the roads are 0 in the first and 2 in the second.
  for (const std::string& more : {std::string(), R"(, "serviceUrl": ")" + url + "/\""}) {
    ASSERT_OK(publish(itemOf("mine", "item1", more), metadata())) << log;
    const auto output = objectIn(objectsIn(arrayIn(result.get(), L"layers").get()).at(0).get(), L"output");
    EXPECT_EQ(toUtf8(textIn(output.get(), L"url")), url + "/" + std::to_string(id));
    id += 2;
  }
  // The answer names the public address, while the requests for the service must go elsewhere. The
  // strange address in the refused list must not have been asked at all.
  for (const LoopbackRequest& request : portal.requests()) {
    EXPECT_NE(request.host, "127.0.0.4") << request.path;
    EXPECT_FALSE(request.host == "127.0.0.3" && request.path.find("/Mine/") != std::string::npos)
        << request.path;
  }
}

// What one run has published is not undone by a later one of the same object that fails.
TEST_F(HostedOutputOnServer, StaysWhenALaterRunFails) {
  const ServerRequestScope scope(portal.request());
  runTool();
  // One object serves all three runs. What the first has published must be forgotten as something
  // to undo before the second begins.
  HostedGPFeatureOutput run;
  const auto name = parseJson(R"({"serviceProperties": {"name": "Traffic"}})");
  ASSERT_OK(run.GetFeatureOutputJson(name.get(), parseJson(metadata()).get(), L"", result.out())) << log;
  EXPECT_EQ(run.GetFeatureOutputJson(name.get(), parseJson(R"({"layers": []})").get(), L"", result.out()),
            E_FAIL);
  // This run names the same tables and fails on the name that is now taken. The tables are still
  // noted as made by this request, yet they belong to a service by now and have to stay.
  EXPECT_LT(run.GetFeatureOutputJson(name.get(), parseJson(metadata()).get(), L"", result.out()), 0);
  EXPECT_TRUE(service(L"Traffic"));
  EXPECT_EQ(tables(), "others roads towns");
}

TEST_F(HostedOutputOnServer, KeepsThePopupsOfAllWhoPublishAtOnce) {
  portal.tell("services", R"([{"name": "Old"}])");
  // Each thread sets up its own request and its own output object, and takes its number for the
  // names of layer and table. Nothing but the item is shared between them.
  const auto publishOne = [&](int number) {
    const ServerRequestScope scope(portal.request());
    const std::string own = std::to_string(number);
    const auto name = parseJson(R"({"serviceProperties": {"name": "Old"}, "layerProperties": {"name": "L)" +
                                own + R"("}, "itemProperties": {"itemId": "item1"}})");
    const auto script =
        parseJson(R"({"layers": [{"id": 0, "position": 1, "catalogPath": ")" + folder.path().string() +
                  "/managed.pld/t" + own + R"(", "properties": {"popupInfo": {}}}]})");
    ComPtr<IJSONObject> published;
    HostedGPFeatureOutput run;
    EXPECT_OK(run.GetFeatureOutputJson(name.get(), script.get(), L"", published.out()));
  };
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    // The table is there before its thread starts, as the thread looks for it at once.
    database.ask("CREATE TABLE t" + std::to_string(i) + " (id int PRIMARY KEY)");
    threads.emplace_back(publishOne, i);
  }
  for (std::thread& thread : threads) thread.join();
  // Each popup is an entry in the one data text of the item, which has to be read, changed and
  // written back. If two runs did that at the same time, the later would overwrite the entry of
  // the earlier and fewer than four would be left.
  EXPECT_EQ(objectsIn(arrayIn(objectIn(service(L"Old").get(), L"data").get(), L"layers").get()).size(), 4u);
}

// Columns for shapes of any kind: the rows tell which it is, also beside a curve and a place at infinity.
TEST_F(HostedOutputOnServer, FindsTheKindOfItsShapesBesideOddOnes) {
  // The first row is a point with infinite coordinates and the second a polygon with curved edges.
  // Had the first row alone decided, the kind would be a point; the expected answer is polygon.
  ASSERT_EQ(
      database.ask("CREATE TABLE parks (id int PRIMARY KEY, geom geometry(Geometry, 4326)); "
                   "INSERT INTO parks VALUES (1, ST_SetSRID(ST_MakePoint('Infinity', 'Infinity'), 4326)), "
                   "(2, 'SRID=4326;CURVEPOLYGON(CIRCULARSTRING(0 0, 4 0, 4 4, 0 4, 0 0))'), "
                   "(3, 'SRID=4326;POLYGON((0 0, 1 0, 1 1, 0 0))')"),
      "");
  const auto script = parseJson(R"({"layers": [{"position": 1, "catalogPath": )" +
                                toUtf8(quotedJson(pathOf("parks"))) + "}]}");
  HostedGPFeatureOutput run;
  ASSERT_OK(run.GetFeatureOutputJson(parseJson("{}").get(), script.get(), L"", result.out())) << log;
  EXPECT_NE(jsonText(*result).find(R"("geometryType":"qiroGeometryPolygon")"), std::string::npos);
}

// Whatever goes wrong, the run takes back its own layer and table and never those of others with such names.
TEST_F(HostedOutputOnServer, LeavesNamesakesAlone) {
  const ServerRequestScope scope(portal.request());
  database.ask("CREATE SCHEMA north; CREATE TABLE roads (id int PRIMARY KEY); INSERT INTO roads VALUES (1)");
  // The portal shows the public table roads in layer 4 before the run begins. The run's own table
  // has the same last name but lies in another schema, or has a slash in its name.
  const std::string theirs = R"([{"id":4,"name":"theirs","table":"roads"}])";
  const struct {
    const char *inPath, *inSql, *inService;
    // In the second case the service tells table names without their schema, so north.roads and
    // public roads look alike there. The third is a single table in the public schema whose name
    // contains a slash, not a table in north.
    bool namesSchemas;
  } cases[] = {
      {"north.roads", "north.roads", "north.roads", true},
      {"north.roads", "north.roads", "north.roads", false},
      {"north/roads", "\"north/roads\"", "public.north/roads", true},
  };
  int age = 0;
  for (const auto& each : cases) {
    const auto script = parseJson(R"({"layers": [{"id": 0, "position": 1, "catalogPath": ")" +
                                  folder.path().string() + "/managed.pld/" + each.inPath + "\"}]}");
    const auto name =
        parseJson(R"({"serviceProperties": {"name": "Old"}, "itemProperties": {"itemId": "item1"}})");
    portal.tell("services", R"([{"name": "Old", "namesSchemas": )" +
                                std::string(each.namesSchemas ? "true" : "false") + R"(, "layers": )" +
                                theirs + "}]");
    // First all goes well, which tells the number of the request that adds the layer; then that one fails.
    int adding = 1000;
    for (const bool after : {false, false, true}) {
      // The log of the turn before goes into the text for failures, so this has to stand above the
      // clearing.
      const std::string what = each.inPath + std::to_string(after) + log;
      log.clear();
      database.ask("DROP TABLE IF EXISTS " + std::string(each.inSql) + "; CREATE TABLE " + each.inSql +
                   " (id int PRIMARY KEY)");
      takeForMade(each.inPath);
      portal.tell("age", std::to_string(++age));
      portal.failAt(adding, "error", after);
      // The portal's list of requests goes on growing over the whole test, so the run's own begin
      // at this index.
      const std::size_t earlier = portal.requests().size();
      HostedGPFeatureOutput run;
      const HRESULT done = run.GetFeatureOutputJson(name.get(), script.get(), L"", result.out());
      const auto layers = arrayIn(service(L"Old").get(), L"layers");
      const auto own = objectsIn(layers.get());
      // to_regclass gives null for a table that is not there, so the answer is t or f and the
      // query does not fail.
      const bool isTableThere =
          database.ask("SELECT to_regclass('" + std::string(each.inSql) + "') IS NOT NULL") == "t";
      EXPECT_EQ(database.ask("SELECT count(*) FROM roads"), "1") << what;
      ASSERT_GE(own.size(), 1u) << what;
      EXPECT_EQ("[" + jsonText(*own[0]) + "]", theirs) << what;
      EXPECT_EQ(own.size() > 1, isTableThere) << what;  // no layer without a table, no table without one
      if (adding == 1000) {
        EXPECT_OK(done);
        ASSERT_EQ(own.size(), 2u);
        EXPECT_EQ(textIn(own[1].get(), L"table"), fromUtf8(each.inService));
        const auto requests = portal.requests();
        // The number is counted from the run's first request, as failAt is told it in the turns
        // that follow. at() throws if there is no such request, so the loop cannot run past the
        // end.
        for (adding = 0; !requests.at(earlier + adding).path.ends_with("/addToDefinition");) ++adding;
        continue;
      }
      EXPECT_LT(done, 0) << what;
      // The layer may remain just where the service does not tell the schemas. Then it cannot be
      // known for certain whose layer it is, so layer and table both stay and the log says so.
      if (own.size() > 1) {
        EXPECT_FALSE(each.namesSchemas) << what;
        EXPECT_NE(log.find("north.roads' stays: a service may show it."), std::string::npos) << log;
      }
    }
    // The next case starts without this table, which the service may have kept alive in the last
    // turn.
    database.ask("DROP TABLE " + std::string(each.inSql));
  }
}

// Scripts may name any table as their output: what was there before the run is not the run's to undo.
TEST_F(HostedOutputOnServer, DropsOnlyWhatItsRequestHasMade) {
  const ServerRequestScope scope(portal.request());
  // The relationship names no table it leads to, which lets the run fail although both layers are
  // fine in themselves. The second layer shows a table that the request has not made.
  const std::string script =
      R"({"layers": [{"id": 0, "position": 1, "catalogPath": ")" + toUtf8(pathOf("made")) +
      R"(", "properties": {"relationships": [{"name": "leads nowhere"}]}}, {"id": 1, "name": "Others", )" +
      R"("position": 2, "catalogPath": ")" + toUtf8(pathOf("others")) + "\"}]}";
  // With the name taken nothing gets into the service. With the item the run gets as far as adding
  // layers, and then Others stays in the service because its table stays, too.
  const struct {
    const char *outputName, *layers;  // what the service has in the end
  } cases[] = {
      {R"({"serviceProperties": {"name": "Old"}})", "[]"},  // the name is taken
      {R"({"serviceProperties": {"name": "Old"}, "itemProperties": {"itemId": "item1"}})", "Others"},
  };
  portal.tell("services", R"([{"name": "Old"}])");
  for (const auto& each : cases) {
    ComPtr<ITable> made;
    {
      ComPtr<IWorkspace> workspace;
      ASSERT_OK(create<IWorkspaceFactory>(CLSID_PldWorkspaceFactory)
                    ->OpenFromFile(folder.file(L"managed.pld").c_str(), 0, workspace.out()));
      // This table is made through the library and not by psql, so it needs no takeForMade to
      // count as the request's own. Table and workspace are let go before the run that has to drop
      // it.
      ASSERT_OK(query<IFeatureWorkspace>(workspace)->CreateTable(
          L"made", makeFields({makeField(L"n", qiroFieldTypeInteger)}).get(), nullptr, nullptr, L"",
          made.out()));
      made.reset();
    }
    log.clear();
    HostedGPFeatureOutput run;
    EXPECT_LT(run.GetFeatureOutputJson(parseJson(each.outputName).get(), parseJson(script).get(), L"",
                                       result.out()),
              0);
    EXPECT_EQ(tables(), "others") << log;
    EXPECT_EQ(database.ask("SELECT count(*) FROM others"), "1");
    EXPECT_NE(log.find("others' stays: this run has not made it."), std::string::npos) << log;
    const auto layers = arrayIn(service(L"Old").get(), L"layers");
    const auto left = objectsIn(layers.get());
    EXPECT_EQ(left.empty() ? "[]" : toUtf8(textIn(left[0].get(), L"name")), each.layers);
    EXPECT_LE(left.size(), 1u);
  }
}

// Scripts may give their output the same name every time, and the service of an earlier run shows it.
TEST_F(HostedOutputOnServer, LeavesWhatItHasWrittenAnew) {
  const auto script = parseJson(R"({"layers": [{"position": 1, "catalogPath": )" +
                                toUtf8(quotedJson(pathOf("made"))) + "}]}");
  // The name is taken, so each run below fails and has to decide which tables it takes back.
  const auto taken = parseJson(R"({"serviceProperties": {"name": "Old"}})");
  const auto fields = makeFields({makeField(L"n", qiroFieldTypeInteger)});
  const Place place = Place::at(pathOf("made").c_str(), L"");
  const auto create = [&](const String& name) {
    ComPtr<ITable> made;
    EXPECT_OK(query<IFeatureWorkspace>(place.workspace())
                  ->CreateTable(name, fields.get(), nullptr, nullptr, L"", made.out()));
  };
  // The old table is set aside, the new one made under the final name, and keepNew ends the
  // exchange. The other way makes the table under the draft's name and gives it its place with
  // keep.
  const auto write = [&] {
    Replacement old;
    old.beginDraft(place, true);
    create(L"made");
    EXPECT_OK(old.keepNew());
  };
  const auto copy = [&] {
    NewData made(place, DataKind::table, true);
    create(made.draft().name());
    made.keep();
  };
  portal.tell("services", R"([{"name": "Old"}])");
  for (const std::function<void()>& way : {std::function<void()>(write), std::function<void()>(copy)}) {
    // A table that was there before the request stays even though its content is new; one that was
    // not there goes. Each turn has its own request, so that the notes of one do not count for the
    // next.
    for (const bool wasThere : {false, true}) {
      const ServerRequestScope scope(portal.request());
      database.ask("DROP TABLE IF EXISTS made");
      if (wasThere) database.ask("CREATE TABLE made (id int PRIMARY KEY)");
      // At the second writing there is a table in place already, but one of the request's own.
      // What counts is whether there was one before the first.
      way(), way();  // several tools may write to one name
      HostedGPFeatureOutput run;
      EXPECT_LT(run.GetFeatureOutputJson(taken.get(), script.get(), L"", result.out()), 0);
      EXPECT_EQ(tables(), wasThere ? "made others" : "others") << log;
    }
  }
}

// Who cancels a run once its layers are there has them taken back all the same.
TEST_F(HostedOutputOnServer, GoesAgainWhenTheRunIsCancelled) {
  const ServerRequestScope scope(portal.request());
  portal.tell("services", R"([{"name": "Old"}])");
  runTool();
  const auto name =
      parseJson(R"({"serviceProperties": {"name": "Old"}, "itemProperties": {"itemId": "item1"}})");
  bool wereThere = false;
  // The callback answers whether to go on. It looks at the portal until the layers are there and
  // says no from then on, also when they have gone again. Taking them back must therefore work
  // while the run counts as cancelled.
  const auto cancel = make<AskedTracker>([&](int) {
    if (!wereThere) wereThere = !objectsIn(arrayIn(service(L"Old").get(), L"layers").get()).empty();
    return !wereThere;
  });
  HostedGPFeatureOutput run;
  {
    const RunningTracker running(cancel.get());
    EXPECT_LT(run.GetFeatureOutputJson(name.get(), parseJson(metadata()).get(), L"", result.out()), 0);
  }
  // Had the layers never been there, the two checks that follow would hold without anything having
  // been undone.
  EXPECT_TRUE(wereThere);
  EXPECT_EQ(jsonText(*arrayIn(service(L"Old").get(), L"layers")), "[]") << log;
  EXPECT_EQ(tables(), "others") << log;
}

// One request after the other goes wrong, in each way, before and after the server has acted.
class FailingOutputOnServer : public HostedOutputOnServer {
 protected:
  void publishWithFailures(const std::string& target) {
    const ServerRequestScope scope(portal.request());
    portal.tell("services", R"([{"name": "Old", "layers": [{"id": 4, "name": "kept", "table": "others"}]}])");
    const std::string script =
        metadata(R"(, "popupInfo": {}, "classificationDef": {"classificationField": "town"})");
    // Request n fails in way n before the server has acted and in way n + 1 after it, counted
    // round: request 0 with cut and then error, request 3 with page and then cut. Each request
    // meets two of the four ways.
    const std::vector<std::string> ways = {"cut", "error", "nothing", "page"};
    int age = 0;
    int warned = 0;
    bool isOver = false;
    std::string failed;  // the run before this one, whose tables must have gone
    for (int request = 0; !isOver; ++request) {
      // This ends the test if the runs never get past their failures, which would otherwise go on
      // without end.
      ASSERT_LT(request, 40);
      for (const bool after : {false, true}) {
        const std::string how = ways[static_cast<std::size_t>(request + after) % ways.size()];
        const std::string what =
            std::to_string(request) + how + (after ? " after " : " before ") + target + log;
        log.clear();
        portal.tell("age", std::to_string(++age));
        portal.failAt(request, how, after);
        const HRESULT done = publish(target, script);
        const std::string words = pendingError();
        // The tables of a failed run are checked one turn later, by the list that publish takes
        // before the tool runs again. After a run that succeeded they may still be there, so
        // failed is empty then and nothing is checked.
        EXPECT_TRUE(failed.empty() || tablesBefore == "others") << tablesBefore << " after " << failed;
        failed.clear();
        const auto state = portal.state();
        // When the run made no more requests than the number of the failing one, nothing has
        // failed. With twelve requests, numbered 0 to 11, that is so at 12; this run must succeed
        // and ends both loops.
        isOver = std::stoi(narrow(textIn(state.get(), L"requests"))) <= request;
        if (isOver) {
          EXPECT_EQ(done, S_OK) << what << words;
          break;
        }
        // The run may succeed in spite of a failed request, but then the log has to mention it.
        if (SUCCEEDED(done)) {
          EXPECT_NE(log, "") << what;  // only what is nice to have may be missing
          ++warned;
          continue;
        }
        // The message must name the server that failed and must not give away a token.
        EXPECT_NE(words.find("http://127.0.0."), std::string::npos) << what << ": " << words;
        EXPECT_EQ(words.find("-token"), std::string::npos) << words;
        failed = what;
        const auto services = objectIn(state.get(), L"services");
        // Whatever the target is, the service that was there before keeps exactly its one layer.
        EXPECT_EQ(jsonText(*arrayIn(objectIn(services.get(), L"Old").get(), L"layers")),
                  R"([{"id":4,"name":"kept","table":"others"}])")
            << what;
        // An answer that got lost may leave an empty service, and the words name it.
        const auto made = objectIn(services.get(), L"New");
        if (!made) continue;
        EXPECT_NE(words.find("'New' was not created, or is left behind"), std::string::npos) << what << words;
        EXPECT_EQ(jsonText(*arrayIn(made.get(), L"layers")), "[]") << what;
      }
    }
    // Three requests may fail without harm, each once before and once after the server has acted,
    // which makes six.
    EXPECT_EQ(warned, 6);  // the item's data, its update, and its refreshing
  }
};

TEST_F(FailingOutputOnServer, LeavesNoNewService) {
  // No service has this name and no item is given, so the run creates the service and has to
  // remove it again.
  publishWithFailures(R"({"serviceProperties": {"name": "New"}})");
}
TEST_F(FailingOutputOnServer, LeavesAnExistingServiceAsItWas) {
  // The name is written in lower case and still has to match Old, which the item points to. Here
  // just the added layers may go, not the service.
  publishWithFailures(R"({"serviceProperties": {"name": "old"}, "itemProperties": {"itemId": "item1"}})");
}

}  // namespace
}  // namespace qiro::test
