// What the base tells its tools, and how it ends their runs.
#include <algorithm>
#include <cmath>
#include <filesystem>
#include <fstream>

#include "platform/carto/layerkinds.h"
#include "platform/carto/renderer.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/fieldvalues.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/rastervalues.h"
#include "platform/raster/rasterstatus.h"
#include "platform/raster/rasterutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/raster/statusevents.h"
#include "qiro/toolbase/replacedoutputs.h"
#include "tests/support/rasters.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

// Opens the protected methods of the base to the tests. The overrides do as little as they may, so
// what a test sees comes from the base.
class Probe final : public Object<GPRasterFuncBase> {
 public:
  using Interfaces = InterfaceList<IGPFunction>;
  // The base gets a pointer to records_, which live as long as the probe. "rasters" is the name
  // that opened inputs of parameter 0 must carry later.
  Probe() {
    records_[0].name = records_[0].displayName = L"rasters";
    records_[1].name = L"condition";
    m_paramRecords = records_;
    m_paramCount = 2;
  }
  // Runs while records_ are still there, since members go after the body of the destructor.
  ~Probe() override { ClearGPRasterFuncBase(); }

  // A result unlike those of the other overrides, so that ValidateFromExecute() can be seen to
  // pass it on.
  HRESULT Validate(IArray*, VARIANT_BOOL, IGPEnvironmentManager*, IGPMessages**) override { return E_ABORT; }
  HRESULT Execute(IArray*, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override { return S_OK; }
  HRESULT GetRenderer(IGPParameter*, VARIANT*) override { return E_NOTIMPL; }
  HRESULT InitParamFromRecord(IGPParameterEdit*, ParamRecord*) override { return S_OK; }
  HRESULT QueryOutputPixelType(OutputParamExtra*, IArray*, VARIANT_BOOL*) override { return S_OK; }
  HRESULT MakeOperator(IRasterAnalysisPrivate**) override { return E_NOTIMPL; }
  HRESULT UpdateParams(IArray*, IGPMessages*) override { return S_OK; }
  HRESULT ValidateParams(IArray*, IGPMessages*) override { return S_OK; }

  using GPRasterFuncBase::ApplyPPF;
  using GPRasterFuncBase::ChainErrors;
  using GPRasterFuncBase::ConnectOutRasterToDERasterDataset;
  using GPRasterFuncBase::ConvertMosaic;
  using GPRasterFuncBase::CreateOutputEnvManager;
  using GPRasterFuncBase::DialogStartup;
  using GPRasterFuncBase::FinishExecute;
  using GPRasterFuncBase::GetDoubleList;
  using GPRasterFuncBase::GetGeoDataset;
  using GPRasterFuncBase::GetGeoDatasetAndFieldMSC;
  using GPRasterFuncBase::GetGeoDatasetAndWhereClause;
  using GPRasterFuncBase::GetGeoDatasetMSC;
  using GPRasterFuncBase::GetMultiPoints;
  using GPRasterFuncBase::GetMultiRaster;
  using GPRasterFuncBase::GetRasterLayer;
  using GPRasterFuncBase::GetVariant;
  using GPRasterFuncBase::m_analysisEnvironment;
  using GPRasterFuncBase::m_envManager;
  using GPRasterFuncBase::m_functionName;
  using GPRasterFuncBase::m_paramValues;
  using GPRasterFuncBase::PrepareExecute;
  using GPRasterFuncBase::s_CheckGenerateRasterStorePath;
  using GPRasterFuncBase::SendOutputNamesToOp;
  using GPRasterFuncBase::TestDoubleIsInteger;
  using GPRasterFuncBase::ValidateFromExecute;

 private:
  ParamRecord records_[2];
};

// A test fills m_paramValues with what a user would have entered and calls one step of the base on
// it. The index in those calls is the place in that array.
class RasterBase : public RasterFolderTest {
 protected:
  // The members become one list, which is parameter 0 and the only one.
  void give(std::initializer_list<ComPtr<IGPValue>> members) {
    const auto list = create<IGPMultiValue>(CLSID_GPMultiValue);
    for (const auto& member : members) list->AddValue(member.get());
    tool->m_paramValues = arrayOf<IGPValue>({query<IGPValue>(list)});
  }
  ComPtr<IGPValue> named(const wchar_t* name) {
    ComPtr<IDataElement> element;
    create<IGPUtilities>(CLSID_GPUtilities)
        ->MakeDataElement(folder.file(name).c_str(), nullptr, element.out());
    // Where no element can be made of the path, as for an output still to come, a raster element
    // gets the path alone. This also lets a test name a file that is gone.
    if (!element) {
      element = create<IDataElement>(CLSID_DERasterDataset);
      element->put_CatalogPath(folder.file(name).c_str());
    }
    return query<IGPValue>(element);
  }

  ComPtr<Probe> tool = make<Probe>();
  ComPtr<IGPMessages> messages = create<IGPMessages>(CLSID_GPMessages);
};

TEST_F(RasterBase, InstancesFollowTheSettingAndAreNeverNone) {
  // Starting from 8 instances, 50% makes 4, and 1% would make 0.08 but must leave one.
  const struct {
    const wchar_t* setting;
    HRESULT result;
    std::int32_t count;
  } cases[] = {{L"50%", S_OK, 4}, {L"3", S_OK, 3}, {L"1%", S_OK, 1}, {L"0", S_OK, 1}, {L"", S_FALSE, 8}};
  for (const auto& test : cases) {
    // ApplyPPF() reads this number and writes it, so each case needs a fresh 8.
    std::int32_t count = 8;
    tool->m_envManager = environments({{L"parallelProcessingFactor", test.setting}});
    EXPECT_EQ(tool->ApplyPPF(count), test.result) << narrow(test.setting);
    EXPECT_EQ(count, test.count) << narrow(test.setting);
  }
}

TEST_F(RasterBase, WholeNumbersMayBeNegative) {
  EXPECT_TRUE(tool->TestDoubleIsInteger(-12));
  EXPECT_FALSE(tool->TestDoubleIsInteger(-12.5));
  // Whole, but above 2147483647, the largest that 32 bits with a sign can hold.
  EXPECT_FALSE(tool->TestDoubleIsInteger(3e9));
}

// Its answer has backslashes and quotes, both of which JSON wants escaped.
struct Store final : Object<IRasterStoreHelper> {
  HRESULT GetStorePath(const wchar_t*, BSTR* place) override {
    return *place = SysAllocString(L"\\\\store\\the \"old\" one"), S_OK;
  }
};
TEST_F(RasterBase, PlacesInAStoreAreWrittenAsJson) {
  BString path(L"relief");
  String json;
  EXPECT_EQ(Probe::s_CheckGenerateRasterStorePath(make<Store>().get(), path, json), S_OK);
  // Each backslash comes doubled and each quote with one before it, so a reader of the JSON gets
  // the place back as it was.
  EXPECT_EQ(narrow(json.view()), R"({"uri" : "\\\\store\\the \"old\" one"})");
}

TEST_F(RasterBase, ListsOfNumbersHaveNoGaps) {
  // Two of the four members are numbers. They must stand side by side in the array, which makes 1
  // its upper bound.
  give({valueOf(L"GPDouble", L"1.5"), valueOf(L"GPDouble", L""), valueOf(L"GPString", L"x"),
        valueOf(L"GPDouble", L"2")});
  Variant numbers;
  ASSERT_OK(tool->GetDoubleList(0, numbers.out()));
  std::int32_t last = -1;
  double second = 0;
  SafeArrayGetUBound(numbers.parray, 1, &last);
  ASSERT_EQ(last, 1);
  // last is the index here too: element 1 is the 2 that came fourth in the list.
  SafeArrayGetElement(numbers.parray, &last, &second);
  EXPECT_EQ(second, 2);
}

TEST_F(RasterBase, AListBecomesOneRaster) {
  save(relief({.bands = 2}).get(), L"two.tif", L"TIFF");
  // A number in the list stands for a raster with that number in all cells.
  give({named(L"two.tif"), valueOf(L"GPDouble", L"7.5")});
  ComPtr<IGeoDataset> raster;
  ASSERT_OK(tool->GetMultiRaster(0, raster.out()));
  // Bands count from 0: the file gives bands 0 and 1, the number becomes band 2, over all 60 by 40
  // cells.
  EXPECT_EQ(numbersOf(raster.get(), 1), numbersOf(open(L"two.tif").get(), 1));
  EXPECT_EQ(numbersOf(raster.get(), 2), std::vector<double>(60 * 40, 7.5));
}

TEST_F(RasterBase, AMemberThatIsGoneFailsTheList) {
  save(relief().get(), L"here.tif", L"TIFF");
  give({named(L"here.tif"), named(L"gone.tif")});
  ComPtr<IGeoDataset> raster;
  // Hands over the messages, where the error is looked for below.
  tool->DialogStartup(nullptr, messages.get());
  EXPECT_TRUE(FAILED(tool->GetMultiRaster(0, raster.out())));
  // The member that could be opened must not come back as if it were the whole list.
  EXPECT_FALSE(raster);
  EXPECT_EQ(narrow(summaryOf(messages.get(), 0).view()).substr(0, 4), "100/");
}

TEST_F(RasterBase, ConditionsChooseCellsByTheirTable) {
  save(relief().get(), L"dem.tif", L"TIFF");
  // The table is written as text and turned by ogr2ogr into the file beside the raster that holds
  // its attribute table.
  std::ofstream table(file("table.csv"));
  table << "VALUE,HEIGHT\n";
  // Whole division: the values 120 to 129 all have the height 12.
  for (int value = 0; value <= 200; ++value) table << value << "," << value / 10 << "\n";
  // Written out and closed before another program reads it.
  table.close();
  run("ogr2ogr -oo AUTODETECT_TYPE=YES " + file("dem.tif.vat.dbf") + " " + file("table.csv"));
  ComPtr<IGeoDataset> chosen;
  // HEIGHT >= 12 is the same as a value of 120 or more, which is what the loop below goes by.
  tool->m_paramValues = arrayOf<IGPValue>({named(L"dem.tif"), valueOf(L"GPString", L"HEIGHT >= 12")});
  ASSERT_OK(tool->GetGeoDatasetAndWhereClause(0, chosen.out()));
  const auto cells = numbersOf(chosen.get()), all = numbersOf(open(L"dem.tif").get());
  // The loop reads both lists by one index.
  ASSERT_EQ(cells.size(), all.size());
  for (std::size_t i = 0; i < all.size(); ++i) {
    if (all[i] >= 120) {
      ASSERT_EQ(cells[i], all[i]) << i;
    } else {
      ASSERT_LT(cells[i], -2e9) << i;  // whole numbers stay whole
    }
  }
  // A converted mosaic comes as its dataset.
  ComPtr<IRasterDataset> stored;
  ASSERT_OK(RasterUtil::OpenRasterDataset(folder.file(L"dem.tif").c_str(), stored.out()));
  // Puts the number of a column in the place of each cell's value.
  const auto heights = create<IFieldRaster>(CLSID_FieldRaster);
  ASSERT_OK(heights->Create(nullptr, stored.get(), L"HEIGHT"));
  // Rounded down like the division that made the table: a cell of 57 has the height 5.
  EXPECT_EQ(numbersOf(heights.get())[0], std::floor(all[0] / 10));

  // The table has no such column. That must fail and not choose all cells or none.
  tool->m_paramValues = arrayOf<IGPValue>({named(L"dem.tif"), valueOf(L"GPString", L"DEPTH > 1")});
  EXPECT_TRUE(FAILED(tool->GetGeoDatasetAndWhereClause(0, chosen.out())));
}

TEST_F(RasterBase, ARowWithoutAValueIsAboutNoCells) {
  // Two cells, both 0. The second row of the table has no value, and if that were read as 0 it
  // would give these cells the height 9.
  run("gdal_create -outsize 2 1 -burn 0 " + file("zero.tif"));
  std::ofstream(file("table.csv")) << "VALUE,HEIGHT\n0,5\n,9\n";
  run("ogr2ogr -oo AUTODETECT_TYPE=YES " + file("zero.tif.vat.dbf") + " " + file("table.csv"));
  const auto raster = open(L"zero.tif");
  const auto heights = create<IFieldRaster>(CLSID_FieldRaster);
  const auto classes = create<IRasterUniqueValueRenderer>(CLSID_RasterUniqueValueRenderer);
  const auto renderer = query<IRasterRenderer>(classes);
  std::int32_t count = 0;
  ASSERT_OK(heights->Create(nullptr, raster.get(), L"HEIGHT"));
  // Both cells keep the 5 of the row that is about them.
  EXPECT_EQ(numbersOf(heights.get()), std::vector<double>(2, 5));
  classes->put_Field(L"HEIGHT"), renderer->putref_Raster(raster.get());
  ASSERT_OK(renderer->Update());
  classes->get_ClassCount(0, &count);
  // The renderer reads the same table and must not make a class of the second row either.
  EXPECT_EQ(count, 1);
}

TEST_F(RasterBase, ConditionsChooseFeatures) {
  std::ofstream(file("towns.csv")) << "NR,WKT\n1,POINT(1 2)\n2,POINT(3 4)\n3,POINT(5 6)\n";
  run("ogr2ogr -oo AUTODETECT_TYPE=YES " + file("towns.shp") + " " + file("towns.csv"));
  ComPtr<IGeoDataset> chosen;
  ComPtr<IFeatureCursor> rows;
  ComPtr<IFeature> row;
  tool->m_paramValues = arrayOf<IGPValue>({named(L"towns.shp"), valueOf(L"GPString", L"NR > 1")});
  ASSERT_OK(tool->GetGeoDatasetAndWhereClause(0, chosen.out()));
  const auto layer = query<IFeatureSearch>(chosen);
  ASSERT_TRUE(layer);
  // No filter is given here, so the condition has to be part of what came back: of the towns 1, 2
  // and 3 two remain.
  ASSERT_OK(layer->SearchFeatures(nullptr, VARIANT_TRUE, rows.out()));
  int count = 0;
  while (rows->NextFeature(row.out()) == S_OK) ++count;
  EXPECT_EQ(count, 2);
}

TEST_F(RasterBase, ValuesBecomeWhatOperatorsTake) {
  // Makes the value parameter 0, the only one, and returns what an operator would be handed.
  const auto variantOf = [&](const wchar_t* type, const wchar_t* text) {
    Variant value;
    tool->m_paramValues = arrayOf<IGPValue>({valueOf(type, text)});
    EXPECT_OK(tool->GetVariant(0, &value));
    return value;
  };
  EXPECT_EQ(variantOf(L"GPLong", L"7").vt, VT_I4);
  EXPECT_EQ(variantOf(L"GPDouble", L"2.5").dblVal, 2.5);
  EXPECT_EQ(variantOf(L"GPBoolean", L"true").boolVal, VARIANT_TRUE);
  EXPECT_EQ(narrow(variantOf(L"GPString", L"text").text().view()), "text");
  EXPECT_TRUE(query<IPoint>(variantOf(L"GPPoint", L"10 20").object()));
  Variant none;
  // A feature layer that has an element and a name but cannot be told in a single value.
  const auto layer = create<IGPLayer>(CLSID_GPFeatureLayer);
  const auto towns = create<IDataElement>(CLSID_DEShapefile);
  towns->put_CatalogPath(L"/towns.shp");
  layer->putref_DataElement(towns.get());
  layer->put_NameString(L"towns");
  tool->m_paramValues = arrayOf<IGPValue>({query<IGPValue>(layer)});
  EXPECT_EQ(tool->GetVariant(0, &none), E_NOTIMPL) << "its selection would be lost";

  // The text in the middle is no point. It is left out, and the other two make the collection.
  give({valueOf(L"GPPoint", L"10 20"), valueOf(L"GPString", L"none"), valueOf(L"GPPoint", L"30 40")});
  ComPtr<IPointCollection> points;
  std::int32_t count = 0;
  ASSERT_OK(tool->GetMultiPoints(0, nullptr, points.out()));
  points->get_PointCount(&count);
  EXPECT_EQ(count, 2);
}

// Each dataset has something to say that the others do not.
TEST_F(RasterBase, OutputsOfSeveralDatasetsHeedThemAll) {
  // Without a spatial reference, and first in line: the reference must then come from the others.
  save(relief({.code = 0, .cell = 20}).get(), L"unplaced.tif", L"TIFF");  // 1200 by 800 metres
  save(relief({.cell = 10, .xMin = 500600}).get(), L"fine.tif", L"TIFF");
  save(relief({.cell = 50, .yMax = 5401000}).get(), L"coarse.tif", L"TIFF");
  const auto opened = [&](const wchar_t* name) { return query<IGeoDataset>(open(name)); };
  const auto first = opened(L"unplaced.tif"), second = opened(L"fine.tif"), third = opened(L"coarse.tif");
  // MAXOF takes the largest cell, 50, and the box round all three, which here is that of
  // coarse.tif. MINOF takes the smallest, 10, and what all three share: from 500600, where
  // fine.tif begins, to 501200, and from 5399600 up to 5400000.
  const std::tuple<const wchar_t*, const wchar_t*, const char*> cases[] = {
      {L"MAXOF", L"50", "500000 5399000 503000 5401000"}, {L"MINOF", L"10", "500600 5399600 501200 5400000"}};
  for (const auto& [word, size, box] : cases) {
    tool->m_envManager = environments({{L"cellSize", word}, {L"extent", word}});
    ComPtr<IGPEnvironmentManager> settled;
    ASSERT_OK(tool->CreateOutputEnvManager(settled.out(), first.get(), second.get(), third.get()));
    // Reads a setting back from the environments that the call has made, not from those it was
    // given.
    const auto told = [&](const wchar_t* name) {
      ComPtr<IGPEnvironment> setting;
      ComPtr<IGPValue> value;
      settled->FindEnvironment(name, setting.out());
      setting->get_Value(value.out());
      return narrow(textOf(value).view());
    };
    EXPECT_EQ(told(L"cellSize"), narrow(size));
    EXPECT_EQ(told(L"extent"), box);
    std::int32_t code = 0;
    GPFunctionBase::GetOutputSpatialRef(settled.get())->get_FactoryCode(&code);
    // That of the two that have one.
    EXPECT_EQ(code, 32633);
  }
}

TEST_F(RasterBase, ToolsThatNeedATableGetOneBand) {
  save(relief({.bands = 2}).get(), L"two.tif", L"TIFF");
  tool->m_functionName = create<IGPName>(CLSID_GPFunctionName);
  tool->m_paramValues = arrayOf<IGPValue>({named(L"two.tif")});
  // The function's name decides. It is small here and written "Watershed" in another test, so case
  // must not matter.
  for (const auto& [name, bands] : {std::pair(L"watershed", 1), std::pair(L"Slope", 2)}) {
    ComPtr<IGeoDataset> input;
    std::int32_t count = 0;
    tool->m_functionName->put_Name(name);
    // Opened anew for each name, so the band that one tool gets does not limit the next.
    ASSERT_OK(tool->GetGeoDatasetMSC(0, environments().get(), input.out()));
    query<IRasterBandCollection>(input)->get_Count(&count);
    EXPECT_EQ(count, bands);
  }
}

TEST_F(RasterBase, OpenedInputsKnowTheirParameterAndTheirLayer) {
  save(relief().get(), L"dem.tif", L"TIFF");
  // Gives name and label as "name/label". Inside, named is the opened input and hides the method
  // of the fixture.
  const auto told = [&](const ComPtr<IGPValue>& value) {
    ComPtr<IGeoDataset> input;
    BString name, label;
    tool->m_paramValues = arrayOf<IGPValue>({value});
    EXPECT_OK(tool->GetGeoDataset(0, input.out()));
    const auto named = query<INameAndLabel>(input);
    // An input that knows neither gives "/", which fits none of the expectations.
    if (named) named->get_Name(name.out()), named->get_Label(label.out());
    return narrow(name.view()) + "/" + narrow(label.view());
  };
  const auto layer = create<IRasterLayer>(CLSID_RasterLayer);
  ComPtr<IGPValue> shown;
  ASSERT_OK(layer->CreateFromFilePath(folder.file(L"dem.tif").c_str()));
  query<ILayer>(layer)->put_Name(L"Relief");
  ASSERT_OK(create<IGPLayerObjects>(CLSID_GPUtilities)->MakeValueOfLayer(layer.get(), shown.out()));
  // A path has no layer, so the label stays empty. The name is that of the parameter's record.
  EXPECT_EQ(told(named(L"dem.tif")), "rasters/");
  EXPECT_EQ(told(shown), "rasters/Relief");

  ComPtr<IRasterLayer> stored;
  // The layer goes into a file, and its path alone must be enough to get a raster layer again.
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"relief.lyr").c_str()));
  tool->m_paramValues = arrayOf<IGPValue>({valueOf(L"GPRasterLayer", folder.file(L"relief.lyr").c_str())});
  EXPECT_OK(tool->GetRasterLayer(0, nullptr, stored.out()));
}

// Its cells were settled by the old one: a part of the new one would pass for all of it.
TEST_F(RasterBase, ARasterThatHasTakenThePlaceOfTheInputIsRefused) {
  save(relief().get(), L"dem.tif", L"TIFF");
  save(relief({.columns = 20}).get(), L"next.tif", L"TIFF");
  // The value is made while the old raster is there, and so describes that one.
  tool->m_paramValues = arrayOf<IGPValue>({named(L"dem.tif")});
  // Now 20 columns lie under the name that had 60.
  std::filesystem::rename(file("next.tif"), file("dem.tif"));
  ComPtr<IGeoDataset> input;
  EXPECT_EQ(tool->GetGeoDataset(0, input.out()), E_FAIL);
  // A value made after the change fits the new raster, so it is the old value that was refused and
  // not the file.
  tool->m_paramValues = arrayOf<IGPValue>({named(L"dem.tif")});
  EXPECT_OK(tool->GetGeoDataset(0, input.out()));
}

TEST_F(RasterBase, CellsAreAFieldWithoutATable) {
  save(relief().get(), L"bare.tif", L"TIFF");
  const auto field = create<IGPField>(CLSID_GPField);
  // The column of the cell values themselves. With no table to look in, the cells are the answer
  // as they are.
  field->putref_Field(makeField(L"VALUE", qiroFieldTypeInteger).get());
  tool->m_functionName = create<IGPName>(CLSID_GPFunctionName);
  tool->m_functionName->put_Name(L"Watershed");
  tool->m_paramValues = arrayOf<IGPValue>({named(L"bare.tif"), query<IGPValue>(field)});
  ComPtr<IGeoDataset> input;
  ASSERT_OK(tool->GetGeoDatasetAndFieldMSC(0, environments().get(), input.out()));
  EXPECT_EQ(numbersOf(input.get()), numbersOf(relief().get()));
}

TEST_F(RasterBase, ConvertedMosaicsGoWithTheRun) {
  save(relief().get(), L"mosaic.tif", L"TIFF");
  // Counts the files in the folder whose names begin as those of converted rasters do.
  const auto converted = [&] {
    return std::ranges::count_if(std::filesystem::directory_iterator(folder.path()), [](const auto& entry) {
      return entry.path().filename().string().starts_with("g_g");
    });
  };
  ComPtr<IGeoDataset> raster;
  tool->m_analysisEnvironment = create<IRasterAnalysisEnvironment>(CLSID_RasterAnalysisEnvironment);
  // Converted rasters go to this workspace, which has to be in the folder that is counted.
  tool->m_analysisEnvironment->putref_OutWorkspace(workspace.get());
  tool->DialogStartup(nullptr, messages.get());
  ASSERT_OK(tool->ConvertMosaic(query<IGeoDataset>(open(L"mosaic.tif")).get(), environments().get(), true,
                                raster.out()));
  EXPECT_EQ(numbersOf(raster.get()), numbersOf(relief().get()));
  EXPECT_GT(converted(), 0);
  // Let go before the end of the run, so that the test itself does not hold on to files that are
  // to be deleted.
  raster.reset();
  EXPECT_EQ(tool->FinishExecute(S_OK), S_OK);
  EXPECT_EQ(converted(), 0);
}

TEST_F(RasterBase, RunsFailAsTheirValidationDoes) {
  // What Probe::Validate() returned has to come out unchanged.
  EXPECT_EQ(tool->ValidateFromExecute(nullptr, nullptr, messages.get()), E_ABORT);
  const auto found = create<IGPMessages>(CLSID_GPMessages);
  found->AddError(581, L"bad");
  // An error among the messages is enough for S_FALSE; the second list may be missing.
  EXPECT_EQ(tool->ChainErrors(found.get(), nullptr), S_FALSE);
}

TEST_F(RasterBase, WhatAnOperatorReportsFailsTheRun) {
  tool->DialogStartup(nullptr, messages.get());
  // The report below has to come after this call, as it would from an operator at work.
  ASSERT_OK(tool->PrepareExecute(nullptr));
  // The object is gone at the end of the line, and yet FinishExecute() must find its report: the
  // state is kept outside the object.
  create<IRasterErrorState>(CLSID_RasterErrorState)->PutState(100, 10239, L"why", L"");
  // The run itself said S_OK. The report alone turns that into a failure.
  EXPECT_EQ(tool->FinishExecute(S_OK), E_FAIL);
  EXPECT_EQ(narrow(summaryOf(messages.get(), 0).view()).substr(0, 9), "100/10239");
  tool->DialogStartup(nullptr, messages.get());
  ASSERT_OK(tool->PrepareExecute(nullptr));
  EXPECT_EQ(tool->FinishExecute(S_OK), S_OK);  // it is not told twice
}

// Takes a name for output 0 and refuses one for any other.
struct OnlyOneOutput final : Object<IRasterOpBase> {
  HRESULT SetOutputName(std::int32_t output, IDatasetName*) override {
    return output == 0 ? S_OK : E_NOTIMPL;
  }
};
TEST_F(RasterBase, AnOperatorThatTakesNoNameIsNotRun) {
  const auto first = query<IDataElement>(named(L"a.tif")), second = query<IDataElement>(named(L"b.tif"));
  // The second name goes in the third place. The refusal for it must come back, though the first
  // was taken and the place between has none.
  EXPECT_EQ(tool->SendOutputNamesToOp(make<OnlyOneOutput>().get(), first.get(), nullptr, second.get(),
                                      nullptr, nullptr, nullptr, nullptr, nullptr),
            E_NOTIMPL);
}

// One beside the output may be an input that the operator hands back.
TEST_F(RasterBase, ADatasetOfAnotherPlaceIsCopiedToTheOutput) {
  const TemporaryFolder elsewhere;
  save(relief().get(), L"made.tif", L"TIFF");
  std::filesystem::copy(file("made.tif"), elsewhere.path() / "made.tif");
  // Once from another folder, once from the output's own folder under another name. Both must end
  // as a copy, for the reason given above.
  for (const std::wstring& place : {elsewhere.file(L"made.tif"), folder.file(L"made.tif")}) {
    const auto output = named(L"result.tif");
    ComPtr<IRasterDataset> made;
    ASSERT_OK(RasterUtil::OpenRasterDataset(place.c_str(), made.out()));
    // detach() gives our reference away with the raster, so it must not be released here.
    ASSERT_OK(tool->ConnectOutRasterToDERasterDataset(query<IGeoDataset>(made).detach(),
                                                      query<IDERasterDataset>(output).get()));
    // The output goes on naming its own place and not the one that the raster came from.
    EXPECT_EQ(narrow(textOf(output).view()), file("result.tif"));
    ASSERT_TRUE(std::filesystem::exists(file("result.tif"))) << narrow(place);
    EXPECT_EQ(numbersOf(open(L"result.tif").get()), numbersOf(relief().get()));
    // Else the second round would find the file of the first and pass without a copy.
    std::filesystem::remove(file("result.tif"));
  }
}

// Its user loses patience half way.
class Endless final : public raster::CellSource {
 public:
  // The tracker is not owned: whoever makes the source keeps it alive until the last read.
  Endless(const raster::Layout& layout, ITrackCancel* tracker) : layout_(layout), tracker_(tracker) {}
  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t, const raster::Window& block, void* cells) override {
    // Writes floats, so the layout must say PixelF32.
    std::fill_n(static_cast<float*>(cells), block.cells(), 1.0f);
    // The blocks at the top are delivered before this, so the run is stopped with a part of the
    // output made.
    if (block.row > 0) tracker_->Cancel();
  }

 private:
  raster::Layout layout_;
  ITrackCancel* tracker_;
};
TEST_F(RasterBase, ACancelledRunLeavesTheOldOutput) {
  save(relief().get(), L"old.tif", L"TIFF");
  // What is in the folder now, to see later that no half made file stays.
  const auto before = std::distance(std::filesystem::directory_iterator(folder.path()), {});
  const auto tracker = create<ITrackCancel>(CLSID_TrackCancel);
  // 4000 by 4000 cells, which takes more than one row of blocks. In a raster of one block Cancel()
  // would not be reached.
  const raster::Layout layout{{500000, 5400000, 30, 30, 4000, 4000}, {}, PixelF32, 1, {}};
  tool->DialogStartup(tracker.get(), messages.get());
  ASSERT_OK(tool->PrepareExecute(nullptr));
  const HRESULT hr = tool->ConnectOutRasterToDERasterDataset(
      query<IGeoDataset>(rasterOf(std::make_shared<Endless>(layout, tracker.get()))).detach(),
      query<IDERasterDataset>(named(L"old.tif")).get());
  // Whatever the cancelled write returned, the run has to end with E_ABORT.
  EXPECT_EQ(tool->FinishExecute(hr), E_ABORT);
  EXPECT_NE(narrow(summaryOf(messages.get(), 0).view()).find("The operation was cancelled."),
            std::string::npos);
  // The output has the name of an existing raster, whose cells must all be there still.
  EXPECT_EQ(numbersOf(open(L"old.tif").get()), numbersOf(relief().get()));
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), before);
}

// The output is whole already when the run fails.
TEST_F(RasterBase, ALateFailureBringsTheOldOutputBack) {
  // Makes city.gdb in the folder, the second of the three kinds of places.
  create<IWorkspaceFactory>(CLSID_FileGeodatabaseWorkspaceFactory)
      ->Create(folder.path().wstring().c_str(), L"city", nullptr, 0, nullptr);
  const auto connect = [&](const Relief& kind, const wchar_t* name) {
    const auto element = create<IDataElement>(CLSID_DERasterDataset);
    // Only "in_memory/old" begins with an i. It is a name by itself, the others are files in the
    // folder.
    element->put_CatalogPath(name[0] == L'i' ? name : folder.file(name).c_str());
    ASSERT_OK(tool->ConnectOutRasterToDERasterDataset(query<IGeoDataset>(relief(kind)).detach(),
                                                      query<IDERasterDataset>(element).get()));
  };
  // The number of cells tells which raster is there: 25 for the old one, 49 for the new one, 0 if
  // none can be opened.
  const auto cellsAt = [&](const wchar_t* name) {
    ComPtr<IUnknown> dataset;
    ComPtr<IRaster> raster;
    create<IGPUtilities>(CLSID_GPUtilities)
        ->OpenDatasetFromPath(name[0] == L'i' ? name : folder.file(name).c_str(), dataset.out());
    if (const auto stored = query<IRasterDataset>(dataset)) stored->CreateFullRaster(raster.out());
    return raster ? numbersOf(raster.get()).size() : 0;
  };
  for (const wchar_t* const name : {L"old.tif", L"city.gdb/old", L"in_memory/old"}) {
    connect({.columns = 5, .rows = 5}, name);
    // The failure comes first: it must leave the 25 cells that the second round then replaces for
    // good.
    for (const HRESULT result : {E_FAIL, S_OK}) {
      // Made before the output is written, since it has to know of the replacement. Each round has
      // one of its own.
      ReplacedOutputs run;
      connect({.columns = 7, .rows = 7}, name);
      // Before finish() the new raster is in place already, so a failure really has something to
      // bring back.
      EXPECT_EQ(cellsAt(name), 49u) << narrow(name);
      run.finish(result, messages.get());
      EXPECT_EQ(cellsAt(name), FAILED(result) ? 25u : 49u) << narrow(name);
    }
  }
  // old.tif and city.gdb. The raster in memory has no file, and old outputs that were set aside
  // must be gone.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);
}

TEST_F(RasterBase, WorkMovesTheBarAndStopsWithTheTool) {
  const auto tracker = create<ITrackCancel>(CLSID_TrackCancel);
  const auto source = create<IRasterStatusSource>(CLSID_RasterStatusSource);
  const auto bar = query<IStepProgressor>(tracker);
  std::int32_t before = 0, sinks = 0, end = 0, position = 0;
  // Others in the process may listen too, so the counts are compared with this one and not with 0.
  source->get_SinkCount(&before);
  // Starts to listen when it is made and stops when it is released.
  auto event = make<BroadcastRasterStatusEvent>(tracker.get());
  source->get_SinkCount(&sinks);
  EXPECT_GT(sinks, before);
  EXPECT_OK(event->OnRange(0, 70));
  EXPECT_OK(event->OnPosition(40));
  // The bar belongs to the tracker that the event was given, so the numbers have come through the
  // event.
  bar->get_MaxRange(&end), bar->get_Position(&position);
  EXPECT_EQ(end, 70);
  EXPECT_EQ(position, 40);
  tracker->Cancel();
  // 1 is what tells the work to stop. It comes with the next report after the user has cancelled.
  EXPECT_EQ(event->OnPosition(41), 1);
  event.reset();
  source->get_SinkCount(&sinks);
  EXPECT_EQ(sinks, before);
}

TEST_F(RasterBase, AutomaticStatisticsComeBackAfterTheBlocker) {
  const auto settings = create<IRasterSettings>(CLSID_RasterSettings);
  std::int32_t inside = -1, after = -1;
  // Switched on first: if it were off already, the 0 inside would say little about the blocker.
  settings->put_AutomaticStatistics(1);
  {
    // Holds for this block. The value is read inside and again after the end of its scope.
    const AutoStatsBlocker blocker;
    settings->get_AutomaticStatistics(&inside);
  }
  settings->get_AutomaticStatistics(&after);
  EXPECT_EQ(inside, 0);
  EXPECT_EQ(after, 1);
  settings->put_AutomaticStatistics(0);  // it is the whole process's
}

}  // namespace
}  // namespace qiro::test
