// The operation behind the tool that creates feature classes.
#include "tests/outputs/outputstest.h"

namespace qiro::test {
namespace {

class CreateFeatureClass : public Outputs {
 protected:
  ComPtr<IFeatureClass> create(const wchar_t* name, const wchar_t* geometry,
                               ISpatialReference* reference = nullptr, IFields* fields = nullptr) {
    ComPtr<IFeatureClass> made;
    result = PerformCreateFeatureClass(inCity(name), geometry, utilities.get(), environments.get(), nullptr,
                                       made.out(), fields, reference, nullptr, L"ID");
    return made;
  }
  void allowOverwriting(bool allowed) {
    query<IGPEnvironmentManagerSettings>(environments)
        ->put_OverwriteOutput(allowed ? VARIANT_TRUE : VARIANT_FALSE);
  }
};

TEST_F(CreateFeatureClass, FollowsItsKeywordTemplateAndSettings) {
  set(L"outputZFlag", L"Enabled");
  const auto fields = makeFields({makeField(L"FID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                  makeField(L"NOTE", qiroFieldTypeString, 30)});
  const auto made = create(L"parcels", L"Polygon", spatialReferenceOf(32633).get(), fields.get());
  ASSERT_OK(result);
  EXPECT_EQ(fieldsOf(made.get()), "NOTE text 30");
  EXPECT_EQ(
      askSqlite(file(), "SELECT column_name, geometry_type_name, srs_id, z, m FROM gpkg_geometry_columns"),
      "Shape|MULTIPOLYGON|32633|1|0");
  BString id;
  made->get_OIDFieldName(id.out());
  EXPECT_EQ(id, L"ID");
}

TEST_F(CreateFeatureClass, ReplacesAnExistingOneOnlyWhereThatIsAllowedAndTheNewOneCanBeMade) {
  createPoints(L"sites", 3);
  allowOverwriting(false);
  EXPECT_FALSE(create(L"sites", L"POINT"));
  EXPECT_NE(pendingError().find("exists"), std::string::npos);
  allowOverwriting(true);
  EXPECT_FALSE(create(L"nowhere/sites", L"POINT"));
  EXPECT_FALSE(create(L"9sites", L"POINT"));
  EXPECT_NE(pendingError().find("begins with a character"), std::string::npos);
  ComPtr<ITable> old;
  ASSERT_OK(features->OpenTable(L"sites", old.out()));
  EXPECT_EQ(count(old.get()), 3);
  old.reset();
  const auto made = create(L"sites", L"POINT");
  ASSERT_OK(result);
  EXPECT_EQ(count(query<ITable>(made).get()), 0);
}

TEST_F(CreateFeatureClass, WorksInAFolderToo) {
  allowOverwriting(true);
  const auto fields = makeFields({makeField(L"NOTE", qiroFieldTypeString, 30)});
  for (int times = 0; times < 2; ++times) {
    ComPtr<IFeatureClass> made;
    ASSERT_OK(PerformCreateFeatureClass(folder.file(L"2024.shp"), L"POLYLINE", utilities.get(),
                                        environments.get(), nullptr, made.out(), fields.get(),
                                        spatialReferenceOf(3857).get(), nullptr, L"FID"));
    qiroGeometryType type{};
    made->get_ShapeType(&type);
    EXPECT_EQ(type, qiroGeometryPolyline);
    EXPECT_EQ(fieldsOf(made.get()), "NOTE text 30");
  }
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "2024.prj"));
}

}  // namespace
}  // namespace qiro::test
