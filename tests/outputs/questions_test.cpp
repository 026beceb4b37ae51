// What tools ask about the names, the values and the shapes of their inputs.
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/datatype.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tables.h"
#include "qiro/outputs/derivedoutputs.h"
#include "qiro/outputs/inputshapes.h"
#include "qiro/outputs/tablefacts.h"
#include "tests/outputs/outputstest.h"

namespace qiro::test {
namespace {

// Adds a way to get a value that comes from a file rather than from a layer in memory, so that the
// questions have to read the layer back.
class Questions : public Outputs {
 protected:
  // A tool that is given the path of a layer file has such a value.
  ComPtr<IGPValue> inLayerFile(ILayer* layer) {
    ComPtr<IGPValue> value;
    // The file name is the same at each call, so a later layer replaces an earlier one; a value
    // should be used before the next is made.
    const std::wstring file = folder.file(L"shown.lyr");
    EXPECT_OK(saveLayerFile(layer, file.c_str()));
    EXPECT_OK(dataTypeByName(L"GPFeatureLayer")->CreateValue(file.c_str(), value.out()));
    return value;
  }
};

TEST_F(Questions, FindTheFieldBehindAShownName) {
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  // Each entry has the real name first and the shown one second. Both are qualified for OWNER,
  // which lets the test ask for the last part of either.
  info->AddField(L"PARCELS.AREA", L"Area", VARIANT_TRUE, 0);
  info->AddField(L"PARCELS.OWNER", L"people.Holder", VARIANT_TRUE, 0);
  ComPtr<IGPValue> layer;
  ASSERT_OK(dataTypeByName(L"GPFeatureLayer")->CreateValue(L"parcels", layer.out()));
  // Without this check a value of another kind would make the next line call through a null
  // pointer.
  ASSERT_TRUE(query<IGPFeatureLayer>(layer));
  ASSERT_OK(query<IGPFeatureLayer>(layer)->putref_FieldInfo(info.get()));
  // Case doesn't count, and the last part of a shown or a real name is enough: "holder" meets
  // people.Holder and gives PARCELS.OWNER. A name that fits no entry comes back as it was, like
  // "height", and so does "other.AREA", whose qualifier is not that of the field.
  const std::pair<const wchar_t*, const wchar_t*> names[] = {
      {L"AREA", L"PARCELS.AREA"},    {L"PARCELS.AREA", L"PARCELS.AREA"},
      {L"holder", L"PARCELS.OWNER"}, {L"owner", L"PARCELS.OWNER"},
      {L"height", L"height"},        {L"other.AREA", L"other.AREA"}};
  for (const auto& [shown, expected] : names) {
    BString found;
    GetTrueFieldname(layer.get(), shown, found.out());
    EXPECT_EQ(found, expected) << narrow(shown);
  }

  // One prefix before the name is accepted, whether it ends in a dot or, as in cover_id, in an
  // underscore. Two qualifiers, as in dbo.parcels.NAME, are not.
  EXPECT_TRUE(MatchesUnqualifiedFieldName(L"owner", L"PARCELS.OWNER"));
  EXPECT_TRUE(MatchesUnqualifiedFieldName(L"ID", L"cover_id"));
  EXPECT_FALSE(MatchesUnqualifiedFieldName(L"NAME", L"dbo.parcels.NAME"));
}

TEST_F(Questions, FindTheFieldsOfLayerFilesAndJoins) {
  const auto points = createPoints(L"points", 1);
  const auto info = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  // Saves the layer anew each time it is called, so every question sees the field info and the
  // joins that the layer has at that moment.
  const auto file = [&] { return inLayerFile(query<ILayer>(layer).get()); };
  const auto found = [&](const wchar_t* shown) {
    BString name;
    GetTrueFieldname(file().get(), shown, name.out());
    return narrow(name.view());
  };
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(points).get()));
  // The layer shows NUM as "Number", and this has to survive the way through the file for the next
  // question to find NUM.
  info->AddField(L"NUM", L"Number", VARIANT_TRUE, 0);
  ASSERT_OK(query<IFieldInfoHolder>(layer)->putref_FieldInfo(info.get()));
  EXPECT_EQ(found(L"Number"), "NUM");
  ComPtr<ITable> table;
  ComPtr<IGPFieldInfo> shown;
  EXPECT_OK(GPFunctionBase::DecodeTableViewWithMapping(file().get(), utilities.get(), table.out(), nullptr,
                                                       shown.out()));
  EXPECT_TRUE(shown) << "with the rows";

  ComPtr<IRelationshipClass> relationship;
  // The field info goes before the join is added, so that the answer below has to come from the
  // join and not from an entry of the info.
  ASSERT_OK(query<IFieldInfoHolder>(layer)->putref_FieldInfo(nullptr));
  // Both sides are joined on a field called NUM, so the bare name fits two fields; the one of the
  // layer's own class, points.NUM, is expected.
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(createPoints(L"owners", 1)).get(), L"NUM",
                                        query<IObjectClass>(points).get(), L"NUM", L"", L"",
                                        qiroRelCardinalityOneToOne, relationship.out()));
  ASSERT_OK(query<IJoinHost>(layer)->AddJoin(relationship.get(), qiroLeftOuterJoin));
  EXPECT_EQ(found(L"NUM"), "points.NUM");
}

TEST_F(Questions, TellValuesFromNothing) {
  // Blanks count as nothing. A word that is no number is still a value and stays text, while "12"
  // is turned into a VT_I4 in place, which is why the variants are not const.
  Variant blank(L"  "), word(L"abc"), number(L"12");
  EXPECT_FALSE(IsValidFieldValue(blank, VT_BSTR));
  EXPECT_TRUE(IsValidFieldValue(word, VT_I4));
  EXPECT_EQ(word.text(), L"abc");
  EXPECT_TRUE(IsValidFieldValue(number, VT_I4));
  EXPECT_EQ(number.vt, VT_I4);
}

TEST_F(Questions, MeasureInputsWithoutChangingThem) {
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(layer->putref_FeatureClass(query<IFeatureClass>(createPoints(L"points", 3)).get()));
  // This class gets no rows, so its polygon type can be known from the schema alone.
  addFeatures(L"areas", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon)});
  const auto type = dataTypeByName(L"DEFeatureClass");
  const auto pointsValue = inLayerFile(query<ILayer>(layer).get());
  ComPtr<IGPValue> areasValue;
  ASSERT_OK(type->CreateValue(inCity(L"areas").c_str(), areasValue.out()));
  const auto inputs = create<IGPValueTable>(CLSID_GPValueTable);
  // The table has one column, hence the arrays with one value for each record.
  inputs->AddDataType(type.get());
  ASSERT_OK(inputs->AddRecord(arrayOf({pointsValue}).get()));
  ASSERT_OK(inputs->AddRecord(arrayOf({areasValue}).get()));
  // The flag picks the end of the range: out of points and polygons, true gives the polygon and
  // false the point.
  EXPECT_EQ(DetermineGeometryType(inputs.get(), true, utilities.get()), qiroGeometryPolygon);
  EXPECT_EQ(DetermineGeometryType(inputs.get(), false, utilities.get()), qiroGeometryPoint);
  ComPtr<IFeatureClass> shown;
  ComPtr<IDEFeatureClass> described;
  EXPECT_OK(DecodeFeatureLayer2(utilities.get(), pointsValue.get(), shown.out(), described.out()));
  EXPECT_TRUE(shown);

  set(L"outputCoordinateSystem", L"3857");
  for (int i = 0; i < 2; ++i) {  // what the first call projected is not what the second one reads
    ComPtr<IEnvelope> extent;
    double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
    ASSERT_OK(GetExtent(environments.get(), pointsValue.get(), extent.out()));
    extent->QueryCoords(&xMin, &yMin, &xMax, &yMax);
    // In 3857 the x of a longitude is 6378137 m times its angle in radians, so 2 degrees give
    // 6378137 * 0.0349066, about 222639. Projecting such metres a second time as if they were
    // degrees would end far from it.
    EXPECT_NEAR(xMax, 222639, 1);
  }
}

}  // namespace
}  // namespace qiro::test
