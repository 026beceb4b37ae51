// What validation shows of an output, beside what the run then makes; and edits of fields on the way.
#include <algorithm>

#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tables.h"
#include "qiro/outputs/derivedoutputs.h"
#include "qiro/outputs/fieldedits.h"
#include "qiro/outputs/fieldmappings.h"
#include "src/outputs/fieldlists.h"
#include "tests/outputs/outputstest.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Sets the description that validation gives of an output beside the class that the run makes from
// the same inputs. The helpers build inputs and turn lists of fields into texts, so that one
// comparison covers a whole schema and a failure prints it.
class DerivedOutputs : public Outputs {
 protected:
  // Builds an input of several values: a table with one column of feature classes and one row for
  // each input. The column comes first, and a row is itself an array, here with one entry.
  static ComPtr<IGPValue> tableOf(std::initializer_list<ComPtr<IGPValue>> inputs) {
    const auto table = create<IGPValueTable>(CLSID_GPValueTable);
    table->AddDataType(dataTypeByName(L"DEFeatureClass").get());
    for (const auto& input : inputs) EXPECT_OK(table->AddRecord(arrayOf({input}).get()));
    return query<IGPValue>(table);
  }
  ComPtr<IGPValue> inputAt(const wchar_t* name) const {
    return valueOf(L"DEFeatureClass", inCity(name).c_str());
  }
  // Describes a table by its fields and path without anything at that path. The last part of the
  // path still matters, because joins put it before the names of fields.
  static ComPtr<IDETable> describedBy(std::initializer_list<ComPtr<IField>> fields, const wchar_t* path) {
    const auto element = create<IDETable>(CLSID_DETable);
    element->putref_Fields(makeFields(fields).get());
    query<IDataElement>(element)->put_CatalogPath(path);
    return element;
  }
  // The register's code of its coordinate system.
  static std::int32_t systemOf(const auto& place) {
    ComPtr<ISpatialReference> reference;
    // Zero remains when there is no reference, so two places without one compare as equal.
    std::int32_t code = 0;
    place->get_SpatialReference(reference.out());
    if (reference) reference->get_FactoryCode(&code);
    return code;
  }
  // Names and types, sorted: the description lists ids of rows where their fields stand, the run puts the
  // shape before them.
  static std::string schemaOf(IFields* fields) {
    std::vector<std::string> each;
    for (const auto& field : outputs::fieldsIn(fields)) {
      each.push_back(narrow(outputs::nameOf(field).view()) + ":" + std::to_string(outputs::typeOf(field)));
    }
    std::ranges::sort(each);
    std::string text;
    for (const std::string& field : each) text += field + " ";
    return text;
  }
  // Gives the names alone and in their order, unlike the overload above, because the order is part
  // of what a join or an added field results in.
  static std::string schemaOf(IDETable* table) {
    ComPtr<IFields> fields;
    if (table) table->get_Fields(fields.out());
    std::string text;
    for (const auto& field : outputs::fieldsIn(fields))
      text += (text.empty() ? "" : " ") + narrow(outputs::nameOf(field).view());
    return text;
  }
};

TEST_F(DerivedOutputs, ShowWhatTheRunMakesInEveryKindOfWorkspace) {
  // The names are chosen to collide: both inputs have OBJECTID and NAME, FID is a plain number
  // here although shapefiles call their ids so, Straße is not ASCII, and order is a word of SQL.
  const auto roads = addFeatures(
      L"roads", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolyline),
                 makeField(L"NAME", qiroFieldTypeString, 40), makeField(L"Shape_Length", qiroFieldTypeDouble),
                 makeField(L"FID", qiroFieldTypeInteger), makeField(L"Straße", qiroFieldTypeDate)});
  const auto towns = addFeatures(
      L"towns", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPolygon),
                 makeField(L"NAME", qiroFieldTypeString, 20), makeField(L"order", qiroFieldTypeInteger)});
  const auto sqlite = create<IWorkspaceFactory>(CLSID_SqliteWorkspaceFactory);
  // Makes town.geodatabase, one of the places in the list below.
  ASSERT_OK(sqlite->Create(folder.path().wstring().c_str(), L"town", nullptr, 0, nullptr));
  ComPtr<IFeatureDataset> group;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", spatialReferenceOf(3857).get(), group.out()));
  // Each entry ends so that a name can follow directly: a database, a group in it, the SQLite
  // database, memory and a plain folder.
  const std::wstring places[] = {inCity(L""), inCity(L"transport/"), folder.file(L"town.geodatabase/"),
                                 L"in_memory/", folder.file(L"")};
  int number = 0;
  for (const std::wstring& place : places) {
    // Every place is tried with every mode. The number grows across both loops, from out1 to
    // out20, so no output meets one that was made before.
    for (const GP_ATTRIBUTES mode : {GP_ALL, GP_NO_FID, GP_ONLY_FID, GP_FIRST_INPUT_NO_FID}) {
      const bool file = place == folder.file(L"");
      // Just the plain folder needs an ending, which says what kind of file is meant.
      const std::wstring path = place + L"out" + std::to_wstring(++number) + (file ? L".shp" : L"");
      const auto output = valueOf(L"DEFeatureClass", path.c_str());
      const auto inputs = tableOf({inputAt(L"roads"), inputAt(L"towns")});
      // The description comes first, while nothing stands at the path, as it is when a tool is
      // validated. Then the run makes the class there from the same two inputs in the same order
      // and with the same mode.
      ASSERT_OK(PopulateOutputFC(utilities.get(), environments.get(), inputs.get(), nullptr, output.get(),
                                 mode, {}));
      const auto made = make(path, {roads, towns}, mode);
      ASSERT_OK(result) << narrow(path);
      ComPtr<IFields> shown, real;
      BString shownId, realId;
      qiroGeometryType shownType{}, realType{};
      query<IDETable>(output)->get_Fields(shown.out());
      query<IDETable>(output)->get_OIDFieldName(shownId.out());
      query<IDEFeatureClass>(output)->get_ShapeType(&shownType);
      made->get_Fields(real.out());
      made->get_OIDFieldName(realId.out());
      made->get_ShapeType(&realType);
      EXPECT_EQ(schemaOf(shown.get()), schemaOf(real.get())) << narrow(path) << " " << mode;
      EXPECT_EQ(shownId, realId) << narrow(path);
      EXPECT_EQ(shownType, realType);
      if (mode != GP_FIRST_INPUT_NO_FID) continue;  // others leave the rest to their tool
      BString shownShape, realShape;
      query<IDEFeatureClass>(output)->get_ShapeFieldName(shownShape.out());
      made->get_ShapeFieldName(realShape.out());
      EXPECT_EQ(shownShape, realShape) << narrow(path);
      EXPECT_EQ(systemOf(query<IDEGeoDataset>(output)), systemOf(query<IGeoDataset>(made))) << narrow(path);
    }
  }
}

TEST_F(DerivedOutputs, LieWhereTheSettingsPutThem) {
  createPoints(L"places", 3);  // to 2, 2
  // Adds a class in degrees with a single point in it. An assertion that fails in here leaves just
  // the lambda, which must return nothing for it.
  const auto addPoint = [&](const wchar_t* name, qiroGeometryType type, double x, double y) {
    const auto made = addFeatures(name, {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(type, 4326)});
    ComPtr<IFeature> feature;
    ASSERT_OK(made->CreateFeature(feature.out()));
    ASSERT_OK(setValue(feature.get(), L"Shape", pointAt(x, y)));
    ASSERT_OK(feature->Store());
  };
  addPoint(L"anything", qiroGeometryAny, 1, 1);
  // Latitudes end at 90, so this point cannot be brought into the output's system 3857.
  addPoint(L"beyond", qiroGeometryPoint, 0, 95);  // the pole
  set(L"outputCoordinateSystem", L"3857");
  set(L"outputZFlag", L"Enabled");
  // Validates an output that is a shapefile, under the settings made above. It uses EXPECT_OK
  // because an assertion that leaves at once cannot be used where a value is returned.
  const auto shown = [&](const wchar_t* input) {
    const auto output = valueOf(L"DEFeatureClass", folder.file(L"out.shp").c_str());
    EXPECT_OK(PopulateOutputFC(utilities.get(), environments.get(), inputAt(input).get(), nullptr,
                               output.get(), GP_FIRST_INPUT_SCHEMA, {}));
    return output;
  };
  ComPtr<IEnvelope> extent;
  double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
  VARIANT_BOOL hasZ = VARIANT_FALSE;
  auto output = shown(L"places");
  query<IDEGeoDataset>(output)->get_Extent(extent.out());
  ASSERT_TRUE(extent);
  extent->QueryCoords(&xMin, &yMin, &xMax, &yMax);
  // The points reach to 2 degrees, and a degree is 111319.49 metres in 3857, so the extent has
  // been projected: 2 * 111319.49 = 222638.98.
  EXPECT_NEAR(xMax, 222638.98, 0.01);
  EXPECT_EQ(systemOf(query<IDEGeoDataset>(output)), 3857);
  query<IDEFeatureClass>(output)->get_HasZ(&hasZ);
  EXPECT_TRUE(hasZ);
  // What has no place there leaves the extent unknown.
  query<IDEGeoDataset>(shown(L"beyond"))->get_Extent(extent.out());
  EXPECT_FALSE(extent);
  // A file has one kind of shapes.
  auto type = qiroGeometryAny;
  // The variable starts with the kind that the input has, so it passes just when the description
  // says something else.
  query<IDEFeatureClass>(shown(L"anything"))->get_ShapeType(&type);
  EXPECT_EQ(type, qiroGeometryPoint);
}

TEST_F(DerivedOutputs, UniteTheExtentsOfTheirInputsAndLeaveTheseAlone) {
  createPoints(L"near", 3);  // to 2, 2
  // This input measures in metres and the other in degrees. Its extent has to be projected before
  // the two can be united.
  const auto far =
      addFeatures(L"far", {makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint, 3857)});
  ComPtr<IFeature> feature;
  ASSERT_OK(far->CreateFeature(feature.out()));
  ASSERT_OK(setValue(feature.get(), L"Shape", pointAt(1113194.9079, 0)));  // 10 degrees east
  ASSERT_OK(feature->Store());
  const auto inputs = tableOf({inputAt(L"near"), inputAt(L"far")});
  const auto output = valueOf(L"DEFeatureClass", inCity(L"all").c_str());
  ASSERT_OK(PopulateOutputFC(utilities.get(), environments.get(), inputs.get(), nullptr, output.get(),
                             GP_FIRST_INPUT_SCHEMA, {}));
  ComPtr<IEnvelope> extent;
  ComPtr<ISpatialReference> reference;
  double xMin = 0, yMin = 0, xMax = 0, yMax = 0;
  std::int32_t code = 0;
  query<IDEGeoDataset>(output)->get_Extent(extent.out());
  query<IDEGeoDataset>(output)->get_SpatialReference(reference.out());
  ASSERT_TRUE(extent && reference);
  // The east end comes from far and the north end from near: 1113194.9079 / 111319.49 is 10
  // degrees, and 2 is the reach of the points. Without projection xMax would be more than a
  // million.
  extent->QueryCoords(&xMin, &yMin, &xMax, &yMax);
  EXPECT_NEAR(xMax, 10, 1e-6);
  EXPECT_NEAR(yMax, 2, 1e-6);
  reference->get_FactoryCode(&code);
  EXPECT_EQ(code, 4326);

  // Without a path there is no output to describe.
  const auto nowhere = query<IGPValue>(create<IDataElement>(CLSID_DEFeatureClass));
  // S_FALSE also passes as a success with SUCCEEDED, so a caller who needs the description has to
  // ask for S_OK.
  EXPECT_EQ(
      PopulateOutputFC(utilities.get(), environments.get(), inputs.get(), nullptr, nowhere.get(), GP_ALL, {}),
      S_FALSE);
}

// A model keeps what it has described as a text or in a stream.
TEST_F(DerivedOutputs, LeaveOutTheNamesOfTablesOfJoinsThatWereStored) {
  const auto joined = create<IDEFeatureClass>(CLSID_DEFeatureClass);
  // The names carry their tables, as a join gives them. In lots.Haus.Nr the table is lots and the
  // field Haus.Nr, whose own dot then becomes an underscore: Haus_Nr. Cutting at the last dot
  // would give Nr twice.
  ASSERT_OK(query<IDETable>(joined)->putref_Fields(
      makeFields({makeField(L"lots.OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                  makeField(L"lots.Haus.Nr", qiroFieldTypeString), makeField(L"lots.Nr", qiroFieldTypeString),
                  makeField(L"owners.NAME", qiroFieldTypeString)})
          .get()));
  // Gets a workspace and no name of a class: it says where the fields are to be, not what they
  // will belong to.
  const auto name = create<IDatasetName>(CLSID_FeatureClassName);
  ComPtr<IName> home;
  ComPtr<IFields> fields;
  ASSERT_OK(query<IDataset>(workspace)->get_FullName(home.out()));
  ASSERT_OK(name->putref_WorkspaceName(query<IWorkspaceName>(home).get()));
  ASSERT_OK(GPFunctionBase::GenerateDEFields(utilities.get(), environments.get(), GP_NO_FID, 0, nullptr,
                                             arrayOf({joined}).get(), nullptr, nullptr, nullptr, name.get(),
                                             nullptr, fields.out(), 2));
  const auto element = create<IDETable>(CLSID_DETable);
  ASSERT_OK(element->putref_Fields(fields.get()));
  EXPECT_EQ(schemaOf(element.get()), "OBJECTID Shape Haus_Nr Nr NAME");
}

TEST_F(DerivedOutputs, FollowFieldsThatAreAddedDroppedAndJoined) {
  // This one object goes into all the tables described below. A join has to put the table's name
  // on a copy, or parcels.OBJECTID could turn up in the other tables.
  const auto id = makeField(L"OBJECTID", qiroFieldTypeOID);
  const auto parcels =
      describedBy({id, shapeField(qiroGeometryPolygon), makeField(L"PIN", qiroFieldTypeString)},
                  L"/data/city.gdb/parcels");
  const auto owners =
      describedBy({id, makeField(L"PIN", qiroFieldTypeString), makeField(L"OWNER", qiroFieldTypeString)},
                  L"/data/city.gdb/owners");
  const auto output = create<IDETable>(CLSID_DETable);
  // The field PIN is there already, and names are compared without regard to letter case. S_FALSE
  // says that there was nothing to add.
  EXPECT_EQ(
      PopulateAddField(nullptr, parcels.get(), L"pin", L"TEXT", 10, 0, 0, L"", VARIANT_TRUE, output.get()),
      S_FALSE);
  EXPECT_OK(PopulateAddField(nullptr, parcels.get(), L"AREA", L"double", 10, 3, 0, L"", VARIANT_TRUE,
                             output.get()));
  EXPECT_EQ(schemaOf(output.get()), "OBJECTID Shape PIN AREA");
  const auto dropped = create<IGPMultiValue>(CLSID_GPMultiValue);
  dropped->putref_MemberDataType(dataTypeByName(L"Field").get());
  dropped->AddValue(valueOf(L"Field", L"pin").get());
  // Input and output are the same element here, so the fields have to be read before they are
  // replaced. The name to drop matches PIN in spite of its small letters.
  EXPECT_OK(PopulateDropFields(nullptr, output.get(), dropped.get(), output.get()));
  EXPECT_EQ(schemaOf(output.get()), "OBJECTID Shape AREA");

  ComPtr<IDETable> joined, again, parted;
  // Each field gets the last part of its table's path as a prefix. The shape stays without one,
  // and the id of the second table is left out, so the result has a single id.
  ASSERT_OK(PopulateJoinedFields(utilities.get(), parcels.get(), owners.get(), joined.out()));
  EXPECT_EQ(schemaOf(joined.get()), "parcels.OBJECTID Shape parcels.PIN owners.PIN owners.OWNER");
  // A table that has been joined is not joined again. The call does not fail but gives no element,
  // so callers have to check for null.
  EXPECT_OK(PopulateJoinedFields(utilities.get(), joined.get(), owners.get(), again.out()));
  EXPECT_FALSE(again);
  // A layer that shows a join is called after both tables.
  query<IDataElement>(joined)->put_CatalogPath(L"/data/city.gdb/parcels_owners");
  // The path now ends in parcels_owners, which is the prefix of no field, so the tables have to be
  // told by the names of the fields. Once owners is gone a single table is left, and its prefix
  // goes too: parcels.PIN becomes PIN.
  ASSERT_OK(PopulateUnJoinedFields(utilities.get(), joined.get(), L"owners", parted.out()));
  EXPECT_EQ(schemaOf(parted.get()), "OBJECTID Shape PIN");
  // A table of the same name from another database. Its fields get the prefix parcels_1, for a
  // second parcels.PIN could not be told from the first.
  const auto old = describedBy({id, makeField(L"PIN", qiroFieldTypeString)}, L"/data/old.gdb/parcels");
  ASSERT_OK(PopulateJoinedFields(utilities.get(), joined.get(), old.get(), again.out()));
  EXPECT_EQ(schemaOf(again.get()),
            "parcels.OBJECTID Shape parcels.PIN owners.PIN owners.OWNER parcels_1.PIN");
  // Tables on servers have qualified names themselves.
  const auto pin = makeField(L"PIN", qiroFieldTypeString);
  // The names of these tables have dots themselves: the prefix of PIN is city.public.parcels as a
  // whole, and it has to be recognised and removed as a whole.
  const auto here = describedBy({id, pin}, L"/data/city.pld/city.public.parcels"),
             there = describedBy({id, pin}, L"/data/city.pld/city.public.owners");
  ComPtr<IDETable> served;
  ASSERT_OK(PopulateJoinedFields(utilities.get(), here.get(), there.get(), served.out()));
  EXPECT_EQ(schemaOf(served.get()),
            "city.public.parcels.OBJECTID city.public.parcels.PIN city.public.owners.PIN");
  EXPECT_OK(PopulateJoinedFields(utilities.get(), served.get(), there.get(), again.out()));
  EXPECT_FALSE(again);
  ASSERT_OK(PopulateUnJoinedFields(utilities.get(), served.get(), L"city.public.owners", parted.out()));
  EXPECT_EQ(schemaOf(parted.get()), "OBJECTID PIN");

  ComPtr<IFields> fields;
  joined->get_Fields(fields.out());
  // Positions count from 0: parcels.OBJECTID, Shape, parcels.PIN, owners.PIN, owners.OWNER. The
  // name without its table is therefore found at 4.
  EXPECT_EQ(FindFieldContaining(L"OWNER", fields.get(), nullptr), 4);
  const auto shown = create<IGPFieldInfo>(CLSID_GPFieldInfo);
  ASSERT_OK(shown->AddField(L"owners.OWNER", L"Who", VARIANT_TRUE, 0));
  ASSERT_OK(shown->AddField(L"PIN", L"Key", VARIANT_TRUE, 0));  // older than the join
  // A name that the user gave leads back to the real one: who is owners.OWNER at 4. Key stands for
  // PIN without a table, and of the two fields called so the first is taken, at 2. Names with a
  // table pick theirs exactly.
  EXPECT_EQ(FindFieldContaining(L"who", fields.get(), shown.get()), 4);
  EXPECT_EQ(FindFieldContaining(L"key", fields.get(), shown.get()), 2);
  EXPECT_EQ(FindFieldContaining(L"parcels.PIN", fields.get(), shown.get()), 2);
  EXPECT_EQ(FindFieldContaining(L"owners.PIN", fields.get(), shown.get()), 3);
  BString keyword;
  // Goes from keyword to type and back. The keyword that comes back need not be the one that was
  // given: smallinteger returns as SHORT.
  GetFieldType(MapFieldType(L"smallinteger"), keyword.out());
  EXPECT_EQ(keyword, L"SHORT");
}

TEST_F(DerivedOutputs, KeepFieldInfosAndMappingsInStepWithTheirInputs) {
  // A and OBJECTID serve the first half. KEY and PHOTO are there for the end, where the output is
  // a dBASE file that has no types for them.
  createTable(L"first",
              makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"A", qiroFieldTypeString),
                          makeField(L"KEY", qiroFieldTypeGUID), makeField(L"PHOTO", qiroFieldTypeBlob)}));
  createTable(L"second",
              makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), makeField(L"B", qiroFieldTypeString)}));
  const auto input = parameterOf(L"in", L"DETable", valueOf(L"DETable", inCity(L"first").c_str()));
  const auto info =
      parameterOf(L"info", L"GPFieldInfo", query<IGPValue>(create<IGPFieldInfo>(CLSID_GPFieldInfo)));
  const auto parameters = arrayOf({input, info});
  // Unpacks the parameter anew on each call, because an update may have put another value into it.
  const auto entries = [&] {
    ComPtr<IGPValue> value;
    std::int32_t count = 0;
    GPFunctionBase::UnpackGPValue(info.get(), value.out());
    query<IGPFieldInfo>(value)->get_Count(&count);
    return count;
  };
  // The info is parameter 1 and follows the input, parameter 0.
  ASSERT_OK(UpdateFieldInfo(utilities.get(), parameters.get(), 1, 0, 0));
  const std::int32_t all = entries();
  // More entries than the two fields of the second table, so that the change to that table shows
  // as a smaller number.
  EXPECT_GE(all, 3);
  // The user shapes it, then takes another input.
  query<IGPParameterEdit>(info)->put_Altered(VARIANT_TRUE);
  query<IGPParameterEdit>(input)->put_Altered(VARIANT_TRUE);
  // The input is marked as altered but still names the same table. The entries fit its fields, so
  // the info keeps what the user did, and its mark with it.
  ASSERT_OK(UpdateFieldInfo(utilities.get(), parameters.get(), 1, 0, 0));
  VARIANT_BOOL altered = VARIANT_FALSE;
  info->get_Altered(&altered);
  EXPECT_TRUE(altered);
  // A table that others are exchanging is not there for a moment.
  query<IGPParameterEdit>(input)->putref_Value(valueOf(L"DETable", inCity(L"gone").c_str()).get());
  // The table cannot be found, which says nothing about its fields. The entries stay instead of
  // being emptied, and the call still succeeds.
  ASSERT_OK(UpdateFieldInfo(utilities.get(), parameters.get(), 1, 0, 0));
  EXPECT_EQ(entries(), all);
  query<IGPParameterEdit>(input)->putref_Value(valueOf(L"DETable", inCity(L"second").c_str()).get());
  // This table can be read and has other fields. The info is filled anew and loses its mark, since
  // nothing of the user's is left in it.
  ASSERT_OK(UpdateFieldInfo(utilities.get(), parameters.get(), 1, 0, 0));
  EXPECT_LT(entries(), all);
  info->get_Altered(&altered);
  EXPECT_FALSE(altered);
  // A script gives both at once, and speaks of some fields alone.
  const auto said = valueOf(L"GPFieldInfo", L"B Title HIDDEN NONE");
  query<IGPParameterEdit>(info)->putref_Value(said.get());
  for (const auto& given : {input, info}) query<IGPParameterEdit>(given)->put_Altered(VARIANT_TRUE);
  ASSERT_OK(UpdateFieldInfo(utilities.get(), parameters.get(), 1, 0, 0));
  // The text spoke of B alone. The update puts OBJECTID before it, visible and under its own name,
  // and keeps Title and HIDDEN as they were given. It changes the very value that the parameter
  // holds, so said shows the result.
  EXPECT_EQ(textOf(said), L"OBJECTID OBJECTID VISIBLE NONE;B Title HIDDEN NONE");

  // The mapping calls its inputs as the user does; what a view knows of its table stays as it is.
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  const auto view = create<IGPTableView>(CLSID_GPTableView);
  const auto described = query<IDETable>(valueOf(L"DETable", inCity(L"first").c_str()));
  query<IDataElement>(described)->put_FullPropsRetrieved(VARIANT_TRUE);
  // Differs from the path of the table, so that the check below would notice if the mapping wrote
  // this name into the description.
  view->put_NameString(L"My table");
  view->putref_DETable(described.get());
  ASSERT_OK(
      PopulateFieldMapping(utilities.get(), arrayOf({query<IUnknown>(view)}).get(), nullptr, mapping.get()));
  EXPECT_EQ(textOf(query<IGPValue>(described)), inCity(L"first").c_str());

  const auto inputs = arrayOf({valueOf(L"DETable", inCity(L"first").c_str())});
  // The ending is in capitals, and the output still has to be recognised as a dBASE file.
  const auto output = query<IDataElement>(valueOf(L"DETable", folder.file(L"out.DBF").c_str()));
  ASSERT_OK(PopulateFieldMapping(utilities.get(), inputs.get(), output.get(), mapping.get()));
  // Works on a mapping that is already filled, and takes from the output what its kind of file can
  // hold. A blob has no place there, so PHOTO is dropped, while a GUID can be written as text and
  // KEY stays as a string.
  RemoveUnsupportedInputFields(output.get(), mapping.get());
  ComPtr<IFields> fields;
  mapping->get_Fields(fields.out());
  EXPECT_EQ(outputs::findField(fields.get(), L"PHOTO"), -1);
  const std::int32_t key = outputs::findField(fields.get(), L"KEY");
  // Stops the test here, because -1 as an index below would become a huge unsigned number.
  ASSERT_GE(key, 0);
  EXPECT_EQ(outputs::typeOf(outputs::fieldsIn(fields)[static_cast<std::size_t>(key)]), qiroFieldTypeString);
  ComPtr<IArray> held;
  query<IGPFieldMappingInputs>(mapping)->get_Inputs(held.out());
  // The inputs are the ones that the mapping already has, so there is nothing to reset and the
  // answer is S_FALSE.
  EXPECT_EQ(GPFunctionBase::ResetFieldMapping(mapping.get(), held.get()), S_FALSE);
  // As scripts write it.
  ASSERT_OK(query<IGPValue>(mapping)->SetAsText(L"B B TEXT 5 0 0 FIRST '' first A -1 -1", nullptr));
  // The text calls its input just first, while the list gives a full path. With the database as
  // current workspace both mean one table, and the mapping is left as it is.
  utilities->put_CurrentWorkspace(folder.file(L"city.gdb").c_str());
  EXPECT_EQ(GPFunctionBase::ResetFieldMapping(mapping.get(), inputs.get()), S_FALSE);
  utilities->put_CurrentWorkspace(L"");
  // A list without inputs is accepted too and does not count as an error.
  EXPECT_OK(GPFunctionBase::ResetFieldMapping(mapping.get(), create<IArray>(CLSID_Array).get()));
}

}  // namespace
}  // namespace qiro::test
