// Layers of services that do not send what they are asked for: the rows that are asked for arrive, or an
// error names the service.
#include <gtest/gtest.h>

#include "qiro/server/featurecollections.h"
#include "qiro/server/hostedinputlayer.h"
#include "tests/support/geodatabase.h"
#include "tests/support/loopbackserver.h"

namespace qiro::test {
namespace {

std::string listOf(const std::vector<std::string>& parts) {
  std::string list;
  for (const std::string& part : parts) list += (list.empty() ? "" : ",") + part;
  return "[" + list + "]";
}
// Takes the list as raw JSON, so that a test can also send texts, fractions or null as ids.
LoopbackAnswer ids(const std::string& list) { return {.body = R"({"objectIds":[)" + list + "]}"}; }
LoopbackAnswer count(int rows) { return {.body = R"({"count":)" + std::to_string(rows) + "}"}; }
// A row has its id as its value, and a later one of the same id another.
LoopbackAnswer rows(const std::vector<std::string>& ids) {
  std::vector<std::string> features;
  for (const std::string& id : ids) {
    // The value is the id and the place in this answer, so rows({"3", "2", "1"}) gives 3/0, 2/1
    // and 1/2 and shows which copy of a row was taken. The property is written N while the layer's
    // field is n, so the two have to match without regard to case.
    features.push_back(R"({"id":)" + id + R"(,"properties":{"id":)" + id + R"(,"N":")" + id + "/" +
                       std::to_string(features.size()) + R"("}})");
  }
  return {.body = R"({"objectIdFieldName":"id","features":)" + listOf(features) + "}"};
}

class HostedDownloads : public ::testing::Test {
 protected:
  // The values of all rows, or why there are none.
  std::string read(const std::vector<LoopbackAnswer>& answers, const std::string& moreFields = "") {
    // Each read gets a path of its own, so that its layer and answers do not mix with those of an
    // earlier read in the same test.
    const std::string path = "/rest/services/N" + std::to_string(++layers) + "/FeatureServer/0";
    service.answer(path, {.body = R"({"name":"St. Mary","maxRecordCount":3,"objectIdField":"id","fields":[)"
                                  R"({"name":"id","type":"qiroFieldTypeOID"},)"
                                  R"({"name":"n","type":"qiroFieldTypeString"})" +
                                  moreFields + "]}"});
    // Queries are answered in the order they come in, so a case lists the ids first, then the
    // rows, and last a count where one is asked for.
    service.answerInTurn(path + "/query", answers);
    url = narrow(service.url(L"")) + path;
    const auto layer = make<HostedGPUtil::HostedGPInputLayer>();
    ComPtr<IRecordSet> records;
    ComPtr<ITable> table;
    EXPECT_OK(layer->Initialize(service.url(L"").append(path.begin(), path.end()).c_str(), nullptr, nullptr));
    // A failure becomes a text too, so that both tables of cases can compare strings. It joins the
    // pending error and the layer's own message for the portal.
    if (FAILED(layer->GetRecordSet(nullptr, records.out()))) {
      BString message;
      layer->GetPortalErrorMessage(message.out());
      return "refused: " + pendingError() + (message.IsEmpty() ? "" : " " + narrow(message.view()));
    }
    EXPECT_OK(records->get_Table(table.out()));
    return valuesOf(table.get(), L"n");
  }

  LoopbackServer service;
  std::string url;
  int layers = 0;
};

TEST_F(HostedDownloads, HaveTheRowsThatWereAskedFor) {
  // Rows come out by id, and those nobody asked for are dropped. If a row is missing, it is asked
  // for again: in the third case 2 comes from the last answer. A count of 0 then tells that the
  // row is gone, which is no error. The service allows 3 rows at a time, so four ids take two
  // batches; the 3 that comes again in the second does not replace 3/0. The id 3000000000 is above
  // 2147483647, the largest 32-bit integer.
  const struct {
    const char* what;
    std::vector<LoopbackAnswer> answers;
    std::string found;
  } cases[] = {
      {"others, too", {ids("1,2"), rows({"3", "2", "1"})}, "1/2 2/1"},
      {"an id twice", {ids("1,2,2"), rows({"1", "2"})}, "1/0 2/1"},
      {"others instead", {ids("1,2"), rows({"1", "3"}), rows({"1"}), rows({"2"})}, "1/0 2/0"},
      {"deleted meanwhile", {ids("1,2"), rows({"1"}), rows({"1"}), rows({}), count(0)}, "1/0"},
      {"in batches", {ids("1,2,3,4"), rows({"3", "9", "1", "2"}), rows({"3", "4"})}, "1/2 2/3 3/0 4/1"},
      {"larger than ids here", {ids("3000000000"), rows({"3000000000"})}, "3000000000/0"},
      {"as texts", {ids(R"("7",8.0)"), rows({"7", "8"})}, "7/0 8/1"},
  };
  for (const auto& each : cases) EXPECT_EQ(read(each.answers), each.found) << each.what;
}

TEST_F(HostedDownloads, SayWhatTheServiceDoesWrong) {
  // The first case differs from the deleted row above by its count: 1 means that the row still
  // exists, so leaving it out would lose data. An id of 1.5 is refused, whereas 8.0 and "7" pass
  // above as whole numbers.
  const struct {
    std::vector<LoopbackAnswer> answers;
    const char* words;
  } cases[] = {
      {{ids("1,2"), rows({"1"}), rows({"1"}), rows({"5"}), count(1)}, "does not send 1 of its rows"},
      {{ids("1,2"), {.body = R"({"features":[{"properties":{"n":"a"}}]})"}}, "A feature has no id."},
      {{ids("1,2"), rows({"1", "2", "2"})}, "Two features have the id 2."},
      {{ids("1,2,3,4"), rows({"1", "1"})}, "Two features have the id 1."},  // in batches
      {{ids(R"("a")")}, "the id 'a', which is no whole number"},
      {{ids("1.5")}, "which is no whole number"},
      {{ids("null")}, "which is no whole number"},
      {{{.body = R"({"objectIds":{}})"}}, "Failed to get ID's"},
  };
  for (const auto& each : cases) {
    const std::string found = read(each.answers);
    EXPECT_TRUE(found.starts_with("refused: ")) << found;
    EXPECT_NE(found.find(each.words), std::string::npos) << found;
    // Whatever went wrong, the message has to name the layer's address, which read() left in url.
    EXPECT_NE(found.find(url), std::string::npos) << found;
  }
  std::string fields;
  // With the two fields that each layer has, this makes 5002, well above the 2000 that the message
  // allows.
  for (int i = 0; i < 5000; ++i)
    fields += R"(,{"name":"f)" + std::to_string(i) + R"(","type":"qiroFieldTypeDouble"})";
  EXPECT_NE(read({ids("1"), rows({"1"})}, fields).find("can have 2000 fields at most"), std::string::npos);
}

TEST_F(HostedDownloads, EndWithTooManyIds) {
  std::string many = "1";
  // The list runs from 1 to 100001. No answer with rows is prepared, since the list alone has to
  // be enough for the refusal.
  for (int i = 2; i <= 100001; ++i) many += "," + std::to_string(i);
  EXPECT_NE(read({ids(many)}).find("exceeds the limit"), std::string::npos);
}

// A bow tie of two triangles.
TEST(FeatureCollections, MendPolygonsThatCrossThemselves) {
  const auto collection = parseJson(
      R"({"objectIdField":"id","geometryType":"qiroGeometryPolygon","extent":{"spatialReference":{"wkid":4326}},)"
      R"("fields":[{"name":"id","type":"qiroFieldTypeOID"}],"features":[{"id":1,"properties":{"id":1},)"
      R"("geometry":{"type":"Polygon","coordinates":[[[0,0],[4,4],[4,0],[0,4],[0,0]]]}}]})");
  BString type;
  ComPtr<IPropertySet> changed;
  ComPtr<IRecordSet> records;
  ComPtr<ITable> table;
  ASSERT_OK(HostedGPUtil::GetFeatureCollectionRecordSet(collection.get(), type.out(), changed.out(),
                                                        records.out()));
  ASSERT_OK(records->get_Table(table.out()));
  ComPtr<IFeature> feature;
  ComPtr<IGeometry> shape;
  double area = 0;
  // The row is found under 1, the id it has in the collection.
  ASSERT_OK(query<IFeatureClass>(table)->GetFeature(1, feature.out()));
  ASSERT_OK(feature->get_Shape(shape.out()));
  query<IArea>(shape)->get_Area(&area);
  // The ring crosses itself at (2, 2). Each triangle has a base of 4 and a height of 2, so an area
  // of 4, together 8. Unmended, the two run in opposite directions and their signed areas would
  // cancel out to 0.
  EXPECT_NEAR(area, 8, 1e-9);
}

TEST(FeatureCollections, SayWhichIdTwoRowsHave) {
  ComPtr<IRecordSet> records;
  ComPtr<IPropertySet> changed;
  BString type;
  const auto collection = parseJson(R"({"fields":[{"name":"id","type":"qiroFieldTypeOID"}],"features":[)"
                                    R"({"id":7,"properties":{}},{"id":7,"properties":{}}]})");
  // A failed HRESULT is negative. The collection is read directly here, with no service involved,
  // and the doubled id still has to be named.
  EXPECT_LT(
      HostedGPUtil::GetFeatureCollectionRecordSet(collection.get(), type.out(), changed.out(), records.out()),
      0);
  EXPECT_NE(pendingError().find("Two features have the id 7."), std::string::npos);
}

}  // namespace
}  // namespace qiro::test
