// The tests that tools make of their parameters, and the names that they are offered.
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "platform/carto/layer.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/tables.h"
#include "platform/os/utf8.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/outputnames.h"
#include "tests/support/geodatabase.h"
#include "tests/toolbase/fixture.h"

namespace qiro {
namespace {

using test::parameterOf;
using test::summaryOf;
using test::valueOf;

// Holds what the parameter tests share. GoogleTest builds a new fixture for each test, so each one
// starts with its own utilities and its own empty list of messages.
class ParameterTests : public test::Geodatabase {
 protected:
  std::wstring inCity(const wchar_t* name) const { return path(name); }
  // Gives the message at an index as "type/code text". An index at which nothing was reported
  // reads as "none", which the tables of cases use for names that pass.
  std::string message(std::int32_t index) const {
    return test::narrow(summaryOf(messages.get(), index).view());
  }

  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  // Not const, because one of the tests puts a new list in its place for each case.
  ComPtr<IGPMessages> messages = create<IGPMessages>(CLSID_GPMessages);
};

// An output replaces what lies at its path: that is an input's data, by whatever name the input came.
class InputsAndOutputs : public test::OfEveryKind<ParameterTests> {};
INSTANTIATE_FOR_KINDS(InputsAndOutputs);

using NamesOnServer = test::GeodatabaseOnServer;

// Gives the same points class as a layer's name, a layer file, a catalog path, a record of a value
// table and a member of a multivalue, and expects the output at its path to be refused each time.
// The last case writes to points2 and must pass, so likeness of names alone is not enough.
TEST_P(InputsAndOutputs, AreToldApart) {
  const auto points = createPoints(L"points", 1);
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  layer->putref_FeatureClass(query<IFeatureClass>(points).get());
  query<ILayer>(layer)->put_Name(L"My points");
  // The values below are made from the bare name "My points". They lead to the data only because
  // the layer is added under that name first.
  utilities->AddLayer(query<ILayer>(layer).get());
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"points.lyr").c_str()));
  const std::wstring place = inCity(L"points");
  // The same place in capitals and with backslashes. A plain comparison of the strings would take
  // it for another place.
  std::wstring other = inCity(L"POINTS");
  std::replace(other.begin(), other.end(), L'/', L'\\');
  const auto table = create<IGPValueTable>(CLSID_GPValueTable);
  table->AddDataType(dataTypeByName(L"GPFeatureLayer").get());
  // The roads come first and the points second, here and in the list below. A test that looked
  // only at the first entry would let the output pass.
  table->AddRecord(test::arrayOf<IGPValue>({valueOf(L"GPFeatureLayer", inCity(L"roads").c_str())}).get());
  table->AddRecord(test::arrayOf<IGPValue>({valueOf(L"GPFeatureLayer", L"My points")}).get());

  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  list->putref_MemberDataType(dataTypeByName(L"GPFeatureLayer").get());
  list->AddValue(valueOf(L"GPFeatureLayer", inCity(L"roads").c_str()).get());
  list->AddValue(valueOf(L"GPFeatureLayer", L"My points").get());

  // A null second means that the case has one input. The two files of the roads shapefile, .shp
  // and .dbf, count as one place, since writing either would damage the same data. A match with
  // the second input is reported with code 669 and that input's name, where the first has 670.
  const struct {
    ComPtr<IGPValue> first, second;
    std::wstring output;
    const char* message;
  } cases[] = {
      {valueOf(L"GPFeatureLayer", L"My points"), nullptr, place,
       "100/670 The output out is the same as the input first. Choose another output."},
      {valueOf(L"GPFeatureLayer", folder.file(L"points.lyr").c_str()), nullptr, place,
       "100/670 The output out is the same as the input first. Choose another output."},
      {valueOf(L"DEFeatureClass", place.c_str()), nullptr, other,
       "100/670 The output out is the same as the input first. Choose another output."},
      {query<IGPValue>(table), nullptr, place,
       "100/670 The output out is the same as the input first. Choose another output."},
      {query<IGPValue>(list), nullptr, place,
       "100/670 The output out is the same as the input first. Choose another output."},
      {valueOf(L"DEFeatureClass", L"/data/roads.shp"), nullptr, L"/data/roads.dbf",
       "100/670 The output out is the same as the input first. Choose another output."},
      {valueOf(L"DEFeatureClass", inCity(L"roads").c_str()), valueOf(L"GPFeatureLayer", L"My points"), place,
       "100/669 The output out is the same as the input second. Choose another output."},
      {valueOf(L"GPFeatureLayer", L"My points"), nullptr, inCity(L"points2"), "none"},
  };
  for (const auto& c : cases) {
    // The list is used for all cases. Without this, the message of a refused case would still
    // stand when the last one expects "none".
    messages->Clear();
    const auto values = test::arrayOf<IGPParameter>(
        {parameterOf(L"first", L"GPFeatureLayer", c.first),
         parameterOf(L"second", L"GPFeatureLayer", c.second),
         parameterOf(L"out", L"DEFeatureClass", valueOf(L"DEFeatureClass", c.output.c_str()))});
    // The inputs are given by their indices, with -1 where there is no second, and the output by
    // index 2. The message lands at the index of the output, not of the input that it matches, so
    // message(2) is read.
    GPFunctionBase::TestInputNotOutput(utilities.get(), values.get(), values.get(), 0, c.second ? 1 : -1, 2,
                                       messages.get());
    EXPECT_EQ(message(2), c.message);
  }
  utilities->RemoveLayer(L"My points");
}

// An input has to exist only if its data is asked for, while an output must not exist yet and
// needs a name that can be used. Both functions tell of a failure twice, by the flag and by the
// message, and the two must agree.
TEST_F(ParameterTests, DataIsThereAndItsPlaceIsFree) {
  createPoints(L"points", 1);
  const auto settings = test::environments();
  // With overwriting allowed, the existing points would be no reason to refuse the output, and the
  // case that expects 258 would lose its ground.
  query<IGPEnvironmentManagerSettings>(settings)->put_OverwriteOutput(VARIANT_FALSE);
  // The third field counts for inputs only: "nothing" fails with 110 when data is asked for and
  // passes when it is not. The messages are compared by their beginnings. "0/0 " is the blank
  // message that the loop puts in, left as it was.
  const struct {
    const wchar_t* name;
    bool isOutput, asksForData;
    const char* message;
  } cases[] = {{L"points", false, true, "0/0 "},     {L"nothing", false, true, "100/110"},
               {L"nothing", false, false, "0/0 "},   {L"points", true, false, "100/258"},
               {L"new_points", true, false, "0/0 "}, {L"new points", true, false, "100/864"}};
  for (const auto& c : cases) {
    messages = create<IGPMessages>(CLSID_GPMessages);
    // Puts a blank message at index 0, the index of the only parameter. It reads "0/0 " until a
    // test replaces it.
    messages->Add(create<IGPMessage>(CLSID_GPMessage).get());
    const auto parameters = test::arrayOf<IGPParameter>(
        {parameterOf(L"data", L"DEFeatureClass", valueOf(L"DEFeatureClass", inCity(c.name).c_str()),
                     qiroGPParameterTypeRequired,
                     c.isOutput ? qiroGPParameterDirectionOutput : qiroGPParameterDirectionInput)});
    bool failed = false;
    if (c.isOutput)
      GPFunctionBase::TestOutputDataElementParameter(utilities.get(), parameters.get(), 0, L"", failed,
                                                     messages.get(), settings.get());
    else
      GPFunctionBase::TestInputDataElementParameter(utilities.get(), parameters.get(), 0, L"", failed,
                                                    messages.get(), c.asksForData);
    EXPECT_TRUE(message(0).starts_with(c.message)) << message(0) << " " << test::narrow(c.name);
    // The flag has to be set exactly when an error was written, so a case that passes also proves
    // that it stays false.
    EXPECT_EQ(failed, message(0).starts_with("100/"));
  }
}

TEST_F(ParameterTests, PlainValuesAndFieldsAreNamedWithWhatIsWrong) {
  // Three different states: a text where a long is expected, a required double without a value,
  // and an optional string without a value. Only the last is in order.
  const auto values = test::arrayOf<IGPParameter>(
      {parameterOf(L"count", L"GPLong", valueOf(L"GPString", L"x")),
       parameterOf(L"size", L"GPDouble", valueOf(L"GPDouble", nullptr)),
       parameterOf(L"note", L"GPString", valueOf(L"GPString", nullptr), qiroGPParameterTypeOptional)});
  bool failed = false;
  // The optional value goes first, while the flag is still false. The flag is not reset between
  // the next two calls, so the result for size shows in its message alone.
  GPFunctionBase::TestStringParameter(values.get(), 2, L"", failed, messages.get(), nullptr);
  EXPECT_FALSE(failed);
  GPFunctionBase::TestLongParameter(values.get(), 0, L"", failed, messages.get());
  EXPECT_TRUE(failed);
  GPFunctionBase::TestDoubleParameter(values.get(), 1, L"", failed, messages.get());
  EXPECT_EQ(message(0), "100/591 The value of count must be of type long.");
  EXPECT_EQ(message(1), "100/590 size needs a value.");

  createPoints(L"points", 1);
  ComPtr<IDataElement> element;
  // The fields are looked up in the description of the table, so the class has to be there before
  // its element is made.
  ASSERT_OK(utilities->MakeDataElement(inCity(L"points").c_str(), nullptr, element.out()));
  const auto table = query<IDETable>(element);
  // The bare name is found, but the same field behind the name of its table is not.
  const std::pair<const wchar_t*, bool> fields[] = {{L"num", true}, {L"points.NUM", false}, {L"size", false}};
  for (const auto& [name, isThere] : fields) {
    // Each name is judged by itself; a flag left from the name before would make a field that is
    // there look missing.
    failed = false;
    GPFunctionBase::TestFieldGPValue(valueOf(L"Field", name).get(), 2, L"the field", failed, messages.get(),
                                     table.get(), false);
    EXPECT_EQ(failed, !isThere) << test::narrow(name);
  }
  // The text holds the label that was passed in, "the field", and not the name that was looked
  // for.
  EXPECT_EQ(message(2), "100/671 The table has no field named the field.");
}

// The same name can be good in one workspace and bad in another: 2roads is refused in the
// geodatabase, which wants a letter first, and taken as a shapefile in a folder. Letters beyond
// ASCII, as in Straße, are allowed.
TEST_F(ParameterTests, NamesAreTestedAsTheirWorkspaceTakesThem) {
  const std::pair<std::wstring, const char*> names[] = {
      {inCity(L"roads_2"), "none"},
      {inCity(L"Straße"), "none"},
      {inCity(L"a road"),
       "100/354 The name contains a character that is not allowed here. Use letters, digits and "
       "underscores."},
      {inCity(L"2roads"),
       "100/361 The name begins with a character that is not allowed here. Begin it with a letter."},
      {folder.file(L"2roads.shp"), "none"}};
  for (const auto& [name, expected] : names) {
    messages->Clear();
    const HRESULT hr = GPFunctionBase::TestTableName(utilities.get(), name.c_str(), true, messages.get());
    EXPECT_EQ(message(0), expected) << test::narrow(name);
    // Success and silence go together: a name that brings a message also has to bring a failing
    // HRESULT.
    EXPECT_EQ(SUCCEEDED(hr), std::string(expected) == "none");
  }
}

TEST_F(ParameterTests, OutputsWithoutANameGetOneThatIsFree) {
  // Takes the first scratch name, so the next free one is GP1.
  createPoints(L"GP0", 1);
  ComPtr<IDataElement> made;
  const auto settings = test::environments({{L"scratchWorkspace", folder.file(L"city.gdb").c_str()}});
  ASSERT_OK(GPFunctionBase::GenerateScratchDE2(utilities.get(), settings.get(), made.out()));
  EXPECT_EQ(test::textOf(query<IGPValue>(made)), inCity(L"GP1").c_str());
  // The element now points to roads. GenerateScratchDE keeps the workspace and replaces the name,
  // and it gives GP1 again because nothing has been created there in the meantime.
  ASSERT_OK(made->put_CatalogPath(inCity(L"roads").c_str()));
  ASSERT_OK(GPFunctionBase::GenerateScratchDE(utilities.get(), made.get()));
  EXPECT_EQ(test::textOf(query<IGPValue>(made)), inCity(L"GP1").c_str());

  const auto values = test::arrayOf<IGPParameter>(
      {parameterOf(L"in", L"DEFeatureClass", valueOf(L"DEFeatureClass", inCity(L"GP0").c_str())),
       parameterOf(L"out", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                   qiroGPParameterDirectionOutput),
       parameterOf(L"rest", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                   qiroGPParameterDirectionOutput)});
  // The name is made of the input's and the tool's: GP0 and Buffer give GP0_Buffer. The proposal
  // is written into the array, from which it is unpacked. Neither class is ever created, yet the
  // second output must not get the name of the first, so it becomes GP0_Buffer2.
  for (const auto& [output, name] : {std::pair(1, L"GP0_Buffer"), {2, L"GP0_Buffer2"}}) {
    ComPtr<IGPValue> proposed;
    ASSERT_OK(GPFunctionBase::GenerateDefaultOutputPath(settings.get(), L"Buffer", values.get(), values.get(),
                                                        messages.get(), output, 0, L"", 0));
    GPFunctionBase::UnpackGPValue(values.get(), output, proposed.out());
    EXPECT_EQ(test::textOf(proposed), inCity(name).c_str());
  }
}

// A name is free when nothing of any kind has it, nor a file that the output will need.
TEST_F(ParameterTests, FreeNamesBelongToNothingElse) {
  createTable(L"xx0", test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID)}));
  // A lone .dbf is enough to block tmp0 for a shapefile, which would need a file of that very name
  // for its attributes.
  std::ofstream(folder.path() / "tmp0.dbf") << "a table";
  std::filesystem::create_directory(folder.path() / "foreign.gdb");
  std::ofstream(folder.path() / "foreign.gdb" / "a00000001") << "of another program";
  ComPtr<IFeatureDataset> water;
  ASSERT_OK(features->CreateFeatureDataset(L"water", nullptr, water.out()));
  const std::wstring city = folder.file(L"city.gdb"), place = folder.path().wstring();
  // An empty prefix becomes xx. The number stands between prefix and suffix, so tmp and _old.dbf
  // give tmp0_old.dbf, which is free although tmp0.dbf is not. The table xx0 also blocks a feature
  // class, and .shp is not doubled when the suffix already has it.
  const struct {
    const wchar_t *prefix, *suffix, *type;
    std::wstring workspace, name;
  } scratch[] = {{L"", L"", L"FeatureClass", city, inCity(L"xx1")},
                 {L"xx", L"", L"DETable", city, inCity(L"xx1")},
                 {L"tmp", L"", L"FeatureClass", place, folder.file(L"tmp1.shp")},
                 {L"tmp", L".shp", L"FeatureClass", place, folder.file(L"tmp1.shp")},
                 {L"tmp", L"_old.dbf", L"DETable", place, folder.file(L"tmp0_old.dbf")}};
  String name;
  for (const auto& c : scratch) {
    ASSERT_OK(CreateScratchNameBase(utilities.get(), nullptr, c.prefix, c.suffix, c.type, c.workspace, name));
    EXPECT_EQ(name, c.name);
  }
  // The base is first tried as it stands, so "free" stays "free". Otherwise a number is put behind
  // it, counted from 0 and before any extension: xx0 becomes xx00, tmp0.shp becomes tmp00.shp. The
  // base may also bring its own path, with the workspace left empty.
  const std::tuple<std::wstring, std::wstring, std::wstring> unique[] = {
      {L"xx0", city, inCity(L"xx00")},
      {inCity(L"xx0"), L"", inCity(L"xx00")},
      {L"free", city, inCity(L"free")},
      {L"XX0", inCity(L"water"), inCity(L"water/XX00")},  // a geodatabase has each name once
      {L"tmp0.shp", place, folder.file(L"tmp00.shp")},
      {L"city", place, folder.file(L"city0")},  // "city.gdb" is there
      {L"foreign", place, folder.file(L"foreign0")}};
  for (const auto& [base, where, expected] : unique) {
    ASSERT_OK(CreateUniqueNameBase(utilities.get(), nullptr, base, where, name));
    EXPECT_EQ(name, expected);
  }
  // No number helps a name that the geodatabase keeps for itself.
  EXPECT_EQ(CreateUniqueNameBase(utilities.get(), nullptr, L"gpkg_contents", city, name), E_FAIL);
  EXPECT_NE(test::pendingError().find("'gpkg_contents'"), std::string::npos);
  // Before this call the variable held the path of foreign0 from the loop; a failure has to empty
  // it, so that no caller goes on with an old name.
  EXPECT_EQ(name, L"");
}

// Takes the numbers 0 to 11 except 9. Stopping early would give a taken name, and going on from
// the highest would give xx12, so only a search for the lowest gap finds xx9.
TEST_P(InputsAndOutputs, GetTheFirstNumberThatIsFreeAmongMany) {
  constexpr int kFree = 9;
  const auto fields = test::makeFields({test::makeField(L"OBJECTID", qiroFieldTypeOID)});
  for (int i = 0; i < 12; ++i) {
    if (i == kFree) continue;
    // The tables are in capitals and the proposed names are not, so they block each other only if
    // case is ignored.
    createTable((L"XX" + std::to_wstring(i)).c_str(), fields);
    std::ofstream(folder.path() / ("xx" + std::to_string(i) + ".dbf")) << "a table";
  }
  String name;
  // The "a" is there only to be cut off by GetPath, which leaves the geodatabase's own path.
  for (const String& place :
       {FileSystemPath(inCity(L"a")).GetPath(), String(folder.path().wstring().c_str())}) {
    ASSERT_OK(CreateScratchNameBase(utilities.get(), nullptr, L"", L"", L"Table", place, name));
    EXPECT_EQ(FileSystemPath(name).GetFile(), L"xx9") << test::narrow(place.view());
  }
}

// Who asks for a name is about to use it, and others would replace what he makes.
TEST_F(ParameterTests, EachProcessThatAsksForANameGetsItsOwn) {
  const auto ask = [&](const std::wstring& place) {
    String name;
    CreateScratchNameBase(utilities.get(), nullptr, L"", L"", L"Table", place, name);
    return name;
  };
  for (const std::wstring& place : {folder.file(L"city.gdb"), folder.path().wstring()}) {
    const String name = ask(place);
    // Asking alone does not use up a name for the process that asks: until it makes something, it
    // gets the same one again.
    EXPECT_EQ(ask(place), name);  // nothing was made
    const pid_t other = fork();
    // The child begins as a copy of this process, with the same memory, and still has to be given
    // xx1 while xx0 is the parent's. It leaves by _exit, so that it neither runs the parent's exit
    // handlers nor goes on with the tests.
    if (other == 0) _exit(ask(place).EndsWithNoCase(L"xx1") ? 0 : 1);
    // Begins as a value other than 0, so that a wait that fails does not look like a child that
    // succeeded.
    int result = -1;
    waitpid(other, &result, 0);
    EXPECT_TRUE(name.EndsWithNoCase(L"xx0") && result == 0) << test::narrow(name.view());
  }
}

// There a dot stands behind the schema.
TEST_F(NamesOnServer, StayInTheSchemaThatIsThere) {
  ASSERT_EQ(ask("CREATE SCHEMA planning; CREATE TABLE planning.tmp (id int)"), "");
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  String name;
  // The part before the dot is kept as the schema and the number goes behind the table's name.
  // Nothing is created here, so planning.tmp0 is still free when the next call, finding
  // planning.tmp taken, arrives at it too.
  ASSERT_OK(CreateScratchNameBase(utilities.get(), nullptr, L"planning.tmp", L"", L"Table", path(), name));
  EXPECT_EQ(name, path(L"planning.tmp0"));
  ASSERT_OK(CreateUniqueNameBase(utilities.get(), nullptr, L"planning.tmp", path(), name));
  EXPECT_EQ(name, path(L"planning.tmp0"));
}

// The fields come without them, and somebody hears of it.
TEST_F(NamesOnServer, OfDomainsThatADatabaseRefusesAreTold) {
  // Static, so that the lambda below can reach it without a capture. It therefore outlives the
  // test and is cleared for a repeated run.
  static std::vector<std::string> told;
  told.clear();
  const std::string user = onServer->name() + "_user";
  ASSERT_EQ(ask("CREATE ROLE " + user + " LOGIN PASSWORD 'x'"), "");
  const auto connection = onServer->connection();
  connection->SetProperty(L"USER", Variant(fromUtf8(user).c_str()));
  connection->SetProperty(L"PASSWORD", Variant(L"x"));
  ComPtr<IWorkspace> theirs;
  ASSERT_OK(factory->Open(connection.get(), 0, theirs.out()));
  const auto field = test::makeField(L"code", qiroFieldTypeInteger);
  const auto domain = create<IDomain>(CLSID_RangeDomain);
  domain->put_Name(L"Codes"), domain->put_FieldType(qiroFieldTypeInteger);
  ASSERT_OK(query<IFieldEdit>(field)->putref_Domain(domain.get()));
  Losses::tellThrough([](const std::wstring& sentence) { told.push_back(test::narrow(sentence)); });
  // The role may log in but was granted nothing more. The refused domain must not make the call
  // fail; it is only reported as a loss.
  EXPECT_OK(GPFunctionBase::AddDomainsFromFields(test::makeFields({field}).get(), theirs.get()));
  // Taken off before the checks, since a failing ASSERT returns at once and would leave the
  // function in place for later tests.
  Losses::tellThrough(nullptr);
  ASSERT_EQ(told.size(), 1U);
  EXPECT_NE(told[0].find("the domain 'Codes'"), std::string::npos) << told[0];
  theirs.reset();
  ask("DROP ROLE " + user);
}

TEST_F(ParameterTests, RasterNamesFollowTheirFormats) {
  // Without an extension, one band allows 13 characters and three bands allow 9: elevation_123 has
  // 13 and passes, elevation_1234 has 14 and fails. The case of an extension does not matter.
  // Inside a geodatabase the name follows the rules for tables, so it may not begin with a digit.
  const struct {
    std::wstring output;
    std::int32_t bands;
    const char* start;
  } cases[] = {{folder.file(L"elevation_123"), 1, "none"}, {folder.file(L"elevation_1234"), 1, "100/472"},
               {folder.file(L"elevation"), 3, "none"},     {folder.file(L"elevation1"), 3, "100/392"},
               {folder.file(L"elevation.Tif"), 3, "none"}, {folder.file(L"elevation.doc"), 1, "100/445"},
               {inCity(L"2elevation"), 1, "100/361"},      {L"in_memory/a.tif", 1, "100/1167"}};
  for (const auto& c : cases) {
    messages->Clear();
    const auto values =
        test::arrayOf<IGPValue>({valueOf(L"GPString", L"x"), valueOf(L"GPString", c.output.c_str())});
    GPFunctionBase::TestOutputRasterFileName(values.get(), messages.get(), c.bands, 0, 1);
    EXPECT_EQ(message(1).substr(0, std::strlen(c.start)), c.start) << test::narrow(c.output);
  }
}

TEST(RasterValues, AreStoredInTheirPixelType) {
  // The level is the base-2 logarithm rounded down, so 7 gives 2 and 1024 gives 10. Zero and
  // negative values give 0.
  const std::pair<std::int32_t, std::int32_t> levels[] = {{-8, 0}, {0, 0}, {1, 0}, {7, 2}, {1024, 10}};
  for (const auto& [value, level] : levels) EXPECT_EQ(GPFunctionBase::ToPyramidLevel(value), level);
  unsigned char bytes[4] = {};
  // The result points behind the bytes written, so that values can be stored one after another.
  // The fraction is cut off and the rest wraps: 300.7 becomes 300, and 300 - 256 is 44.
  EXPECT_EQ(GPFunctionBase::StoreRasterValue(300.7, PixelU8, bytes), bytes + 1);
  EXPECT_EQ(bytes[0], 44);
  EXPECT_EQ(GPFunctionBase::StoreRasterValue(-2, PixelS16, bytes), bytes + 2);
  // -2 in 16 bits is FFFE, and its high byte comes second on a little-endian machine.
  EXPECT_EQ(bytes[1], 255);
  EXPECT_EQ(GPFunctionBase::StoreRasterValue(1, PixelF64, bytes), nullptr);
}

}  // namespace
}  // namespace qiro
