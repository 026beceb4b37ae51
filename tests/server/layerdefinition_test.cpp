// Tables told as hosted layers, and read back from what portals tell.
#include "src/server/hosted/layerdefinition.h"

#include <gtest/gtest.h>

#include <array>
#include <cmath>
#include <cstdio>

#include "platform/server/jsongeometry.h"
#include "qiro/server/layerdefinitions.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {
namespace {

std::string textOf(const ComPtr<IJSONObject>& json) { return json ? jsonText(*json) : "none"; }

// What Python makes of a text of JSON, called `j` in the expression.
std::string askPython(const TemporaryFolder& folder, const std::string& json, const std::string& expression) {
  const std::string file = (folder.path() / "python.json").string();
  std::FILE* const written = std::fopen(file.c_str(), "w");
  std::fputs(json.c_str(), written);
  std::fclose(written);
  std::FILE* const answer = ::popen(
      ("python3 -c 'import json,base64; j=json.load(open(\"" + file + "\")); print(" + expression + ")'")
          .c_str(),
      "r");
  std::array<char, 500> text{};
  const std::size_t size = std::fread(text.data(), 1, text.size(), answer);
  ::pclose(answer);
  return std::string(text.data(), size ? size - 1 : 0);
}

class LayerDefinitions : public OfEveryKind<Geodatabase> {
 protected:
  static ComPtr<IJSONObject> definitionOf(const ComPtr<ITable>& table) {
    ComPtr<IJSONObject> layer;
    EXPECT_OK(WriteLayerDefinitionJson(table.get(), layer.out()));
    return layer;
  }
};
INSTANTIATE_FOR_KINDS(LayerDefinitions);

TEST_P(LayerDefinitions, TellShapesAndStorage) {
  const auto points = createPoints(L"points", 3);
  const auto layer = definitionOf(points);
  const std::string text = textOf(layer);
  BString name;
  query<IDataset>(points)->get_Name(name.out());
  EXPECT_EQ(
      askPython(folder, text, "*j"),
      "adminLayerInfo geometryType extent hasM hasZ type minScale maxScale allowGeometryUpdates displayField "
      "description copyrightText defaultVisibility relationships isDataVersioned "
      "supportsRollbackOnFailureParameter supportsAdvancedQueries hasAttachments htmlPopupType typeIdField "
      "types "
      "templates supportedQueryFormats hasStaticData capabilities indexes");
  const std::string reference =
      onServer ? "4326" : askPython(folder, text, "j[\"adminLayerInfo\"][\"tableExtent\"][\"pldsrid\"]");
  EXPECT_EQ(
      textOf(objectIn(layer.get(), L"adminLayerInfo")),
      "{\"tableName\":\"" + narrow(name.view()) +
          "\",\"geometryField\":{\"name\":\"Shape\"},\"tableExtent\":{\"xmin\":0.0,\"ymin\":0.0,\"xmax\":2.0,"
          "\"ymax\":2.0,\"spatialReference\":{\"wkid\":4326},\"pldsrid\":" +
          reference + "}}");
  EXPECT_EQ(textIn(layer.get(), L"geometryType"), L"qiroGeometryPoint");
  EXPECT_TRUE(arrayIn(layer.get(), L"indexes"));

  // An empty class has no extent, which JSON cannot say with numbers.
  const auto empty = definitionOf(createPoints(L"empty", 0));
  EXPECT_EQ(askPython(folder, textOf(empty), "j[\"extent\"][\"xmin\"]"), "None");
}

TEST_P(LayerDefinitions, TellTablesAndFields) {
  const auto table = createTable(L"people", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                                        makeField(L"NAME", qiroFieldTypeString, 30),
                                                        makeField(L"BORN", qiroFieldTypeDate)}));
  const auto layer = definitionOf(table);
  EXPECT_EQ(textIn(layer.get(), L"type"), L"table");
  for (const wchar_t* const none : {L"geometryType", L"extent", L"hasZ", L"minScale"})
    EXPECT_FALSE(hasMember(layer.get(), none));

  const auto aliases = create<IPropertySet>(CLSID_PropertySet);
  aliases->SetProperty(L"NAME", Variant(L"Full \"name\""));
  ComPtr<IJSONArray> fields;
  ASSERT_OK(WriteFieldsJson(table.get(), aliases.get(), fields.out()));
  const auto second = objectsIn(fields.get()).at(1);
  EXPECT_EQ(textOf(second),
            R"({"name":"NAME","type":"qiroFieldTypeString","alias":"Full \"name\"","editable":true,)"
            R"("nullable":true,"length":30})");
  ASSERT_OK(WriteFieldsJson(createPoints(L"points", 0).get(), nullptr, fields.out()));
  for (const auto& field : objectsIn(fields.get()))
    EXPECT_NE(textIn(field.get(), L"type"), L"qiroFieldTypeGeometry");

  // What is told is read again as it was.
  layer->AddArray(L"fields", fields.get());
  layer->AddText(L"objectIdField", L"OBJECTID");
  ComPtr<IFields> read;
  ComPtr<IField> objectId, shape;
  ASSERT_OK(HostedGPUtil::GetFieldsFromLayerDef(layer.get(), read.out(), objectId.out(), shape.out()));
  EXPECT_TRUE(objectId && !shape);
}

TEST(DrawingInfo, IsWhatMapsDraw) {
  const TemporaryFolder folder;
  ComPtr<IJSONObject> info;
  ASSERT_OK(WriteDefaultDrawingInfo(qiroGeometryPoint, info.out()));
  EXPECT_EQ(
      askPython(folder, textOf(info),
                "*(len(x) for x in [base64.b64decode(j[\"renderer\"][\"symbol\"][\"imageData\"])]), *j"),
      "2084 renderer");
  ASSERT_OK(WriteDefaultDrawingInfo(qiroGeometryPolyline, info.out()));
  EXPECT_EQ(textOf(info), R"({"transparency":0,"labelingInfo":null,"renderer":{"type":"simple","symbol":)"
                          R"({"type":"qiroSLS","style":"qiroSLSSolid","color":[115,76,0,255],"width":1}}})");
  EXPECT_EQ(WriteDefaultDrawingInfo(qiroGeometryEnvelope, info.out()), E_FAIL);
}

std::string readFields(const char* json) {
  ComPtr<IFields> fields;
  ComPtr<IField> objectId, shape;
  const HRESULT result =
      HostedGPUtil::GetFieldsFromLayerDef(parseJson(json).get(), fields.out(), objectId.out(), shape.out());
  if (FAILED(result)) return pendingError();
  std::string text;
  for (const auto& field : {objectId, shape}) {
    BString name;
    if (field) field->get_Name(name.out());
    text += narrow(name.view()) + "|";
  }
  ComPtr<IGeometryDef> geometry;
  VARIANT_BOOL hasZ = VARIANT_FALSE;
  if (shape) shape->get_GeometryDef(geometry.out());
  if (geometry) geometry->get_HasZ(&hasZ);
  return text + (hasZ ? "z" : "");
}

TEST(LayerFields, AreReadAsServicesTellThem) {
  const std::string name = "Missing or invalid layer definition property ";
  const struct {
    const char* json;
    std::string found;
  } cases[] = {
      {R"({"fields": [{"name": "ID", "type": "qiroFieldTypeInteger"}], "objectIdField": "id"})", "ID||"},
      {R"({"fields": [{"name": "ID", "type": "qiroFieldTypeOID"}], "geometryType": "qiroGeometryPoint", "hasZ": true,
           "extent": {"spatialReference": {"wkid": 4326}}})",
       "ID|shape|z"},
      {R"({"fields": [{"name": "G", "type": "qiroFieldTypeGeometry"}], "geometryType": "qiroGeometryPoint",
           "spatialReference": {"wkid": 4326}})",
       "|G|"},
      {R"({"fields": [{"name": "ID", "type": "qiroFieldTypeOID"}], "geometryType": null, "extent": null})",
       "ID||"},
      {R"({"fields": [{"name": "ID", "type": "qiroFieldTypeSmallInteger"}], "objectIdFieldName": null,
           "objectIdField": "ID", "geometryType": "qiroGeometryPoint", "spatialReference": null,
           "extent": {"spatialReference": {"wkid": 4326}}})",
       "ID|shape|"},
      {R"({"fields": 5})", name + "fields."},
      {R"({"fields": [{"name": "ID", "type": "number"}]})", name + "fields."},
      {R"({"fields": [], "geometryType": "qiroGeometryNull"})", name + "geometryType."},
      {R"({"fields": [], "geometryType": "round"})", name + "geometryType."},
      {R"({"fields": [], "geometryType": "qiroGeometryPoint"})", name + "extent."},
      {R"({"fields": [], "geometryType": "qiroGeometryPoint", "extent": {}})", name + "spatialReference."},
      {R"({"fields": [], "geometryType": "qiroGeometryPoint", "spatialReference": {"wkid": -5}})",
       name + "spatialReference."},
  };
  for (const auto& [json, found] : cases) EXPECT_EQ(readFields(json), found) << json;

  const auto records = parseJson(R"({"fields": [1], "name": ""})");
  HostedGPUtil::GetRecSetSpecificPropsFromDef(
      parseJson(R"({"fields": [], "name": "Roads", "hasM": false, "x": 1})").get(), records.get());
  EXPECT_EQ(textOf(records), R"({"fields":[1],"name":"Roads","hasM":false})");
}

class FeatureCounts : public Geodatabase {};

TEST_F(FeatureCounts, CountWhatIsAskedFor) {
  const auto points = createPoints(L"points", 10);
  const auto count = [&](const wchar_t* clause, const char* geometry) {
    std::int32_t rows = -1;
    const auto area = geometry ? parseJson(geometry) : nullptr;
    return SUCCEEDED(HostedGPUtil::GetFeatureCount(points.get(), BString(clause), area.get(), &rows)) ? rows
                                                                                                      : -2;
  };
  const char* const box =
      R"({"xmin": 2.5, "ymin": 0, "xmax": 7, "ymax": 9, "spatialReference": {"wkid": 4326}})";
  EXPECT_EQ(count(L"", nullptr), 10);
  EXPECT_EQ(count(L"NUM > 5", nullptr), 4);
  EXPECT_EQ(count(L"", box), 5);
  EXPECT_EQ(count(L"NUM > 5", box), 2);
  EXPECT_EQ(count(L"", R"({"type": "Polygon", "coordinates": [[[0,0],[0,3],[3,3],[3,0],[0,0]]]})"), 4);
  for (const char* const none : {"{}", R"({"xmin": 1})", R"({"type": "Polygon", "coordinates": [1]})"})
    EXPECT_EQ(count(L"", none), -2) << none;
}

TEST(JsonGeometry, ComesBackAsItWas) {
  const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
  for (
      const char* const json : {
          R"({"type":"Point","coordinates":[1.5,2.0]})",
          R"({"type":"Point","coordinates":[]})",
          R"({"type":"MultiPoint","coordinates":[[1.0,2.0,3.0],[4.0,5.0,6.0]]})",
          R"({"type":"LineString","coordinates":[[1.0,2.0,7.0],[4.0,5.0,8.0]],"hasM":true})",
          R"({"type":"MultiLineString","coordinates":[[[1.0,2.0,3.0,4.0],[4.0,5.0,6.0,7.0]],[[0.0,0.0,0.0,0.0],[1.0,1.0,1.0,1.0]]],"hasM":true})",
          R"({"type":"MultiPolygon","coordinates":[[[[0.0,0.0],[0.0,9.0],[9.0,9.0],[9.0,0.0],[0.0,0.0]],[[1.0,1.0],[2.0,1.0],[2.0,2.0],[1.0,1.0]]],[[[20.0,0.0],[20.0,1.0],[21.0,0.0],[20.0,0.0]]]]})",
      }) {
    ComPtr<IGeometry> geometry;
    const auto written = create<IJSONObject>(CLSID_JSONObject);
    ASSERT_OK(converter->ReadGeometry(parseJson(json).get(), geometry.out()));
    ASSERT_OK(converter->WriteGeometry(geometry.get(), VARIANT_FALSE, written.get()));
    EXPECT_EQ(textOf(written), json);
  }
}

}  // namespace
}  // namespace qiro::test
