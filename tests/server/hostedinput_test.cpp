// Layers that a service is given by their address: the same rows on every road, and nobody gets more than he
// may see.
#include <gtest/gtest.h>

#include <algorithm>
#include <sstream>

#include "platform/geodatabase/connectiontext.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/wkb.h"
#include "platform/os/utf8.h"
#include "qiro/server/featurecollections.h"
#include "qiro/server/hostedinputlayer.h"
#include "qiro/server/tenantdatabases.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackportal.h"

namespace qiro::test {
namespace {

using HostedGPUtil::HostedGPInputLayer;

// The first lines that are not the same; empty when all are.
std::string difference(const std::string& found, const std::string& expected) {
  // Reading stops at the first pair that differs, and a text that ends early shows as "the end".
  // Two lines "1" and "2" against the single line "1" give "found: 2" and "expected: the end".
  std::istringstream a(found), b(expected);
  std::string one, other;
  while (true) {
    // Both streams are read in every turn, because these are two declarations and not one
    // short-circuited condition; so line n is compared with line n. A newline missing at the very
    // end makes no difference to getline.
    const bool hasOne = !!std::getline(a, one), hasOther = !!std::getline(b, other);
    if (!hasOne && !hasOther) return "";
    if (hasOne != hasOther || one != other)
      return "found: " + (hasOne ? one : "the end") + "\nexpected: " + (hasOther ? other : "the end");
  }
}

// The result is pasted into JSON behind a colon without further quotes, so quotedJson has to bring
// the surrounding quotes as well as the escapes.
std::string quoted(const std::wstring& text) { return toUtf8(quotedJson(text)); }

// An organisation with its portal and its database.
class HostedInputOnServer : public ::testing::Test {
 protected:
  HostedInputOnServer() : portal(database) {
    // The sink holds this and writes to log, so it must not outlive the fixture. The destructor
    // puts an empty one in its place before the members go.
    ServerLogger::writeThrough(
        [this](std::int32_t, std::int32_t, const std::wstring& text) { log += toUtf8(text) + "\n"; });
    // The portal gets the connection text of the very database in which makePlaces puts its rows.
    // Rows that are read directly and rows that come through a service can therefore be compared
    // with the same psql answer.
    const std::wstring text = connectionText(*database.connection());
    portal.tell("dataItems", R"([{"path": "/enterpriseDatabases/org1/managed", "type": "database", "info": )"
                             R"({"connectionString": )" +
                                 quoted(text) + "}}]");
  }
  ~HostedInputOnServer() override { ServerLogger::writeThrough({}); }

  // Row i has the id 3i and mixes the awkward cases by remainders. Every fourth name and every
  // fifth height is null, and every seventh shape is missing or empty: i = 7 (id 21) has no shape,
  // i = 14 (id 42) an empty point. The times start in 1850 and stay before 1899 even with 100000
  // rows, which are some 12508 days. ask answers an empty text when the statements went well.
  void makePlaces(int rows) {
    EXPECT_EQ(
        database.ask(
            "CREATE TABLE places (id int PRIMARY KEY, name varchar(60), height float8, \"order\" int2, "
            "seen timestamp, secret text, geom geometry(PointZM, 4326)); INSERT INTO places SELECT "
            "i * 3, CASE i % 4 WHEN 0 THEN NULL WHEN 1 THEN 'O''Hara \"x\" \\ ' || i ELSE '東京 Zürich ' "
            "|| i END, CASE WHEN i % 5 > 0 THEN sqrt(i) END, i % 100, timestamp '1850-01-01' + i * "
            "interval '3 hours 7.25 seconds', 'secret' || i, CASE WHEN i % 7 > 0 THEN ST_SetSRID("
            "ST_MakePoint(sqrt(i) / 3, i / 7000.0, i / 3.0, i), 4326) WHEN i % 2 = 0 THEN "
            "ST_GeomFromText('POINT ZM EMPTY', 4326) END FROM generate_series(1, " +
            std::to_string(rows) + ") i"),
        "");
  }
  // A service with the layer 0; the texts add members to both. Answers the layer's address.
  std::wstring publish(const std::string& name, const std::string& layer = "",
                       const std::string& service = "") {
    // Both texts are pasted behind a finished member, so they must be empty or begin with a comma.
    // With the layer text , "maxRecordCount": 700 the layer ends in "table": "places",
    // "maxRecordCount": 700}.
    portal.tell("services", R"([{"name": ")" + name +
                                R"(", "layers": [{"id": 0, "name": "My places", "table": )" + R"("places")" +
                                layer + "}]" + service + "}]");
    return portal.server(L"/" + fromUtf8(name) + L"/FeatureServer/0");
  }

  // Initialize has to succeed for an address that is no layer, too. RefusesWhatIsNoLayer opens
  // such addresses through here and expects the refusal from GetRecordSet alone.
  ComPtr<HostedGPInputLayer> open(const std::wstring& address) {
    const auto layer = make<HostedGPInputLayer>();
    EXPECT_OK(layer->Initialize(address.c_str(), nullptr, nullptr));
    return layer;
  }
  // A line for each row, as psql writes the same.
  static std::string linesOf(ITable& table) {
    // A line is id|name|height|order|seen|shape. Order, separators and the form of each value must
    // stay the same as in the SELECT of psqlLines, or all comparisons fail at once.
    std::vector<std::string> lines;
    ComPtr<ICursor> rows;
    EXPECT_OK(table.Search(nullptr, VARIANT_TRUE, rows.out()));
    // A failure ends the loop just as the last row does. It does not pass unnoticed, since the
    // rows that are missing then show up in difference.
    for (ComPtr<IRow> row; rows->NextRow(row.out()) == S_OK;) {
      std::int32_t id = 0;
      EXPECT_OK(row->get_OID(&id));
      std::string line = std::to_string(id);
      for (const wchar_t* const name : {L"name", L"height", L"order"}) {
        std::int32_t at = -1;
        Variant value;
        EXPECT_OK(table.FindField(name, &at));
        // FindField succeeds even when there is no such field and then gives -1, so the check
        // above does not tell. The second try finds the column order under the name order_, which
        // one of the roads may give it.
        if (at < 0) table.FindField((std::wstring(name) + L"_").c_str(), &at);  // a word of SQL
        EXPECT_OK(row->get_Value(at, value.out()));
        // Heights are compared by the bytes of the double, so that a difference in the last bit
        // counts, which rounded digits would hide. A null is not VT_R8 and must come out as empty
        // text, as coalesce writes it in psqlLines.
        line += "|" + (value.vt == VT_R8 ? hex(&value.dblVal, 8) : toUtf8(value.text().view()));
      }
      Variant seen;
      std::int32_t at = -1;
      EXPECT_OK(table.FindField(L"seen", &at));
      EXPECT_OK(row->get_Value(at, seen.out()));
      // An automation date counts whole days from 30 December 1899, and its fraction runs forwards
      // even when the number is negative. -1.25 is 6 o'clock on 29 December: day is -1, the
      // fraction 0.25, and (-1 - 25569 + 0.25) days are -2209226400000 milliseconds from 1970.
      // Adding -1.25 as it stands would be twelve hours out.
      const double days = static_cast<const VARIANT&>(seen).date, day = std::trunc(days);
      line += "|" + std::to_string(std::llround((day - 25569 + std::fabs(days - day)) * 86400000));
      ComPtr<IGeometry> shape;
      EXPECT_OK(query<IFeature>(row)->get_Shape(shape.out()));
      // No shape leaves this empty, while an empty point has bytes of its own in psql's answer.
      // The two cases are thus told apart.
      std::string wkb;
      if (shape) appendWkb(*shapeOf(shape.get()), wkb, false);
      lines.push_back(line + "|" + hex(wkb.data(), wkb.size()));
    }
    // The table promises no order, while psqlLines sorts by id. stoi stops at the first bar, so
    // the ids are compared as numbers; as texts, 12 would come before 3.
    std::ranges::sort(lines, {}, [](const std::string& line) { return std::stoi(line); });
    std::string all;
    for (const std::string& line : lines) all += line + "\n";
    return all;
  }
  // The bytes are read as unsigned char because a negative char would be widened with its sign: e6
  // would become ffffffe6, of which the three-byte buffer keeps ff.
  static std::string hex(const void* data, std::size_t size) {
    std::string digits;
    for (std::size_t i = 0; i < size; ++i) {
      char two[3];
      std::snprintf(two, sizeof two, "%02x", static_cast<const unsigned char*>(data)[i]);
      digits += two;
    }
    return digits;
  }
  std::string psqlLines(const std::string& where) {
    // float8send writes the highest byte first, but hex above sees the double as it lies in
    // little-endian memory. The aggregate therefore takes the digit pairs from the back: i = 0
    // takes digits 15 and 16, i = 7 digits 1 and 2, and 3ff0000000000000 for 1.0 becomes
    // 000000000000f03f. NDR asks for the same byte order in the shapes.
    const std::string lines = database.ask(
        "SELECT id, coalesce(name, ''), coalesce((SELECT string_agg(substr(h, 15 - 2 * i, 2), '' ORDER BY i) "
        "FROM generate_series(0, 7) i, encode(float8send(height), 'hex') h), ''), \"order\", "
        "round(extract(epoch FROM seen) * 1000), coalesce(encode(ST_AsBinary(geom, 'NDR'), 'hex'), '') "
        "FROM places WHERE " +
        where + " ORDER BY id");
    // Without rows the text must stay empty. A lone newline would be one empty line to difference,
    // while linesOf gives none for an empty table.
    return lines.empty() ? "" : lines + "\n";
  }
  // The row count takes no filter of its own, so it is asked for after GetRecordSet and must equal
  // the number of rows in the table just given. Without a record set the answer is "none", which
  // no expected text equals.
  std::string read(HostedGPInputLayer& layer, IQueryFilter* filter) {
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    EXPECT_OK(layer.GetRecordSet(filter, records.out()));
    if (!records) return "none";
    EXPECT_OK(records->get_Table(table.out()));
    std::int32_t count = -1;
    EXPECT_OK(layer.GetRowCount(&count));
    EXPECT_EQ(count, test::count(table.get()));
    return linesOf(*table);
  }
  // The message is JSON, of which the code alone is compared. A layer that has nothing to complain
  // about gives an empty text, also when an earlier call on the same object had failed.
  std::string portalMessage(HostedGPInputLayer& layer) {
    BString message;
    layer.GetPortalErrorMessage(message.out());
    return message.IsEmpty() ? "" : toUtf8(textIn(parseJson(narrow(message.view())).get(), L"messageCode"));
  }
  // This counts from the start of the test, so callers who care about one step take the number
  // before it and compare.
  int queries() {
    int result = 0;
    for (const LoopbackRequest& request : portal.requests()) result += request.path.ends_with("/query");
    return result;
  }

  // The order matters: the portal is built from the database, so the database must be declared
  // first. The destructor of the fixture has silenced the logger by the time log goes.
  const ServerDatabase database;
  LoopbackPortal portal;
  std::string log;
};

TEST_F(HostedInputOnServer, GivesTheSameRowsOnEveryRoad) {
  makePlaces(5001);
  const auto box = create<IEnvelope>(CLSID_Envelope);
  // The SQL box below starts at 0 and not at minus infinity. Both select the same rows, because
  // each x is sqrt(i) / 3 and so above 0. The right edge of 15 lets rows through up to i = 2025;
  // the upper edge of 0.5 would do so up to 3500.
  box->PutCoords(-INFINITY, 0, 15, 0.5);  // as a layer has it with a place that could not be projected
  query<IGeometry>(box)->putref_SpatialReference(spatialReferenceOf(4326).get());
  const auto area = create<ISpatialFilter>(CLSID_SpatialFilter);
  // The OR shows whether the condition is bracketed before the box is added to it. Row i = 2101
  // has the order 1 but lies at x = 15.28, outside the box; without brackets it would come along.
  area->put_WhereClause(L"\"order\" < 50 OR height IS NULL");
  area->putref_Geometry(query<IGeometry>(box).get());
  area->put_SpatialRel(qiroSpatialRelIntersects);
  // Each filter stands beside the SQL that selects the same rows. The two limits on id give 1000
  // and 1001 rows, so that a page of 1000 is once just full and once leaves a row over.
  // CHAR_LENGTH must count characters: '東京 Zürich 2' has 11 of them but 16 bytes in UTF-8, and
  // counted in bytes no name would pass.
  const struct {
    ComPtr<IQueryFilter> filter;
    const char* sql;
  } filters[] = {
      {nullptr, "true"},
      {where(L"id <= 3000"), "id <= 3000"},
      {where(L"id <= 3003"), "id <= 3003"},
      {where(L"name = 'O''Hara \"x\" \\ 1'"), "id = 3"},
      {where(L"CHAR_LENGTH(name) < 13"), "length(name) < 13"},
      {where(L"id < 0"), "false"},
      {area,
       "(\"order\" < 50 OR height IS NULL) AND ST_Intersects(geom, ST_MakeEnvelope(0, 0, 15, 0.5, 4326))"},
  };
  int service = 0;
  // The layer as it comes needs no addition. With a limit of 700 the 5001 rows take at least eight
  // answers, the last with 101 rows.
  for (const char* const road : {"", R"(, "maxRecordCount": 700)", R"(, "sends": 600)"}) {
    const std::wstring address = publish("Places" + std::to_string(++service), road);
    for (const auto& each : filters) {
      // The plain road takes all seven filters, the other two just the missing one and the area,
      // which makes eleven rounds.
      if (*road && each.filter && each.filter != area) continue;  // the others say the same there
      const std::string expected = psqlLines(each.sql);
      // No request is in force yet at this point, so the layer has to fetch its rows from the
      // service. The scope further down must not be moved above this read, or both halves would
      // test the direct road.
      const auto downloaded = open(address);
      EXPECT_EQ(difference(read(*downloaded, each.filter.get()), expected), "") << road << each.sql;
      VARIANT_BOOL was = VARIANT_FALSE;
      downloaded->get_IsDataDownloaded(&was);
      EXPECT_TRUE(was);

      const ServerRequestScope scope(portal.request());
      // Once a request is in force, the rows must come from the database. Equal rows alone would
      // not prove that, so the flag and the number of queries sent to the service are checked,
      // too.
      const int before = queries();
      const auto direct = open(address);
      EXPECT_EQ(difference(read(*direct, each.filter.get()), expected), "")
          << "directly: " << each.sql << "\n"
          << log;
      direct->get_IsDataDownloaded(&was);
      EXPECT_FALSE(was) << log;
      EXPECT_LE(queries() - before, 1);  // that for the count
    }
  }
}

TEST_F(HostedInputOnServer, ReadsRowsThatLieInTheRequest) {
  makePlaces(300);
  const std::wstring url = publish("Places") + L"/query";
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  // Shapes in a query's answer carry z and m only on demand. Without these two parameters the
  // bytes would differ from those of psql, which have both.
  for (const wchar_t* const name : {L"returnZ", L"returnM"}) parameters->AddBoolean(name, VARIANT_TRUE);
  ComPtr<IJSONObject> reply, flat;
  ASSERT_OK(create<IMessageConnection>(CLSID_MessageConnection)
                ->SendRequest(url.c_str(), 0, parameters.get(), reply.out()));

  // The answer goes in just as the service sent it. A failure gives "none", so that the comparison
  // with psql tells of it and no null table is touched.
  const auto rowsOf = [&](IJSONObject* json) {
    ComPtr<IRecordSet> records;
    ComPtr<IPropertySet> changed;
    ComPtr<ITable> table;
    BString type;
    EXPECT_OK(HostedGPUtil::GetFeatureCollectionRecordSet(json, type.out(), changed.out(), records.out()));
    EXPECT_EQ(type, L"qiroGeometryPoint");
    return records && SUCCEEDED(records->get_Table(table.out())) ? linesOf(*table) : "none";
  };
  EXPECT_EQ(difference(rowsOf(reply.get()), psqlLines("true")), "");

  // The same as a layer with its rows, whose definition leaves out what they say themselves.
  const auto layer = create<IJSONObject>(CLSID_JSONObject),
             definition = create<IJSONObject>(CLSID_JSONObject);
  definition->AddArray(L"fields", arrayIn(reply.get(), L"fields").get());
  definition->AddText(L"objectIdField", L"id");
  layer->AddObject(L"featureSet", reply.get());
  // It starts as true, so the false expected below must have been written by the call. A layer
  // without a definition is a successful "no" here, whereas the conversion that follows fails and
  // names the property.
  bool isLayerForm = true;
  EXPECT_OK(HostedGPUtil::IsFeatureCollectionULVOFormat(layer.get(), isLayerForm));
  EXPECT_FALSE(isLayerForm);
  EXPECT_EQ(HostedGPUtil::FeatureCollectionFromULVOFormat(layer.get(), flat.out()), E_FAIL);
  EXPECT_EQ(pendingError(), "Missing or invalid feature collection property layerDefinition.");
  layer->AddObject(L"layerDefinition", definition.get());
  EXPECT_OK(HostedGPUtil::IsFeatureCollectionULVOFormat(layer.get(), isLayerForm));
  EXPECT_TRUE(isLayerForm);
  ASSERT_OK(HostedGPUtil::FeatureCollectionFromULVOFormat(layer.get(), flat.out()));
  EXPECT_EQ(difference(rowsOf(flat.get()), psqlLines("true")), "");
}

// What the layer hides stays hidden, whatever the condition is.
TEST_F(HostedInputOnServer, ShowsNoMoreThanTheLayer) {
  makePlaces(20);
  const ServerRequestScope scope(portal.request());
  const auto layer = open(publish("Shown", R"(, "fields": ["id", "name", "height", "order", "seen"], )"
                                           R"("definitionQuery": "id > 9 OR secret = 'secret1'")"));
  // Row i = 1 has the id 3 and the text secret1. The layer's own condition may thus use the column
  // secret, although that is not among the fields it shows.
  const std::string shown = "(id > 9 OR id = 3)";
  EXPECT_EQ(difference(read(*layer, nullptr), psqlLines(shown)), "");
  // The caller's condition is true for all rows and has to be bracketed before it is joined to the
  // layer's. Otherwise its OR would bring ids 6 and 9, which the layer hides.
  EXPECT_EQ(difference(read(*layer, where(L"id = 6 OR id = 12 OR 1 = 1").get()), psqlLines(shown)), "");
  BString query;
  EXPECT_OK(layer->GetDefinitionQuery(query.out()));
  EXPECT_EQ(query, L"id > 9 OR secret = 'secret1'");

  ComPtr<IRecordSet> records;
  ComPtr<ITable> table;
  ComPtr<IFields> fields;
  // It starts as 0, so the -1 must come from FindField.
  std::int32_t hidden = 0;
  ASSERT_OK(layer->GetRecordSet(nullptr, records.out()));
  ASSERT_OK(records->get_Table(table.out()));
  EXPECT_OK(table->FindField(L"secret", &hidden));
  EXPECT_EQ(hidden, -1);
  // A count would be enough to find out hidden values piece by piece, so a condition on a hidden
  // column has to fail here and not just answer 0.
  EXPECT_LT(table->RowCount(where(L"secret LIKE 'secret1%'").get(), &hidden), 0);
  EXPECT_LT(qiro::query<IDataset>(table)->Delete(), 0);
  EXPECT_EQ(database.ask("SELECT count(*) FROM places"), "20");

  // The conditions name a hidden column, a second statement, a subquery, a system column and a
  // text without its end. They are refused before a query goes out, and the message names the
  // layer alone, not what was wrong with the condition.
  const int before = queries();
  for (const wchar_t* const condition : {L"secret = 'secret1'", L"id = 3; DROP TABLE places",
                                         L"id IN (SELECT 3)", L"ctid IS NOT NULL", L"id = 'a"}) {
    EXPECT_LT(layer->GetRecordSet(where(condition).get(), records.out()), 0) << narrow(condition);
    EXPECT_EQ(pendingError(),
              "Invalid filter for layer " + narrow(portal.server(L"/Shown/FeatureServer/0")) + ".");
    EXPECT_EQ(portalMessage(*layer), "GPEXT_019");
  }
  EXPECT_EQ(queries(), before);

  // A layer that allows no queries is read by its owner alone.
  const auto closed = [&](const char* owner) {
    const auto one = open(publish("Closed" + std::string(owner), R"(, "capabilities": "")",
                                  R"(, "owner": ")" + std::string(owner) + "\""));
    return one->GetRecordSet(nullptr, records.out());
  };
  EXPECT_EQ(closed("ada"), S_OK);
  EXPECT_EQ(closed("bob"), E_FAIL);
}

// Definitions keep the extent of the rows that there were, and tools look for none outside.
TEST_F(HostedInputOnServer, ReachesAsFarAsItsRows) {
  makePlaces(3);
  const ServerRequestScope scope(portal.request());
  ComPtr<IRecordSet> records;
  ComPtr<ITable> table;
  ComPtr<IEnvelope> extent;
  WKSEnvelope box;
  ASSERT_OK(open(publish("Grown"))->GetRecordSet(nullptr, records.out()));
  ASSERT_OK(records->get_Table(table.out()));
  // The row comes after the table was opened, when the first three reach no further than x = 0.58.
  // An extent of 150 can therefore only have been taken from the rows anew.
  database.ask("INSERT INTO places VALUES (99, '', 0, 0, now(), '', 'SRID=4326;POINT ZM(150 0 0 0)')");
  ASSERT_OK(query<IGeoDataset>(table)->get_Extent(extent.out()));
  ASSERT_OK(extent->QueryWKSCoords(&box));
  EXPECT_EQ(box.XMax, 150);
}

// Names may differ in the case of a letter alone, and texts may have any length.
TEST_F(HostedInputOnServer, TellsFieldsApartOnEveryRoad) {
  database.ask(
      "CREATE TABLE cased (id int PRIMARY KEY, \"Name\" text, name varchar(7)); "
      "INSERT INTO cased VALUES (1, repeat('x', 5000), 'small')");
  portal.tell("services",
              R"([{"name": "Cased", "layers": [{"id": 0, "name": "cased", "table": "cased", "asSent": )"
              R"({"fields": [{"name": "Name", "alias": "Big"}, {"name": "name", "alias": "Small"}]}}]}])");
  // Field 0 is the id and is left out. With a single row, the size of the joined values is the
  // length of that one text. The column without a limit must report 2147483647, the largest 32-bit
  // length, and keep all 5000 letters; looked up without regard to case, both names would give the
  // same column.
  const auto fieldsOf = [&] {
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    ComPtr<IFields> fields;
    std::string all;
    EXPECT_OK(open(portal.server(L"/Cased/FeatureServer/0"))->GetRecordSet(nullptr, records.out()));
    EXPECT_OK(records->get_Table(table.out()));
    EXPECT_OK(table->get_Fields(fields.out()));
    for (int i = 1; i < 3; ++i) {
      ComPtr<IField> field;
      BString name, alias;
      std::int32_t length = 0;
      EXPECT_OK(fields->get_Field(i, field.out()));
      EXPECT_OK(field->get_Name(name.out()));
      EXPECT_OK(field->get_AliasName(alias.out()));
      EXPECT_OK(field->get_Length(&length));
      all += narrow(alias.view()) + " " + std::to_string(length) + " " +
             std::to_string(valuesOf(table.get(), name).size()) + "|";
    }
    return all;
  };
  EXPECT_EQ(fieldsOf(), "Big 2147483647 5000|Small 7 5|");
  const ServerRequestScope scope(portal.request());
  EXPECT_EQ(fieldsOf(), "Big 2147483647 5000|Small 7 5|") << log;
}

// Tokens go to the servers for which the portal gave them, and what a stranger claims about his layer is not
// believed.
TEST_F(HostedInputOnServer, KeepsSecretsFromStrangers) {
  makePlaces(3);
  publish("Ours", R"(, "definitionQuery": "id < 9")", R"(, "isPrivate": true)");
  const ServerRequestScope scope(portal.request());
  // Of the ids 3, 6 and 9 this layer shows the first two and the stranger's the last. The
  // definitions share no row, so the rows tell which layer was read.
  const auto ours = open(portal.server(L"/Ours/FeatureServer/0"));
  EXPECT_EQ(difference(read(*ours, nullptr), psqlLines("id < 9")), "") << log;
  publish("Theirs", R"(, "serviceItemId": "item1", "definitionQuery": "id = 9")", R"(, "host": "127.0.0.4")");
  VARIANT_BOOL is = VARIANT_FALSE;
  EXPECT_OK(ours->get_IsOwner(&is));
  EXPECT_TRUE(is);

  const auto theirs = open(portal.stranger(L"/Theirs/FeatureServer/0"));
  EXPECT_OK(theirs->get_IsHosted(&is));
  EXPECT_FALSE(is);
  EXPECT_EQ(difference(read(*theirs, nullptr), psqlLines("id = 9")), "");
  EXPECT_OK(theirs->get_IsFederationMatch(&is));
  EXPECT_FALSE(is);
  EXPECT_OK(theirs->get_IsOwner(&is));
  EXPECT_FALSE(is);

  for (const LoopbackRequest& request : portal.requests()) {
    const auto login = request.headers.find("Authorization");
    const std::string token = login == request.headers.end() ? "" : login->second;
    const std::string sent = request.query + request.form;
    EXPECT_EQ(sent.find("-token"), std::string::npos) << request.path;
    if (request.host == "127.0.0.4") {
      EXPECT_EQ(token, "") << request.path;
      EXPECT_EQ(request.path.find("admin"), std::string::npos) << request.path;
    }
    EXPECT_FALSE(request.host == "127.0.0.3" && token == "Bearer user-token") << request.path;
  }
  EXPECT_EQ(log.find("-token"), std::string::npos) << log;
}

// A process may work for several portals. What one of them knows is a stranger's to the next.
TEST_F(HostedInputOnServer, KnowsServersByTheirPortal) {
  makePlaces(3);
  const std::wstring url = publish("Places");
  // A new layer is opened each time, so what is remembered between the calls can be known to the
  // process alone and not to the object.
  const auto isOurs = [&] {
    VARIANT_BOOL is = VARIANT_FALSE;
    EXPECT_OK(open(url)->get_IsFederationMatch(&is));
    return is == VARIANT_TRUE;
  };
  LoopbackServer other("127.0.0.6");
  other.answer("/privateUrl", {.body = R"({"privateUrl": ""})"});
  const ServerRequest ours = portal.request(), theirs = portal.request();
  ASSERT_OK(theirs.properties->SetProperty(L"PortalUrl", Variant(other.url(L"").c_str())));
  {
    // The block ends the first request before the second begins. The order matters: our portal has
    // already vouched for the server when the other one is asked, and that answer must not be used
    // again.
    const ServerRequestScope scope(ours);
    EXPECT_TRUE(isOurs());
  }
  const ServerRequestScope scope(theirs);
  EXPECT_FALSE(isOurs());
}

// Other servers of the portal have layers, too. They do not choose the table that is read with the hosting
// server's rights, whatever they have been asked before.
TEST_F(HostedInputOnServer, BelievesTheHostingServerAloneWhereRowsLie) {
  makePlaces(3);
  portal.tell("hostingServer", R"("127.0.0.5")");
  const ServerRequest request = portal.request();
  ASSERT_OK(request.properties->SetProperty(L"IsHostingServer", Variant(false)));
  const ServerRequestScope scope(request);
  VARIANT_BOOL is = VARIANT_FALSE;
  // The second layer is opened when the server has already been asked about the first. Both belong
  // to the user, and still their rows have to be downloaded and not read from the database.
  for (const std::string capabilities : {"", "Query"}) {
    const auto layer =
        open(publish("Elsewhere" + capabilities, R"(, "capabilities": ")" + capabilities + "\""));
    EXPECT_OK(layer->get_IsOwner(&is));
    EXPECT_TRUE(is);
    EXPECT_EQ(difference(read(*layer, nullptr), psqlLines("true")), "");
    EXPECT_OK(layer->get_IsDataDownloaded(&is));
    EXPECT_TRUE(is) << log;
  }
}

// Behind the portal servers have addresses of their own, which clients do not see.
TEST_F(HostedInputOnServer, AsksPrivateAddressesWhereThereAreSome) {
  makePlaces(3);
  portal.tell("isInside", "true");
  const ServerRequestScope scope(portal.request());
  const auto layer =
      open(publish("Inner", R"(, "definitionQuery": "id > 3")", R"(, "isPrivate": true, "owner": "bob")"));
  EXPECT_EQ(difference(read(*layer, nullptr), psqlLines("id > 3")), "");
  // It starts as true, so the false has to be written by the call. The rows are read directly
  // although the service is private and belongs to bob.
  VARIANT_BOOL was = VARIANT_TRUE;
  EXPECT_OK(layer->get_IsDataDownloaded(&was));
  EXPECT_FALSE(was) << log;
  BString url, token, referer;
  EXPECT_OK(layer->GetUpdatedUrl(url.out(), token.out(), referer.out()));
  EXPECT_NE(narrow(url.view()).find("http://127.0.0.5:"), std::string::npos);
  EXPECT_EQ(token, L"server-token");
  for (const LoopbackRequest& request : portal.requests())
    EXPECT_FALSE(request.host == "127.0.0.3" && request.path.find("/Inner/") != std::string::npos)
        << request.path;
}

TEST_F(HostedInputOnServer, OpensWhatTheUserOfADesktopMaySee) {
  makePlaces(3);
  const std::wstring url = publish("Ours", "", R"(, "isPrivate": true)");
  const auto portalOfUser = create<IPortalConnection>(CLSID_PortalConnection);
  ComPtr<IRecordSet> records;
  // No request is in force here, so the rights come from the sign-in alone. Each step opens a new
  // layer, and after signing out the same address must be refused again.
  EXPECT_LT(open(url)->GetRecordSet(nullptr, records.out()), 0);
  ASSERT_OK(portalOfUser->SignIn(portal.portal().c_str(), L"user-token", nullptr));
  EXPECT_EQ(difference(read(*open(url), nullptr), psqlLines("true")), "");
  ASSERT_OK(portalOfUser->SignOut());
  EXPECT_LT(open(url)->GetRecordSet(nullptr, records.out()), 0);
  EXPECT_NE(pendingError().find("A token is required."), std::string::npos);
}

TEST_F(HostedInputOnServer, RefusesWhatIsNoLayer) {
  makePlaces(3);
  const std::wstring good = publish("Places");
  ComPtr<IRecordSet> records;
  for (const wchar_t* const address :
       {L"", L"file:///etc/passwd/rest/services/x/FeatureServer/0", L"nowhere", L"http://127.0.0.4/data/0",
        L"http://127.0.0.4:x/rest/services/N/FeatureServer/0"}) {
    // The message repeats the address just as it was given, also when that is empty.
    const auto layer = open(address);
    EXPECT_LT(layer->GetRecordSet(nullptr, records.out()), 0) << narrow(address);
    EXPECT_EQ(pendingError(), "Invalid layer URL " + narrow(address) + ".");
  }
  // The name and password in the address must not appear in the message. It is tried without and
  // with a request, since the latter asks the portal on its way.
  const auto refuseLogin = [&] {
    const auto layer = open(L"http://a:b@127.0.0.4/rest/services/N/FeatureServer/0");
    EXPECT_LT(layer->GetRecordSet(nullptr, records.out()), 0);
    EXPECT_EQ(pendingError(), "Invalid layer URL http://127.0.0.4/rest/services/N/FeatureServer/0.");
  };
  refuseLogin();
  {
    const ServerRequestScope scope(portal.request());  // where the portal is asked for private addresses
    refuseLogin();
  }
  // Up to here nothing may have been sent: publish only tells the portal what it has, and the bad
  // addresses are turned down before a connection is made.
  EXPECT_TRUE(portal.requests().empty());

  const auto layer = open(good);
  // Three rows against a limit of two fail after a single query. The condition id > 3 leaves
  // exactly two, which is still allowed, and the good run clears the earlier message.
  layer->SetMaxDownloadSize(2);
  EXPECT_EQ(layer->GetRecordSet(nullptr, records.out()), E_FAIL);
  EXPECT_EQ(portalMessage(*layer), "GPEXT_018");
  EXPECT_EQ(queries(), 1);
  EXPECT_OK(layer->GetRecordSet(where(L"id > 3").get(), records.out()));
  EXPECT_EQ(portalMessage(*layer), "");

  // Whatever goes wrong on the way is told with the address.
  for (const char* const how : {"cut", "error", "nothing", "page"}) {
    for (int request = 0; request < 3; ++request) {
      const auto unlucky = open(good);
      portal.failAt(request, how, true);
      EXPECT_LT(unlucky->GetRecordSet(nullptr, records.out()), 0) << how << request;
      EXPECT_NE(pendingError().find(narrow(good)), std::string::npos) << how << request;
      EXPECT_EQ(portalMessage(*unlucky), "GPEXT_006") << how << request;
    }
  }
}

TEST_F(HostedInputOnServer, BringsAHundredThousandRows) {
  // With pages of 5000 this takes at least twenty answers, whose rows must be joined without a gap
  // or a repetition. No request is in force, so they are downloaded.
  makePlaces(100000);
  const auto layer = open(publish("Many", R"(, "maxRecordCount": 5000)"));
  EXPECT_EQ(difference(read(*layer, nullptr), psqlLines("true")), "");
}

// An organisation finds its own databases and nobody else's.
TEST_F(HostedInputOnServer, HasItsDatabasesToItself) {
  const auto item = [](const std::string& path, const std::string& type, const std::string& text) {
    return R"({"path": "/enterpriseDatabases/)" + path + R"(", "type": ")" + type +
           R"(", "info": {"isManaged": true, "connectionString": ")" + text + R"("}})";
  };
  portal.tell("dataItems", "[" + item("org1/db1", "database", "SERVER=a;DATABASE=one;PASSWORD=x") + "," +
                               item("org1/db2", "database", "SERVER=a;DATABASE=two") + "," +
                               item("org1/files", "folder", "") + "," +
                               item("org2/db1", "database", "SERVER=b;DATABASE=theirs") + "]");
  // A failure gives its message in place of the names, so both outcomes can be compared as text.
  // For org1 the folder called files is left out, as it is no database.
  const auto sources = [&](const wchar_t* organisation) {
    const ServerRequestScope scope(portal.request(organisation));
    ComPtr<IStringArray> names;
    std::int32_t count = 0;
    std::string all;
    if (FAILED(HostedGPUtil::GetTenantDataSources(nullptr, names.out()))) return pendingError();
    names->get_Count(&count);
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      names->get_Element(i, name.out());
      all += (i ? " " : "") + narrow(name.view());
    }
    return all;
  };
  EXPECT_EQ(sources(L"org1"), "db1 db2");
  EXPECT_EQ(sources(L"org3"), "Missing organization data store.");

  const auto connection = [&](const wchar_t* organisation, const wchar_t* name) {
    const ServerRequestScope scope(portal.request(organisation));
    BString text;
    return SUCCEEDED(HostedGPUtil::GetTenantConnectionString(nullptr, name, text.out())) ? narrow(text.view())
                                                                                         : pendingError();
  };
  EXPECT_EQ(connection(L"org1", L"db2"), "SERVER=a;DATABASE=two");
  // Pasted into a path, the first name would lead to the database of org2. All four get the same
  // words, so the answer does not tell whether something exists there.
  for (const wchar_t* const name : {L"../org2/db1", L"..", L"files", L"none"}) {
    EXPECT_EQ(connection(L"org1", name),
              "Failed to get connection properties for tenant org1 with datasource " + narrow(name) + ".");
  }
  // Without an organisation a data source is a whole path, and the text names its store.
  EXPECT_EQ(connection(L"", L"/enterpriseDatabases/org1/db2"),
            "DSID=/enterpriseDatabases/org1/db2;SERVER=a;DATABASE=two");
  const ServerRequestScope scope(portal.request());
  ComPtr<IPropertySet> properties;
  Variant name;
  // Here the organisation is an argument. org1 has a db1 of its own with DATABASE=one, so the
  // value theirs shows that the argument was followed.
  ASSERT_OK(HostedGPUtil::GetTenantConnectionProperties(L"org2", L"db1", properties.out()));
  EXPECT_OK(properties->GetProperty(L"DATABASE", name.out()));
  EXPECT_EQ(name.text(), L"theirs");
}

}  // namespace
}  // namespace qiro::test
