// Parameters of raster tools that follow from others: fields, cell sizes, extents, references, bands.
#include "examples/rastertools/operators.h"
#include "platform/carto/joins.h"
#include "platform/carto/layer.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geometry/chosentransformations.h"
#include "platform/geometry/shape.h"
#include "platform/gp/layerobjects.h"
#include "platform/raster/analysisutil.h"
#include "qiro/support/projectionguards.h"
#include "tests/raster/probe.h"

namespace qiro::test {
namespace {

using ParamRecord = GPGSXFunc::ParamRecord;

// Fixture for parameters. A test pairs a tool's records with parameters of the same order, calls
// one Update or Get method and looks at the parameter, the messages and the tool's environments. A
// record's dependencyMask has a bit for each parameter it depends on: 1 is the first, 3 the first
// two.
class RasterParameters : public Geodatabase {
 protected:
  // Describes a dataset that exists. If that fails, the test is marked as failed but goes on with
  // an empty value.
  ComPtr<IGPValue> dataAt(const std::wstring& path) {
    ComPtr<IDataElement> element;
    EXPECT_OK(utilities->MakeDataElement(path.c_str(), nullptr, element.out()));
    return query<IGPValue>(element);
  }
  // Saves a relief as a TIFF in the test's folder and describes the file, so the tools see a
  // raster that can really be opened.
  ComPtr<IGPValue> dem(const Relief& wanted = {}) {
    const auto place = create<IWorkspaceFactory>(CLSID_RasterWorkspaceFactory);
    ComPtr<IWorkspace> rasters;
    ComPtr<IRasterDataset> saved;
    // Counts up, because several tests need more than one raster in the same folder: dem1.tif,
    // dem2.tif and so on.
    const std::wstring name = L"dem" + std::to_wstring(++rasterCount) + L".tif";
    EXPECT_OK(place->OpenFromFile(folder.path().wstring().c_str(), 0, rasters.out()));
    EXPECT_OK(query<IRasterSaveAs>(relief(wanted))
                  ->SaveAs(name.c_str(), rasters.get(), L"TIFF", nullptr, saved.out()));
    return dataAt(folder.file(name));
  }

  // Places with a table called "population".
  ComPtr<IGPValue> joinedPlaces() {
    createPoints(L"places", 1);
    createTable(L"population", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID),
                                           makeField(L"PLACE", qiroFieldTypeInteger),
                                           makeField(L"POP_2020", qiroFieldTypeInteger)}));
    // Both tables are made through the fixture's workspace, which is closed before they are opened
    // again by path.
    closeWorkspace();
    const auto layer = create<IFeatureLayer>(CLSID_FeatureLayer);
    ComPtr<IUnknown> places, partner;
    ComPtr<IRelationshipClass> related;
    ComPtr<IGPValue> value;
    EXPECT_OK(utilities->OpenDatasetFromPath(path(L"places").c_str(), places.out()));
    EXPECT_OK(utilities->OpenDatasetFromPath(path(L"population").c_str(), partner.out()));
    EXPECT_OK(layer->putref_FeatureClass(query<IFeatureClass>(places).get()));
    // Rows belong together where PLACE of the population equals NUM of the places.
    EXPECT_OK(create<IRelationshipClassFactory>(CLSID_RelationshipClassFactory)
                  ->OpenRelationshipClass(L"r", query<IObjectClass>(partner).get(), L"PLACE",
                                          query<IObjectClass>(places).get(), L"NUM", L"", L"",
                                          qiroRelCardinalityOneToMany, related.out()));
    EXPECT_OK(query<IJoinHost>(layer)->AddJoin(related.get(), qiroLeftOuterJoin));
    // The join belongs to this layer and not to the dataset, so the value is made from the layer;
    // a value made from the path would not have the joined fields.
    EXPECT_OK(query<IGPLayerObjects>(utilities)->MakeValueOfLayer(query<ILayer>(layer).get(), value.out()));
    return value;
  }

  ComPtr<IGPUtilities> utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IGPMessages> messages = create<IGPMessages>(CLSID_GPMessages);
  int rasterCount = 0;
};

// What happens to a field parameter depends on its record's name, on the data and on whether
// blanks may be filled in. A typed name gets the spelling of the data ("name" becomes "NAME"), an
// unknown one stays and is reported, and a blank one is filled in or reported.
TEST_F(RasterParameters, FieldsAreThoseOfTheData) {
  createTable(L"towns", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                    makeField(L"NAME", qiroFieldTypeString, 20),
                                    makeField(L"POP.2020", qiroFieldTypeInteger)}));
  const auto towns = dataAt(path(L"towns")), whole = dem(), real = dem({.type = PixelF32});
  const struct {
    const wchar_t* record;
    ComPtr<IGPValue> source;
    const wchar_t* field;
    // With this off, a blank field stays blank and earns a message.
    bool fillsIn;
    const char *result, *message;
    // Types that the field's domain admits. A blank zone_field with strings admitted becomes NAME;
    // with doubles, which towns lacks, it falls back to OBJECTID. The record called other has no
    // such fallback and stays blank.
    std::initializer_list<qiroFieldType> types = {};
  } cases[] = {
      {L"zone_field", towns, L"name", true, "NAME", "none"},
      {L"zone_field", towns, L"", true, "NAME", "none", {qiroFieldTypeString}},
      {L"zone_field", towns, L"", true, "OBJECTID", "none", {qiroFieldTypeDouble}},
      {L"other", towns, L"", true, "", "none", {qiroFieldTypeDouble}},
      {L"zone_field", towns, L"", false, "", "100/859"},
      {L"zone_field", towns, L"missing", false, "missing", "100/1000"},
      {L"population_field", towns, L"", true, "POP.2020", "none"},
      {L"population_field", joinedPlaces(), L"", true, "population.POP_2020", "none"},
      {L"priority_field", towns, L"", true, "NONE", "none"},
      {L"zone_field", whole, L"", true, "Value", "none"},
      {L"zone_field", real, L"VALUE", true, "VALUE", "none"},
      {L"zone_field", real, L"missing", true, "missing", "100/1000"},
  };
  for (const auto& test : cases) {
    const auto domain = create<IGPFieldDomain>(CLSID_GPFieldDomain);
    for (const qiroFieldType type : test.types) domain->AddType(type);
    const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"data"},
                                                                 {.name = test.record,
                                                                  .displayName = L"Field",
                                                                  .domain = query<IGPDomain>(domain),
                                                                  .dependencyMask = 1}});
    auto field = parameterOf(test.record, L"Field", valueOf(L"Field", test.field));
    // Marks a typed name as the user's own. A blank one is left unmarked, like a parameter nobody
    // has touched.
    if (*test.field) field = altered(field);
    const auto parameters =
        arrayOf<IGPParameter>({parameterOf(L"data", L"GPGSXGeoData", test.source), field});
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    // The index 1 is the field; its data is found at index 0 through the mask.
    tool->UpdateField(1, parameters.get(), toVariantBool(test.fillsIn), found.get());
    const std::string about = narrow(test.record) + " '" + narrow(test.field) + "'";
    EXPECT_EQ(shownBy(parameters, 1), test.result) << about;
    EXPECT_EQ(narrow(summaryOf(found.get(), 0).view()).substr(0, std::strlen(test.message)), test.message)
        << about;
  }
}

// When a run validates a field whose data is missing, the call fails, the field is emptied and the
// message names the parameter that has to be filled in, Zones, by its display name.
TEST_F(RasterParameters, AFieldWithoutItsDataNamesTheData) {
  const auto tool = make<OutputProbe>(
      std::vector<ParamRecord>{{.name = L"data", .displayName = L"Zones"},
                               {.name = L"field", .displayName = L"Zone Field", .dependencyMask = 1}});
  const auto parameters = arrayOf<IGPParameter>({parameterOf(L"data", L"GPGSXGeoData", nullptr),
                                                 parameterOf(L"field", L"Field", valueOf(L"Field", L"x"))});
  tool->m_validatingFromExecute = 1;
  EXPECT_EQ(tool->UpdateField(1, parameters.get(), VARIANT_FALSE, messages.get()), E_FAIL);
  EXPECT_EQ(shownBy(parameters, 1), "");
  const std::string words = narrow(summaryOf(messages.get(), 0).view());
  EXPECT_NE(words.find("Zones"), std::string::npos) << words;
}

// The parameter shows the user's entry if there is one, otherwise the analysis setting, then the
// output's, then a size derived from the extent. What is shown and what the output environment
// ends up with can differ: with settings of 10 and 20 a blank parameter shows 10 while the output
// keeps 20.
TEST_F(RasterParameters, CellSizesComeFromTheUserOrTheSettings) {
  // The size starts at 0 and the call's result is not looked at, so an environment without a cell
  // size reads as 0.
  const auto sizeOf = [](const ComPtr<IRasterAnalysisEnvironment>& environment) {
    std::int32_t kind = 0;
    double size = 0;
    environment->GetCellSize(&kind, &size);
    return size;
  };
  const auto give = [](const ComPtr<IRasterAnalysisEnvironment>& environment, double size) {
    const Variant number(size);
    environment->SetCellSize(qiroGivenSetting, &number);
  };
  // 1000 by 500, so the derived size is 500 / 250 = 2. Without an extent there is nothing to
  // derive it from, and the parameter stays blank.
  const Variant extent(makeEnvelope({0, 0, 1000, 500}).get());
  const struct {
    const wchar_t* given;
    // Here 0 means that the environment gets no cell size at all.
    double analysis, output;
    bool hasExtent;
    const char* shown;
    double settled;
  } cases[] = {{L"30", 10, 20, true, "30", 30},  // the user's own
               {L"MAXOF", 10, 20, true, "MAXOF", 20},
               {L"", 10, 20, true, "10", 20},  // the settings, which leave the output alone
               {L"", 0, 20, true, "20", 20},
               {L"", 0, 0, true, "2", 2},  // the shorter side by 250
               {L"", 0, 0, false, "", 0}};
  for (const auto& test : cases) {
    const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"cell_size"}});
    if (test.analysis > 0) give(tool->m_analysisEnvironment, test.analysis);
    if (test.output > 0) give(tool->m_outputEnvironment, test.output);
    if (test.hasExtent) tool->m_outputEnvironment->SetExtent(qiroGivenSetting, &extent, nullptr);
    auto parameter =
        parameterOf(L"cell_size", L"analysis_cell_size", valueOf(L"analysis_cell_size", test.given));
    // Without this mark the entry would not count as the user's.
    if (*test.given) parameter = altered(parameter);
    const auto parameters = arrayOf<IGPParameter>({parameter});
    tool->UpdateAnalysisCellSize(0, parameters.get(), nullptr, messages.get());
    EXPECT_EQ(shownBy(parameters, 0), test.shown);
    EXPECT_EQ(sizeOf(tool->m_outputEnvironment), test.settled);
  }
}

// Ten metres in New Zealand are more on a map that has its true size at the equator.
TEST_F(RasterParameters, ACellSizeOfAnotherSystemCountsWhereTheOutputLies) {
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"cell_size"}});
  const auto map = spatialReferenceOf(3857);
  // The extent's middle is near 41.6 degrees south. There this map stretches lengths by 1 /
  // cos(41.6°), about 1.337, so 10 metres on the ground become about 13.37 units of the map.
  const Variant size(10.0), extent(makeEnvelope({19300000, -5150000, 19400000, -5050000}, map.get()).get());
  tool->m_outputEnvironment->putref_OutSpatialReference(map.get());
  tool->m_outputEnvironment->SetCellSize(qiroGivenSetting, &size);
  tool->m_outputEnvironment->SetExtent(qiroGivenSetting, &extent, nullptr);
  const auto parameters = arrayOf<IGPParameter>(
      {parameterOf(L"cell_size", L"analysis_cell_size", valueOf(L"analysis_cell_size", L""))});
  // The system passed here is the one in which the cell size of 10 is meant; the output
  // environment keeps the map's own.
  tool->UpdateAnalysisCellSize(0, parameters.get(), spatialReferenceOf(2193).get(), messages.get());
  std::int32_t kind = 0;
  double settled = 0;
  tool->m_outputEnvironment->GetCellSize(&kind, &settled);
  EXPECT_NEAR(settled, 13.37, 0.05);
}

// MINOF settles on the finer of the two rasters and MAXOF on the coarser.
TEST_F(RasterParameters, CellSizesMayBeTheLeastOrGreatestOfTheData) {
  for (const auto& [word, size] : {std::pair{L"MINOF", 10.0}, std::pair{L"MAXOF", 30.0}}) {
    // The mask 3 is binary 11: both rasters count. With one bit missing, one of the two words
    // would settle on the wrong size.
    const auto tool = make<OutputProbe>(std::vector<ParamRecord>{
        {.name = L"fine"}, {.name = L"coarse"}, {.name = L"cell_size", .dependencyMask = 3}});
    const auto parameters = arrayOf<IGPParameter>(
        {parameterOf(L"fine", L"GPGSXGeoData", dem({.cell = 10})),
         parameterOf(L"coarse", L"GPGSXGeoData", dem({.cell = 30})),
         altered(parameterOf(L"cell_size", L"analysis_cell_size", valueOf(L"analysis_cell_size", word)))});
    tool->UpdateAnalysisCellSize(2, parameters.get(), nullptr, messages.get());
    std::int32_t kind = 0;
    double settled = 0;
    tool->m_outputEnvironment->GetCellSize(&kind, &settled);
    EXPECT_EQ(settled, size) << narrow(word);
  }
}

// Without data the call returns S_FALSE instead of failing. With data, its extent goes both into
// the output environment and into the parameter.
TEST_F(RasterParameters, ExtentsFollowTheData) {
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>{
      {.name = L"data"}, {.name = L"extent", .dataTypeCLSID = &CLSID_GPExtent, .dependencyMask = 1}});
  const auto parametersWith = [&](const ComPtr<IGPValue>& data) {
    return arrayOf<IGPParameter>({parameterOf(L"data", L"GPGSXGeoData", data),
                                  parameterOf(L"extent", L"GPExtent", create<IGPValue>(CLSID_GPExtent))});
  };
  EXPECT_EQ(tool->UpdateExtent(1, parametersWith(nullptr).get()), S_FALSE);
  const auto parameters =
      parametersWith(dem({.columns = 10, .rows = 20, .code = 0, .xMin = 100, .yMax = 900}));
  ASSERT_OK(tool->UpdateExtent(1, parameters.get()));
  std::int32_t kind = 0;
  ComPtr<IEnvelope> settled;
  tool->m_outputEnvironment->GetExtent(&kind, settled.out());
  EXPECT_EQ(envelopeOf(settled.get()).XMin, 100);
  EXPECT_EQ(envelopeOf(settled.get()).YMax, 900);
  // Fifteen characters are the four numbers; what the text says after them is not compared.
  EXPECT_EQ(shownBy(parameters, 1).substr(0, 15), "100 300 400 900");
}

// The environment starts in 4326 and the parameter holds 3857. Depending on the kind of the
// parameter before it and on the user's mark, the parameter's system is taken, the data's system
// replaces it, or the environment is left as it was.
TEST_F(RasterParameters, ReferencesOfTheUserStay) {
  const auto holding = [](std::int32_t code) {
    const auto value = create<IGPSpatialReference>(CLSID_GPSpatialReference);
    value->putref_SpatialReference(spatialReferenceOf(code).get());
    return query<IGPValue>(value);
  };
  // Gives 0 for a null reference and for one without a code, so "nothing was replaced" can stand
  // in the table as 0.
  const auto codeOf = [](const ComPtr<ISpatialReference>& reference) {
    std::int32_t code = 0;
    return reference && reference->get_FactoryCode(&code) == S_OK ? code : 0;
  };
  // After another system the parameter follows the data, unless the user changed it.
  const struct {
    bool follows, isAltered;
    std::int32_t shown, settled, replaced;
    double west;  // of the output, which stays where it is
  } cases[] = {{false, false, 3857, 3857, 4326, 1558473},
               {true, false, 32633, 32633, 0, 423975},
               {true, true, 3857, 4326, 0, 14}};
  const auto data = dem();
  for (const auto& test : cases) {
    // The type of the parameter in front is what separates the first case from the other two.
    const IID* const first = test.follows ? &IGPSpatialReferenceType::iid : &IGPStringType::iid;
    const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"data", .dataTypeIID = first},
                                                                 {.name = L"system", .dependencyMask = 1}});
    const Variant extent(makeEnvelope({14, 47, 15, 48}, spatialReferenceOf(4326).get()).get());
    tool->m_outputEnvironment->putref_OutSpatialReference(spatialReferenceOf(4326).get());
    tool->m_outputEnvironment->SetExtent(qiroGivenSetting, &extent, nullptr);
    auto parameter = parameterOf(L"system", L"GPSpatialReference", holding(3857));
    if (test.isAltered) parameter = altered(parameter);
    const auto parameters = arrayOf<IGPParameter>({parameterOf(L"data", L"GPGSXGeoData", data), parameter});
    ComPtr<ISpatialReference> replaced, settled, shown;
    ComPtr<IGPValue> value;
    tool->UpdateSpatialReference(1, parameters.get(), replaced.out());
    query<IAnalysisEnvironmentReader>(tool->m_outputEnvironment)->get_OutSpatialReference(settled.out());
    parameter->get_Value(value.out());
    query<IGPSpatialReference>(value)->get_SpatialReference(shown.out());
    EXPECT_EQ(codeOf(shown), test.shown);
    EXPECT_EQ(codeOf(settled), test.settled);
    EXPECT_EQ(codeOf(replaced), test.replaced);
    // Reads the extent back from the environment, since a new system with old coordinates would
    // put the output somewhere else.
    ComPtr<IEnvelope> there;
    std::int32_t kind = 0;
    tool->m_outputEnvironment->GetExtent(&kind, there.out());
    EXPECT_NEAR(envelopeOf(there.get()).XMin, test.west, 1);
  }
}

// An empty reference is no error: the call succeeds and the environment keeps 3035. One that is
// given replaces it.
TEST_F(RasterParameters, ASystemThatNobodyNamesLeavesThatOfTheSettings) {
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"system"}});
  tool->m_analysisEnvironment->putref_OutSpatialReference(spatialReferenceOf(3035).get());
  // Both rounds use the same tool, so the empty one has to come first; after the other the
  // environment holds 32633.
  for (const auto& [given, settled] : {std::pair{0, 3035}, {32633, 32633}}) {
    const auto value = create<IGPSpatialReference>(CLSID_GPSpatialReference);
    if (given != 0) value->putref_SpatialReference(spatialReferenceOf(given).get());
    tool->m_paramValues = arrayOf<IGPValue>({query<IGPValue>(value)});
    ComPtr<ISpatialReference> read, found;
    std::int32_t code = 0;
    EXPECT_OK(tool->GetSpatialReference(0, read.out(), 0));
    query<IAnalysisEnvironmentReader>(tool->m_analysisEnvironment)->get_OutSpatialReference(found.out());
    // Stops here on null, because the next line uses the reference.
    ASSERT_TRUE(found);
    found->get_FactoryCode(&code);
    EXPECT_EQ(code, settled);
  }
}

// What is given in metres is as long in degrees: a cell size by itself where the output lies.
TEST_F(RasterParameters, ExtentAndCellSizeGoAlongIntoANewSystem) {
  const auto value = create<IGPSpatialReference>(CLSID_GPSpatialReference);
  value->putref_SpatialReference(spatialReferenceOf(4326).get());
  // In this zone the middle meridian, 9 degrees east, lies at 500000. The west side is 190 km east
  // of it, which at this latitude is about 2.55 degrees and leads to the 11.55 expected below.
  const Variant extent(
      makeEnvelope({690000, 5330000, 700000, 5340000}, spatialReferenceOf(25832).get()).get()),
      size(10.0);
  // In the second round the extent is in the output environment alone. The cell size must still be
  // converted where the output lies, and the analysis environment must not gain an extent from it.
  for (const bool hasExtent : {true, false}) {
    const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"system"}});
    tool->m_paramValues = arrayOf<IGPValue>({query<IGPValue>(value)});
    tool->m_analysisEnvironment->putref_OutSpatialReference(spatialReferenceOf(25832).get());
    tool->m_analysisEnvironment->SetCellSize(qiroGivenSetting, &size);
    (hasExtent ? tool->m_analysisEnvironment : tool->m_outputEnvironment)
        ->SetExtent(qiroGivenSetting, &extent, nullptr);
    ComPtr<ISpatialReference> read;
    ComPtr<IEnvelope> there;
    std::int32_t kind = 0;
    double cell = 0;
    ASSERT_OK(tool->GetSpatialReference(0, read.out(), 0));
    tool->m_analysisEnvironment->GetCellSize(&kind, &cell);
    tool->m_analysisEnvironment->GetExtent(&kind, there.out());
    // Near 48 degrees north, 10 metres are about 0.9e-4 degrees from south to north and 1.3e-4
    // from west to east; one size for both directions lies in between.
    EXPECT_NEAR(cell, 1.16e-4, 5e-6);
    EXPECT_EQ(envelopeOf(there.get()).IsEmpty(), !hasExtent);
    if (hasExtent) {
      EXPECT_NEAR(envelopeOf(there.get()).XMin, 11.55, 0.02);
    }
  }
}

// The extent comes in degrees while the analysis works in metres. The caller gets it back as it
// was given, from 9 degrees, and the environment gets it in its own system.
TEST_F(RasterParameters, AnExtentFromAnotherMapLiesWhereItsPlaceIs) {
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"extent"}});
  const auto value = create<IGPExtent>(CLSID_GPExtent);
  value->PutExtent(qiroGPExtentGiven, makeEnvelope({9, 48, 9.1, 48.1}, spatialReferenceOf(4326).get()).get());
  tool->m_paramValues = arrayOf<IGPValue>({query<IGPValue>(value)});
  tool->m_analysisEnvironment->putref_OutSpatialReference(spatialReferenceOf(25832).get());
  ComPtr<IEnvelope> given, there;
  std::int32_t kind = 0;
  ASSERT_OK(tool->GetExtent(0, nullptr, given.out(), 0, VARIANT_TRUE));
  tool->m_analysisEnvironment->GetExtent(&kind, there.out());
  EXPECT_EQ(envelopeOf(given.get()).XMin, 9);
  // 9 degrees east is the middle meridian of this zone, which has the easting 500000 at any
  // latitude.
  EXPECT_NEAR(envelopeOf(there.get()).XMin, 500000, 1);
}

// The domain is set on the record's list type and applies to the members: a whole-number raster
// and a plain number pass, a raster of real numbers and a feature class do not.
TEST_F(RasterParameters, MembersOfListsAreOfTheirDomain) {
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>{{.name = L"rasters"}});
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  ParamRecord record{.name = L"rasters",
                     .dataType = create<IGPDataType>(CLSID_GPMultiValueType),
                     .defaultValue = query<IGPValue>(list)};
  ASSERT_OK(tool->SetMultiRasterDomain(&record, VARIANT_TRUE, VARIANT_TRUE));
  createPoints(L"towns", 1);
  const std::pair<ComPtr<IGPValue>, bool> cases[] = {{dem(), true},
                                                     {dem({.type = PixelF32}), false},
                                                     {valueOf(L"GPLong", L"7"), true},
                                                     {dataAt(path(L"towns")), false}};
  for (const auto& [member, isTaken] : cases) {
    const auto given = create<IGPMultiValue>(CLSID_GPMultiValue);
    // The first member is one that passes, so the second decides, and a check that stopped after
    // the first would be noticed.
    given->AddValue(dem().get()), given->AddValue(member.get());
    ComPtr<IGPMessage> message;
    VARIANT_BOOL isError = VARIANT_FALSE;
    const HRESULT hr = record.dataType->ValidateValue(query<IGPValue>(given).get(), nullptr, message.out());
    if (message) message->IsError(&isError);
    // A refusal can show in the result or in a message that is an error, so a list counts as taken
    // when neither does.
    EXPECT_EQ(hr == S_OK && !isError, isTaken) << narrow(textOf(member).view());

    // So a run tests them, too: the parameter of a list has no domain.
    const auto parameter = parameterOf(L"rasters", L"GPString", query<IGPValue>(given));
    // Puts the record's own list type in place of the string type, because that type carries the
    // domain of the members.
    query<IGPParameterEdit>(parameter)->putref_DataType(record.dataType.get());
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    tool->ValidateDomain(0, query<IGPValue>(given).get(), arrayOf<IGPParameter>({parameter}).get(),
                         found.get(), 1);
    // Seven characters hold the kind and number of the message and are enough for "none" as well.
    EXPECT_EQ(narrow(summaryOf(found.get(), 0).view()).substr(0, 7), isTaken ? "none" : "100/864");
  }
}

// A tool as others write it, with a cell size of its own.
class Sized final : public Object<rastertools::RasterTool> {
 public:
  // The cell size is the third record, hence the index 2 in UpdateParams; the tool's one output is
  // the raster at index 1.
  Sized()
      : Object(L"Slope",  // what the toolbox knows
               std::vector<ParamRecord>{rastertools::inputRaster(),
                                        rastertools::outputRaster(),
                                        {.name = L"cell_size",
                                         .dataTypeName = L"analysis_cell_size",
                                         .parameterType = qiroGPParameterTypeOptional}},
               std::vector<rastertools::ToolOutput>{{1}}) {}

 protected:
  // The assignment is also the return value, so the answer and the flag are both 1.
  BOOL NeedExpandExtent(BOOL* onlyFeatures) override { return *onlyFeatures = 1; }
  // Settles the cell size before the base class updates the rest, so that what follows finds it in
  // the environments.
  HRESULT UpdateParams(IArray* parameters, IGPMessages* messages) override {
    UpdateAnalysisCellSize(2, parameters, nullptr, messages);
    return RasterTool::UpdateParams(parameters, messages);
  }
  // Each cell is 1; what matters is the layout. It is taken from the analysis environment, so the
  // size and extent of the written raster show what the parameters settled there.
  std::shared_ptr<raster::CellSource> compute() override {
    return std::make_shared<rastertools::ComputedCells>(
        rastertools::layoutOf(m_analysisEnvironment.get()),
        [](const raster::Window& block, float* cells) { std::fill_n(cells, block.cells(), 1.0F); });
  }
};

// Also where a variable of a model holds the number.
TEST_F(RasterParameters, ARunHasTheCellsThatItsUserGave) {
  // The data has cells of 30, so a raster with cells of 60 can owe them to the user's entry alone.
  const auto given = valueOf(L"analysis_cell_size", L"60");
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->putref_DataType(dataTypeByName(L"analysis_cell_size").get());
  variable->putref_Value(given.get());
  // The first round passes the number itself, the second the variable around it, and a tool must
  // see through the variable.
  for (const auto& held : {given, query<IGPValue>(variable)}) {
    const auto tool = make<Sized>();
    // Separate files, so the second round cannot pass by reading what the first one wrote.
    const std::wstring made = folder.file(held == given ? L"coarse.tif" : L"ofmodel.tif");
    const auto parameters =
        arrayOf<IGPParameter>({parameterOf(L"in_raster", L"GPGSXGeoData", dem()),
                               parameterOf(L"out_raster", L"DERasterDataset",
                                           query<IGPValue>(elementFor(CLSID_DERasterDataset, made))),
                               altered(parameterOf(L"cell_size", L"analysis_cell_size", held))});
    ASSERT_OK(tool->Execute(parameters.get(), nullptr, environments().get(), messages.get()));
    double size = 0;
    ComPtr<IArray> bands;
    // Reads the size from a new description of the written file and not from the tool.
    query<IDataElement>(dataAt(made))->get_Children(bands.out());
    elementAt<IDERasterBand>(bands.get(), 0)->get_CellSizeX(&size);
    EXPECT_EQ(size, 60) << narrow(made);
  }
}

// All but one at infinity.
TEST_F(RasterParameters, ARunHasTheCellsOfTheOutermostPoints) {
  // Six ordinary points, to which one more at infinity is added below. The run must leave that one
  // out: its extent still covers 0 to 5 but stays narrower than 20.
  const auto places = createPoints(L"places", 6);
  ComPtr<ICursor> rows;
  ComPtr<IRowBuffer> row;
  ASSERT_OK(places->Insert(VARIANT_TRUE, rows.out()));
  ASSERT_OK(places->CreateRowBuffer(row.out()));
  // Taken into the extent, this point would make it infinite, and no number of cells could cover
  // it.
  ASSERT_OK(setValue(row.get(), L"Shape", pointAt(INFINITY, INFINITY)));
  ASSERT_OK(rows->InsertRow(row.get(), nullptr));
  ASSERT_OK(rows->Flush());
  const auto parameters = arrayOf<IGPParameter>(
      {parameterOf(L"in_raster", L"GPGSXGeoData", dataAt(path(L"places"))),
       parameterOf(L"out_raster", L"DERasterDataset",
                   query<IGPValue>(elementFor(CLSID_DERasterDataset, folder.file(L"points.tif")))),
       altered(parameterOf(L"cell_size", L"analysis_cell_size", valueOf(L"analysis_cell_size", L"4")))});
  ASSERT_OK(make<Sized>()->Execute(parameters.get(), nullptr, environments().get(), messages.get()));
  ComPtr<IEnvelope> cells;
  query<IDEGeoDataset>(dataAt(folder.file(L"points.tif")))->get_Extent(cells.out());
  EXPECT_TRUE(envelopeOf(cells.get()).Contains({0, 0, 5, 5}));
  EXPECT_LT(envelopeOf(cells.get()).Width(), 20);

  // Metres where the places are in degrees.
  GPFunctionBase::PackGPValue(
      query<IGPValue>(elementFor(CLSID_DERasterDataset, folder.file(L"none.tif"))).get(), parameters.get(),
      1);
  GPFunctionBase::PackGPValue(valueOf(L"analysis_cell_size", L"30").get(), parameters.get(), 2);
  altered(elementAt<IGPParameter>(parameters.get(), 2));
  EXPECT_TRUE(
      FAILED(make<Sized>()->Execute(parameters.get(), nullptr, environments().get(), messages.get())));
}

// A tool that needs a raster's table, or takes features of several kinds, says so in its domain.
TEST_F(RasterParameters, DataIsOfTheKindsThatItsDomainAllows) {
  // A bare description of a band that differs in nothing but the kind of its table.
  const auto band = [](std::int32_t tableKind) {
    const auto element = create<IDERasterBand>(CLSID_DERasterBand);
    element->put_TableKind(tableKind);
    return query<IGPValue>(element);
  };
  const auto ofType = [](qiroGeometryType type) {
    const auto element = create<IDEFeatureClass>(CLSID_DEFeatureClass);
    element->put_ShapeType(type);
    return query<IGPValue>(element);
  };
  // Builds a new domain for each question, so an option set for one case cannot carry over to the
  // next.
  const auto takes = [](auto allow, const ComPtr<IGPValue>& value) {
    const auto domain = create<IGPGSXGeoDataDomain>(CLSID_GPGSXGeoDataDomain);
    allow(*domain);
    return query<IGPDomain>(domain)->MemberOf(value.get(), nullptr) == S_OK;
  };
  constexpr std::int32_t kTable = 1, kNoTable = 99;
  for (const VARIANT_BOOL needed : {VARIANT_FALSE, VARIANT_TRUE}) {
    const auto rasters = [&](IGPGSXGeoDataDomain& domain) {
      // With a table required, the band without one is refused; otherwise both bands pass.
      domain.AllowRasters(VARIANT_FALSE, VARIANT_FALSE), domain.PutRasterOption(VARIANT_FALSE, needed);
    };
    EXPECT_TRUE(takes(rasters, band(kTable)));
    EXPECT_EQ(takes(rasters, band(kNoTable)), needed == VARIANT_FALSE);
  }
  // Points pass and polygons are refused in either round. A class whose shape type is open,
  // qiroGeometryAny, passes only when mixed features are allowed.
  for (const VARIANT_BOOL mixed : {VARIANT_FALSE, VARIANT_TRUE}) {
    const auto points = [&](IGPGSXGeoDataDomain& domain) {
      domain.AllowPointFeatures(), domain.PutFeatureOption(mixed);
    };
    EXPECT_TRUE(takes(points, ofType(qiroGeometryPoint)));
    EXPECT_FALSE(takes(points, ofType(qiroGeometryPolygon)));
    EXPECT_EQ(takes(points, ofType(qiroGeometryAny)), mixed == VARIANT_TRUE);
  }
}

// What is offered for one pair of systems must not stay for the next.
TEST_F(RasterParameters, TransformationsAreThoseBetweenTheTwoSystems) {
  // The records are all blank; the update goes by position, so eight are needed to reach the
  // source system at index 7.
  const auto tool = make<OutputProbe>(std::vector<ParamRecord>(8));
  // Made once and used by all updates below, so its choices and its value are still there when the
  // next pair of systems comes.
  const auto way = parameterOf(L"way", L"GPString", valueOf(L"GPString", L""));
  // Runs one update and puts the result into one line: the start of the message, then the first
  // choice on offer, which is blank when the parameter has no list of choices.
  const auto update = [&](std::int32_t source, std::int32_t target) {
    const auto systemOf = [](std::int32_t code) {
      const auto value = create<IGPSpatialReference>(CLSID_GPSpatialReference);
      // The code 0 stands for a system that nobody has named yet.
      if (code) value->putref_SpatialReference(spatialReferenceOf(code).get());
      return parameterOf(L"system", L"GPSpatialReference", query<IGPValue>(value));
    };
    const auto none = parameterOf(L"x", L"GPString", nullptr);
    const auto parameters =
        arrayOf<IGPParameter>({none, way, systemOf(target), none, none, none, none, systemOf(source)});
    const auto found = create<IGPMessages>(CLSID_GPMessages);
    tool->UpdateGeoTransform(1, parameters.get(), VARIANT_FALSE, found.get());
    ComPtr<IGPDomain> domain;
    way->get_Domain(domain.out());
    const auto choices = query<IGPCodedValueDomain>(domain);
    BString best;
    if (choices) choices->get_Name(0, best.out());
    return narrow(summaryOf(found.get(), 1).view()).substr(0, 6) + "; " + narrow(best.view());
  };
  const auto choose = [&](const wchar_t* name) {
    query<IGPParameterEdit>(way)->putref_Value(valueOf(L"GPString", name).get());
  };
  // With one system unknown there is nothing to ask for: no message and no choices.
  EXPECT_EQ(update(0, 4326), "none; ");
  const std::string offered = update(23032, 4326);
  // Several ways exist between these two, so a message asks for a choice and the list begins with
  // the first. 26 characters reach to the closing bracket, which tells (1) from (18).
  EXPECT_EQ(offered.substr(0, 26), "50/518; ED50 to WGS 84 (1)");
  choose(L"ED50 to WGS 84 (18)");
  // A way from the list other than its first is accepted as well.
  EXPECT_EQ(update(23032, 4326).substr(0, 3), "0/0");
  // Both systems rest on WGS 84 and need no transformation, so the choices for ED50 must disappear
  // although one of them is still selected.
  EXPECT_EQ(update(32633, 4326), "none; ");
  choose(L"");
  EXPECT_EQ(update(4807, 4326), "0/0 ; NTF (Paris) to WGS 84 (1)");  // the only one is taken by itself
  // Each can be chosen, whichever way it is taken and however many steps it has.
  for (const auto& [from, to] : {std::pair(23032, 4326), {4326, 27700}, {4807, 25832}, {23032, 32632}}) {
    const auto source = CoordinateSystem::fromCode(from), target = CoordinateSystem::fromCode(to);
    const auto names = transformationsBetween(*source, *target);
    EXPECT_FALSE(names.empty()) << from;
    for (const std::wstring& name : names) {
      // Holds the choice until the end of this round, so chosenWay below is asked while it is in
      // force. An empty answer would mean that a name was offered but cannot be used.
      const ChosenTransformations chosen(transformationsNamed(name));
      EXPECT_NE(chosenWay(*source, *target), "") << narrow(name);
    }
  }
}

// The field domain admits integers and doubles, so the id, the shape and the text field drop out.
// What remains keeps the order of the table, and the name shown and the value behind it are both
// the field's name.
TEST_F(RasterParameters, FieldsAreOfferedAsChoices) {
  createTable(L"towns", makeFields({makeField(L"OBJECTID", qiroFieldTypeOID), shapeField(qiroGeometryPoint),
                                    makeField(L"NAME", qiroFieldTypeString, 20),
                                    makeField(L"PEOPLE", qiroFieldTypeInteger),
                                    makeField(L"AREA", qiroFieldTypeDouble)}));
  const auto numbers = create<IGPFieldDomain>(CLSID_GPFieldDomain);
  numbers->AddType(qiroFieldTypeInteger), numbers->AddType(qiroFieldTypeDouble);
  ComPtr<IGPCodedValueDomain> choices;
  ASSERT_OK(make<OutputProbe>(std::vector<ParamRecord>{})
                ->MakeFieldCodedValueDomain(dataAt(path(L"towns")).get(), numbers.get(), choices.out()));
  std::int32_t count = 0;
  choices->get_CodeCount(&count);
  std::string names;
  // Joins all choices into one text, so that a missing, additional or misplaced field shows in a
  // single comparison.
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    ComPtr<IGPValue> field;
    choices->get_Name(i, name.out()), choices->get_Value(i, field.out());
    names += narrow(name.view()) + "=" + narrow(textOf(field).view()) + " ";
  }
  EXPECT_EQ(names, "PEOPLE=PEOPLE AREA=AREA ");
}

// The list has 2 + 1 = 3 bands. 2 is within it and stays; 5, 0 and a blank become 3.
TEST_F(RasterParameters, NumbersOfBandsStayWithinTheList) {
  const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
  list->AddValue(dem({.bands = 2}).get()), list->AddValue(dem().get());
  const struct {
    const wchar_t* given;
    const char* kept;
  } cases[] = {{L"2", "2"}, {L"5", "3"}, {L"0", "3"}, {L"", "3"}};
  for (const auto& test : cases) {
    const auto tool = make<OutputProbe>(std::vector<ParamRecord>{
        {.name = L"rasters"},
        {.name = L"count", .domain = create<IGPDomain>(CLSID_GPRangeDomain), .dependencyMask = 1}});
    // Marked as the user's even where it is blank, so the limit applies to an entry of the user's
    // too.
    const auto count = altered(parameterOf(L"count", L"GPLong", valueOf(L"GPLong", test.given)));
    const auto parameters =
        arrayOf<IGPParameter>({parameterOf(L"rasters", L"GPGSXGeoData", query<IGPValue>(list)), count});
    tool->UpdateNumberOfBands(1, parameters.get(), VARIANT_TRUE);
    ComPtr<IGPDomain> domain;
    count->get_Domain(domain.out());
    EXPECT_EQ(shownBy(parameters, 1), test.kept) << narrow(test.given);
    ASSERT_TRUE(domain);
    // The range of the parameter must follow the list as well: 3 is its last number and 4 lies
    // outside.
    EXPECT_EQ(domain->MemberOf(valueOf(L"GPLong", L"3").get(), nullptr), S_OK);
    EXPECT_NE(domain->MemberOf(valueOf(L"GPLong", L"4").get(), nullptr), S_OK);
  }
}

// The inputs have 3 and 2 bands and the output starts with 7, so the count left at the end shows
// where it came from. Rule 0 gives 1, rule 1 gives 3, rules 2 and 5 give 2. Rule 9 returns S_FALSE
// and leaves the 7 alone.
TEST_F(RasterParameters, OutputsHaveTheBandsOfTheInputs) {
  const auto one = dem(), three = dem({.bands = 3}), two = dem({.bands = 2});
  const struct {
    std::int32_t rule, bands;
    HRESULT result;
  } cases[] = {{0, 1, S_OK}, {1, 3, S_OK}, {2, 2, S_OK}, {5, 2, S_OK}, {9, 7, S_FALSE}};
  for (const auto& test : cases) {
    const auto tool =
        make<OutputProbe>(std::vector<ParamRecord>{{.name = L"first"},
                                                   {.name = L"second"},
                                                   {.name = L"out",
                                                    .direction = qiroGPParameterDirectionOutput,
                                                    .dataTypeCLSID = &CLSID_DERasterDatasetType}});
    const auto output = create<IDERasterDataset>(CLSID_DERasterDataset);
    output->put_BandCount(7);
    tool->m_outputStackMode = test.rule;
    const auto parameters = arrayOf<IGPParameter>(
        {parameterOf(L"first", L"GPGSXGeoData", three), parameterOf(L"second", L"GPGSXGeoData", two),
         parameterOf(L"out", L"DERasterDataset", query<IGPValue>(output))});
    std::int32_t bands = 0;
    // The result is compared exactly, since S_FALSE would also count as success.
    EXPECT_EQ(tool->SetOutputParamBandCount(parameters.get()), test.result);
    output->get_BandCount(&bands);
    EXPECT_EQ(bands, test.bands) << test.rule;
  }
}

}  // namespace
}  // namespace qiro::test
