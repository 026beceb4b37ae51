// Toolbox files: what they hold, who runs it, and what becomes of damaged ones.
#include "platform/carto/layerkinds.h"
#include "platform/carto/renderer.h"
#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/tooledit.h"
#include "platform/os/files.h"
#include "qiro/support/switchdir.h"
#include "tests/server/towntools.h"

namespace qiro::test {
namespace {

struct ToolboxFiles : ::testing::Test {
  TemporaryFolder folder;
  const std::wstring place = folder.path().wstring();
};

TEST_F(ToolboxFiles, RunInstalledToolsUnderNamesOfTheirOwn) {
  toolboxWith(place, L"Garden", L"Raise");
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  ASSERT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(folder.file(L"Garden.tbx").c_str()));
  for (const wchar_t* const name : {L"Raise", L"raise_MINE", L"mine.Raise"}) {
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    values->Add(Variant(L"4"));
    ComPtr<IGeoProcessorResult> result;
    Variant value;
    ASSERT_OK(geoprocessor->Execute(name, values.get(), nullptr, result.out()));
    ASSERT_OK(result->get_ReturnValue(value.out()));
    EXPECT_EQ(narrow(value.text().view()), "5");
  }
}

TEST_F(ToolboxFiles, ShowEveryChangeToAllWhoHaveThemOpen) {
  const auto toolbox = toolboxWith(place, L"Garden", L"Raise");
  ComPtr<IGPToolbox> other;
  ComPtr<IGPTool> tool, second;
  const auto grow = make<Grow>(kTownTools);
  ASSERT_OK(toolboxesIn(place)->OpenToolbox(L"Garden.tbx", other.out()));
  ASSERT_OK(other->CreateTool(qiroGPToolKindFunction, L"Lift", L"", L"", L"", grow.get(), second.out()));
  EXPECT_TRUE(
      FAILED(other->CreateTool(qiroGPToolKindFunction, L"raise", L"", L"", L"", grow.get(), nullptr)));
  ASSERT_OK(toolbox->OpenTool(L"Raise", tool.out()));
  ASSERT_OK(tool->put_Name(L"Hoist"));
  EXPECT_EQ(namesOf(other.get()), "Raise Lift") << "not stored yet";
  ASSERT_OK(tool->Store());
  EXPECT_EQ(namesOf(other.get()), "Hoist Lift");
  ASSERT_OK(tool->put_Name(L"Lift"));
  EXPECT_TRUE(FAILED(tool->Store())) << "the other one would be lost";
  ASSERT_OK(other->DeleteTool(second.get()));
  EXPECT_EQ(namesOf(toolbox.get()), "Hoist");

  EXPECT_TRUE(FAILED(toolboxesIn(place)->CreateToolbox(L"Garden", L"new", other.out())));
  EXPECT_EQ(namesOf(toolbox.get()), "Hoist");
  EXPECT_TRUE(FAILED(toolboxesIn(place)->CreateToolbox(L"../Garden", L"new", other.out())));
}

// However their folder is called, and whatever way leads to the data: what lies beside them moves along.
TEST_F(ToolboxFiles, FindDataInTheirOwnFolder) {
  std::filesystem::create_directory_symlink(folder.path() / "here", folder.path() / "link");
  const std::pair<const wchar_t*, const wchar_t*> ways[] = {
      {L".", L"here"}, {L"../here", L"here"}, {L"./", L"here"}, {L".", L"link"}, {L"../link", L"here"}};
  for (const auto& [way, wayToData] : ways) {
    const auto here = folder.path() / "here", there = folder.path() / "there";
    std::filesystem::remove_all(here), std::filesystem::remove_all(there);
    std::filesystem::create_directory(here);
    writeQuickly(folder.file(L"here/roads.csv"), "NAME\nMain Street\n");
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> tool;
    ComPtr<IArray> parameters;
    ComPtr<IGPValue> value;
    {
      const GPSwitchDir within(folder.file(L"here"));
      ASSERT_OK(toolboxesIn(way)->CreateToolbox(L"Garden", L"mine", toolbox.out()));
      ASSERT_OK(toolbox->CreateTool(qiroGPToolKindScript, L"Plant", L"", L"", L"", nullptr, tool.out()));
      ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(
          arrayOf<IGPParameter>(
              {parameterOf(L"roads", L"DETable",
                           valueOf(L"DETable", (folder.file(wayToData) + L"/roads.csv").c_str()))})
              .get()));
      ASSERT_OK(tool->Store());
    }
    std::filesystem::copy(here, there);
    ASSERT_OK(toolboxesIn(there.wstring())->OpenToolbox(L"Garden.tbx", toolbox.out()));
    ASSERT_OK(toolbox->OpenTool(L"Plant", tool.out()));
    ASSERT_OK(tool->get_ParameterInfo(parameters.out()));
    ASSERT_OK(GPFunctionBase::UnpackGPValue(parameters.get(), 0, value.out()));
    EXPECT_EQ(textOf(value).str(), folder.file(L"there/roads.csv")) << narrow(way) << narrow(wayToData);
  }
}

// What a result takes over of it is decided elsewhere (UpdateRenderer).
TEST_F(ToolboxFiles, HaveOutputsDrawnAsTheirAuthorsSay) {
  const auto layer = create<IGeoFeatureLayer>(CLSID_FeatureLayer);
  const auto values = create<IFeatureRenderer>(CLSID_UniqueValueRenderer);
  const auto output = parameterOf(L"made", L"DEFeatureClass", nullptr, qiroGPParameterTypeDerived,
                                  qiroGPParameterDirectionOutput);
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGPTool> tool;
  ComPtr<IUnknown> drawn;
  layer->putref_Renderer(values.get());
  ASSERT_OK(saveLayerFile(query<ILayer>(layer).get(), folder.file(L"drawn.lyr").c_str()));
  ASSERT_OK(toolboxesIn(place)->CreateToolbox(L"Garden", L"mine", toolbox.out()));
  ASSERT_OK(toolbox->CreateTool(qiroGPToolKindScript, L"Plant", L"", L"", L"", nullptr, tool.out()));
  ASSERT_OK(query<IGPToolParameters>(tool)->putref_Parameters(arrayOf<IGPParameter>({output}).get()));
  ASSERT_OK(tool->GetRenderer(output.get(), drawn.out()));
  EXPECT_FALSE(drawn);
  for (const std::wstring& file : {folder.file(L"drawn.lyr"), std::wstring(L"drawn.lyr")}) {
    ASSERT_OK(query<IGPToolSymbology>(tool)->SetSymbologyLayer(L"made", file.c_str()));
    ASSERT_OK(tool->GetRenderer(output.get(), drawn.out()));
    ComPtr<IFeatureRenderer> renderer;
    ASSERT_TRUE(query<IGeoFeatureLayer>(drawn));
    query<IGeoFeatureLayer>(drawn)->get_Renderer(renderer.out());
    EXPECT_TRUE(query<IUniqueValueRenderer>(renderer));
  }
}

// Whoever stores a tool has seen what he replaces.
TEST_F(ToolboxFiles, KeepWhatOthersHaveChangedMeanwhile) {
  const auto toolbox = toolboxWith(place, L"Garden", L"Raise");
  ComPtr<IGPTool> mine, theirs;
  BString text;
  ASSERT_OK(toolbox->OpenTool(L"Raise", mine.out()));
  ASSERT_OK(toolbox->OpenTool(L"Raise", theirs.out()));
  ASSERT_OK(theirs->put_Description(L"theirs"));
  ASSERT_OK(theirs->Store());
  ASSERT_OK(theirs->put_HelpContext(7));
  ASSERT_OK(theirs->Store()) << "one's own changes are no others";
  ASSERT_OK(mine->put_Description(L"mine"));
  EXPECT_TRUE(FAILED(mine->Store()));
  EXPECT_NE(pendingError().find("'Raise' in '"), std::string::npos);
  ASSERT_OK(toolbox->OpenTool(L"Raise", mine.out()));
  ASSERT_OK(mine->get_Description(text.out()));
  EXPECT_EQ(text, L"theirs");
  ASSERT_OK(mine->put_Description(L"mine"));
  EXPECT_OK(mine->Store());
}

TEST_F(ToolboxFiles, OpenWithoutTheirToolsAndSayWhatTheyNeed) {
  static constexpr CLSID kGone = "{00000002-58C7-4E0C-8A5B-53B6A0D7C9A2}"_guid;
  ComPtr<IGPToolbox> toolbox;
  {
    const auto registration =
        registerClass<TownTools<kGone>>(kGone, L"test.GoneTools", {CATID_GPFunctionFactories});
    toolbox = toolboxWith(place, L"Garden", L"Raise", kGone);
  }
  ComPtr<IGPTool> tool;
  ComPtr<IArray> parameters;
  EXPECT_EQ(namesOf(toolbox.get()), "Raise");
  ASSERT_OK(toolbox->OpenTool(L"Raise", tool.out()));
  EXPECT_TRUE(FAILED(tool->get_ParameterInfo(parameters.out())));
  EXPECT_NE(pendingError().find("Grow_town2"), std::string::npos);
}

TEST_F(ToolboxFiles, AreRefusedWhenTheyAreDamaged) {
  toolboxWith(place, L"Garden", L"Raise");
  std::string bytes;
  ASSERT_TRUE(readFile(folder.file(L"Garden.tbx"), bytes));
  for (std::size_t size = 0; size < bytes.size(); size += 3) {
    ComPtr<IGPToolbox> toolbox;
    writeQuickly(folder.file(L"Cut.tbx"), bytes.substr(0, size));
    EXPECT_TRUE(FAILED(toolboxesIn(place)->OpenToolbox(L"Cut.tbx", toolbox.out())));
    EXPECT_NE(pendingError().find("Cut.tbx"), std::string::npos);
  }
  for (std::size_t at = 12; at < bytes.size(); ++at) {
    std::string changed = bytes;
    changed[at] = static_cast<char>(changed[at] ^ 0x81);
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IEnumGPTool> tools;
    writeQuickly(folder.file(L"Bent.tbx"), changed);
    if (SUCCEEDED(toolboxesIn(place)->OpenToolbox(L"Bent.tbx", toolbox.out())))
      toolbox->get_Tools(tools.out());
  }
}

}  // namespace
}  // namespace qiro::test
