// The operation behind the tool that creates feature classes.
#include "tests/outputs/outputstest.h"

namespace qiro::test {
namespace {

// Runs the operation with the settings of the fixture. The HRESULT goes to the inherited result,
// so a test has to look at it before it calls create again.
class CreateFeatureClass : public Outputs {
 protected:
  // Gives null when the operation refuses, which the tests check with EXPECT_FALSE. The id field
  // is asked for as ID each time.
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
  // The template brings an id called FID and a shape of points, and neither wins: the keyword
  // makes polygons, and the id gets the name that was asked for.
  const auto fields = makeFields({makeField(L"FID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                  makeField(L"NOTE", qiroFieldTypeString, 30)});
  const auto made = create(L"parcels", L"Polygon", spatialReferenceOf(32633).get(), fields.get());
  ASSERT_OK(result);
  EXPECT_EQ(pendingError(), "") << "a success leaves no words behind";
  EXPECT_EQ(fieldsOf(made.get()), "NOTE text 30");
  // Asks the file itself instead of the objects. Polygons are stored as MULTIPOLYGON, and z is 1
  // because of the setting above.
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
  // Overwriting is allowed from here on, yet the next three calls must leave the old class alone:
  // one names a group that does not exist, one starts with a digit, and one has the name of a
  // feature dataset, which is not replaced by a class.
  EXPECT_FALSE(create(L"nowhere/sites", L"POINT"));
  EXPECT_FALSE(create(L"9sites", L"POINT"));
  EXPECT_NE(pendingError().find("begins with a character"), std::string::npos);
  ComPtr<IFeatureDataset> set;
  ASSERT_OK(features->CreateFeatureDataset(L"set", spatialReferenceOf(3857).get(), set.out()));
  EXPECT_FALSE(create(L"set", L"POINT"));
  EXPECT_NE(pendingError().find("set may not be deleted"), std::string::npos);
  ComPtr<ITable> old;
  ASSERT_OK(features->OpenTable(L"sites", old.out()));
  // All three rows are still there after the refusals.
  EXPECT_EQ(count(old.get()), 3);
  // Lets go of the table before the next call replaces it.
  old.reset();
  const auto made = create(L"sites", L"POINT");
  ASSERT_OK(result);
  EXPECT_EQ(count(query<ITable>(made).get()), 0);
}

// The class gets the name that was asked for, or none; what was there stays when the new one is refused.
TEST_F(CreateFeatureClass, RefusesWhatItCannotMakeAndLosesNothing) {
  allowOverwriting(true);
  EXPECT_FALSE(create(L"roads.v2", L"POINT"));
  EXPECT_NE(pendingError().find("not allowed"), std::string::npos);
  // SQLite calls the opened database main, so this means lots in it. The roads before the dot in
  // the name above is no such database.
  EXPECT_TRUE(create(L"main.lots", L"POINT"));
  // Lists lots alone: the refused name has left no entry behind.
  EXPECT_EQ(askSqlite(file(), "SELECT table_name FROM gpkg_contents WHERE data_type <> \"qiro\""), "lots");

  createPoints(L"sites", 3);
  // The column shape clashes with the geometry column Shape, since SQLite does not tell column
  // names apart by letter case.
  const auto doubled =
      makeFields({makeField(L"NOTE", qiroFieldTypeString), makeField(L"shape", qiroFieldTypeString)});
  EXPECT_FALSE(create(L"sites", L"POINT", nullptr, doubled.get()));
  EXPECT_NE(pendingError().find("shape"), std::string::npos);
  // Overwriting was allowed, but the old class keeps its rows because the new one could not be
  // made.
  EXPECT_EQ(askSqlite(file(), "SELECT count(*) FROM sites"), "3");
}

TEST_F(CreateFeatureClass, TakesOverDomainsAndKnowsWhenThereIsNoReference) {
  // Makes domains of one name and type that differ in their upper bound alone.
  const auto domain = [](double most) {
    // Needs the namespace, for the fixture's own create would hide the function.
    const auto range = qiro::create<IRangeDomain>(CLSID_RangeDomain);
    range->put_MinValue(Variant(0.0));
    range->put_MaxValue(Variant(most));
    query<IDomain>(range)->put_Name(L"Depth");
    query<IDomain>(range)->put_FieldType(qiroFieldTypeDouble);
    return query<IDomain>(range);
  };
  // The workspace knows Depth up to 10, and the field below brings a Depth up to 99. Taking the
  // known one would change the field's limits, so the new one comes in as Depth_1.
  ASSERT_OK(query<IWorkspaceDomains>(workspace)->AddDomain(domain(10).get()));
  const auto field = makeField(L"DEPTH", qiroFieldTypeDouble);
  query<IFieldEdit>(field)->putref_Domain(domain(99).get());
  const auto made = create(L"wells", L"POINT", nullptr, makeFields({field}).get());
  ASSERT_OK(result);
  ComPtr<IFields> fields;
  ComPtr<IField> own;
  ComPtr<IDomain> given;
  BString name;
  std::int32_t index = -1;
  made->get_Fields(fields.out());
  fields->FindField(L"DEPTH", &index);
  fields->get_Field(index, own.out());
  own->get_Domain(given.out());
  ASSERT_TRUE(given);
  given->get_Name(name.out());
  EXPECT_EQ(name, L"Depth_1");

  ComPtr<ISpatialReference> reference;
  ASSERT_OK(query<IGeoDataset>(made)->get_SpatialReference(reference.out()));
  // No reference was passed, yet the class answers with an object, and that object has a precision
  // for its coordinates.
  ASSERT_TRUE(reference);
  VARIANT_BOOL precise = VARIANT_FALSE;
  reference->HasXYPrecision(&precise);
  EXPECT_TRUE(precise);
}

TEST_F(CreateFeatureClass, WorksInAFolderToo) {
  allowOverwriting(true);
  const auto fields = makeFields({makeField(L"NOTE", qiroFieldTypeString, 30)});
  // The second pass finds the file of the first and has to replace it. The name may start with a
  // digit here, unlike 9sites in the database.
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
  // The coordinate system of a shapefile lies in a file of its own beside it.
  EXPECT_TRUE(std::filesystem::exists(folder.path() / "2024.prj"));
}

}  // namespace
}  // namespace qiro::test
