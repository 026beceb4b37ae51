// Outputs of raster tools: how they are described before the run, and what an operator wrote put in their
// place.
#include <fstream>

#include "platform/carto/layer.h"
#include "platform/carto/layerkinds.h"
#include "platform/geodatabase/place.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasteroperator.h"
#include "tests/raster/probe.h"
#include "tests/support/rasters.h"

namespace qiro::test {
namespace {

using ParamRecord = GPGSXFunc::ParamRecord;

// Fixture for outputs. The tests call the tool's methods one by one instead of running it, then
// look at the description and at what lies on disk or in the geodatabase. A test gets a fixture of
// its own, so what it puts into the tool is gone for the next test but stays between the rounds of
// a loop.
class RasterOutputs : public Geodatabase {
 protected:
  // Describes a raster without writing one: the element names values.tif, but what it says comes
  // from the bands hung below it. All bands share the same answer to whether their values are
  // whole.
  ComPtr<IGPValue> rasterElement(bool isWhole, std::int32_t bands = 1) {
    const auto element = elementFor(CLSID_DERasterDataset, folder.file(L"values.tif"));
    const auto children = create<IArray>(CLSID_Array);
    for (std::int32_t i = 0; i < bands; ++i) {
      const auto band = create<IDERasterBand>(CLSID_DERasterBand);
      band->put_IsInteger(toVariantBool(isWhole));
      children->Add(band.get());
    }
    // The children and the band count are separate properties, so both are put from the same
    // number; otherwise the description would contradict itself.
    element->putref_Children(children.get());
    query<IDERasterDataset>(element)->put_BandCount(bands);
    return query<IGPValue>(element);
  }
  // Makes the folder where it is missing and opens it as a workspace. Some callers drop the result
  // because they need no more than the folder.
  ComPtr<IWorkspace> shapefiles(const std::wstring& where) {
    ComPtr<IWorkspace> files;
    std::filesystem::create_directories(where);
    EXPECT_OK(create<IWorkspaceFactory>(CLSID_ShapefileWorkspaceFactory)
                  ->OpenFromFile(where.c_str(), 0, files.out()));
    return files;
  }
  // Creates a point class with a single row whose NR is 7. That number is the mark by which
  // numbersAt recognizes the data after it was moved or copied.
  ComPtr<IFeatureClass> producedPoints(IWorkspace* where, const wchar_t* name) {
    ComPtr<IFeatureClass> made;
    ComPtr<IFeatureCursor> rows;
    ComPtr<IFeatureBuffer> row;
    EXPECT_OK(query<IFeatureWorkspace>(where)->CreateFeatureClass(
        name,
        makeFields({makeField(L"FID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                    makeField(L"NR", qiroFieldTypeInteger)})
            .get(),
        nullptr, nullptr, qiroFTSimple, L"Shape", L"", made.out()));
    EXPECT_OK(made->Insert(VARIANT_TRUE, rows.out()));
    EXPECT_OK(made->CreateFeatureBuffer(row.out()));
    setValue(query<IRowBuffer>(row).get(), L"NR", Variant(7));
    setValue(query<IRowBuffer>(row).get(), L"Shape", pointAt(1, 2));
    EXPECT_OK(rows->InsertFeature(row.get(), nullptr));
    // The row has to be written before the class is handed to a tool, which may move or copy it at
    // once.
    EXPECT_OK(rows->Flush());
    return made;
  }
  // Reads NR through a fresh open by path, so it tells what really lies there and not what a
  // description claims. The result of the open is left unchecked: where there is no table the text
  // is "nothing", which lets a test ask for absence as well.
  std::string numbersAt(const std::wstring& at) {
    ComPtr<IUnknown> opened;
    utilities->OpenDatasetFromPath(at.c_str(), opened.out());
    const auto table = query<ITable>(opened);
    return table ? valuesOf(table.get(), L"NR") : "nothing";
  }

  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPMessages> messages = create<IGPMessages>(CLSID_GPMessages);
  // The order counts: tests refer to the output by its index 3 and line up their input values with
  // the three records before it.
  ComPtr<OutputProbe> tool =
      make<OutputProbe>(std::vector<ParamRecord>{{.name = L"zones"},
                                                 {.name = L"field"},
                                                 {.name = L"values"},
                                                 {.name = L"out", .displayName = L"Output"}});
};

// The place decides the name of the id field (OBJECTID in the geodatabase, OID in a .DBF, ROWID in
// a folder without extension, ROWID_ for text and in_memory), and the tool's name decides which
// fields follow. The number behind a colon is the field's type: ZONE is made as a string and shows
// as 4.
TEST_F(RasterOutputs, TablesAreShownWithTheirFields) {
  // Whole values have four statistics more than real ones (Variety, Majority, Minority, Median),
  // and their Min, Max and Range are of type 1 instead of 3.
  const char kWhole[] =
      " ZONE:4 Count:1 Area:3 Min:1 Max:1 Range:1 Variety:1 Majority:1 Minority:1 Median:1 Mean:3 Std:3 "
      "Sum:3";
  const char kReal[] = " ZONE:4 Count:1 Area:3 Min:3 Max:3 Range:3 Mean:3 Std:3 Sum:3";
  // The same description wrapped in a layer: whether the values are whole must then be found
  // through the layer's data element.
  const auto layerOf = [&](bool isWhole) {
    const auto layer = create<IGPLayer>(CLSID_GPRasterLayer);
    layer->putref_DataElement(query<IDataElement>(rasterElement(isWhole)).get());
    return query<IGPValue>(layer);
  };
  const struct {
    std::wstring place;
    const wchar_t* tool;
    ComPtr<IGPValue> values;
    // The second case writes the tool's name in small letters and expects the same fields, so the
    // name is compared without regard to case.
    std::string fields;
  } cases[] = {
      {path(L"t"), L"ZonalStatisticsAsTable", rasterElement(true), std::string("OBJECTID:6") + kWhole},
      {folder.file(L"t.DBF"), L"zonalstatisticsastable", rasterElement(false), std::string("OID:6") + kReal},
      {folder.file(L"t"), L"ZonalStatisticsAsTable", layerOf(false), std::string("ROWID:6") + kReal},
      {folder.file(L"t"), L"ZonalStatisticsAsTable", layerOf(true), std::string("ROWID:6") + kWhole},
      {folder.file(L"t.txt"), L"TabulateArea", nullptr, "ROWID_:6 ZONE:4"},
      {L"in_memory/t", L"Sample", nullptr, "ROWID_:6 X:3 Y:3"},
      {path(L"t"), L"Another", nullptr, "OBJECTID:6"},
  };
  // All cases get this zone field, yet Sample and Another must not show it: being given a field is
  // not enough for it to appear.
  const auto zone = create<IGPField>(CLSID_GPField);
  zone->putref_Field(makeField(L"ZONE", qiroFieldTypeString, 10).get());
  for (const auto& test : cases) {
    const auto table = elementFor(CLSID_DETable, test.place);
    // Positions follow the tool's records: zones are left null, the field is at 1, the values are
    // at 2. TabulateArea has null there too and still has to describe its table.
    const auto values = arrayOf<IGPValue>({nullptr, query<IGPValue>(zone), test.values});
    GPGSXFunc::OutputParamExtra extra(3, test.tool, 0);
    ASSERT_OK(tool->SetOutDETableProps(query<IDETable>(table).get(), &extra, values.get()));
    EXPECT_EQ(summaryOf(table.get()), test.fields) << narrow(test.place);
  }
}

// Two inputs of three bands make six. The properties are set twice on the same output, as happens
// when a dialog validates again, and a second call that appended would leave twelve.
TEST_F(RasterOutputs, BandsAreThoseOfTheInputsOnce) {
  const auto composite = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"a"}, {.name = L"b"}});
  const auto values = arrayOf<IGPValue>({rasterElement(true, 3), rasterElement(false, 3)});
  const auto output = elementFor(CLSID_DERasterDataset, folder.file(L"all.tif"));
  GPGSXFunc::OutputParamExtra extra(1, L"CompositeBands", 0.4);
  ComPtr<IArray> bands;
  for (int i = 0; i < 2; ++i)
    ASSERT_OK(composite->SetSameOutBandProps(query<IGPValue>(output).get(), &extra, values.get()));
  ASSERT_OK(output->get_Children(bands.out()));
  EXPECT_EQ(countOf(bands.get()), 6);
}

// Descriptions made before a run: a usable place gets a band with size and fields, while a refused
// one gets a message and no band at all.
TEST_F(RasterOutputs, RastersAreShownWithTheirCells) {
  const auto maker = make<OutputProbe>(std::vector<ParamRecord>{
      {.name = L"out", .displayName = L"Output", .direction = qiroGPParameterDirectionOutput}});
  maker->SetOutputParamRecords(0, L"Slope", 0);
  // The extent is 90 by 60 and the cell 30, so a described band has 90 / 30 = 3 columns and 60 /
  // 30 = 2 rows.
  const Variant extent(makeEnvelope({0, 0, 90, 60}, spatialReferenceOf(32633).get()).get()), size(30.0);
  maker->m_outputEnvironment->putref_OutSpatialReference(spatialReferenceOf(32633).get());
  maker->m_outputEnvironment->SetExtent(qiroGivenSetting, &extent, nullptr);
  maker->m_outputEnvironment->SetCellSize(qiroGivenSetting, &size);
  maker->makesIntegers = true;
  const struct {
    std::wstring place;
    const char* message;
    bool isShown;
  } cases[] = {{folder.file(L"new.tif"), "none", true},
               {path(L"new"), "none", true},
               {folder.file(L"a grid"), "100/877", false},
               {folder.file(L"fourteenletter"), "100/878", false},
               {folder.file(L"nowhere/new.tif"), "50/873", false}};
  for (const auto& test : cases) {
    const auto element = elementFor(CLSID_DERasterDataset, test.place);
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    maker->SetOutputParamProps(0, arrayOf<IDataElement>({element}).get(), found.get());
    const std::string words = narrow(qiro::test::summaryOf(found.get(), 0).view());
    // Compares the beginning alone, since the wording of the message follows its kind and number.
    EXPECT_EQ(words.substr(0, std::strlen(test.message)), test.message)
        << narrow(test.place) << ": " << words;
    ComPtr<IArray> bands;
    element->get_Children(bands.out());
    const auto band = elementAt<IDERasterBand>(bands.get(), 0);
    // Stops the test on a mismatch, for the lines below use the band. For a refused place there is
    // nothing further to measure.
    ASSERT_EQ(band != nullptr, test.isShown) << narrow(test.place);
    if (!band) continue;
    std::int32_t rows = 0, columns = 0;
    band->get_Height(&rows), band->get_Width(&columns);
    EXPECT_EQ(std::pair(columns, rows), std::pair(3, 2));
    EXPECT_EQ(summaryOf(band.get()), "VALUE:1 COUNT:1");
  }
  // The same output parameter can be handed a feature class. Its description then has a shape and
  // an id field instead of bands.
  const auto peaks = elementFor(CLSID_DEFeatureClass, L"in_memory/peaks");
  EXPECT_OK(maker->SetOutputParamProps(0, arrayOf<IDataElement>({peaks}).get(), messages.get()));
  EXPECT_EQ(summaryOf(peaks.get()), "Shape:7 OBJECTID:6");
}

// In each round made.shp is produced afresh and handed over. On success its row is at the output
// and the produced file is gone, unless both are the same place; on failure the produced file is
// still there with its row. The two cases for roads depend on their order, as the second finds
// what the first left.
TEST_F(RasterOutputs, ProducedFeaturesBecomeTheOutput) {
  const auto here = shapefiles(folder.file(L"here"));
  // The test needs a file system that tells HERE from here; the move between the two is one of the
  // cases.
  shapefiles(folder.file(L"there")), shapefiles(folder.file(L"HERE"));
  const std::wstring produced = folder.file(L"here/made.shp");
  const struct {
    std::wstring output;
    bool works;
  } cases[] = {{produced, true},
               {folder.file(L"here/roads.shp"), true},
               {folder.file(L"here/ROUTES.SHP"), true},
               {folder.file(L"there/roads.shp"), true},
               {folder.file(L"there/../here/made.shp"), true},  // it lies there already
               {folder.file(L"HERE/made.shp"), true},           // another folder
               {path(L"roads"), true},
               {path(L"roads"), true},  // in place of the old one
               {folder.file(L"there/roads"), false},
               {folder.file(L"nowhere/roads.shp"), false}};
  for (const auto& test : cases) {
    auto made = query<IGeoDataset>(producedPoints(here.get(), L"made"));
    const auto element = elementFor(CLSID_DEFeatureClass, test.output);
    // detach gives the reference away, so the test itself no longer holds the class while its
    // files are moved.
    const HRESULT hr =
        tool->ConnectOutFCToDEFC(made.detach(), query<IDEFeatureClass>(element).get(), nullptr);
    EXPECT_EQ(SUCCEEDED(hr), test.works) << narrow(test.output) << " " << pendingError();
    EXPECT_EQ(numbersAt(test.works ? test.output : produced), "7") << narrow(test.output);
    const bool isLeft = std::filesystem::exists(produced);
    // Resolves dots before comparing: there/../here/made.shp becomes here/made.shp, equals the
    // produced path and must still exist. HERE/made.shp stays different, so there the produced
    // file must have gone.
    const bool isInPlace = std::filesystem::weakly_canonical(test.output) == produced;
    EXPECT_EQ(isLeft, !test.works || isInPlace) << narrow(test.output);
    // The description takes over the fields of the data on success; after a failure NR must not
    // appear in it.
    EXPECT_EQ(summaryOf(element.get()).find("NR:1") != std::string::npos, test.works);
    // Makes room for the next round, which creates a class of the same name in the same folder.
    if (isLeft) utilities->Delete(query<IGPValue>(elementFor(CLSID_DEFeatureClass, produced)).get());
  }
}

// A tool may return its own input as its result. Because the path is among the input values, the
// output has to be a copy: both places hold the row afterwards, whether the output lies in the
// same folder or in another.
TEST_F(RasterOutputs, AnInputThatIsHandedBackStays) {
  const auto here = shapefiles(folder.file(L"here"));
  shapefiles(folder.file(L"there"));
  const std::wstring input = folder.file(L"here/made.shp");
  auto given = query<IGeoDataset>(producedPoints(here.get(), L"made"));
  tool->m_inputTypeData = arrayOf<IGPValue>({query<IGPValue>(elementFor(CLSID_DEFeatureClass, input))});
  for (const std::wstring& output : {folder.file(L"here/roads.shp"), folder.file(L"there/roads.shp")}) {
    const auto element = elementFor(CLSID_DEFeatureClass, output);
    // Gives away a second reference and keeps the first, since the same class is handed back again
    // in the next round.
    ASSERT_OK(tool->ConnectOutFCToDEFC(ComPtr<IGeoDataset>(given).detach(),
                                       query<IDEFeatureClass>(element).get(), nullptr));
    EXPECT_EQ(numbersAt(output), "7") << narrow(output);
    EXPECT_EQ(numbersAt(input), "7") << narrow(output);
  }
}

// A geodatabase has each name once: the output takes it along into its feature dataset.
TEST_F(RasterOutputs, ProducedFeaturesMoveIntoTheirFeatureDataset) {
  ComPtr<IFeatureDataset> transport;
  ASSERT_OK(features->CreateFeatureDataset(L"transport", nullptr, transport.out()));
  // Created at the top level of the geodatabase, outside the feature dataset that the output
  // names.
  auto made = query<IGeoDataset>(producedPoints(query<IWorkspace>(features).get(), L"made"));
  const auto element = elementFor(CLSID_DEFeatureClass, path(L"transport/made"));
  ASSERT_OK(tool->ConnectOutFCToDEFC(made.detach(), query<IDEFeatureClass>(element).get(), nullptr));
  EXPECT_EQ(numbersAt(path(L"transport/made")), "7");
  // Looked up by the bare name, the class is found inside transport, which shows that it was moved
  // there.
  const Place place = Place::of(Place::at(path(L"made").c_str(), L"").existing().get());
  EXPECT_EQ(narrow(place.container().view()), "transport");
  // Nor may the class have been put beside the old one under a numbered name.
  EXPECT_EQ(numbersAt(path(L"made_1")), "nothing");
}

// Tables move or are converted as the output's extension asks, from text to .dbf or into the
// geodatabase. Without an extension the call fails and the produced file stays.
TEST_F(RasterOutputs, ProducedTablesBecomeTheOutput) {
  std::filesystem::create_directory(folder.path() / "there");
  // Holds 8 where the produced table holds 7, so a read of 7 proves that the old content was
  // replaced.
  std::ofstream(folder.path() / "there/old.txt") << "NR,NAME\n8,eight\n";
  tool->m_envManager = environments();
  // One of the outputs exists before its round.
  query<IGPEnvironmentManagerSettings>(tool->m_envManager)->put_OverwriteOutput(VARIANT_TRUE);
  const struct {
    const wchar_t* produced;
    std::wstring output;
    bool works;
  } cases[] = {{L"made.txt", folder.file(L"there/rows.txt"), true},
               {L"made.txt", folder.file(L"there/old.txt"), true},
               {L"made.txt", folder.file(L"there/rows.dbf"), true},
               {L"made.txt", path(L"rows"), true},
               {L"made.txt", folder.file(L"there/rows"), false}};
  for (const auto& test : cases) {
    const std::wstring produced = folder.file(test.produced);
    // The temporary stream is closed at the end of this statement, so the file is complete before
    // it is opened as a table.
    std::ofstream(std::filesystem::path(produced)) << "NR,NAME\n7,seven\n";
    ComPtr<IUnknown> opened;
    ASSERT_OK(utilities->OpenDatasetFromPath(produced.c_str(), opened.out()));
    auto made = query<ITable>(opened);
    // opened is a second reference to the same table. Let go here, it leaves made as the last one,
    // and that is given away below.
    opened.reset();
    const auto element = elementFor(CLSID_DETable, test.output);
    const HRESULT hr = tool->ConnectOutTableToDETable(made.detach(), query<IDETable>(element).get());
    EXPECT_EQ(SUCCEEDED(hr), test.works) << narrow(test.output) << " " << pendingError();
    EXPECT_EQ(numbersAt(test.works ? test.output : produced), "7") << narrow(test.output);
    EXPECT_EQ(std::filesystem::exists(produced), !test.works) << narrow(test.output);
    BString told;
    element->get_CatalogPath(told.out());
    // The description keeps the path that was asked for, after a failure as well.
    EXPECT_EQ(std::wstring(told.view()), test.output);
  }
}

// A row of a raster catalog has a file of its own, also where its raster lies beside it.
TEST_F(RasterOutputs, RastersBecomeItemsOfTheirGeodatabaseAndBack) {
  ComPtr<IRasterDataset> heights, item;
  ComPtr<IUnknown> back;
  // The raster goes from the geodatabase into a catalog as the row sheets/north, and from that row
  // out again as a raster called back.
  const auto sheets = makeCatalog(workspace.get(), L"sheets");
  ASSERT_OK(copyRaster({relief({.columns = 10}).get(), L"heights", workspace.get(), L"", nullptr, 1, nullptr},
                       heights.out()));
  tool->m_envManager = environments();
  // Detaches a copy of the pointer, so the caller's own reference stays usable after the tool has
  // taken over the one it was given.
  const auto connect = [&](const ComPtr<IRasterDataset>& produced, const wchar_t* name) {
    const auto output = elementFor(CLSID_DERasterDataset, path(name));
    EXPECT_OK(tool->ConnectOutRDSToDERDS(ComPtr<IRasterDataset>(produced).detach(),
                                         query<IDERasterDataset>(output).get()));
  };
  connect(heights, L"sheets/north");
  // Must hold before the next step, which opens the row with id 1.
  ASSERT_EQ(count(query<ITable>(sheets).get()), 1);
  ASSERT_OK(openCatalogItem(sheets.get(), 1, item.out()));
  connect(item, L"back");
  EXPECT_OK(utilities->OpenDatasetFromPath(path(L"back").c_str(), back.out()));
  EXPECT_TRUE(query<IRasterDataset>(back));
}

// When the copy fails, neither side may suffer: the three points stay in the geodatabase and the
// old rows.csv is still readable with its 7.
TEST_F(RasterOutputs, AFailedCopyKeepsWhatWasProducedAndWhatWasThere) {
  std::ofstream(std::filesystem::path(folder.file(L"rows.csv"))) << "NR,NAME\n7,old\n";
  auto made = createPoints(L"made", 3);
  const auto element = elementFor(CLSID_DETable, folder.file(L"rows.csv"));  // nobody writes such tables
  EXPECT_TRUE(FAILED(tool->ConnectOutTableToDETable(made.detach(), query<IDETable>(element).get())));
  EXPECT_NE(pendingError().find("could not be copied to"), std::string::npos);
  ComPtr<ITable> kept;
  ASSERT_OK(features->OpenTable(L"made", kept.out()));
  EXPECT_EQ(count(kept.get()), 3);
  EXPECT_EQ(numbersAt(folder.file(L"rows.csv")), "7");
}

// An empty scratch workspace counts as success and leaves the caller's text at "older"; a given
// one replaces it. The ordinary workspace is set in both rounds and must not stand in for a
// missing scratch workspace.
TEST_F(RasterOutputs, TheScratchWorkspaceIsToldWhateverTheCallerHad) {
  for (const wchar_t* const scratch : {L"", L"scratch"}) {
    const std::wstring place = *scratch ? folder.file(scratch) : L"";
    std::filesystem::create_directories(folder.file(L"scratch"));
    BString told(L"older");
    const auto settings =
        environments({{L"scratchWorkspace", place.c_str()}, {L"workspace", path(L"").c_str()}});
    ASSERT_OK(tool->ValidateEnvironment(settings.get(), nullptr, told));
    EXPECT_EQ(std::wstring(told.view()), *scratch ? place : L"older");
  }
}

// Each band of a description leads to itself.
TEST_F(RasterOutputs, BandsOfADescriptionHaveTheirPaths) {
  ComPtr<IRasterDataset> made;
  ComPtr<IDataElement> raster;
  ComPtr<IArray> bands;
  ComPtr<IUnknown> opened;
  BString band;
  ASSERT_OK(copyRaster({relief({.columns = 10}).get(), L"heights", workspace.get(), L"", nullptr, 1, nullptr},
                       made.out()));
  ASSERT_OK(utilities->MakeDataElement(path(L"heights").c_str(), nullptr, raster.out()));
  ASSERT_OK(raster->get_Children(bands.out()));
  elementAt<IDataElement>(bands.get(), 0)->get_CatalogPath(band.out());
  // A position of 0 means that the band's path begins with the raster's path and a slash.
  EXPECT_EQ(std::wstring(band.view()).find(path(L"heights") + L"/"), 0u);
  // The path must also open, and as a band instead of the whole raster.
  ASSERT_OK(utilities->OpenDatasetFromPath(band, opened.out()));
  EXPECT_TRUE(query<IRasterBand>(opened));
}

// Notes which objects it is handed: a capital letter for one that is there, a small letter for
// null. The letters stay in the order of the calls, so the text shows that order too.
struct Operator final : Object<IRasterOpBaseSPS> {
  HRESULT SetOutputPixelKind(std::int32_t, qiroRasterPixelKind, std::int32_t) override { return S_OK; }
  HRESULT SetOutputBandCount(std::int32_t) override { return S_OK; }
  HRESULT SetCallbackEnvironment(IUnknown* given) override { return said += given ? "E" : "e", S_OK; }
  HRESULT SetCallbackParameters(IUnknown* size, IUnknown* other) override {
    return said += size ? "S" : "s", said += other ? "O" : "o", S_OK;
  }
  std::string said;
};

// The numbers are parameter indexes, and -1 means none. Without both, the operator is told null
// for everything, parameters first and environment last: "so", then "e". With an index it hears of
// the environment first: "E", then "SO", or "So" when the second index is -1.
TEST_F(RasterOutputs, OperatorsHearWhatTheirCellSizeFollowsFrom) {
  createPoints(L"towns", 3);
  ComPtr<IDataElement> towns;
  ASSERT_OK(utilities->MakeDataElement(path(L"towns").c_str(), nullptr, towns.out()));
  const auto parameters =
      arrayOf<IGPParameter>({parameterOf(L"features", L"GPGSXGeoData", query<IGPValue>(towns)),
                             parameterOf(L"size", L"GPDouble", valueOf(L"GPDouble", L"3"))});
  const struct {
    std::int32_t size, other;
    const char* said;
  } cases[] = {{-1, -1, "soe"}, {0, 1, "ESO"}, {0, -1, "ESo"}};
  tool->m_envManager = environments();
  for (const auto& test : cases) {
    const auto op = make<Operator>();
    EXPECT_OK(tool->SendF2RCallbackParamsToOp(op.get(), parameters.get(), test.size, test.other));
    EXPECT_EQ(op->said, test.said);
  }
}

// The same class is named once by its path and once through a layer file, and both must report
// heights.
TEST_F(RasterOutputs, HeightsOfShapesAreKnownHoweverTheirDataIsNamed) {
  const auto shape = shapeField(qiroGeometryPoint);
  ComPtr<IGeometryDef> definition;
  ComPtr<IFeatureClass> peaks;
  const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
  ASSERT_OK(shape->get_GeometryDef(definition.out()));
  // Set on the shape field's definition before the class is created from that field.
  query<IGeometryDefEdit>(definition)->put_HasZ(VARIANT_TRUE);
  ASSERT_OK(features->CreateFeatureClass(L"peaks", makeFields({shape}).get(), nullptr, nullptr, qiroFTSimple,
                                         L"Shape", L"", peaks.out()));
  ASSERT_OK(layer->putref_FeatureClass(peaks.get()));
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"peaks.lyr").c_str()));
  for (const auto& [type, text] : {std::pair(L"DEFeatureClass", path(L"peaks")),
                                   std::pair(L"GPFeatureLayer", folder.file(L"peaks.lyr"))}) {
    // Starts as false, so a call that succeeds without answering is noticed.
    VARIANT_BOOL has = VARIANT_FALSE;
    EXPECT_OK(tool->HasZs(valueOf(type, text.c_str()).get(), &has));
    EXPECT_TRUE(has) << narrow(text);
  }
}

// The representation calls its field OVERRIDE, the table override, and the question asks for
// Override: the three must count as the same name. NAME stays on offer.
TEST_F(RasterOutputs, FieldsOfRepresentationsAreNotOffered) {
  const auto towns = elementFor(CLSID_DEFeatureClass, path(L"towns"));
  const auto representation = create<IDERepresentationClass>(CLSID_DERepresentationClass);
  representation->put_RuleIDFieldName(L"RuleID"), representation->put_OverrideFieldName(L"OVERRIDE");
  towns->putref_Children(arrayOf<IDERepresentationClass>({representation}).get());
  query<IDETable>(towns)->putref_Fields(
      makeFields({makeField(L"NAME", qiroFieldTypeString, 9), makeField(L"override", qiroFieldTypeBlob)})
          .get());
  const auto field = parameterOf(L"field", L"Field", valueOf(L"Field", L""));
  const auto parameters =
      arrayOf<IGPParameter>({parameterOf(L"features", L"GPGSXGeoData", query<IGPValue>(towns)), field});
  ASSERT_OK(tool->BlockRepresentationFieldsInDomain(parameters.get(), 0, 1));
  ComPtr<IGPDomain> domain;
  field->get_Domain(domain.out());
  ASSERT_TRUE(domain);
  EXPECT_EQ(domain->MemberOf(valueOf(L"Field", L"NAME").get(), nullptr), S_OK);
  EXPECT_NE(domain->MemberOf(valueOf(L"Field", L"Override").get(), nullptr), S_OK);
}

}  // namespace
}  // namespace qiro::test
