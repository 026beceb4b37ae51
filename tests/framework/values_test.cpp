/*
 * Sends geoprocessing values through text, copies, stored forms and damaged streams, and checks
 * what must come back. The kValues table drives the parameterized test: a row names a class, its
 * data type and sample texts, and may add a function that puts state into the value which its text
 * does not carry. The tests after it build their own objects for rules that a row cannot express,
 * above all how field mappings join, follow and resize the fields of their inputs. Those mapping
 * tests share tableElement, which makes an input table in memory, and inputOf, which reads back
 * where an output field comes from.
 */
#include <gtest/gtest.h>

#include <limits>
#include <set>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/gp/tables.h"
#include "platform/os/files.h"
#include "platform/text/variantvalue.h"
#include "tests/support/environment.h"
#include "tests/support/storedform.h"
#include "tests/support/valuecases.h"

namespace qiro {
namespace {

using test::ValueCase;

// What a feature class says of itself beside its path.
void describeRoads(IGPValue& value) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto field = create<IFieldEdit>(CLSID_Field);
  field->put_Name(L"LANES");
  field->put_Type(qiroFieldTypeSmallInteger);
  fields->AddField(query<IField>(field).get());
  // IDETable is used unchecked, so a row may name this function only if its class has that
  // interface. The path in the row's text says nothing of these fields, which is why they have to
  // be set by hand.
  const auto table = query<IDETable>(&value);
  table->putref_Fields(query<IFields>(fields).get());
  table->put_HasOID(VARIANT_TRUE);
  table->put_OIDFieldName(L"FID");
  // Tables and feature classes share this function, so the interfaces for shape and extent are
  // asked for first and skipped where a class does not have them.
  if (const auto features = query<IDEFeatureClass>(&value)) {
    features->put_ShapeType(qiroGeometryPolyline);
    features->put_HasZ(VARIANT_TRUE);
  }
  if (const auto dataset = query<IDEGeoDataset>(&value))
    dataset->putref_Extent(makeEnvelope({1, 2, 3, 4}).get());
}

// The row's text is just the name LANES. The type and the default value of 2 exist only in the
// field object given here, so they show whether more than the name survives.
void giveWholeField(IGPValue& value) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  field->put_Name(L"LANES");
  field->put_Type(qiroFieldTypeSmallInteger);
  field->put_DefaultValue(Variant(2));
  query<IGPField>(&value)->putref_Field(query<IField>(field).get());
}

// The sum is about 41338.4333, a fraction that binary cannot hold exactly. Taken as days, the
// .4333 is about 10:24, so a form that kept whole days or few digits would give back another date.
void holdDate(IGPValue& value) { query<IGPVariant>(&value)->put_Value(Variant::date(41338.1 + 1.0 / 3)); }
// Here the variant holds a whole value object, not a number or a text, so a copy or a stored form
// has to carry an object inside the variant.
void holdLength(IGPValue& value) {
  const auto length = create<IGPValue>(CLSID_GPLinearUnit);
  length->SetAsText(L"3 Feet", nullptr);
  query<IGPVariant>(&value)->put_Value(Variant(length.get()));
}

// The text of a data element is its path. The cell size here, like the band count and the
// workspace type in the next two functions, must therefore travel by some other way than the text.
void describeBand(IGPValue& value) { query<IDERasterBand>(&value)->put_CellSizeX(2.5); }
void describeRaster(IGPValue& value) { query<IDERasterDataset>(&value)->put_BandCount(3); }
void describeDatabase(IGPValue& value) {
  query<IDEWorkspace>(&value)->put_WorkspaceType(qiroLocalDatabaseWorkspace);
}

// NaN is unequal even to itself, so a plain comparison with == cannot tell whether a value that
// holds it has come back.
void holdNoNumber(IGPValue& value) {
  query<IGPDouble>(&value)->put_Value(std::numeric_limits<double>::quiet_NaN());
}
constexpr double kNoNumber = std::numeric_limits<double>::quiet_NaN();
void holdNothingOfBand(IGPValue& value) { query<IDERasterBand>(&value)->put_CellSizeX(kNoNumber); }
void holdVariantOfNoNumber(IGPValue& value) { query<IGPVariant>(&value)->put_Value(Variant(kNoNumber)); }
// One side is zero and the other is not, a pair in which the two numbers cannot stand in for each
// other. The comma runs put_X before put_Y.
void holdOneSide(IGPValue& value) {
  query<IGPCellSizeXY>(&value)->put_X(0), query<IGPCellSizeXY>(&value)->put_Y(5);
}
// The quality goes in through the setter, past the text parser. The table lists JPEG 500 as a
// wrong text, so this is a state that text alone is not expected to reach.
void holdOddCompression(IGPValue& value) { query<IGPRasterGDBEnvCompression>(&value)->put_Quality(500); }
// Negative infinity has no digits to write, unlike the 2 Meters that the row gives as text.
void holdEndlessLength(IGPValue& value) {
  query<IGPLinearUnit>(&value)->put_Value(-std::numeric_limits<double>::infinity());
}
// The envelope is fresh and gets no coordinates, yet the extent is marked as given, so the value
// must cope with an area that has no sides.
void holdEmptyArea(IGPValue& value) {
  query<IGPExtent>(&value)->PutExtent(qiroGPExtentGiven, create<IEnvelope>(CLSID_Envelope).get());
}

// A row holds the class, its data type name, a text, a second text that differs from it, a wrong
// text or nullptr, and a function or nothing. The second text often differs in one detail, such as
// the case of one letter in the first row. Wrong texts sit close to the limits: for GPLong,
// -2147483648 is the lowest 32-bit number and 2147483648 is one above the highest. Several rows
// may name one class, as the position in the table keeps the test names apart.
const ValueCase kValues[] = {
    {CLSID_GPString, L"GPString", L"a 'b'; \u4e2d", L"A 'b'; \u4e2d"},
    {CLSID_GPSQLExpression, L"GPSQLExpression", L"\"LANES\" > 2", L"\"LANES\" > 3"},
    {CLSID_GPLong, L"GPLong", L"-2147483648", L"7", L"2147483648"},
    {CLSID_GPDouble, L"GPDouble", L"0.1", L"-3", L"three"},
    {CLSID_GPDouble, L"GPDouble", L"0.1", L"-3", nullptr, holdNoNumber},
    {CLSID_GPBoolean, L"GPBoolean", L"true", L"false", L"maybe"},
    {CLSID_GPDate, L"GPDate", L"2013-03-04 10:11:12", L"2013-03-04", L"yesterday"},
    {CLSID_GPVariant, L"GPVariant", L"text", L"Text"},
    {CLSID_GPVariant, L"GPVariant", L"a date", L"text", nullptr, holdDate},
    {CLSID_GPVariant, L"GPVariant", L"an object", L"text", nullptr, holdLength},
    {CLSID_GPLinearUnit, L"GPLinearUnit", L"2.5 Kilometers", L"2.5 Meters", L"2.5 Parsecs"},
    {CLSID_GPLinearUnit, L"GPLinearUnit", L"2 Meters", L"2 Feet", nullptr, holdEndlessLength},
    {CLSID_GPArealUnit, L"GPArealUnit", L"3 SquareMeters", L"3 Hectares", L"3 Meters"},
    {CLSID_GPExtent, L"GPExtent", L"1 2 3.5 4", L"MAXOF", L"4 3 2 1"},
    {CLSID_GPExtent, L"GPExtent", L"1 2 3.5 4", L"MAXOF", nullptr, holdEmptyArea},
    {CLSID_GPEnvelope, L"GPEnvelope", L"1 2 3.5 4", L"1 2 3.5 5", L"1 2 3"},
    {CLSID_GPPoint, L"GPPoint", L"1.5 -2", L"1.5 2", L"1.5"},
    {CLSID_GPCellSize, L"analysis_cell_size", L"30", L"MINOF", L"-1"},
    {CLSID_GPCellSizeXY, L"GPCellSizeXY", L"30 20.5", L"30 20", L"30"},
    {CLSID_GPCellSizeXY, L"GPCellSizeXY", L"30 20.5", L"30 20", nullptr, holdOneSide},
    {CLSID_GPRasterCompression, L"GPGSXGDBEnvCompression", L"JPEG 75", L"NONE", nullptr, holdOddCompression},
    {CLSID_GPVariant, L"GPVariant", L"text", L"Text", nullptr, holdVariantOfNoNumber},
    {CLSID_DERasterBand, L"DERasterBand", L"/data/dem.tif/Band_1", L"/data/dem.tif", nullptr,
     holdNothingOfBand},
    {CLSID_GPRasterTileSize, L"GPGSXGDBEnvTileSize", L"128 64", L"128 128", L"0 64"},
    {CLSID_GPRasterCompression, L"GPGSXGDBEnvCompression", L"LERC 0.001", L"JPEG 80", L"ZIP"},
    {CLSID_GPRasterCompression, L"GPGSXGDBEnvCompression", L"JPEG2000 100", L"NONE", L"JPEG 500"},
    {CLSID_GPRasterPyramid, L"GPGSXGDBEnvPyramid", L"PYRAMIDS 3 CUBIC JPEG 75 SKIP_FIRST",
     L"PYRAMIDS -1 NEAREST DEFAULT 75 NO_SKIP", L"PYRAMIDS 3 QUARTIC"},
    {CLSID_GPRasterStatisticsEnv, L"GPGSXGDBEnvStatistics", L"STATISTICS 2 3 '0;255'", L"NONE 1 1",
     L"STATISTICS 0 1"},
    {CLSID_GPRasterStatisticsEnv, L"GPGSXGDBEnvStatistics", L"STATISTICS 1 1 7", L"NONE 1 1",
     L"STATISTICS 1 1 5,7"},
    {CLSID_GPField, L"Field", L"LANES", L"NAME", nullptr, giveWholeField},
    {CLSID_GPFields, L"GPFields", L"LANES 'Lane count' SHORT 2 0 0;NAME NAME TEXT 50 0 0",
     L"LANES LANES SHORT 2 0 0", L"LANES LANES TINY 1 0 0"},
    {CLSID_GPFieldNameList, L"GPFieldNameList", L"LANES;'a;b'", L"LANES"},
    {CLSID_GPFieldInfo, L"GPFieldInfo", L"A A VISIBLE NONE;B 'C d' HIDDEN RATIO", L"A A VISIBLE NONE",
     L"A B C"},
    {CLSID_GPFieldMapping, L"GPFieldMapping",
     L"NAME Name TEXT 50 0 0 JOIN ', ' /a.gdb/roads STREET -1 -1 '/my data/b.shp' NAME 0 9",
     L"NAME Name TEXT 50 0 0 JOIN ', ' /a.gdb/roads STREET -1 -1", L"NAME Name TEXT 50 0 0 JOIN"},
    {CLSID_GPMultiValue, L"GPMultiValue", L"one;'two three';'it''s'", L"one"},

    {CLSID_DETable, L"DETable", L"/data/a.gdb/lanes", L"/data/a.gdb/names", nullptr, describeRoads},
    {CLSID_DEFeatureClass, L"DEFeatureClass", L"/data/a.gdb/t/roads", L"/data/b.gdb/t/roads", nullptr,
     describeRoads},
    {CLSID_DEShapefile, L"DEShapefile", L"/data/roads.shp", L"/data/r.shp", nullptr, describeRoads},
    {CLSID_DERasterCatalog, L"DERasterCatalog", L"/a.gdb/tiles", L"/a.gdb/t", nullptr, describeRoads},
    {CLSID_DERepresentationClass, L"DERepresentationClass", L"/a.gdb/r", L"/a.gdb/q", nullptr, describeRoads},
    {CLSID_DERelationshipClass, L"DERelationshipClass", L"/a.gdb/owns", L"/a.gdb/o", nullptr, describeRoads},
    {CLSID_DEFeatureDataset, L"DEFeatureDataset", L"/a.gdb/transport", L"/a.gdb/t"},
    {CLSID_DECoverage, L"DECoverage", L"/data/soil", L"/data/s"},
    {CLSID_DERasterDataset, L"DERasterDataset", L"/data/dem.tif", L"/data/d.tif", nullptr, describeRaster},
    {CLSID_DERasterBand, L"DERasterBand", L"/data/dem.tif/Band_1", L"/data/dem.tif", nullptr, describeBand},
    {CLSID_DEWorkspace, L"DEWorkspace", L"/data/a.gdb", L"/data", nullptr, describeDatabase},
    {CLSID_DEFolder, L"DEFolder", L"/data", L"/data/more"},
    {CLSID_DEFile, L"DEFile", L"/data/notes.txt", L"/data/notes"},
    {CLSID_GPNetCDFWorkspace, L"GPNetCDFWorkspace", L"/data/climate.nc", L"/data/soil.nc"},
    {CLSID_DELayer, L"DELayer", L"/data/roads.lyr", L"/data/r.lyr"},
    {CLSID_DEMapDocument, L"DEMapDocument", L"/data/city.map", L"/data/c.map"},
};

// Needs no state of its own: GoogleTest hands it one row of kValues per test through GetParam.
class ValueClass : public testing::TestWithParam<ValueCase> {};

TEST_P(ValueClass, KeepsWhatItSaysOnEveryRoad) {
  // The helpers get nothing but the row, and no result passes from one to the next.
  test::expectTextGoesRound(GetParam());
  test::expectWrongTextChangesNothing(GetParam());
  test::expectCopiesAreTheirOwn(GetParam());
  test::expectStoredFormsGoRound(GetParam());
  test::expectDamagedStreamsAreRefused(GetParam());
}

TEST(FieldInfo, SaysOfEachEntryWhetherItComesOutWhole) {
  const auto info = create<IGPFieldInfoType>(CLSID_GPFieldInfo);
  BString text;
  ASSERT_EQ(query<IGPValue>(info)->SetAsText(L"A A VISIBLE NONE;B B VISIBLE NONE", nullptr), S_OK);
  // Entries count from 0, so with two of them 1 is the last and 2 is already outside. The refused
  // call must leave the text alone: LONG shows up once, behind B, and an entry without the mark
  // keeps its four words.
  EXPECT_EQ(info->put_AsLongInteger(1, VARIANT_TRUE), S_OK);
  EXPECT_EQ(info->put_AsLongInteger(2, VARIANT_TRUE), E_INVALIDARG);
  ASSERT_EQ(query<IGPValue>(info)->GetAsText(text.out()), S_OK);
  EXPECT_EQ(text, L"A A VISIBLE NONE;B B VISIBLE NONE LONG");
}

// How coordinates are kept goes along with their system.
TEST(ReferenceValues, KeepToleranceAndRange) {
  const auto reference = spatialReferenceOf(3857);
  // 0.25 is exact in binary, so the comparison below can ask for equality instead of nearness.
  query<ISpatialReferenceTolerance>(reference)->put_XYTolerance(0.25);
  // The limits go in as lowest and highest x, then lowest and highest y. That makes box[3] below
  // the highest y, 20.
  reference->SetDomain(-10, 10, -20, 20);
  const auto value = create<IGPValue>(CLSID_GPSpatialReference);
  query<IGPSpatialReference>(value)->putref_SpatialReference(reference.get());
  const auto stored = query<IGPValue>(test::fromStoredForm(test::storedForm(value.get())));
  // Three roads lead to a copy: cloning, the stored form and XML. All of them must carry the
  // tolerance and the domain, which a bare system code would lose.
  for (const auto& copy : {cloneOf(value), stored, query<IGPValue>(test::throughXml(value.get()))}) {
    ComPtr<ISpatialReference> kept;
    double tolerance = 0, box[4] = {};
    // A road that fails gives a null pointer, and the calls after this one would go through it.
    ASSERT_TRUE(copy);
    query<IGPSpatialReference>(copy)->get_SpatialReference(kept.out());
    query<ISpatialReferenceTolerance>(kept)->get_XYTolerance(&tolerance);
    kept->GetDomain(&box[0], &box[1], &box[2], &box[3]);
    EXPECT_EQ(tolerance, 0.25);
    EXPECT_EQ(box[3], 20);
  }
}

TEST(LinearUnit, AnEmptyOneHasNoNumber) {
  const auto value = create<IGPLinearUnit>(CLSID_GPLinearUnit);
  // Starts at 1 so that the 0 expected below must have been written by get_Value. The 5 put in
  // before Empty shows that the old number does not linger.
  double number = 1;
  value->put_Value(5);
  query<IGPValue>(value)->Empty();
  value->get_Value(&number);
  EXPECT_EQ(number, 0);
}

// Builds a table element in memory with the given path and fields; no file is made. A field named
// exactly OID gets the object ID type, and the others become text. The caller may change the type
// later, as the test of output types does.
ComPtr<IDETable> tableElement(const wchar_t* path, std::initializer_list<const wchar_t*> names) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  for (const wchar_t* name : names) {
    const auto field = create<IFieldEdit>(CLSID_Field);
    field->put_Name(name);
    // The view makes this a comparison of characters; comparing the two pointers would say nothing
    // about the names.
    field->put_Type(std::wstring_view(name) == L"OID" ? qiroFieldTypeOID : qiroFieldTypeString);
    fields->AddField(query<IField>(field).get());
  }
  const auto element = create<IDETable>(CLSID_DETable);
  query<IDataElement>(element)->put_CatalogPath(path);
  element->putref_Fields(query<IFields>(fields).get());
  return element;
}

// Tells from which table an output field takes the input with the given number, as the path in
// UTF-8. An empty string means that there is no such output field or no such input, so a test can
// ask for missing ones without failing here.
std::string inputOf(IGPFieldMapping& mapping, const wchar_t* outputField, std::int32_t input) {
  // An unknown name ends with -1 here, which GetFieldMap must refuse. Because || stops at the
  // first failure, map is used only once it has been filled.
  std::int32_t index = -1;
  mapping.FindFieldMap(outputField, &index);
  ComPtr<IGPFieldMap> map;
  ComPtr<IGPValue> table;
  BString path;
  if (FAILED(mapping.GetFieldMap(index, map.out())) || FAILED(map->get_InputTable(input, table.out())))
    return {};
  table->GetAsText(path.out());
  return toUtf8(path.view());
}

TEST(FieldMapping, GathersFieldsOfOneNameAndFollowsItsInputs) {
  const auto tables = create<IArray>(CLSID_Array);
  tables->Add(tableElement(L"/a", {L"OID", L"Name", L"Lanes"}).get());
  tables->Add(tableElement(L"/b", {L"OID", L"NAME"}).get());
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  ASSERT_EQ(mapping->Initialize(tables.get(), nullptr), S_OK);
  std::int32_t maps = 0;
  mapping->get_FieldMapCount(&maps);
  // Five input fields give two maps: Name and NAME join regardless of case, Lanes stands alone,
  // and the object IDs of both tables are left out.
  EXPECT_EQ(maps, 2);
  EXPECT_EQ(inputOf(*mapping.get(), L"name", 0), "/a");
  EXPECT_EQ(inputOf(*mapping.get(), L"name", 1), "/b");
  // Only /a has Lanes, so its map ends after input 0.
  EXPECT_EQ(inputOf(*mapping.get(), L"lanes", 1), "");

  // Each input moves to where the next one was.
  const auto inputs = query<IGPFieldMappingInputs>(mapping);
  ComPtr<IArray> moved;
  ASSERT_EQ(inputs->get_Inputs(moved.out()), S_OK);
  // Here /a becomes /b while the old /b becomes /c. Replacing path by path in turn would make both
  // inputs /b after the first step and both /c after the second, so the inputs have to be matched
  // by their place in the list.
  elementAt<IDataElement>(moved.get(), 0)->put_CatalogPath(L"/b");
  elementAt<IDataElement>(moved.get(), 1)->put_CatalogPath(L"/c");
  EXPECT_EQ(inputOf(*mapping.get(), L"name", 0), "/a") << "the list that was handed out is no copy";
  // Edits to the list take effect with this call. Until then the mapping still answers with the
  // old paths, as the check before it shows.
  ASSERT_EQ(inputs->putref_Inputs(moved.get()), S_OK);
  EXPECT_EQ(inputOf(*mapping.get(), L"name", 0), "/b");
  EXPECT_EQ(inputOf(*mapping.get(), L"name", 1), "/c");
}

// Joins two one-field tables per case and looks at the type and length of the output. Single with
// Integer gives Double because a single has 24 bits for its digits and cannot hold 16777217, while
// a double holds every 32-bit integer. Text lengths take the larger one in either order, so 10
// with 40 and 40 with 10 both give 40.
TEST(FieldMapping, OutputsHoldTheValuesOfAllInputs) {
  constexpr struct {
    qiroFieldType first;
    std::int32_t firstLength;
    qiroFieldType second;
    std::int32_t secondLength;
    qiroFieldType output;
    // -1 stands for a length that is not compared, as in the cases with a numeric output.
    std::int32_t length;
  } cases[] = {{qiroFieldTypeSmallInteger, 0, qiroFieldTypeInteger, 0, qiroFieldTypeInteger, -1},
               {qiroFieldTypeDouble, 0, qiroFieldTypeInteger, 0, qiroFieldTypeDouble, -1},
               {qiroFieldTypeSingle, 0, qiroFieldTypeInteger, 0, qiroFieldTypeDouble, -1},
               {qiroFieldTypeString, 10, qiroFieldTypeString, 40, qiroFieldTypeString, 40},
               {qiroFieldTypeString, 40, qiroFieldTypeString, 10, qiroFieldTypeString, 40},
               {qiroFieldTypeInteger, 0, qiroFieldTypeString, 50, qiroFieldTypeString, 50}};
  for (const auto& each : cases) {
    const auto tables = create<IArray>(CLSID_Array);
    for (const auto& [type, length] :
         {std::pair(each.first, each.firstLength), std::pair(each.second, each.secondLength)}) {
      const auto table = tableElement(L"/a", {L"F"});
      ComPtr<IFields> fields;
      ComPtr<IField> field;
      // The field is changed in place and not put back, so this counts on get_Fields handing out
      // the element's own fields and not copies.
      table->get_Fields(fields.out()), fields->get_Field(0, field.out());
      query<IFieldEdit>(field)->put_Type(type);
      // A length of 0 in the table means that the field keeps the length it was created with.
      if (length > 0) query<IFieldEdit>(field)->put_Length(length);
      tables->Add(table.get());
    }
    const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
    ASSERT_EQ(mapping->Initialize(tables.get(), nullptr), S_OK);
    ComPtr<IFields> fields;
    ComPtr<IField> field;
    auto type = qiroFieldTypeUnknown;
    std::int32_t length = 0;
    ASSERT_EQ(mapping->get_Fields(fields.out()), S_OK);
    ASSERT_EQ(fields->get_Field(0, field.out()), S_OK);
    field->get_Type(&type), field->get_Length(&length);
    EXPECT_EQ(type, each.output);
    EXPECT_TRUE(each.length < 0 || length == each.length) << length;
  }
}

// What its user has left out stays out when another table comes.
TEST(FieldMapping, AddedInputsJoinWhatIsThere) {
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  const auto inputs = query<IGPFieldMappingInputs>(mapping);
  ASSERT_EQ(inputs->AddInput(tableElement(L"/a", {L"Name", L"Lanes"}).get()), S_OK);
  // The maps stand in the order of the fields, so 1 is Lanes. Building the mapping anew from both
  // tables at the next AddInput would bring it back from /a.
  ASSERT_EQ(mapping->RemoveFieldMap(1), S_OK);
  ASSERT_EQ(inputs->AddInput(tableElement(L"/b", {L"NAME", L"Width"}).get()), S_OK);
  EXPECT_EQ(inputOf(*mapping.get(), L"name", 1), "/b");
  EXPECT_EQ(inputOf(*mapping.get(), L"width", 0), "/b");
  // Starts at 0, a valid index, so the -1 must come from the call. FindFieldMap reports a name it
  // does not find through the index and still returns S_OK.
  std::int32_t lanes = 0;
  ASSERT_EQ(mapping->FindFieldMap(L"Lanes", &lanes), S_OK);
  EXPECT_EQ(lanes, -1);
}

// Whatever a damaged file holds, what was read from it can be asked.
TEST(FieldMapping, DamagedOnesAnswerOrAreRefused) {
  const auto tables = create<IArray>(CLSID_Array);
  tables->Add(tableElement(L"/a", {L"Name"}).get());
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  ASSERT_EQ(mapping->Initialize(tables.get(), nullptr), S_OK);
  const test::Bytes whole = test::storedForm(mapping.get());
  int refused = 0;
  // One bit of one byte is flipped per round, and XOR makes sure that the byte really changes.
  // Reading must then either give no value or give one whose text can be asked for without a
  // crash.
  for (std::size_t at = 0; at < whole.size(); ++at) {
    test::Bytes damaged = whole;
    damaged[at] ^= 0x40;
    BString text;
    const auto value = query<IGPValue>(test::fromStoredForm(damaged));
    if (value) value->GetAsText(text.out());
    refused += value ? 0 : 1;
  }
  // Not every change can be noticed: a slash, 0x2F, turns into the letter o, 0x6F, and is still
  // good text. So the test asks for some refusals, not for one per byte.
  EXPECT_GT(refused, 0);
}

// Shapefiles take ten characters: the names of the output are cut, those of the input stay.
TEST(FieldMapping, FitsOutputNamesToTheWorkspace) {
  // Declared first and so destroyed last, after the workspace that was opened in it has been let
  // go.
  const test::TemporaryFolder folder;
  ComPtr<IWorkspace> workspace;
  ASSERT_EQ(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                ->OpenFromFile(folder.path().wstring().c_str(), 0, workspace.out()),
            S_OK);
  const auto tables = create<IArray>(CLSID_Array);
  // Both names have 15 characters and share the first ten, POPULATION. A plain cut would give the
  // same name twice.
  tables->Add(tableElement(L"/a", {L"POPULATION_1990", L"POPULATION_2000"}).get());
  const auto mapping = create<IGPFieldMapping>(CLSID_GPFieldMapping);
  ASSERT_EQ(mapping->Initialize(tables.get(), workspace.get()), S_OK);
  std::set<std::wstring> outputs;
  for (std::int32_t i = 0; i < 2; ++i) {
    ComPtr<IGPFieldMap> map;
    ComPtr<IField> field;
    BString output, input;
    ASSERT_EQ(mapping->GetFieldMap(i, map.out()), S_OK);
    map->get_OutputField(field.out());
    field->get_Name(output.out());
    map->get_InputFieldName(0, input.out());
    EXPECT_LE(output.view().size(), 10u);
    EXPECT_EQ(input.view().size(), 15u);
    outputs.emplace(output.view());
  }
  // The set drops duplicates, so a size of 2 proves that the shortened names still differ.
  EXPECT_EQ(outputs.size(), 2u);
}

TEST(DataElement, DescribesItselfByName) {
  const auto roads = create<IGPValue>(CLSID_DEFeatureClass);
  roads->SetAsText(L"/data/city.gdb/roads", nullptr);
  // Comes after SetAsText, so that the element has both a path and the properties that a path
  // cannot tell.
  describeRoads(*roads.get());
  // Names are found whatever their case, as catalogPath and shapetype show. HasM is not set by
  // describeRoads and must still answer, with false.
  const struct {
    const wchar_t* property;
    Variant value;
  } cases[] = {
      {L"catalogPath", L"/data/city.gdb/roads"},
      {L"Path", L"/data/city.gdb"},
      {L"BaseName", L"roads"},
      {L"DataElementType", L"DEFeatureClass"},
      {L"shapetype", L"Polyline"},
      {L"HasZ", true},
      {L"OIDFieldName", L"FID"},
      {L"HasM", false},
  };
  for (const auto& c : cases) {
    Variant value;
    EXPECT_EQ(query<IGPDescribe>(roads)->Describe(c.property, value.out()), S_OK) << toUtf8(c.property);
    EXPECT_EQ(value, c.value) << toUtf8(c.property);
  }
  Variant none;
  // S_FALSE counts as success for SUCCEEDED, so whoever asks for a property has to compare with
  // S_OK to know that there is an answer.
  EXPECT_EQ(query<IGPDescribe>(roads)->Describe(L"Colour", none.out()), S_FALSE);
}

// Fields in documents stay fields, whatever values have fields too.
TEST(Fields, StayFieldsInXml) {
  const auto table = tableElement(L"/a", {L"Name"});
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  const auto copy = query<IDETable>(test::throughXml(table.get()));
  ASSERT_TRUE(copy);
  ASSERT_EQ(copy->get_Fields(fields.out()), S_OK);
  ASSERT_EQ(fields->get_Field(0, field.out()), S_OK);
  // A field on its own can be edited through this interface, so asking for it tells more about the
  // object that was read than the success of get_Field does.
  EXPECT_TRUE(query<IFieldEdit>(field));
}

// GoogleTest wants unique names made of letters, digits and underscores. The index tells apart
// rows of one type, so the first row becomes GPString0. Copying character by character is enough
// because the type names are plain ASCII.
INSTANTIATE_TEST_SUITE_P(All, ValueClass, testing::ValuesIn(kValues), [](const auto& test) {
  const std::wstring name = test.param.dataType + std::to_wstring(test.index);
  return std::string(name.begin(), name.end());
});

}  // namespace
}  // namespace qiro
