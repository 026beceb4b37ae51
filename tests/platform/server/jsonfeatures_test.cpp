// Rows that travel as JSON arrive as they were, and other programs read them on the way.
#include "platform/server/jsonfeatures.h"

#include <gtest/gtest.h>

#include <cmath>
#include <fstream>

#include "platform/com/answer.h"
#include "platform/geodatabase/transfer/copiedrows.h"
#include "platform/geometry/geometry.h"
#include "platform/server/jsonfields.h"
#include "platform/server/jsongeometry.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class JsonFeatures : public Geodatabase {
 protected:
  std::string featuresOf(ITable* table, IQueryFilter* filter = nullptr) {
    return jsonText(*featuresJson(*table, filter));
  }
  ComPtr<IJSONArray> arrayOf(const std::string& json) {
    return arrayIn(parseJson("{\"features\":" + json + "}", "features").get(), L"features");
  }
  // What becomes of features in a new table; a refusal gives its words.
  std::string after(IFields& fields, const std::string& json) {
    std::string result;
    const HRESULT read = answer([&] {
      FeatureTable rows(*workspace, L"read", fields);
      const KeptError kept;
      try {
        rows.append(*arrayOf(json));
        result = featuresOf(rows.table().get());
      } catch (...) {
        query<IDataset>(rows.table())->Delete();
        throw;
      }
      query<IDataset>(rows.table())->Delete();
    });
    return FAILED(read) ? "refused: " + pendingError() : result;
  }
};

TEST_F(JsonFeatures, ComeBackToTheLastBit) {
  const auto shape = shapeField(qiroGeometryPolygon);
  ComPtr<IGeometryDef> definition;
  shape->get_GeometryDef(definition.out());
  query<IGeometryDefEdit>(definition)->put_HasZ(VARIANT_TRUE);
  query<IGeometryDefEdit>(definition)->put_HasM(VARIANT_TRUE);
  query<IFieldEdit>(shape)->putref_GeometryDef(definition.get());
  const auto fields =
      makeFields({makeField(L"small", qiroFieldTypeSmallInteger), makeField(L"text", qiroFieldTypeString, 50),
                  makeField(L"real", qiroFieldTypeDouble), makeField(L"single", qiroFieldTypeSingle),
                  makeField(L"seen", qiroFieldTypeDate), makeField(L"guid", qiroFieldTypeGUID),
                  makeField(L"blob", qiroFieldTypeBlob), shape});
  const std::string sent =
      R"([{"type":"Feature","id":7,"geometry":{"type":"Polygon","coordinates":[)"
      R"([[0,0,1,null],[0,4.000000000000001,1,2],[4,4,1,3],[0,0,1,null]],)"
      R"([[1,2,0,0],[1.1,2.3,0,0],[1,2.3,0,0],[1,2,0,0]]],"hasM":true},"properties":{"OBJECTID":7,"small":-3,)"
      R"("text":"a \"b\" \\ Zürich 東京","real":0.1,"single":0.5,"seen":-2208988800001,)"
      R"("guid":"{0E1C6A35-72B4-4F0D-B9A8-5D3E9F1746C2}","blob":"AAH/"}},)"
      R"({"type":"Feature","id":2000000000,"geometry":null,"properties":{"real":null}}])";
  const std::string first = after(*fields, sent);
  EXPECT_EQ(first, after(*fields, first));
  for (const char* const part :
       {R"("id":7)", "4.000000000000001", "[1.1,2.3,0.0,0.0]", "[0.0,0.0,1.0,null]", R"("small":-3)",
        R"("text":"a \"b\" \\ Zürich 東京")", R"("real":0.1)", R"("seen":-2208988800001)", R"("blob":"AAH/")",
        R"("id":2000000000,"geometry":null)"})
    EXPECT_NE(first.find(part), std::string::npos) << part << " in " << first;

  const std::string file = (folder.path() / "rows.geojson").string();
  std::ofstream(file) << R"({"type":"FeatureCollection","features":)" << first << "}";
  const std::string command = "ogrinfo -ro -al -q '" + file + "' | grep -c 'OGRFeature\\|Zürich 東京'";
  char count = 0;
  std::FILE* const pipe = popen(command.c_str(), "r");
  if (pipe) count = static_cast<char>(std::fgetc(pipe)), pclose(pipe);
  EXPECT_EQ(count, '3');
}

// Their dates are the world's, wherever a database lies.
class JsonFeaturesOnServer : public GeodatabaseOnServer {};
TEST_F(JsonFeaturesOnServer, HaveTheMomentsOfTheirRows) {
  closeWorkspace();
  ASSERT_EQ(ask("ALTER DATABASE " + onServer->name() + " SET TimeZone = 'Europe/Berlin'"), "");
  ASSERT_EQ(
      ask("CREATE TABLE seen (id int PRIMARY KEY, at timestamptz); CREATE TABLE back (LIKE seen INCLUDING ALL); "
          "INSERT INTO seen VALUES (1, '2024-10-27 00:30+00'), (2, '2024-10-27 01:30+00')"),
      "");
  openWorkspace();
  ComPtr<ITable> seen, back;
  ASSERT_OK(features->OpenTable(L"seen", seen.out()));
  ASSERT_OK(features->OpenTable(L"back", back.out()));
  const auto sent = featuresJson(*seen, nullptr);
  EXPECT_NE(jsonText(*sent).find("1729989000000"), std::string::npos) << jsonText(*sent);

  ComPtr<IFields> fields;
  const auto layer = parseJson(
      R"({"fields":[{"name":"id","type":"qiroFieldTypeOID"},{"name":"at","type":"qiroFieldTypeDate"}]})",
      "layer");
  ASSERT_OK(JSONDeserializerGdbImpl::ToFields(arrayIn(layer.get(), L"fields").get(), fields.out()));
  ComPtr<IWorkspace> scratch;
  ASSERT_OK(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
                ->CreateNewScratchWorkspace(scratch.out()));
  FeatureTable rows(*scratch, L"rows", *fields);
  rows.append(*sent);
  copyRows(*rows.table(), *back, {});
  EXPECT_EQ(ask("SELECT count(*) FROM seen JOIN back USING (id, at)"), "2");
}

// As a failed projection leaves them: the others have their shapes all the same.
TEST_F(JsonFeatures, HaveNoShapesWithPlacesThatAreNoNumbers) {
  const auto points = createPoints(L"points", 2);
  ASSERT_OK(workspace->ExecuteSQL(
      L"UPDATE points SET Shape = x'47500001E61000000101000000000000000000F07F000000000000F07F' WHERE NUM = 1"));
  const auto projected = create<IQueryFilter>(CLSID_QueryFilter);
  ASSERT_OK(projected->putref_OutputSpatialReference(L"Shape", spatialReferenceOf(3857).get()));
  for (IQueryFilter* const filter : {static_cast<IQueryFilter*>(nullptr), projected.get()}) {
    const std::string json = featuresOf(points.get(), filter);
    EXPECT_NE(json.find(R"("coordinates":[0.0,0.0]})"), std::string::npos) << json;
    EXPECT_NE(json.find(R"("geometry":null,"properties":{"OBJECTID":2,)"), std::string::npos) << json;
  }
  // Of all else nothing is missing.
  ASSERT_OK(workspace->ExecuteSQL(L"UPDATE points SET NUM = 'none' WHERE NUM = 1"));
  EXPECT_THROW(featuresOf(points.get()), HRESULT);
  EXPECT_NE(pendingError().find("'NUM' cannot be read in row 2"), std::string::npos);
}

TEST_F(JsonFeatures, HaveShortLinesInPlaceOfCurves) {
  ComPtr<IFeatureClass> arcs;
  const auto fields =
      makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline, 3857)});
  ASSERT_OK(features->CreateFeatureClass(L"arcs", fields.get(), nullptr, nullptr, qiroFTSimple, L"Shape", L"",
                                         arcs.out()));
  ASSERT_OK(workspace->ExecuteSQL(
      L"INSERT INTO arcs (Shape) VALUES (x'47500001110F000001080000000300000000000000000000000000000000000000"
      L"000000000000F03F000000000000F03F00000000000000400000000000000000')"));
  const auto degrees = create<IQueryFilter>(CLSID_QueryFilter);
  ASSERT_OK(degrees->putref_OutputSpatialReference(L"Shape", spatialReferenceOf(4326).get()));
  EXPECT_NE(featuresOf(query<ITable>(arcs).get()).find("[1.0,1.0]"), std::string::npos);
  EXPECT_NE(featuresOf(query<ITable>(arcs).get(), degrees.get()).find("LineString"), std::string::npos);
}

// What lies within another polygon is no hole of it unless the text says so.
TEST_F(JsonFeatures, HaveTheHolesThatTheTextSays) {
  const auto fields = makeFields({shapeField(qiroGeometryPolygon)});
  const std::string outer = "[[0.0,0.0],[0.0,9.0],[9.0,9.0],[0.0,0.0]]",
                    inner = "[[1.0,3.0],[2.0,6.0],[3.0,6.0],[1.0,3.0]]";
  for (const std::string& coordinates :
       {"[[" + outer + "],[" + inner + "]]", "[" + outer + "," + inner + "]"}) {
    const std::string type = coordinates.starts_with("[[[[") ? "MultiPolygon" : "Polygon";
    const std::string geometry = R"({"type":")" + type + R"(","coordinates":)" + coordinates + "}";
    const std::string read = after(*fields, R"([{"type":"Feature","geometry":)" + geometry + "}]");
    EXPECT_NE(read.find(coordinates), std::string::npos) << read;
    const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
    const auto written = create<IJSONObject>(CLSID_JSONObject);
    ComPtr<IGeometry> shape;
    ASSERT_OK(converter->ReadGeometry(parseJson(geometry, "geometry").get(), shape.out()));
    ASSERT_OK(converter->WriteGeometry(shape.get(), VARIANT_FALSE, written.get()));
    EXPECT_NE(jsonText(*written).find(coordinates), std::string::npos) << jsonText(*written);
  }
}

// Some services send the parts of a polygon as if they were its holes.
TEST_F(JsonFeatures, HavePartsForRingsOutsideOfTheFirst) {
  const auto fields = makeFields({shapeField(qiroGeometryPolygon)});
  const std::string island = "[[0.0,0.0],[0.0,9.0],[9.0,9.0],[0.0,0.0]]",
                    lake = "[[1.0,3.0],[2.0,6.0],[3.0,6.0],[1.0,3.0]]",
                    other = "[[20.0,0.0],[20.0,9.0],[29.0,9.0],[20.0,0.0]]";
  const std::string geometry =
      R"({"type":"Polygon","coordinates":[)" + island + "," + other + "," + lake + "]}";
  const std::string parted = "[[" + island + "," + lake + "],[" + other + "]]";
  EXPECT_NE(after(*fields, R"([{"type":"Feature","geometry":)" + geometry + "}]").find(parted),
            std::string::npos);
  const auto written = create<IJSONObject>(CLSID_JSONObject);
  writeShape(readShape(*parseJson(geometry, "geometry")), *written);
  EXPECT_NE(jsonText(*written).find(parted), std::string::npos) << jsonText(*written);
}

TEST_F(JsonFeatures, OfStrangersAreReadWithCare) {
  // Services send nothing also where they say that a column has a value in each row.
  const auto fields = makeFields({makeField(L"n", qiroFieldTypeInteger, 0, false),
                                  makeField(L"t", qiroFieldTypeString), shapeField(qiroGeometryPoint)});
  const std::string point = R"("geometry":{"type":"Point","coordinates":[1,2]})";
  const struct {
    std::string json;
    const char* found;
  } cases[] = {
      {"[]", "[]"},
      {R"([{"properties":{"other":{"n":9},"n":1.0,"t":5,"list":[{"n":8}]},)" + point + "}]",
       R"("n":1,"t":"5")"},
      {R"([{"properties":{"t":[1,-0.5,{"a \"b\"":null,"coordinates":[[3, 4],5]},true,[],{}],"n":2},)" +
           point + "}]",
       R"("n":2,"t":"[1,-0.5,{\"a \\\"b\\\"\":null,\"coordinates\":[[3,4],5]},true,[],{}]")"},
      {R"([{"properties":{"t":{"coordinates":[[1,2],"ü"]}},)" + point + "}]",
       R"("t":"{\"coordinates\":[[1,2],\"ü\"]}")"},
      {R"([{"properties":{"n":[1]}}])", "refused: The field 'n' of a feature: "},
      {R"([{"geometry":{"type":"Point","coordinates":[[1,2],"a"]}}])", "refused: The coordinates"},
      {R"([{"geometry":{"coordinates":[1,2,3],"bbox":[0,0],"type":"Point"}}])", R"([1.0,2.0])"},
      {R"([{"geometry":{"type":"Point","coordinates":[]}}])", R"("coordinates":[]})"},
      {R"([{"geometry":{"type":"Point","coordinates":[null,null]}}])", R"("coordinates":[]})"},
      {R"([{"geometry":null,"properties":{}}])", R"("geometry":null)"},
      {R"([{"properties":{"n":4000000000}}])",
       "refused: The field 'n' of a feature: the number is too large."},
      {R"([{"properties":{"n":"x"}}])", "refused: The field 'n' of a feature: "},
      {R"([{"properties":{"n":1.5}}])", "refused: The field 'n' of a feature: '1.5' is no whole number."},
      {R"([{"properties":{"n":1}},null])", "refused: Among the features is something that is none."},
      {R"([[{"properties":{"n":1}}]])", "refused: Among the features is something that is none."},
      {R"([{"geometry":{"type":"Point","coordinates":[1]}}])", "refused: The coordinates"},
      {R"([{"geometry":{"type":"Point","coordinates":[[1,2],[3]]}}])", "refused: The coordinates"},
      {R"([{"geometry":{"type":"Point","coordinates":[[1,2],[3,4]]}}])", "refused: The coordinates"},
      {R"([{"geometry":{"type":"Point","coordinates":["",9]}}])", "refused: The coordinates"},
      {R"([{"geometry":{"type":"LineString","coordinates":[[1,2],[3,4]]}}])",
       "refused: A feature has a geometry of"},
      {R"([{"geometry":{"type":"Circle","coordinates":[1,2]}}])",
       "refused: A feature has a geometry of the unknown"},
      {R"([{"attributes":{"n":1}}])", "refused: A feature has neither properties nor a geometry."},
      {R"([{"attributes":{"n":1},"geometry":{"x":1,"y":2}}])",
       "refused: A feature has a geometry of no kind."},
      {R"([{"id":7,"properties":{"N":3}},{"id":8,"properties":{"N":4}}])", R"("n":4)"},
      {R"([{"properties":{"n":1}},{])", "refused: The text is no JSON"},
      {std::string(100000, '[') + std::string(100000, ']'), "refused: Among the features"},
      {R"([{"geometry":{"type":"Point","coordinates":)" + std::string(100000, '[') + "1" +
           std::string(100000, ']') + "}}]",
       "refused: The coordinates"},
  };
  for (const auto& each : cases)
    EXPECT_NE(after(*fields, each.json).find(each.found), std::string::npos)
        << each.json << " gives " << after(*fields, each.json);
}

// Services have codes of their own, beside which they may tell the register's.
TEST_F(JsonFeatures, LieWhereTheirServiceSays) {
  const struct {
    const char *json, *name;
  } cases[] = {
      {R"({"wkid":25832})", "ETRS89 / UTM zone 32N"},
      {R"({"wkid":102039,"latestWkid":5070})", "NAD83 / Conus Albers"},
      {R"({"wkid":102003})", "USA_Contiguous_Albers_Equal_Area_Conic"},
      {R"({"wkid":999999})", ""},
  };
  for (const auto& each : cases) {
    ComPtr<ISpatialReference> reference, again;
    BString name;
    const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
    const HRESULT read = converter->ReadSpatialReference(parseJson(each.json).get(), reference.out());
    EXPECT_EQ(SUCCEEDED(read), *each.name != 0) << each.json;
    if (FAILED(read)) continue;
    reference->get_Name(name.out());
    EXPECT_EQ(narrow(name.view()), each.name);
    const auto written = create<IJSONObject>(CLSID_JSONObject);
    EXPECT_OK(converter->WriteSpatialReference(reference.get(), written.get()));
    EXPECT_OK(converter->ReadSpatialReference(written.get(), again.out())) << jsonText(*written);
    EXPECT_TRUE(isSameSystem(reference.get(), again.get())) << jsonText(*written);
  }
}

// One shape with z is enough for a table that keeps z.
TEST_F(JsonFeatures, TellWhatAnyOfTheirShapesHas) {
  const std::string flat = R"({"geometry":{"type":"Point","coordinates":[1, 2]}},{"geometry":null})";
  const auto found = [&](const std::string& other) {
    const PlaceValues values = placeValuesIn(*arrayOf("[" + flat + "," + other + "," + flat + "]"));
    return std::string(values.z ? "z" : "") + (values.m ? "m" : "");
  };
  EXPECT_EQ(found(flat), "");
  EXPECT_EQ(found(R"({"geometry":{"coordinates":[ [[1,2,3],[4,5,6]]],"type":"Polygon"}})"), "z");
  EXPECT_EQ(found(R"({"geometry":{"type":"LineString","coordinates":[[1,2,3]],"hasM":true}})"), "m");
  EXPECT_EQ(found(R"({"geometry":{"type":"Point","coordinates":[1,2,3,4]}})"), "zm");
  EXPECT_EQ(found(R"({"properties":{"hasM":true,"coordinates":[1,2,3]},"geometry":null})"), "");
}

}  // namespace
}  // namespace qiro::test
