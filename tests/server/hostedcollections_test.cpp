// Outputs whose rows come back inside the answer, and are read from there again.
#include <gtest/gtest.h>

#include <fstream>

#include "platform/geometry/geometry.h"
#include "platform/os/utf8.h"
#include "qiro/server/featurecollections.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

class HostedCollections : public Geodatabase {
 protected:
  // The answer for these outputs: {"catalogPath": …, "position": …, …}.
  ComPtr<IJSONObject> collect(const std::string& layers, const wchar_t* reference = L"") {
    // Each call has a run of its own, so no state passes from one answer to the next. The layers
    // text is one or more objects from layer(), joined by commas.
    HostedGPUtil::HostedGPFeatureOutput run;
    ComPtr<IJSONObject> output;
    const auto script = parseJson("{\"layers\":[" + layers + "]}");
    const HRESULT done =
        run.GetFeatureOutputJson(parseJson("{}").get(), script.get(), reference, output.out());
    // There is an answer exactly when the call returns S_OK, so the tests can take a null pointer
    // for a failure.
    EXPECT_EQ(output != nullptr, done == S_OK);
    return output;
  }
  // Further members go in right before the closing brace, so more has to begin with a comma. The
  // path is quoted as JSON because it may hold characters that need escaping.
  std::string layer(const std::wstring& table, const std::string& more = "") {
    return R"({"position": 1, "catalogPath": )" + toUtf8(quotedJson(path(table))) + more + "}";
  }
  static ComPtr<IJSONObject> first(const ComPtr<IJSONObject>& output) {
    return objectIn(objectsIn(arrayIn(output.get(), L"layers").get()).at(0).get(), L"output");
  }
  static ComPtr<ITable> read(const ComPtr<IJSONObject>& layer) {
    ComPtr<IJSONObject> flat;
    ComPtr<IRecordSet> records;
    ComPtr<IPropertySet> changed;
    ComPtr<ITable> table;
    BString type;
    // The way back takes two steps: the nested layer with its layerDefinition and featureSet is
    // first turned into a flat collection, and only that can be read as a record set.
    EXPECT_OK(HostedGPUtil::FeatureCollectionFromULVOFormat(layer.get(), flat.out()));
    EXPECT_OK(
        HostedGPUtil::GetFeatureCollectionRecordSet(flat.get(), type.out(), changed.out(), records.out()));
    EXPECT_OK(records->get_Table(table.out()));
    return table;
  }
  // Lists the names by index, so the expectations fix the order of the members as well as their
  // presence. Null gives an empty text.
  static std::string membersOf(IJSONObject* json) {
    std::string names;
    std::int32_t members = 0;
    if (json) json->get_Count(&members);
    for (std::int32_t i = 0; i < members; ++i) {
      BString name;
      Variant value;
      json->GetMember(i, name.out(), value.out());
      names += (i ? " " : "") + narrow(name.view());
    }
    return names;
  }
};

TEST_F(HostedCollections, HoldTheRowsAndHowTheyAreShown) {
  createPoints(L"points", 3);
  // The 5 in the alias list is no object and has to be passed over without spoiling the entry
  // before it. Of the other properties, popupInfo ends up beside layerDefinition and relationships
  // inside it.
  const auto answer =
      collect(layer(L"points", R"(, "properties": {"popupInfo": {"title": "x"}, "relationships": [], )"
                               R"("alias": [{"name": "NAME", "alias": "The \"name\""}, 5]})"));
  const auto one = first(answer);
  const auto definition = objectIn(one.get(), L"layerDefinition");
  EXPECT_EQ(membersOf(one.get()), "featureSet layerDefinition popupInfo");
  EXPECT_EQ(membersOf(objectIn(one.get(), L"featureSet").get()), "features geometryType spatialReference");
  EXPECT_EQ(membersOf(definition.get()),
            "geometryType spatialReference objectIdField type fields drawingInfo id relationships");
  EXPECT_EQ(textIn(definition.get(), L"type"), L"Feature Layer");
  const auto fields = objectsIn(arrayIn(definition.get(), L"fields").get());
  ASSERT_EQ(fields.size(), 3u);
  EXPECT_EQ(textIn(fields[2].get(), L"alias"), L"The \"name\"");
  EXPECT_EQ(valuesOf(read(one).get(), L"NAME"), "p0 p1 p2");

  // Other programs read the rows.
  const std::string file = (folder.path() / "rows.geojson").string();
  // The stream is a temporary, so the file is closed and complete at the end of this statement,
  // before ogrinfo opens it.
  std::ofstream(file) << R"({"type": "FeatureCollection", "features": )"
                      << jsonText(*arrayIn(objectIn(one.get(), L"featureSet").get(), L"features")) << "}";
  std::string found;
  // Keeps the line of the feature with id 2 and the nine after it. Ids start at 1 and names at p0,
  // so this is p1 at (1 1).
  std::FILE* const pipe =
      popen(("ogrinfo -ro -al -q '" + file + "' | grep -A9 'OGRFeature(rows):2$'").c_str(), "r");
  // An int, because a char could not tell EOF from a byte of the output. If ogrinfo cannot be run,
  // found stays empty of features and both expectations fail.
  for (int c; (c = std::fgetc(pipe)) != EOF;) found += static_cast<char>(c);
  pclose(pipe);
  EXPECT_NE(found.find("NAME (String) = p1"), std::string::npos) << found;
  EXPECT_NE(found.find("POINT (1 1)"), std::string::npos) << found;
}

TEST_F(HostedCollections, ComeInTheSystemThatIsAskedFor) {
  createPoints(L"points", 2);
  const auto projected = first(collect(layer(L"points"), LR"({"wkid": 3857})"));
  EXPECT_EQ(jsonText(*objectIn(objectIn(projected.get(), L"featureSet").get(), L"spatialReference")),
            R"({"wkid":3857})");
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  ComPtr<IGeometry> shape;
  ASSERT_OK(query<IFeatureClass>(read(projected))
                ->Search(where(L"OBJECTID = 2").get(), VARIANT_TRUE, cursor.out()));
  ASSERT_OK(cursor->NextFeature(feature.out()));
  ASSERT_OK(feature->get_Shape(shape.out()));
  // The second point lies at 1 degree east, which in 3857 is 6378137 * pi / 180 = 111319.4908
  // metres.
  EXPECT_NEAR(shapeOf(shape.get())->xy[0].X, 111319.4908, 1e-3);
  EXPECT_EQ(collect(layer(L"points"), L"no reference"), nullptr);
  EXPECT_EQ(collect(layer(L"nothing")), nullptr);
  // One missing table spoils the whole answer, even though the other layer could be read.
  EXPECT_EQ(collect(layer(L"points") + "," + layer(L"nothing")), nullptr);
}

// Nobody has said where the shapes lie.
TEST_F(HostedCollections, NeedNoCoordinateSystem) {
  const auto shape = shapeField(qiroGeometryPoint);
  ComPtr<IGeometryDef> definition;
  ComPtr<IFeatureClass> made;
  shape->get_GeometryDef(definition.out());
  // The reference is changed in the definition first, and the definition is then set on the field,
  // so the class is created with it.
  ASSERT_OK(query<IGeometryDefEdit>(definition)->putref_SpatialReference(unknownSpatialReference().get()));
  ASSERT_OK(query<IFieldEdit>(shape)->putref_GeometryDef(definition.get()));
  ASSERT_OK(features->CreateFeatureClass(L"plan", makeFields({shape}).get(), nullptr, nullptr, qiroFTSimple,
                                         L"SHAPE", L"", made.out()));
  ComPtr<IRow> row;
  ASSERT_OK(query<ITable>(made)->CreateRow(row.out()));
  ASSERT_OK(setValue(row.get(), L"SHAPE", pointAt(1, 2)));
  ASSERT_OK(row->Store());
  const auto plan = first(collect(layer(L"plan")));
  // An unknown system is written as wkid 0, and reading the layer back has to accept that without
  // losing the row.
  EXPECT_EQ(jsonText(*objectIn(objectIn(plan.get(), L"featureSet").get(), L"spatialReference")),
            R"({"wkid":0})");
  EXPECT_EQ(count(read(plan).get()), 1);
}

// Of long tables the rows with the lowest ids, wherever these begin.
TEST_F(HostedCollections, EndAtTenThousandRows) {
  const auto table = createTable(L"numbers", makeFields({makeField(L"N", qiroFieldTypeInteger)}));
  // Writes rows under ids chosen here, with N equal to the id, so that a query on N can tell which
  // rows have arrived.
  const auto fill = [&](int from, int to) {
    ComPtr<ICursor> rows;
    ComPtr<IRowBuffer> buffer;
    EXPECT_OK(query<ITableKeepIds>(table)->BeginKeepObjectIDs(L""));
    EXPECT_OK(table->Insert(VARIANT_TRUE, rows.out()));
    EXPECT_OK(table->CreateRowBuffer(buffer.out()));
    // One buffer serves for all rows, so id and value are both set anew before each insert.
    for (int id = from; id <= to; ++id) {
      EXPECT_OK(query<IRowBufferDirect>(buffer)->put_ObjectID(id));
      EXPECT_OK(setValue(buffer.get(), L"N", Variant(id)));
      EXPECT_OK(rows->InsertRow(buffer.get(), nullptr));
    }
    // Flushed while ids are still being kept, so that no waiting row is written after that has
    // ended.
    EXPECT_OK(rows->Flush());
    query<ITableKeepIds>(table)->EndKeepObjectIDs(L"");
  };
  const auto found = [&] {
    const auto rows = read(first(collect(layer(L"numbers"))));
    // The second number is 20000 plus the count of rows with N above 20000. If these run without
    // gaps from 20001, it is the highest id: 10000 such rows give 30000.
    return std::to_string(count(rows.get())) + " to " +
           std::to_string(20000 + count(rows.get(), where(L"N > 20000").get()));
  };
  int warnings = 0;
  // The writer holds the local counter by reference, so it has to be taken off again before the
  // test ends. The checks in between are EXPECT, which go on to that line even when they fail.
  ServerLogger::writeThrough([&](std::int32_t, std::int32_t, const std::wstring&) { ++warnings; });
  fill(20001, 30000);
  EXPECT_EQ(found(), "10000 to 30000");
  EXPECT_EQ(warnings, 0);
  // One row more makes 10001. The answer then holds 9999 rows, and one warning is logged.
  fill(30001, 30001);
  EXPECT_EQ(found(), "9999 to 29999");
  EXPECT_EQ(warnings, 1);
  ServerLogger::writeThrough({});
}

}  // namespace
}  // namespace qiro::test
