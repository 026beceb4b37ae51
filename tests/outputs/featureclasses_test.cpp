// New feature classes from a path: their fields, their shapes, and where they may not be made.
#include <regex>

#include "platform/carto/representation.h"
#include "platform/com/classid.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/annotation.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/text/objectstream.h"
#include "src/outputs/fieldlists.h"
#include "tests/outputs/outputstest.h"

namespace qiro::test {
namespace {

// Inputs with a field of the same name, a long name, and one that the database derives from the shapes.
class NewFeatureClasses : public Outputs {
 protected:
  // The expected records in the tests count positions in these lists: 0 is the object id, 1 the
  // shape, 2 NAME, and 3 Shape_Length in roads or POP in towns. Moving or inserting a field here
  // shifts the numbers that other tests compare.
  void SetUp() override {
    Outputs::SetUp();
    roads = addFeatures(L"roads", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline),
                                   makeField(L"NAME", qiroFieldTypeString, 40),
                                   makeField(L"Shape_Length", qiroFieldTypeDouble)});
    // NAME occurs in both inputs, so a merge has to rename one of them, and the widths 40 and 20
    // show which input a merged field came from.
    towns = addFeatures(
        L"towns", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                   makeField(L"NAME", qiroFieldTypeString, 20), makeField(L"POP", qiroFieldTypeInteger)});
  }

  // Where both are passed, roads goes first and is input 0, and towns is input 1.
  ComPtr<IFeatureClass> roads, towns;
};

TEST_F(NewFeatureClasses, CarryTheAttributesThatTheModeAsksFor) {
  // A record reads as output field, then input number and field position. NAME_1<1.2 says that
  // NAME_1 is filled from the second input, towns, at position 2, its NAME. The fields text leaves
  // out the object id and the shape, which is why neither turns up in the expectations.
  struct Case {
    GP_ATTRIBUTES mode;
    const char* fields;
    const char* records;
  };
  // With plain modes the second NAME gets a number. With the left and right modes each attribute
  // of towns appears twice under a prefix, and both copies name the same source, as LEFT_POP and
  // RIGHT_POP both do with 1.3. The ids by side have no ordinary position to point at, so -10
  // stands for the left and -11 for the right.
  const Case cases[] = {
      {GP_FIRST_INPUT_NO_FID, "NAME text 40, Shape_Length double", "NAME<0.2 Shape_Length<0.3"},
      {GP_ALL, "FID_roads long, NAME text 40, Shape_Length double, FID_towns long, NAME_1 text 20, POP long",
       "FID_roads<0.0 NAME<0.2 Shape_Length<0.3 FID_towns<1.0 NAME_1<1.2 POP<1.3"},
      {GP_NO_FID, "NAME text 40, Shape_Length double, NAME_1 text 20, POP long",
       "NAME<0.2 Shape_Length<0.3 NAME_1<1.2 POP<1.3"},
      {GP_ONLY_FID, "FID_roads long, FID_towns long", "FID_roads<0.0 FID_towns<1.0"},
      {GP_LEFT_RIGHT_FID,
       "FID_roads long, NAME text 40, Shape_Length double, LEFT_towns long, RIGHT_towns long",
       "FID_roads<0.0 NAME<0.2 Shape_Length<0.3 LEFT_towns<1.-10 RIGHT_towns<1.-11"},
      {GP_LEFT_RIGHT_NO_FID,
       "NAME text 40, Shape_Length double, LEFT_NAME text 20, RIGHT_NAME text 20, LEFT_POP long, RIGHT_POP "
       "long",
       "NAME<0.2 Shape_Length<0.3 LEFT_NAME<1.2 RIGHT_NAME<1.2 LEFT_POP<1.3 RIGHT_POP<1.3"},
  };
  for (const Case& each : cases) {
    // The number of the mode goes into the name because an existing output is refused, so a shared
    // name would let the first case pass and fail the next.
    const auto made = make(inCity((L"out" + std::to_wstring(each.mode)).c_str()), {roads, towns}, each.mode);
    // make leaves its outcome in the fixture's result. The assertion has to come before made is
    // used, since a failed call gives back an empty pointer.
    ASSERT_OK(result) << each.mode;
    EXPECT_EQ(fieldsOf(made.get()), each.fields) << each.mode;
    EXPECT_EQ(recordsOf(made.get()), each.records) << each.mode;
    // The first input decides the shape: roads holds lines and towns points, and the output holds
    // lines.
    qiroGeometryType type{};
    made->get_ShapeType(&type);
    EXPECT_EQ(type, qiroGeometryPolyline);
  }
}

TEST_F(NewFeatureClasses, SayOnWhichSideJoinedValuesLie) {
  ComPtr<IRelationshipClass> related;
  ComPtr<ITable> joined;
  // The relationship runs from roads to towns over equal NAME values, and the join below starts at
  // its far end, from towns.
  ASSERT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                ->OpenRelationshipClass(L"r", query<IObjectClass>(roads).get(), L"NAME",
                                        query<IObjectClass>(towns).get(), L"NAME", L"", L"",
                                        qiroRelCardinalityOneToMany, related.out()));
  // A left outer join keeps the rows of towns that match no road, so the joined table can stand in
  // for towns as the second input.
  ASSERT_OK(joinTables(query<ITable>(towns).get(), related.get(), qiroLeftOuterJoin, joined.out()));
  const auto made = make(inCity(L"sides"), {roads, query<IFeatureClass>(joined)}, GP_LEFT_RIGHT_NO_FID);
  ASSERT_OK(result);
  // The prefix is put before the bare field name, without the name of the joined table in between.
  // A search instead of a full comparison leaves open what the join adds around these four fields.
  EXPECT_NE(fieldsOf(made.get()).find("LEFT_NAME text 20, RIGHT_NAME text 20, LEFT_POP long, RIGHT_POP long"),
            std::string::npos)
      << fieldsOf(made.get());
}

// A place of each kind for outputs.
TEST_F(NewFeatureClasses, ComeOutTheSameInEveryKindOfWorkspace) {
  // The SQLite workspace has to exist before the loop, because its path below leads to a class
  // inside town.geodatabase.
  const auto sqlite = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
  ASSERT_OK(sqlite->Create(folder.path().wstring().c_str(), L"town", nullptr, 0, nullptr));
  ComPtr<IFeatureDataset> group;
  // The group gets a reference other than the one in the environment, so that the test can tell
  // which of the two wins.
  ASSERT_OK(features->CreateFeatureDataset(L"transport", spatialReferenceOf(3857).get(), group.out()));
  // Each path goes with the reference code expected there: 32633 from the environment, except in
  // the group, which holds its members to 3857.
  const std::pair<std::wstring, std::int32_t> places[] = {
      {inCity(L"copy"), 32633},
      {inCity(L"transport/member"), 3857},  // the group's own reference binds
      {folder.file(L"town.geodatabase") + L"/copy", 32633},
      {L"in_memory/copy", 32633},
      {folder.file(L"copy.shp"), 32633},
  };
  set(L"outputCoordinateSystem", L"32633");
  set(L"outputZFlag", L"enabled");
  for (const auto& [path, code] : places) {
    const auto made = make(path, {roads}, GP_NO_FID);
    ASSERT_OK(result) << narrow(path);
    // Field names in a shapefile end after ten characters, so Shape_Length with its twelve becomes
    // Shape_Leng.
    EXPECT_EQ(fieldsOf(made.get()), path.ends_with(L".shp") ? "NAME text 40, Shape_Leng double"
                                                            : "NAME text 40, Shape_Length double");
    ComPtr<ISpatialReference> reference;
    std::int32_t found = 0;
    query<IGeoDataset>(made)->get_SpatialReference(reference.out());
    reference->get_FactoryCode(&found);
    EXPECT_EQ(found, code) << narrow(path);
    ComPtr<IUnknown> opened;
    // Opening the path again has to lead to the very object that make returned, not to a second
    // one for the same data.
    EXPECT_OK(utilities->OpenDatasetFromPath(path.c_str(), opened.out())) << narrow(path);
    EXPECT_TRUE(isSameObject(opened.get(), made.get())) << narrow(path);
    // The same path with other inputs must be refused, and the records must come back empty, so
    // that a caller cannot go on with a mapping for a class that was not made.
    make(path, {towns}, GP_ALL);
    EXPECT_EQ(result, GP_E_OUTPUT_EXISTS) << narrow(path);
    EXPECT_TRUE(records.IsEmpty());
  }
}

TEST_F(NewFeatureClasses, RefuseWhatTheWorkspaceCannotTakeAndLeaveNothing) {
  // words is a piece of the expected message, so the rest of its wording may change without
  // breaking the test.
  struct Case {
    const wchar_t* name;
    const char* words;
  };
  const Case cases[] = {
      {L"two words", "contains a character"},
      {L"2roads", "begins with a character"},
      {L"missing/roads2", "missing"},  // there is no such feature dataset
  };
  for (const Case& each : cases) {
    // A refusal shows in three places that have to agree: no class, a failing result and a message
    // that gives the reason.
    EXPECT_FALSE(make(inCity(each.name), {roads})) << narrow(each.name);
    EXPECT_TRUE(FAILED(result)) << narrow(each.name);
    EXPECT_NE(pendingError().find(each.words), std::string::npos) << narrow(each.name);
  }
  // Here the workspace itself does not exist, and it must not be created on the way.
  EXPECT_FALSE(make(folder.file(L"nowhere.gdb/roads"), {roads}));
  EXPECT_TRUE(FAILED(result));
  ComPtr<IEnumDataset> all;
  ComPtr<IDataset> dataset;
  // The count takes in datasets of any type, so a class left half made by one of the refused names
  // would show up as well.
  workspace->get_Datasets(qiroDTAny, all.out());
  int count = 0;
  while (all->Next(dataset.out()) == S_OK) ++count;
  // The two are roads and towns from SetUp.
  EXPECT_EQ(count, 2);
}

TEST_F(NewFeatureClasses, TakeTheFieldsOfTheCaller) {
  // SELECT is a reserved word in SQL, which makes it a name that cannot be taken over as it
  // stands.
  const auto given =
      makeFields({makeField(L"note", qiroFieldTypeString, 12), makeField(L"SELECT", qiroFieldTypeDate)});
  const auto made = make(inCity(L"own"), {towns}, GP_GIVEN_FIELDS, given.get());
  // Without the inputs there is no shape field to begin with.
  EXPECT_FALSE(made);
  EXPECT_TRUE(FAILED(result));
  // With a mode that reads the inputs, their fields come first and the given ones are added behind
  // them.
  const auto both = make(inCity(L"both"), {towns}, GP_ONLY_FID, given.get());
  ASSERT_OK(result);
  // The reserved name gets an underscore at its end and keeps its type.
  EXPECT_EQ(fieldsOf(both.get()), "FID_towns long, note text 12, SELECT_ date");
  // A given field has no source among the inputs, which its record says with -2 for the input and
  // -1 for the position.
  EXPECT_EQ(recordsOf(both.get()), "FID_towns<0.0 note<-2.-1 SELECT_<-2.-1");

  // A name with dots, as a join produces it. The setting decides between its last part, AREA, and
  // the whole name with underscores in place of the dots.
  const auto joined = makeFields({makeField(L"owner.parcels.AREA", qiroFieldTypeDouble)});
  set(L"qualifiedFieldNames", L"false");
  EXPECT_EQ(fieldsOf(make(inCity(L"bare"), {towns}, GP_ONLY_FID, joined.get()).get()),
            "FID_towns long, AREA double");
  set(L"qualifiedFieldNames", L"true");
  EXPECT_EQ(fieldsOf(make(inCity(L"qualified"), {towns}, GP_ONLY_FID, joined.get()).get()),
            "FID_towns long, owner_parcels_AREA double");
}

TEST_F(NewFeatureClasses, GiveAShapefileWhatItCanHold) {
  // The two population fields differ only after the tenth character, and a blob and a GUID have no
  // counterpart among the column types of a shapefile.
  const auto all = addFeatures(
      L"all", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
               makeField(L"population_2020", qiroFieldTypeInteger),
               makeField(L"population_2021", qiroFieldTypeInteger), makeField(L"photo", qiroFieldTypeBlob),
               makeField(L"key", qiroFieldTypeGUID), makeField(L"built", qiroFieldTypeDate)});
  // A file name may begin with a digit, unlike a class in the geodatabase, where 2roads is
  // refused.
  const auto made = make(folder.file(L"2021.shp"), {all}, GP_NO_FID);
  ASSERT_OK(result);
  // Both long names shrink to population, so the second is cut to eight characters to make room
  // for _1 within the ten. The GUID becomes text of 38 characters: 32 digits, four hyphens and two
  // braces. The blob is dropped.
  EXPECT_EQ(fieldsOf(made.get()), "population long, populati_1 long, key text 38, built date");
  // The positions are those of the input, so the dropped photo leaves a gap at 0.4 and later
  // fields are not renumbered.
  EXPECT_EQ(recordsOf(made.get()), "population<0.2 populati_1<0.3 key<0.5 built<0.6");
  // Back in a database the precision of numbers counts their decimals, and ids are called after the file.
  EXPECT_EQ(fieldsOf(make(inCity(L"back"), {made}, GP_ONLY_FID).get()), "FID_2021 long");
}

// Without inputs the given fields are all there is to know of the new class.
TEST_F(NewFeatureClasses, ComeOfGivenFieldsAlone) {
  // This calls the function directly, since make works from inputs and here there are none. Inside
  // this test the lambda hides the create template of the same name, so objects cannot be made
  // with create<...> here.
  const auto create = [&](const wchar_t* name, const ComPtr<IFields>& given, qiroGeometryType type) {
    ComPtr<IFeatureClass> made;
    cleanup.FreeAll();
    result = GPFunctionBase::CreateFeatureClassFromString(
        utilities.get(), inCity(name).c_str(), GP_GIVEN_FIELDS, 0, nullptr, nullptr, nullptr, given.get(),
        made.out(), type, qiroFTSimple, environments.get(), records, L"", -1, -1, -1, true, nullptr);
    return made;
  };
  const auto id = makeField(L"OBJECTID", qiroFieldTypeOID),
             height = makeField(L"HEIGHT", qiroFieldTypeDouble);
  // The shape type is passed as zero, so type, reference and the name WAY have to come from the
  // given shape field.
  const auto shaped =
      create(L"lines", makeFields({id, shapeField(qiroGeometryPolyline, 32633, L"WAY"), height}), {});
  ASSERT_OK(result);
  EXPECT_EQ(fieldsOf(shaped.get()), "HEIGHT double");
  // The opposite case: no shape field is given, but a shape type is, and a field called Shape is
  // added for it.
  const auto plain = create(L"trees", makeFields({id, height}), qiroGeometryPoint);
  ASSERT_OK(result);
  EXPECT_EQ(fieldsOf(plain.get()), "HEIGHT double");
  // The metadata is read from the file by SQL, past the classes under test. Lines are stored as
  // MULTILINESTRING, and trees, for which no reference was given, has -1, the GeoPackage code for
  // an undefined Cartesian system.
  EXPECT_EQ(askSqlite(file(),
                      "SELECT table_name, column_name, geometry_type_name, srs_id FROM gpkg_geometry_columns "
                      "WHERE table_name IN ('lines', 'trees') ORDER BY 1"),
            "lines|WAY|MULTILINESTRING|32633\ntrees|Shape|POINT|-1");
  // With neither a shape field nor a shape type there is nothing to make a feature class from, so
  // the call must fail and say why.
  create(L"nothing", makeFields({id, height}), {});
  EXPECT_LT(result, 0);
  EXPECT_NE(pendingError(), "");
}

// Their kinds have fields of their own, beside those of the inputs, and never z or m.
TEST_F(NewFeatureClasses, HoldAnnotationAndDimensions) {
  set(L"outputZFlag", L"Enabled");
  // own names a field that the kind brings by itself and that towns does not have.
  for (const auto& [type, own] :
       {std::pair{qiroFTAnnotation, "TextString"}, std::pair{qiroFTDimension, "StyleID"}}) {
    ComPtr<IFeatureClass> made;
    cleanup.FreeAll();
    // The shape type is polygon although towns holds points: the features of these kinds are areas
    // and do not take their shape from the input.
    ASSERT_OK(GPFunctionBase::CreateFeatureClassFromString(
        utilities.get(), inCity(type == qiroFTDimension ? L"dimensions" : L"labels").c_str(), GP_NO_FID, 0,
        nullptr, arrayOf({towns}).get(), nullptr, nullptr, made.out(), qiroGeometryPolygon, type,
        environments.get(), records, L"", -1, -1, -1, true, nullptr));
    qiroFeatureType found{};
    made->get_FeatureType(&found);
    EXPECT_EQ(found, type);
    EXPECT_NE(fieldsOf(made.get()).find(own), std::string::npos);
    // Fields of the kind itself, such as TextString, have no record. The mapping covers just what
    // is copied from the inputs.
    EXPECT_EQ(recordsOf(made.get()), "NAME<0.2 POP<0.3");
  }
  // GeoPackage writes 0 in z where z values are prohibited, so an empty answer means that the
  // enabled flag was passed over. The pattern takes in labels and dimensions by their last letter,
  // and roads and towns too.
  EXPECT_EQ(askSqlite(file(),
                      "SELECT table_name, z FROM gpkg_geometry_columns WHERE table_name LIKE '%s' AND z > 0"),
            "");
}

TEST_F(NewFeatureClasses, ShowAnnotationAsItsSourceDoes) {
  // This class serves only to supply a list of subtypes, which becomes the list of annotation
  // classes in the source.
  const auto kinds =
      addFeatures(L"kinds", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                             makeField(L"KIND", qiroFieldTypeInteger)});
  query<ISubtypes>(kinds)->put_SubtypeFieldName(L"KIND");
  query<ISubtypes>(kinds)->AddSubtype(2, L"Large");
  query<ISubtypes>(kinds)->AddSubtype(4, L"Small");
  ComPtr<IEnumSubtype> classes;
  query<ISubtypes>(kinds)->get_Subtypes(classes.out());
  const auto scale = create<IReferenceScale>(CLSID_ReferenceScale);
  scale->put_ReferenceScale(25000);
  scale->put_Units(qiroMeters);
  ComPtr<IFields> fields;
  ComPtr<IFeatureClass> source, made;
  create<IObjectClassDescription>(CLSID_AnnotationClassDescription)->get_RequiredFields(fields.out());
  // The source is linked to towns, has a reference scale of 25000 in metres and the classes 2 and
  // 4. The copy is checked for these below.
  ASSERT_OK(query<IAnnotationWorkspace>(workspace)->CreateAnnotationClass(
      L"texts", fields.get(), nullptr, makeUid(CLSID_AnnotationClassExtension).get(), L"SHAPE", L"", nullptr,
      towns.get(), classes.get(), scale.get(), nullptr, VARIANT_TRUE, source.out()));

  // The shape type is zero here, so the call must do without a hint from the caller. The single
  // input is itself annotation, and its scale, link and classes are to be taken over.
  ASSERT_OK(GPFunctionBase::CreateFeatureClassFromString(
      utilities.get(), inCity(L"copy").c_str(), GP_NO_FID, 0, nullptr, arrayOf({source}).get(), nullptr,
      nullptr, made.out(), static_cast<qiroGeometryType>(0), qiroFTAnnotation, environments.get(), records,
      L"", -1, -1, -1, true, nullptr));
  ComPtr<IUnknown> object;
  ComPtr<IFeatureClass> linked;
  double found = 0;
  BString name;
  made->get_Extension(object.out());
  const auto extension = query<IAnnotationClassExtension>(object);
  // The checks that follow go through the extension, so the test has to stop here if the copy has
  // none.
  ASSERT_TRUE(extension);
  extension->get_ReferenceScale(&found);
  EXPECT_EQ(found, 25000);
  // The copy points at the same towns as its source, not at a copy of it.
  extension->get_LinkedFeatureClass(linked.out());
  EXPECT_TRUE(isSameObject(linked, towns));
  // The classes came from a field called KIND, but annotation keeps them under its own field,
  // while codes and names stay as they were: 4 is still Small.
  query<ISubtypes>(made)->get_SubtypeFieldName(name.out());
  EXPECT_EQ(name, L"AnnotationClassID");
  query<ISubtypes>(made)->get_SubtypeName(4, name.out());
  EXPECT_EQ(name, L"Small");
  ComPtr<IIndexes> indexes;
  std::int32_t id = 0, position = -1;
  made->get_ObjectClassID(&id);
  made->get_Indexes(indexes.out());
  // The name of the index ends in the id of the new class, so it has to be put together after the
  // class exists. The position starts at -1, and a value from 0 up means that the index was found.
  indexes->FindIndex((L"Status_Index_" + std::to_wstring(id)).c_str(), &position);
  EXPECT_GE(position, 0);
}

// The tolerance is kept with the data, unless it is too small for steps of a tenth of a millimetre.
TEST_F(NewFeatureClasses, KeepATolerance) {
  set(L"outputCoordinateSystem", L"32633");
  // The unit is metres, as in the output reference 32633, so the numbers can be compared without
  // conversion.
  const auto tolerance = create<IGPLinearUnit>(CLSID_GPLinearUnit);
  tolerance->put_Units(qiroMeters);
  // With steps of 0.0001 m, 0.0002 would be two steps wide and is raised to 0.001, which is ten.
  // 0.5 is far above that and stays.
  for (const auto& [metres, kept] : {std::pair{0.0002, 0.001}, std::pair{0.5, 0.5}}) {
    tolerance->put_Value(metres);
    ComPtr<IFeatureClass> made;
    cleanup.FreeAll();
    ASSERT_OK(GPFunctionBase::CreateFeatureClassFromString(
        utilities.get(), inCity(metres < 0.1 ? L"fine" : L"coarse").c_str(), GP_ALL, 0, nullptr,
        arrayOf({towns}).get(), nullptr, nullptr, made.out(), qiroGeometryPoint, qiroFTSimple,
        environments.get(), records, L"", -1, -1, -1, true, query<IGPValue>(tolerance).get()));
    ComPtr<ISpatialReference> reference;
    double found = 0;
    query<IGeoDataset>(made)->get_SpatialReference(reference.out());
    query<ISpatialReferenceTolerance>(reference)->get_XYTolerance(&found);
    EXPECT_DOUBLE_EQ(found, kept);
  }
}

// Everything that a class says about its values, in a workspace that has other ideas already.
TEST_F(NewFeatureClasses, BringTheirDomainsAndSubtypes) {
  // Builds a domain with a single code. The number of that code is what tells two domains of
  // similar name apart later on.
  const auto codes = [](const wchar_t* name, int first) {
    const auto domain = create<IDomain>(CLSID_CodedValueDomain);
    domain->put_Name(name);
    domain->put_FieldType(qiroFieldTypeInteger);
    query<ICodedValueDomain>(domain)->AddCode(Variant(first), L"first");
    return domain;
  };
  const auto surface = codes(L"Surface", 1);
  // The domain is registered in the workspace before the class whose field refers to it is
  // created.
  ASSERT_OK(query<IWorkspaceDomains>(workspace)->AddDomain(surface.get()));
  const auto paved = makeField(L"PAVED", qiroFieldTypeInteger);
  query<IFieldEdit>(paved)->putref_Domain(surface.get());
  const auto streets =
      addFeatures(L"streets", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline),
                               paved, makeField(L"KIND", qiroFieldTypeInteger)});
  const auto subtypes = query<ISubtypes>(streets);
  ASSERT_OK(subtypes->put_SubtypeFieldName(L"KIND"));
  ASSERT_OK(subtypes->AddSubtype(3, L"lane"));
  ASSERT_OK(subtypes->AddSubtype(5, L"highway"));
  ASSERT_OK(subtypes->put_DefaultSubtypeCode(5));
  // The default belongs to subtype 5 and to the field PAVED by name, so the copy has to carry it
  // over separately from the field itself.
  ASSERT_OK(subtypes->put_DefaultValue(5, L"PAVED", Variant(1)));

  ComPtr<IWorkspace> other;
  ASSERT_OK(factory->Create(folder.path().wstring().c_str(), L"other", nullptr, 0, nullptr));
  ASSERT_OK(factory->OpenFromFile(folder.file(L"other.gdb").c_str(), 0, other.out()));
  // The name differs from Surface only in case and the code is 7 instead of 1. The target
  // therefore has a domain that clashes by name but cannot be used for the values of streets.
  ASSERT_OK(query<IWorkspaceDomains>(other)->AddDomain(codes(L"SURFACE", 7).get()));
  const auto made = make(folder.file(L"other.gdb") + L"/streets", {streets});
  ASSERT_OK(result);

  ComPtr<IDomain> domain;
  BString name;
  Variant value;
  std::int32_t code = 0;
  // Position 3 is PAVED, one place further on than in streets.
  outputs::fieldsIn(outputs::fieldsOf(made.get()))[3]->get_Domain(domain.out());
  ASSERT_TRUE(domain);
  domain->get_Name(name.out());
  // The incoming domain gets a number, and the one already there keeps its name. The code 1
  // checked next proves that the field did not end up with the other domain and its 7.
  EXPECT_EQ(name, L"Surface_1");
  query<ICodedValueDomain>(domain)->get_Value(0, value.out());
  EXPECT_EQ(value.integer(), 1);
  const auto copied = query<ISubtypes>(made);
  copied->get_SubtypeName(3, name.out());
  EXPECT_EQ(name, L"lane");
  copied->get_DefaultSubtypeCode(&code);
  EXPECT_EQ(code, 5);
  copied->get_DefaultValue(5, L"PAVED", value.out());
  EXPECT_EQ(value.integer(), 1);
  // A second copy finds the domain that the first one brought.
  make(folder.file(L"other.gdb") + L"/again", {streets});
  ASSERT_OK(result);
  ComPtr<IEnumDomain> all;
  query<IWorkspaceDomains>(other)->get_Domains(all.out());
  int count = 0;
  while (all->Next(domain.out()) == S_OK) ++count;
  // SURFACE and Surface_1 are the two. A third would mean that the second copy had added the same
  // domain again under another number.
  EXPECT_EQ(count, 2);
  // A shapefile does without them.
  make(folder.file(L"streets.shp"), {streets});
  ASSERT_OK(result);
  EXPECT_EQ(pendingError(), "") << "a success leaves no words behind";
}

// Drawing rules go along, tied to the fields as they are called in the output.
TEST_F(NewFeatureClasses, BringTheirRepresentations) {
  const auto drawn = addFeatures(
      L"drawn", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                 makeField(L"RuleID", qiroFieldTypeInteger), makeField(L"Override", qiroFieldTypeBlob),
                 makeField(L"NAME", qiroFieldTypeString, 10)});
  // Representation classes are kept by an extension of the workspace, not by the feature class, so
  // it is looked up there by its id.
  const auto extensionOf = [](IWorkspace* holder) {
    ComPtr<IUnknown> extension;
    query<IWorkspaceExtensionManager>(holder)->FindExtension(
        makeUid(CLSID_RepresentationWorkspaceExtension).get(), extension.out());
    return query<IRepresentationWorkspaceExtension>(extension);
  };
  const auto rules = create<IPropertySet>(CLSID_PropertySet);
  rules->SetProperty(L"Colour", Variant(L"red"));
  ComPtr<IRepresentationClass> made;
  ASSERT_OK(extensionOf(workspace.get())
                ->CreateRepresentationClass(drawn.get(), L"drawn_Rep", L"RuleID", L"Override", VARIANT_TRUE,
                                            rules.get(), nullptr, made.out()));
  // The field is called RuleID, so the match must not depend on case.
  EXPECT_TRUE(GPFunctionBase::IsRepresentationField(drawn.get(), L"ruleid"));

  const auto copy = make(inCity(L"copy"), {drawn}, GP_NO_FID);
  ASSERT_OK(result);
  EXPECT_EQ(pendingError(), "") << "a success leaves no words behind";
  ComPtr<IEnumDataset> classes;
  ComPtr<IDataset> dataset;
  ASSERT_OK(GPFunctionBase::GetRepresentationClasses(copy.get(), classes.out()));
  ASSERT_EQ(classes->Next(dataset.out()), S_OK);
  BString name;
  dataset->get_Name(name.out());
  // Source and copy share a workspace, where drawn_Rep is taken already, so the copied class gets
  // a number.
  EXPECT_EQ(name, L"drawn_Rep_1");
  const auto copied = query<IRepresentationClass>(dataset);
  std::int32_t rule = -1;
  Variant colour;
  ComPtr<IUnknown> copiedRules;
  ASSERT_OK(copied->get_RuleIDFieldIndex(&rule));
  // In the copy the object id is 0, the shape 1, RuleID 2 and Override 3. The value stored below
  // goes to position 3 for this reason.
  EXPECT_EQ(rule, 2);
  ASSERT_OK(copied->get_Rules(copiedRules.out()));
  query<IPropertySet>(copiedRules)->GetProperty(L"Colour", colour.out());
  EXPECT_EQ(colour.text(), L"red");

  // A feature's own shape goes, its other exceptions stay.
  const auto overrides = create<IPropertySet>(CLSID_PropertySet);
  overrides->SetProperty(L"Shape", Variant(1));
  overrides->SetProperty(L"Size", Variant(7));
  ComPtr<IStream> stream;
  CreateMemoryStream(stream.out());
  // Exceptions are stored as a saved property set in the blob field, so the test writes one in
  // that form, with one entry for the shape and one for something else.
  SaveObject(overrides.get(), stream.get(), 0);
  ComPtr<IFeature> feature;
  ASSERT_OK(copy->CreateFeature(feature.out()));
  ASSERT_OK(feature->put_Value(3, Variant(query<IUnknown>(stream).get())));
  ASSERT_OK(feature->Store());
  ASSERT_OK(GPFunctionBase::ClearGeomOverrides(copy.get()));
  // instr gives 0 where nothing is found, so 0|1 says that the first pattern is gone and the
  // second still there: the blob was rewritten, not emptied. The copy holds a single feature,
  // hence the single row.
  EXPECT_EQ(askSqlite(file(),
                      "SELECT instr(hex(Override), '5300680061007000') > 0, "
                      "instr(hex(Override), '530069007A006500') > 0 FROM copy"),
            "0|1");

  // The class is tested first and result read after it, so a call that reports success without
  // giving back a class counts as a failure too.
  ASSERT_OK(make(folder.file(L"drawn.shp"), {drawn}, GP_NO_FID) ? result : E_FAIL);
  ComPtr<IFields> fields, stripped;
  drawn->get_Fields(fields.out());
  // The target is the workspace of drawn itself, which can hold representations. Nothing has to be
  // taken out, and the call succeeds without handing back a new set of fields.
  ASSERT_OK(
      GPFunctionBase::StripRepresentationFields(drawn.get(), workspace.get(), fields.get(), stripped.out()));
  EXPECT_FALSE(stripped);
}

// Countries as other programs wrote them, in a package and in a shapefile, to every kind of place.
TEST_F(NewFeatureClasses, TakeRealCountries) {
  const auto sqlite = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
  ASSERT_OK(sqlite->Create(folder.path().wstring().c_str(), L"town", nullptr, 0, nullptr));
  set(L"outputCoordinateSystem", L"3035");
  copyData("shapefiles/countries", folder.path());
  // Next to each source stands the geometry type expected in the output: the package keeps the
  // general GEOMETRY, and polygons from the shapefile are stored as MULTIPOLYGON.
  const std::pair<std::wstring, const char*> sources[] = {
      {sampleData("africa.gpkg").wstring() + L"/countries", "GEOMETRY"},
      {folder.file(L"countries.shp"), "MULTIPOLYGON"},
  };
  int number = 0;
  for (const auto& [source, type] : sources) {
    ComPtr<IUnknown> opened;
    ASSERT_OK(utilities->OpenDatasetFromPath(source.c_str(), opened.out()));
    // The number keeps the outputs of the second source apart from those of the first, which are
    // still in the same four places.
    const std::wstring name = L"countries" + std::to_wstring(++number);
    for (const std::wstring& path : {inCity(name.c_str()), folder.file(L"town.geodatabase") + L"/" + name,
                                     L"in_memory/" + name, folder.file(name + L".shp")}) {
      const auto made = make(path, {query<IFeatureClass>(opened)}, GP_NO_FID);
      ASSERT_OK(result) << narrow(path) << " from " << narrow(source);
      // Text widths are removed before comparing, so that one expectation serves both sources and
      // the four places. The pattern needs a space before the digits, which leaves the 2 in
      // area_km2 alone.
      const std::string fields = std::regex_replace(fieldsOf(made.get()), std::regex(" [0-9]+"), "");
      EXPECT_EQ(fields, "name text, code text, region text, area_km2 double, landlocked short")
          << narrow(path);
    }
    // Of the four outputs this looks at the one in the main workspace: projected to 3035 as the
    // environment asks, and with z and m both prohibited.
    EXPECT_EQ(askSqlite(file(),
                        "SELECT geometry_type_name, srs_id, z, m FROM gpkg_geometry_columns "
                        "WHERE table_name = 'countries" +
                            std::to_string(number) + "'"),
              std::string(type) + "|3035|0|0");
  }
}

}  // namespace
}  // namespace qiro::test
