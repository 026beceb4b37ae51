// Every kind of table on every road: asked for in pages, read where it lies, sent as a collection, and published as
// a new service that is read again. What comes is what psql says.
#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>

#include "platform/geodatabase/connectiontext.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geometry/wkb.h"
#include "platform/os/files.h"
#include "platform/os/utf8.h"
#include "qiro/server/featurecollections.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "qiro/server/hostedinputlayer.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackportal.h"

namespace qiro::test {
namespace {

// One case for the tests below: SQL that makes a table, and what is needed to ask both psql and
// the program for the same rows. The tests turn rows into sorted lines of text on both sides and
// compare these, so a new kind of table needs no code, just another entry. The fields with
// defaults describe the usual table, which has an id, shows all rows and can be read directly.
struct LayerKind {
  const char* name;
  const char* sql;      // makes the table "kind"
  // Names with blanks between them, in the order in which both sides write them. An empty text
  // compares keys and shapes alone.
  const char* columns;  // that are compared, but for the shapes in "geom"
  // Empty where the ids of the result are not those of the table; both sides then leave them out
  // of their lines.
  const char* key = "id";
  // A piece of JSON that is pasted behind other members, so it has to begin with a comma.
  const char* layer = "";      // what its definition says beside the table
  // Has to choose the same rows as the definition in "layer", but in words that do not depend on
  // it. A table without a definition keeps "true".
  const char* where = "true";  // of the rows that the layer shows, for psql
  bool isDirect = true;        // else its database alone knows which rows these are
  bool isInArea = false;       // and asked for the east of the 95th meridian
  bool isOutput = true;        // else no tool makes such tables
};

// GoogleTest finds this by the type of its argument, so it has to stay in the namespace of
// LayerKind. Without it, a failure would print the bytes of the struct.
void PrintTo(const LayerKind& kind, std::ostream* out) { *out << kind.name; }

// Some entries turn on one detail. Plain has texts of up to 4500 characters, a NULL, a hole and a
// column named like a word of SQL. In Like, the star is an ordinary character and case counts, so
// 'ab*' matches, 'Ab*' and 'abc' do not, and row 4 comes by its id. OrderedTexts depends on how
// the database sorts 'B' against 'b', and OwnSql on operators that PostgreSQL has, so both must be
// left to the database.
const LayerKind kKinds[] = {
    {"Plain",
     "CREATE TABLE kind (id int PRIMARY KEY, name text, \"order\" int2, size float8, seen timestamp, "
     "geom geometry(PolygonZ, 4326)); INSERT INTO kind SELECT i * 7, CASE WHEN i <> 3 THEN repeat('ü x', i * "
     "300) END, i, i / 8.0, timestamp '1999-12-31 23:59:59.123456' + i * interval '1 hour', ST_GeomFromText("
     "'POLYGON Z ((0 0 ' || i || ', 9 0 1, 9 9 2, 0 0 ' || i || '), (4 1 0, 5 1 0, 5 2 0, 4 1 0))', 4326) "
     "FROM generate_series(1, 5) i",
     "name order size seen"},
    {"UniqueId",
     "CREATE TABLE kind (name text, objectid int NOT NULL UNIQUE, geom geometry(Point, 4326)); INSERT INTO "
     "kind VALUES ('b', 40, 'SRID=4326;POINT(1 2)'), ('a', 7, 'SRID=4326;POINT(3 4)'), ('c', 100, NULL)",
     "name", "objectid"},
    {"AnyShapes",
     "CREATE TABLE kind (id int PRIMARY KEY, geom geometry); INSERT INTO kind VALUES (1, ST_MakePoint(1, 2)), "
     "(2, ST_MakePoint(3, 4))",
     "", "id", R"(, "wkid": 4326)"},
    {"WorldTime",
     "CREATE TABLE kind (id int PRIMARY KEY, seen timestamptz, size float4); INSERT INTO kind VALUES (1, "
     "'2020-01-01 00:30+00', 'NaN'), (2, '2020-06-01 12:00+02', 1)",
     "seen", "id", "", "true", true, false, false},
    {"OrderedTexts",
     "CREATE TABLE kind (id int PRIMARY KEY, name text); INSERT INTO kind VALUES (1, 'a'), (2, 'B'), (3, 'c')",
     "name", "id", R"(, "definitionQuery": "name < 'b'")", "name < 'b'", false},
    {"NamedShape",
     "CREATE TABLE kind (id int PRIMARY KEY, shape text, geom geometry(Point, 4326)); INSERT INTO kind VALUES "
     "(1, 'round', 'SRID=4326;POINT(1 2)'), (2, 'square', NULL)",
     "shape"},
    {"NoSystem",
     "CREATE TABLE kind (id int PRIMARY KEY, geom geometry(Point)); INSERT INTO kind SELECT i, "
     "ST_MakePoint(i * 100000, 50000) FROM generate_series(-3, 3) i",
     "", "id", R"(, "wkid": 102003)", "ST_X(geom) > 50000", true, true},
    {"Like",
     "CREATE TABLE kind (id int PRIMARY KEY, name text); INSERT INTO kind VALUES (1, 'ab*'), (2, 'Ab*'), (3, "
     "'abc'), (4, NULL)",
     "name", "id", R"(, "definitionQuery": "name LIKE 'a_*' OR id = 4")", "id IN (1, 4)"},
    {"OwnSql",
     "CREATE TABLE kind (id int PRIMARY KEY, name text); "
     "INSERT INTO kind VALUES (1, 'ab'), (2, 'Ab'), (3, 'b')",
     "name", "id", R"(, "definitionQuery": "name ILIKE 'a%' AND id::text < now()::text")", "id < 3", false},
};

// Sets up a database, a portal that knows it as its managed one, and a connection file to the same
// place. Helpers bring a table to lines of text by different ways: read goes through a service's
// address, collected through a feature collection, and psqlLines asks the database itself and
// gives the expected answer.
class LayerKindsOnServer : public ::testing::TestWithParam<LayerKind> {
 protected:
  LayerKindsOnServer() : portal(database) {
    const std::string text = toUtf8(connectionText(*database.connection()));
    EXPECT_TRUE(writeFileWhole(folder.file(L"managed.pld"), text));
    // The connection text becomes a JSON string inside of JSON, so it is quoted by quotedJson and
    // not pasted as it is.
    portal.tell("dataItems", R"([{"path": "/enterpriseDatabases/org1/managed", "type": "database", "info": )"
                             R"({"connectionString": )" +
                                 toUtf8(quotedJson(fromUtf8(text))) + "}}]");
  }

  // A line for each row, with its id where it has one of its own.
  static std::string linesOf(ITable& table, const LayerKind& kind) {
    // Writes the key, the columns and the shape of a row with "|" between them, the same form that
    // psqlLines builds in SQL. A change to one of the two needs the same change in the other.
    std::vector<std::string> lines;
    ComPtr<ICursor> rows;
    EXPECT_OK(table.Search(nullptr, VARIANT_TRUE, rows.out()));
    // The cursor may use one row object again and again, so everything is taken out of the row as
    // text before the next is asked for.
    for (ComPtr<IRow> row; rows->NextRow(row.out()) == S_OK;) {
      std::string line = *kind.key ? std::to_string(keyOf(*row)) : "";
      std::istringstream columns(kind.columns);
      for (std::string column; columns >> column;) line += "|" + valueIn(*row, table, fromUtf8(column));
      // A table without shapes has rows that are no features, and their lines get no further "|".
      // A feature whose shape is NULL gets the "|" with nothing behind it.
      if (const auto feature = query<IFeature>(row)) {
        ComPtr<IGeometry> shape;
        std::string wkb;
        EXPECT_OK(feature->get_Shape(shape.out()));
        if (shape) appendWkb(*shapeOf(shape.get()), wkb, false);
        line += "|";
        for (const char byte : wkb) line += hexOf(static_cast<unsigned char>(byte));
      }
      lines.push_back(line);
    }
    return sorted(lines);
  }
  // The text of a value as psql would print it, with an empty text for NULL. Dates are the
  // exception and become milliseconds.
  static std::string valueIn(IRow& row, ITable& table, const std::wstring& column) {
    std::int32_t at = -1;
    Variant value;
    EXPECT_OK(table.FindField(column.c_str(), &at));
    // FindField succeeds with -1 for a missing column. One like "order" may come back as "order_",
    // so that is tried before the value is read.
    if (at < 0) table.FindField((column + L"_").c_str(), &at);  // a word of SQL
    EXPECT_OK(row.get_Value(at, value.out()));
    if (value.vt != VT_DATE) return toUtf8(value.text().view());
    // A date counts days, and 25569 is the first of January 1970. Plain's first row is 2000-01-01
    // 00:59:59.123456 and gives 946688399123, the same as the floor in psqlLines; rounding takes
    // away the small error of days kept as a fraction.
    return std::to_string(std::llround((static_cast<const VARIANT&>(value).date - 25569) * 86400000));
  }
  // Lower case and two digits, with a zero in front where needed, as PostgreSQL's encode writes
  // them: 10 becomes "0a".
  static std::string hexOf(unsigned char byte) {
    char two[3];
    std::snprintf(two, sizeof two, "%02x", byte);
    return two;
  }
  // Both sides are sorted here, byte by byte, so neither the order of the rows nor the collation
  // of the database matters. Rows that come twice still show, as nothing is removed.
  static std::string sorted(std::vector<std::string>& lines) {
    std::ranges::sort(lines);
    std::string all;
    for (const std::string& line : lines) all += line + "\n";
    return all;
  }
  // Builds a single text column in SQL, so psql's own output has no say in the form. An answer is
  // split at line ends, thus no value in a table may have one.
  std::string psqlLines(const LayerKind& kind, const std::string& where) {
    std::string line = *kind.key ? std::string(kind.key) + "::text" : "''";
    std::istringstream columns(kind.columns);
    for (std::string column; columns >> column;) {
      // There is no coalesce around the time: a NULL in "seen" would make the whole line NULL, so
      // the tables have none there.
      line += column == "seen" ? " || '|' || floor(extract(epoch FROM seen) * 1000)"
                               : " || '|' || coalesce(\"" + column + "\"::text, '')";
    }
    // Whether there are shapes is told by the SQL that made the table, so a table without them
    // must not have these letters anywhere. NDR asks for little-endian bytes, to be compared with
    // those of appendWkb.
    if (std::string(kind.sql).find("geom") != std::string::npos)
      line += " || '|' || coalesce(encode(ST_AsBinary(geom, 'NDR'), 'hex'), '')";
    std::istringstream answer(database.ask("SELECT " + line + " FROM kind WHERE " + where));
    std::vector<std::string> lines;
    for (std::string each; std::getline(answer, each);) lines.push_back(each);
    return sorted(lines);
  }

  // Reads the layer at an address as a tool would. A failure comes back as text instead of rows,
  // so the comparison in the test shows the reason; wasDownloaded then keeps its old value.
  std::string read(const std::wstring& url, const LayerKind& kind, bool& wasDownloaded) {
    const auto layer = make<HostedGPUtil::HostedGPInputLayer>();
    ComPtr<IWorkspace> files;
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    VARIANT_BOOL was = VARIANT_FALSE;
    EXPECT_OK(layer->Initialize(url.c_str(), nullptr, nullptr));
    // Files of a folder would cut and change the rows.
    create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
        ->OpenFromFile(folder.file(L"").c_str(), 0, files.out());
    // A shapefile cuts texts at 254 bytes and names at 10, so Plain would no longer match psql if
    // its rows went through this workspace.
    layer->SetScratchWorkspace(files.get());
    const auto east = create<ISpatialFilter>(CLSID_SpatialFilter);
    const auto box = create<IEnvelope>(CLSID_Envelope);
    // The box is in degrees, the points of NoSystem are in the layer's own system. They lie at x
    // from -300000 to 300000 in steps of 100000, and psql keeps those above 50000. The two agree
    // on rows 1, 2 and 3 because the western edge falls between x = 0 and x = 100000.
    box->PutCoords(-95.5, 30, -80, 45);
    query<IGeometry>(box)->putref_SpatialReference(spatialReferenceOf(4326).get());
    east->putref_Geometry(query<IGeometry>(box).get());
    east->put_SpatialRel(qiroSpatialRelIntersects);
    const HRESULT read = layer->GetRecordSet(kind.isInArea ? east.get() : nullptr, records.out());
    if (FAILED(read) || FAILED(records->get_Table(table.out()))) return "refused: " + pendingError();
    layer->get_IsDataDownloaded(&was);
    wasDownloaded = !!was;
    return linesOf(*table, kind);
  }
  // Publishes the table through the connection file in the folder. The name decides what comes
  // out: an empty object gives a collection inside of the result, one with serviceProperties a new
  // service with an address.
  HRESULT publish(const char* outputName, ComPtr<IJSONObject>& result) {
    const std::string script = R"({"layers": [{"id": 0, "position": 0, "catalogPath": ")" +
                               folder.path().string() + R"(/managed.pld/kind"}]})";
    HostedGPUtil::HostedGPFeatureOutput run;
    return run.GetFeatureOutputJson(parseJson(outputName).get(), parseJson(script).get(), L"", result.out());
  }
  // Takes the collection out of the result, changes its form and reads it as a record set, so an
  // error in any of these steps shows in the compared lines.
  std::string collected(const LayerKind& kind) {
    ComPtr<IJSONObject> result, flat;
    ComPtr<IRecordSet> records;
    ComPtr<IPropertySet> changed;
    ComPtr<ITable> table;
    BString type;
    if (FAILED(publish("{}", result))) return "refused: " + pendingError();
    const auto layer = objectIn(objectsIn(arrayIn(result.get(), L"layers").get()).at(0).get(), L"output");
    EXPECT_OK(HostedGPUtil::FeatureCollectionFromULVOFormat(layer.get(), flat.out()));
    EXPECT_OK(
        HostedGPUtil::GetFeatureCollectionRecordSet(flat.get(), type.out(), changed.out(), records.out()));
    if (!records || FAILED(records->get_Table(table.out()))) return "refused: " + pendingError();
    return linesOf(*table, kind);
  }

  // Has to stand before the portal, which is built from it: members are made in the order of their
  // declaration and go in the reverse one.
  const ServerDatabase database;
  LoopbackPortal portal;
  const TemporaryFolder folder;
};
INSTANTIATE_TEST_SUITE_P(Tables, LayerKindsOnServer, ::testing::ValuesIn(kKinds),
                         [](const auto& each) { return std::string(each.param.name); });

// The first two reads ask for the same address and must give the rows that the layer shows. The
// collection and the new service are made from the table itself, which knows nothing of the
// layer's definition, so they are compared with all rows.
TEST_P(LayerKindsOnServer, AreTheSameOnEveryRoad) {
  const LayerKind& kind = GetParam();
  ASSERT_EQ(database.ask(kind.sql), "");
  // Two rows at a time: Plain with its five rows needs three pages, so a page that is lost or read
  // twice changes the lines.
  portal.tell("services", R"([{"name": "Kind", "layers": [{"id": 0, "name": "kind", "table": "kind", )"
                          R"("maxRecordCount": 2)" +
                              std::string(kind.layer) + "}]}]");
  const std::wstring url = portal.server(L"/Kind/FeatureServer/0");
  const std::string shown = psqlLines(kind, kind.where), all = psqlLines(kind, "true");
  bool wasDownloaded = false;
  EXPECT_EQ(read(url, kind, wasDownloaded), shown) << "in pages";
  EXPECT_TRUE(wasDownloaded);

  // The one difference to the read before. Inside of a server's request the layer may be read
  // straight from the database, and it must not be downloaded unless its condition is one that the
  // database has to judge.
  const ServerRequestScope scope(portal.request());
  EXPECT_EQ(read(url, kind, wasDownloaded), shown) << "where it lies";
  EXPECT_EQ(wasDownloaded, !kind.isDirect);
  if (!kind.isOutput) return;
  EXPECT_EQ(collected(kind), all) << "as a collection";

  ComPtr<IJSONObject> result;
  ASSERT_OK(publish(R"({"serviceProperties": {"name": "New"}})", result));
  const auto output = objectIn(objectsIn(arrayIn(result.get(), L"layers").get()).at(0).get(), L"output");
  // The new service has every row of the table, so the area must not be asked for again. This
  // matters for NoSystem, where the filter would leave three rows of seven.
  LayerKind whole = kind;
  whole.isInArea = false;
  EXPECT_EQ(read(textIn(output.get(), L"url"), whole, wasDownloaded), all) << "as a service";
}

// A service may send its shapes in another system than the one that it tells for the layer.
class RepliesOnServer : public LayerKindsOnServer {};
// A class of its own, so that the test runs with these two cases and not with the tables above.
// Just the name and the piece of JSON are used: once with pages of two rows, once without a limit.
INSTANTIATE_TEST_SUITE_P(Systems, RepliesOnServer,
                         ::testing::Values(LayerKind{"InPages", "", "", "id", R"(, "maxRecordCount": 2)"},
                                           LayerKind{"AtOnce", "", ""}),
                         [](const auto& each) { return std::string(each.param.name); });

// The table is in EPSG:25832 and the service sends degrees. The result must be in the layer's
// system again, with its numbers changed to match.
TEST_P(RepliesOnServer, SayWhereTheirShapesAre) {
  database.ask(
      "CREATE TABLE kind (id int PRIMARY KEY, geom geometry(Point, 25832)); INSERT INTO kind SELECT i, "
      "ST_SetSRID(ST_MakePoint(500000 + i * 1000, 5200000), 25832) FROM generate_series(1, 5) i");
  portal.tell("services", R"([{"name": "Kind", "layers": [{"id": 0, "name": "kind", "table": "kind", )"
                          R"("sendsIn": 4326)" +
                              std::string(GetParam().layer) + "}]}]");
  const auto layer = make<HostedGPUtil::HostedGPInputLayer>();
  ComPtr<IRecordSet> records;
  ComPtr<ITable> table;
  EXPECT_OK(layer->Initialize(portal.server(L"/Kind/FeatureServer/0").c_str(), nullptr, nullptr));
  ASSERT_OK(layer->GetRecordSet(nullptr, records.out()));
  ASSERT_OK(records->get_Table(table.out()));
  ComPtr<ISpatialReference> reference;
  ComPtr<IEnvelope> extent;
  std::int32_t code = 0;
  WKSEnvelope box{};
  EXPECT_OK(query<IGeoDataset>(table)->get_SpatialReference(reference.out()));
  EXPECT_OK(reference->get_FactoryCode(&code));
  EXPECT_EQ(code, 25832);
  EXPECT_OK(query<IGeoDataset>(table)->get_Extent(extent.out()));
  extent->QueryWKSCoords(&box);
  // Points go from 501000 to 505000, and a centimetre is allowed for the way to degrees and back.
  // Degrees that were merely labelled as metres would give about 9 here.
  EXPECT_NEAR(box.XMin, 501000, 0.01);
  EXPECT_NEAR(box.XMax, 505000, 0.01);
  EXPECT_NEAR(box.YMax, 5200000, 0.01);
}

// Services name rows by ids that the table keeps; a collection has its own.
class KeylessTablesOnServer : public LayerKindsOnServer {};
// NoKey has no constraint at all, and of its 10001 rows the collection is expected to have those
// up to 9999. LargeIds has a key, but 3000000000 is more than a signed 32-bit id can hold, so it
// counts as a table without one. Its ids are not compared, as the collection gives its own.
INSTANTIATE_TEST_SUITE_P(Tables, KeylessTablesOnServer,
                         ::testing::Values(LayerKind{"NoKey",
                                                     "CREATE TABLE kind AS SELECT i AS id, 'n' || i AS name "
                                                     "FROM generate_series(1, 10001) i",
                                                     "id name", "", "", "id < 10000"},
                                           LayerKind{"LargeIds",
                                                     "CREATE TABLE kind (id int8 PRIMARY KEY, name text); "
                                                     "INSERT INTO kind VALUES (3000000000, 'a')",
                                                     "name", ""}),
                         [](const auto& each) { return std::string(each.param.name); });

TEST_P(KeylessTablesOnServer, BecomeCollectionsAndNoServices) {
  const LayerKind& kind = GetParam();
  ASSERT_EQ(database.ask(kind.sql), "");
  const ServerRequestScope scope(portal.request());
  // Compared as a truth value, because a failure would otherwise print thousands of lines; the
  // first 200 characters have to do.
  EXPECT_TRUE(collected(kind) == psqlLines(kind, kind.where)) << collected(kind).substr(0, 200);
  ComPtr<IJSONObject> result;
  // Counted before the attempt. The refusal must come before the portal is asked for anything, so
  // that no empty service is left there.
  const std::size_t before = portal.requests().size();
  EXPECT_EQ(publish(R"({"serviceProperties": {"name": "New"}})", result), E_INVALIDARG);
  EXPECT_NE(pendingError().find("it needs a key"), std::string::npos);
  EXPECT_EQ(portal.requests().size(), before);
}

}  // namespace
}  // namespace qiro::test
