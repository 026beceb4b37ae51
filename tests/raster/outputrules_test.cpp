// What outputs are called until somebody names them, which names their places take, and which values belong
// to a parameter.
#include <fstream>

#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "qiro/toolbase/namingrun.h"
#include "tests/raster/probe.h"
#include "tests/support/otherpeople.h"

namespace qiro::test {
namespace {

using ParamRecord = GPGSXFunc::ParamRecord;

// Calls single methods of a probe tool with parameters and values made here, and checks the names
// it proposes, the places it chooses and the messages it gives. The tool of toolFor has its input
// at 0 and its output at 1, which is why 1 is the index in nearly all calls. Where a method relies
// on what an earlier step would have collected, such as the inputs or the settings, a test puts
// that into the members of the probe itself. Paths from folder.file are plain files, those from
// path lie in the geodatabase, and many rules differ between the two.
class OutputRules : public Geodatabase {
 protected:
  static ComPtr<IGPValue> valueAt(REFCLSID kind, const std::wstring& at) {
    return query<IGPValue>(elementFor(kind, at));
  }
  ComPtr<IGPParameter> output(const wchar_t* type) { return parameterOf(L"out", type, valueOf(type, L"")); }
  // The type names the data type of the output. A class id and a domain are given just by the test
  // of extensions, whose files need the list of allowed endings.
  ComPtr<OutputProbe> toolFor(const wchar_t* type, const CLSID* typeId = nullptr,
                              const ComPtr<IGPDomain>& domain = nullptr) {
    const auto made =
        make<OutputProbe>(std::vector<ParamRecord>{{.name = L"in", .dataTypeIID = &IGPGSXGeoDataType::iid},
                                                   {.name = L"out",
                                                    .displayName = L"Output",
                                                    .direction = qiroGPParameterDirectionOutput,
                                                    .dataTypeCLSID = typeId,
                                                    .dataType = dataTypeByName(type),
                                                    .domain = domain}});
    // Gives the output at index 1 the beginning of its proposed names: an input "my dem.img" leads
    // to Slope_my_dem1.
    made->SetOutputParamRecords(1, L"Slope", 0);
    return made;
  }
  // Hides the file() of Geodatabase, which therefore has to be called with its class name.
  std::string file(const char* name) { return (folder.path() / name).string(); }

  // One set for a whole test, in which messages may gather. Tests that compare the first message
  // case by case make a set for each case instead.
  ComPtr<IGPMessages> messages = create<IGPMessages>(CLSID_GPMessages);
};

TEST_F(OutputRules, ProposalsFitTheirPlace) {
  const std::wstring dem = folder.file(L"my dem.img"), geopackage = folder.file(L"towns.gpkg");
  std::filesystem::copy_file(Geodatabase::file(), toSystemPath(geopackage));
  // A proposal is the beginning, the input's name with a line for the blank, and a number. Without
  // an extension it has at most 13 characters: Slope_my_dem1 has just 13, and when 1 to 9 are
  // taken a letter gives way to the second digit, as in Slope_my_de10. Feature classes and tables
  // in a folder get .shp and .dbf, whatever extension is asked for.
  const struct {
    const wchar_t *type, *extension, *workspace;
    int taken;  // how many of the names exist
    std::string expected;
  } cases[] = {
      {L"DERasterDataset", nullptr, L"", 0, file("Slope_my_dem1")},
      {L"DERasterDataset", nullptr, L"", 9, file("Slope_my_de10")},
      {L"DERasterDataset", L"tif", L"", 0, file("Slope_my_dem1.tif")},
      {L"DERasterDataset", L"tif", L"in_memory", 0, "in_memory/Slope_my_dem1"},
      {L"DERasterDataset", L"tif", geopackage.c_str(), 0, file("Slope_my_dem1.tif")},  // which keeps none
      {L"DEFeatureClass", L"tif", geopackage.c_str(), 0, file("towns.gpkg/Slope_my_dem1")},
      {L"DEFeatureClass", L"tif", L"", 0, file("Slope_my_dem1.shp")},
      {L"DEFeatureClass", L"tif", L"in_memory", 0, "in_memory/Slope_my_dem1"},
      {L"DETable", L"tif", L"", 0, file("Slope_my_dem1.dbf")},
  };
  for (const auto& test : cases) {
    // The files stay for the cases after this one. So the case that expects Slope_my_dem1 in the
    // folder comes before the one with 9 taken, and the later ones have an extension or another
    // workspace.
    for (int i = 1; i <= test.taken; ++i) std::ofstream(file(("Slope_my_dem" + std::to_string(i)).c_str()));
    const auto tool = toolFor(test.type);
    const auto parameters = arrayOf<IGPParameter>(
        {parameterOf(L"in", L"GPGSXGeoData", valueAt(CLSID_DERasterDataset, dem)), output(test.type)});
    const auto settings = environments();
    for (int again = 0; again < 2; ++again) {  // the second time it is the output's own
      EXPECT_OK(tool->UpdateDefaultOutputName2(1, parameters.get(), parameters.get(), test.workspace,
                                               settings.get(), test.extension));
      // Holds in both rounds: a second call must not count on to the next number.
      EXPECT_EQ(shownBy(parameters, 1), test.expected);
    }
    altered(elementAt<IGPParameter>(parameters.get(), 1));
    // With overwriting off, S_OK means that the proposed name was free.
    tool->m_analysisEnvironment->put_Overwrite(qiroMayNotOverwrite);
    EXPECT_EQ(tool->ValidateExistence(1, nullptr, parameters.get(), parameters.get(), messages.get(), 0,
                                      settings.get()),
              S_OK)
        << test.expected << narrow(summaryOf(messages.get(), 0).view());
  }
}

TEST_F(OutputRules, ProposalsAreAccepted) {
  const auto tool = toolFor(L"DERasterDataset");
  // Characters that names in a geodatabase cannot have are left out, not replaced: a+b,{c};d
  // becomes abcd.
  for (const auto& [name, proposed] :
       {std::pair{L"x'y.tif", L"Slope_xy1"}, {L"a+b,{c};d.tif", L"Slope_abcd1"}}) {
    const auto parameters = arrayOf<IGPParameter>(
        {parameterOf(L"in", L"GPGSXGeoData", valueAt(CLSID_DERasterDataset, folder.file(name))),
         output(L"DERasterDataset")});
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    EXPECT_OK(tool->UpdateDefaultOutputName(1, parameters.get(), parameters.get(), BString(path(L"").c_str()),
                                            environments().get()));
    // The check gets the parameters here, where other tests hand it bare values. It must agree
    // with the name that the call before has just put into them.
    EXPECT_EQ(tool->ValidateDEExtension(1, parameters.get(), parameters.get(), 0, found.get()), S_OK)
        << narrow(summaryOf(found.get(), 0).view());
    EXPECT_EQ(shownBy(parameters, 1), narrow(path(proposed)));
  }
}

// A variable hands out copies, and does not say who has named what it holds. Outside of runs it keeps none.
TEST_F(OutputRules, ProposalsAreForVariablesWithoutAName) {
  const auto tool = toolFor(L"DERasterDataset");
  // Three states: outside of a run the variable stays empty, within one an empty variable gets a
  // proposal, and a name that is already there is kept.
  const struct {
    bool runs;
    std::string given, expected;
  } cases[] = {
      {false, "", ""}, {true, "", file("Slope_dem1.tif")}, {true, file("steep.tif"), file("steep.tif")}};
  for (const auto& each : cases) {
    // The parameter holds the variable, not the raster in it, so the tool has to look through it
    // and write the proposal back.
    const auto variable = create<IGPVariable>(CLSID_GPVariable);
    variable->putref_Value(valueOf(L"DERasterDataset", fromUtf8(each.given).c_str()).get());
    const auto parameters = arrayOf<IGPParameter>(
        {parameterOf(L"in", L"GPGSXGeoData", valueAt(CLSID_DERasterDataset, folder.file(L"dem.tif"))),
         parameterOf(L"out", L"DERasterDataset", query<IGPValue>(variable))});
    // The run lasts as long as this object, so it must be held until the call below is done. A
    // temporary would end it at once.
    const auto naming = each.runs ? std::make_unique<NamingRun>() : nullptr;
    EXPECT_OK(tool->UpdateDefaultOutputName(1, parameters.get(), parameters.get(), BString(),
                                            environments().get()));
    EXPECT_EQ(shownBy(parameters, 1), each.expected);
  }
}

TEST_F(OutputRules, FormatsThatNobodyWritesAreRefused) {
  const auto tool = toolFor(L"DERasterDataset");
  for (const auto& [name, message] :
       {std::pair{L"b.yrv", "100/876"}, {L"b.xyz", "100/876"}, {L"b.tif", "none"}, {L"b.crf", "none"}}) {
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    const auto element = valueAt(CLSID_DERasterDataset, folder.file(name));
    // The output is at index 1, so the list needs a place before it, which may be null. The result
    // is not looked at, as the message tells more.
    tool->ValidateDEExtension(1, arrayOf<IGPValue>({nullptr, element}).get(), nullptr, 0, found.get());
    // Seven characters are the length of a code such as 100/876. The shorter "none" comes through
    // whole.
    EXPECT_EQ(narrow(summaryOf(found.get(), 0).view()).substr(0, 7), message) << narrow(name);
  }
}

TEST_F(OutputRules, OutputsNeverGoWhereNothingCanBeWritten) {
  // A workspace that is given wins over the folder of the input and loses its last slash, even if
  // it does not exist. An input inside a netCDF file or a feature dataset gives no folder to write
  // to, so the place falls back to one of the user's.
  const struct {
    std::wstring input;
    const wchar_t* workspace;
    std::string expected;  // empty: a folder of the user's
  } cases[] = {
      {folder.file(L"a.tif"), L"", folder.path().string()},
      {folder.file(L"a.tif"), L"/some/where/", "/some/where"},
      {folder.file(L"air.nc/ozone"), L"", ""},
      {path(L"transport/roads"), L"", ""},
      {L"", L"", ""},
  };
  ComPtr<IFeatureDataset> transport;
  // The dataset has to be there before the loop, since one input lies in it.
  ASSERT_OK(features->CreateFeatureDataset(L"transport", nullptr, transport.out()));
  const auto tool = toolFor(L"DERasterDataset");
  for (const auto& test : cases) {
    // Goes in as the workspace that was asked for and comes back as the one chosen.
    String place(test.workspace);
    // Starting reserved at 1 makes a call that leaves both numbers untouched fail the sum below.
    BOOL notWorkspace = 0, reserved = 1;
    ComPtr<IName> name;
    EXPECT_OK(tool->GetDefaultOutputWorkspaceInfo(BString(test.input.c_str()), BString(),
                                                  dataTypeByName(L"DERasterDataset").get(), place,
                                                  &notWorkspace, name.out(), &reserved));
    EXPECT_EQ(notWorkspace + reserved, 0);
    if (!test.expected.empty()) {
      EXPECT_EQ(narrow(place.view()), test.expected);
    } else {
      EXPECT_NE(place.Find(L"Gridsage"), -1) << narrow(place.view());
    }
  }
  // The geopackage lies under /usr, where an ordinary user cannot write. Root can, so for root
  // this part runs as another user; otherwise the place would be a good one and the check would
  // prove nothing.
  const auto besideOthers = [&] {
    String place;
    BOOL notWorkspace = 0, reserved = 0;
    ComPtr<IName> name;
    EXPECT_OK(tool->GetDefaultOutputWorkspaceInfo(BString(L"/usr/towns.gpkg/roads"), BString(),
                                                  dataTypeByName(L"DETable").get(), place, &notWorkspace,
                                                  name.out(), &reserved));
    EXPECT_NE(narrow(place.view()), "/usr/towns.gpkg");
  };
  ::geteuid() == 0 ? as(kAnna, besideOthers) : besideOthers();
}

// Among the files of a geodatabase one would go with it.
TEST_F(OutputRules, FilesLieBesideAGeodatabase) {
  const auto tool = toolFor(L"DEFile");
  const std::filesystem::path database = std::filesystem::path(path(L"roads")).parent_path();
  // The type that is handed over decides, not the tool, which is the same for both: a file goes
  // one folder up, while a raster stays in the geodatabase.
  for (const auto& [type, expected] :
       {std::pair(L"DEFile", database.parent_path()), {L"DERasterDataset", database}}) {
    String place(database.wstring());
    BOOL notWorkspace = 0, reserved = 0;
    ComPtr<IName> name;
    EXPECT_OK(tool->GetDefaultOutputWorkspaceInfo(BString(), BString(), dataTypeByName(type).get(), place,
                                                  &notWorkspace, name.out(), &reserved));
    EXPECT_EQ(narrow(place.view()), expected.string());
  }
}

TEST_F(OutputRules, NamesOfGridsAreShort) {
  const auto tool = toolFor(L"DERasterDataset");
  const auto three = valueAt(CLSID_DERasterDataset, folder.file(L"three.tif"));
  // No raster is written; the number of bands is put on the element itself.
  query<IDERasterDataset>(three)->put_BandCount(3);
  const auto parameters = arrayOf<IGPValue>({three, valueAt(CLSID_DERasterDataset, folder.file(L"slope"))});
  std::int32_t limit = 0;
  EXPECT_OK(tool->GetOutputRasterNameLenLimit(1, parameters.get(), three.get(), &limit));
  EXPECT_EQ(limit, 13);
  // With this set, the three bands of the input bring the limit from 13 down to 9. It stays set
  // for the cases below.
  tool->GetOutParamExtraxFromIndex(1)->precisionDigits[0] = 4;  // the bands are those of the input
  EXPECT_OK(tool->GetOutputRasterNameLenLimit(1, parameters.get(), three.get(), &limit));
  EXPECT_EQ(limit, 9);

  // Ten characters: short enough for the limit of 13, too long for that of 9, so the message shows
  // which of the two was used.
  const auto output = valueAt(CLSID_DERasterDataset, folder.file(L"slopeofall"));
  const auto outputs = arrayOf<IGPValue>({three, output});
  // Mode 3 has the short limit just with several bands, mode 4 already with one, and mode 0 not
  // even with three.
  const struct {
    std::int32_t stackMode, bands;
    const char* message;
  } cases[] = {{0, 3, "none"}, {3, 1, "none"}, {3, 3, "100/879"}, {4, 1, "100/879"}};
  for (const auto& test : cases) {
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    tool->m_outputStackMode = test.stackMode;
    query<IDERasterDataset>(output)->put_BandCount(test.bands);
    tool->ValidateDEExtension(1, outputs.get(), nullptr, 0, found.get());
    EXPECT_EQ(narrow(summaryOf(found.get(), 0).view()).substr(0, 7), test.message)
        << test.stackMode << " " << test.bands;
  }
}

// An ending that is missing can be added, but a wrong one is refused and never exchanged, even
// where fixing is allowed. Upper case is accepted and kept, as in rows.DBF. A feature class in a
// geodatabase needs no ending.
TEST_F(OutputRules, ExtensionsFollowTheKindOfData) {
  const auto files = create<IGPFileDomain>(CLSID_GPFileDomain);
  files->AddType(L"txt");
  const struct {
    const CLSID& kind;
    std::wstring at;
    // Whether the check may add the ending itself. If not, a missing one is an error and the name
    // stays as it was.
    bool mayFix;
    const char *message, *becomes;
    // While the tool runs, the ending is added even without mayFix: rows becomes rows.dbf, where
    // the same case outside of a run gives 100/882.
    bool runs = false;
  } cases[] = {
      {CLSID_DEFeatureClass, folder.file(L"roads"), true, "none", "roads.shp"},
      {CLSID_DEFeatureClass, folder.file(L"roads"), false, "100/880", "roads"},
      {CLSID_DEFeatureClass, folder.file(L"roads.dbf"), true, "100/881", "roads.dbf"},
      {CLSID_DEFeatureClass, path(L"roads"), false, "none", "roads"},
      {CLSID_DETable, folder.file(L"my rows"), true, "100/127", "my rows"},
      {CLSID_DETable, folder.file(L"rows"), true, "none", "rows.dbf"},
      {CLSID_DETable, folder.file(L"rows"), false, "100/882", "rows"},
      {CLSID_DETable, folder.file(L"rows"), false, "none", "rows.dbf", true},
      {CLSID_DETable, folder.file(L"rows.csv"), true, "100/883", "rows.csv"},
      {CLSID_DETable, folder.file(L"rows.DBF"), true, "none", "rows.DBF"},
      {CLSID_DEFile, folder.file(L"notes"), true, "none", "notes.txt"},
      {CLSID_DEFile, folder.file(L"notes"), false, "100/885", "notes"},
      {CLSID_DEFile, folder.file(L"notes.doc"), true, "100/887", "notes.doc"},
  };
  for (const auto& test : cases) {
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    const auto element = valueAt(test.kind, test.at);
    // The tool is declared for files in all cases, with txt as allowed ending. That rows still
    // becomes rows.dbf shows that the kind of the element counts.
    const auto tool =
        toolFor(L"DEFile", test.kind == CLSID_DEFile ? &CLSID_DEFileType : nullptr, query<IGPDomain>(files));
    tool->m_validatingFromExecute = test.runs;
    tool->ValidateDEExtension(1, arrayOf<IGPValue>({nullptr, element}).get(), nullptr, test.mayFix,
                              found.get());
    EXPECT_EQ(narrow(summaryOf(found.get(), 0).view()).substr(0, 7), test.message) << narrow(test.at);
    // The ending is written into the element that was handed over, so the new name is read from
    // there.
    EXPECT_EQ(std::filesystem::path(narrow(textOf(element).view())).filename(), test.becomes);
  }
}

TEST_F(OutputRules, AProjectionFileBesideAnOutputIsFound) {
  const auto tool = toolFor(L"DEFeatureClass");
  // The temporary stream closes with this statement, so the file is complete before the first
  // check.
  std::ofstream(file("roads.prj")) << "left over";
  // S_FALSE says that a .prj of the same name lies there. The roads in the geodatabase share the
  // name but not the place, so they are not affected.
  const std::pair<std::wstring, HRESULT> cases[] = {
      {folder.file(L"roads.shp"), S_FALSE}, {folder.file(L"rivers.shp"), S_OK}, {path(L"roads"), S_OK}};
  for (const auto& [at, expected] : cases) {
    const auto element = valueAt(CLSID_DEFeatureClass, at);
    EXPECT_EQ(tool->CheckAdditionalFileExist(1, query<IDEGeoDataset>(element).get(), messages.get()),
              expected)
        << narrow(at);
  }
}

TEST_F(OutputRules, AnOutputIsNotCalledLikeWhatHoldsAnInput) {
  const auto tool = toolFor(L"DEFeatureClass");
  createPoints(L"towns", 1);
  const auto output = valueAt(CLSID_DEFeatureClass, path(L"towns"));
  // The dataset exists already, but no inputs have been collected yet. Existing alone is no clash
  // for this check.
  EXPECT_OK(tool->CheckOutputIsSameAsInput(1, output.get(), messages.get()));
  const auto other = valueAt(CLSID_DEFeatureClass, path(L"rivers"));
  const auto layer = create<IGPLayer>(CLSID_GPFeatureLayer);
  // The name shown for the layer differs from that of its data, so the clash can be found just
  // through the data element behind it.
  layer->put_NameString(L"my towns");
  layer->putref_DataElement(query<IDataElement>(valueAt(CLSID_DEFeatureClass, path(L"towns"))).get());
  // The layer comes second, so the search must go on past an input that does not match.
  tool->m_inputTypeData = arrayOf<IGPValue>({other, query<IGPValue>(layer)});
  EXPECT_EQ(tool->CheckOutputIsSameAsInput(1, output.get(), messages.get()), E_FAIL);
  const auto shown = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(shown->putref_FeatureClass(query<IFeatureClass>(createPoints(L"lakes", 1)).get()));
  ASSERT_OK(saveLayerFile(query<ILayer>(shown).get(), folder.file(L"water.lyr").c_str()));
  // Here the data is known only from within the layer file, whose own path has nothing in common
  // with the output.
  tool->m_inputTypeData->Add(valueOf(L"GPFeatureLayer", folder.file(L"water.lyr").c_str()).get());
  const auto lakes = valueAt(CLSID_DEFeatureClass, path(L"lakes"));
  EXPECT_EQ(tool->CheckOutputIsSameAsInput(1, lakes.get(), messages.get()), E_FAIL);
  // The geodatabase itself, which holds the inputs: writing over it would take them along.
  const auto database = valueAt(CLSID_DEFeatureClass, path(L""));
  EXPECT_EQ(tool->CheckOutputIsSameAsInput(1, database.get(), messages.get()), E_FAIL);
  // "town" is the beginning of "towns" but another name, so comparing the beginnings of paths
  // would not do.
  EXPECT_OK(
      tool->CheckOutputIsSameAsInput(1, valueAt(CLSID_DEFeatureClass, path(L"town")).get(), messages.get()));
}

TEST_F(OutputRules, AnOutputIsNoneOfTheRastersThatItsSettingsName) {
  const auto tool = toolFor(L"DERasterDataset");
  ComPtr<IRasterDataset> made;
  ASSERT_OK(copyRaster({relief({.columns = 10}).get(), L"grid", workspace.get(), L"", nullptr, 1, nullptr},
                       made.out()));
  // No inputs are given, so a clash can come just from the mask.
  tool->m_envManager = environments({{L"mask", path(L"grid").c_str()}});
  // Upper case on purpose: names in a geodatabase are the same whatever their case.
  const auto output = valueAt(CLSID_DERasterDataset, path(L"GRID"));
  EXPECT_EQ(tool->CheckOutputIsSameAsInput(1, output.get(), messages.get()), E_FAIL);
  const auto other = valueAt(CLSID_DERasterDataset, path(L"other"));
  EXPECT_OK(tool->CheckOutputIsSameAsInput(1, other.get(), messages.get()));
}

TEST_F(OutputRules, AnOutputIsNoMemberOfAList) {
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>{
      {.name = L"in", .dataTypeIID = &IGPMultiValueType::iid}, {.name = L"out", .displayName = L"Output"}});
  createPoints(L"towns", 1);
  const auto layer = create<IGPLayer>(CLSID_GPFeatureLayer);
  layer->put_NameString(L"my towns");
  layer->putref_DataElement(query<IDataElement>(valueAt(CLSID_DEFeatureClass, path(L"towns"))).get());
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  ASSERT_OK(list->putref_MemberDataType(dataTypeByName(L"GPFeatureLayer").get()));
  ASSERT_OK(list->AddValue(query<IGPValue>(layer).get()));
  const auto parameters =
      arrayOf<IGPParameter>({parameterOf(L"in", L"GPMultiValue", query<IGPValue>(list)), nullptr});
  // Fills m_inputTypeData from the parameters, which other tests do by hand. This way the list
  // itself is taken apart by the tool.
  ASSERT_OK(tool->CollectInputDETypeData(parameters.get(), -1));
  // Stops here if nothing was collected for the list, as the check below would then have no input
  // to compare with.
  ASSERT_TRUE(elementAt<IGPValue>(tool->m_inputTypeData.get(), 0));
  const auto output = valueAt(CLSID_DEFeatureClass, path(L"TOWNS"));
  EXPECT_EQ(tool->CheckOutputIsSameAsInput(1, output.get(), messages.get()), E_FAIL);
}

TEST_F(OutputRules, TwoOutputsHaveTwoPlaces) {
  const ParamRecord output{.name = L"out",
                           .displayName = L"Output",
                           .direction = qiroGPParameterDirectionOutput,
                           .dataType = dataTypeByName(L"DERasterDataset")};
  // Two outputs with the same record, at 0 and 1, so here the index tells them apart.
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>{output, output});
  const auto settings = environments();
  // Slope and slope differ in case alone and count as one place. Neither is written by this test,
  // so the failure comes from the other output and not from a dataset that exists.
  for (const auto& [second, expected] : {std::pair(L"Slope", E_FAIL), {L"aspect", S_OK}}) {
    const auto parameters = arrayOf<IGPParameter>(
        {parameterOf(L"one", L"DERasterDataset", valueAt(CLSID_DERasterDataset, path(L"slope"))),
         parameterOf(L"two", L"DERasterDataset", valueAt(CLSID_DERasterDataset, path(second)))});
    // Both are marked before the first check, because checking one output involves the other as
    // well.
    for (std::int32_t i : {0, 1}) altered(elementAt<IGPParameter>(parameters.get(), i));
    for (std::int32_t i : {0, 1})
      EXPECT_EQ(tool->ValidateExistence(i, nullptr, parameters.get(), parameters.get(), messages.get(), 0,
                                        settings.get()),
                i == 0 ? S_OK : expected)
          << narrow(second) << i << narrow(summaryOf(messages.get(), 0).view());
  }
}

TEST_F(OutputRules, ListsAreTestedMemberByMember) {
  const auto tool = toolFor(L"GPString");
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  choices->AddStringCode(L"A", L"A");
  const auto parameter = parameterOf(L"out", L"GPString", nullptr);
  // The choices are on the parameter at index 1, while the record of the tool has no domain. The
  // value to test is handed over separately, so the parameter needs none.
  query<IGPParameterEdit>(parameter)->putref_Domain(query<IGPDomain>(choices).get());
  const auto parameters = arrayOf<IGPParameter>({nullptr, parameter});
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  list->AddValue(valueOf(L"GPString", L"A").get());
  // Takes the list by reference, so the second call sees the member added in between.
  const auto test = [&] {
    return tool->ValidateDomain(1, query<IGPValue>(list).get(), parameters.get(), messages.get(), 1);
  };
  EXPECT_EQ(test(), S_OK);
  list->AddValue(valueOf(L"GPString", L"wrong").get());
  EXPECT_EQ(test(), E_FAIL);
  const std::string told = narrow(summaryOf(messages.get(), 0).view());
  // The good member leaves no message ahead of this one, and the text names the member that
  // failed, not the whole list.
  EXPECT_EQ(told.substr(0, 7), "100/864");
  EXPECT_NE(told.find("wrong"), std::string::npos) << told;
}

TEST_F(OutputRules, FieldsBecomeChoices) {
  const auto towns = valueAt(CLSID_DETable, path(L"towns"));
  // The fields are put on the element, so no table needs to exist.
  query<IDETable>(towns)->putref_Fields(
      makeFields({makeField(L"OID", qiroFieldTypeOID), makeField(L"NAME", qiroFieldTypeString, 9),
                  makeField(L"AREA", qiroFieldTypeDouble)})
          .get());
  const auto numbers = create<IGPFieldDomain>(CLSID_GPFieldDomain);
  // Lets through numbers of type double and nothing else, so of the three fields just AREA becomes
  // a choice.
  numbers->AddType(qiroFieldTypeDouble);
  ComPtr<IGPCodedValueDomain> choices;
  std::int32_t count = 0;
  BString name;
  ASSERT_OK(toolFor(L"Field")->MakeFieldCodedValueDomain(towns.get(), numbers.get(), choices.out()));
  choices->get_CodeCount(&count);
  // Must hold before the choice at 0 is read.
  ASSERT_EQ(count, 1);
  choices->get_Name(0, name.out());
  EXPECT_EQ(narrow(name.view()), "AREA");
}

}  // namespace
}  // namespace qiro::test
