// Stored results open again, elsewhere too, and become results as the framework shows them.
#include "qiro/server/storedresults.h"

#include "platform/carto/layer.h"
#include "platform/com/storage.h"
#include "platform/gp/messages.h"
#include "platform/os/files.h"
#include "platform/text/objectstream.h"
#include "qiro/server/toolresults.h"
#include "tests/server/towntools.h"
#include "tests/support/messages.h"

namespace qiro::test {
namespace {

using namespace GeoprocessingUtil;

class StoredResults : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    points_ = createPoints(L"points", 3);
  }

  ComPtr<ILayer> layer(const wchar_t* name) {
    const auto made = create<IFeatureLayer>(CLSID_FeatureLayer);
    const auto layer = query<ILayer>(made);
    made->putref_FeatureClass(query<IFeatureClass>(points_).get());
    layer->put_Name(name);
    query<IDataLayer>(made)->put_RelativeBase(folder.path().wstring().c_str());
    return layer;
  }
  ComPtr<IStandaloneTable> table(const wchar_t* name) {
    const auto made = create<IStandaloneTable>(CLSID_StandaloneTable);
    made->putref_Table(points_.get());
    made->put_Name(name);
    return made;
  }
  HRESULT repack(const wchar_t* toolbox = L"Garden.tbx") {
    return RePackLayersTablesGeoprocessingResult(file.c_str(), folder.file(toolbox).c_str(),
                                                 arrayOf<ILayer>({layer(L"first"), layer(L"second")}).get(),
                                                 arrayOf<IStandaloneTable>({table(L"third")}).get());
  }
  // Names of layers, tables and the processes' tools.
  std::string unpacked(const std::wstring& path, bool extended = false) {
    ComPtr<IArray> processes, layers, tables;
    ComPtr<IPropertySet> inputs, outputs;
    const HRESULT hr =
        extended ? UnpackGeoprocessingResultEx(path.c_str(), processes.out(), layers.out(), tables.out(),
                                               inputs.out(), outputs.out())
                 : UnpackGeoprocessingResult(path.c_str(), processes.out(), layers.out(), tables.out());
    if (FAILED(hr)) return processes || layers || tables ? "handed out after a failure" : pendingError();
    std::string names;
    const auto add = [&](const auto& named) {
      BString name;
      named->get_Name(name.out());
      names += (names.empty() ? "" : " ") + narrow(name.view());
    };
    for (const auto& one : elementsOf<ILayer>(layers)) {
      VARIANT_BOOL valid = VARIANT_FALSE;
      one->get_Valid(&valid);
      add(one), names += valid ? "" : "?";
    }
    for (const auto& one : elementsOf<IStandaloneTable>(tables)) add(one);
    for (const auto& one : elementsOf<IMdProcess>(processes)) {
      ComPtr<IGPTool> tool;
      one->get_Tool(tool.out()), add(tool);
    }
    return names;
  }
  // As a run of a tool is stored. The process names its layer from the file's folder.
  void storeProcess(const ComPtr<IMdProcess>& process) {
    ComPtr<IStorage> storage;
    ComPtr<IStream> data, run;
    ASSERT_OK(StgCreateDocfile(file.c_str(), STGM_CREATE | STGM_READWRITE, 0, storage.out()));
    ASSERT_OK(storage->CreateStream(L"LayersAndTables", STGM_CREATE, 0, 0, data.out()));
    ASSERT_OK(KelStreamWrite(data.get(), std::int32_t{1}));
    ASSERT_OK(SaveObject(layer(L"stored points").get(), data.get(), false));
    ASSERT_OK(KelStreamWrite(data.get(), std::int32_t{0}));
    ASSERT_OK(storage->CreateStream(L"Process", STGM_CREATE, 0, 0, run.out()));
    ASSERT_OK(KelStreamWrite(run.get(), std::int32_t{1}));
    ASSERT_OK(SaveObject(process.get(), run.get(), false));
    ASSERT_OK(storage->Commit(0));
  }

  const std::wstring file = folder.file(L"run.rlt");
  ComPtr<ITable> points_;
};

TEST_F(StoredResults, OpenWhereTheirFolderHasGone) {
  toolboxWith(folder.path().wstring(), L"Garden", L"Raise");
  ASSERT_OK(repack());
  EXPECT_EQ(unpacked(file), "first second third Raise");
  EXPECT_EQ(unpacked(file, true), "first second third Raise");

  const TemporaryFolder other;
  const auto elsewhere = other.path() / "a b";
  points_.reset(), closeWorkspace();
  std::filesystem::rename(folder.path(), elsewhere);
  EXPECT_EQ(unpacked(elsewhere.wstring() + L"/run.rlt"), "first second third Raise");
  toolboxWith(elsewhere.wstring(), L"Garden_sd", L"Lift");
  EXPECT_EQ(unpacked(elsewhere.wstring() + L"/run.rlt"), "first second third Lift");
  EXPECT_EQ(unpacked(elsewhere.wstring() + L"/run.rlt", true), "first second third Raise");
  std::filesystem::create_directory(folder.path());
}

TEST_F(StoredResults, StayAsTheyWereWhenALayerCannotBeStored) {
  toolboxWith(folder.path().wstring(), L"Garden", L"Raise");
  ASSERT_OK(repack());
  std::string before, after;
  ASSERT_TRUE(readFile(file, before));
  const auto unstorable = create<IUnknown>(CLSID_TrackCancel);
  EXPECT_TRUE(FAILED(RePackLayersTablesGeoprocessingResult(
      file.c_str(), L"Garden.tbx", arrayOf<IUnknown>({unstorable}).get(), arrayOf<IUnknown>({}).get())));
  ASSERT_TRUE(readFile(file, after));
  EXPECT_EQ(before, after);
}

TEST_F(StoredResults, TakeNoToolboxFromElsewhere) {
  std::filesystem::create_directory(folder.path() / "in");
  toolboxWith(folder.path().wstring(), L"Garden", L"Raise");
  for (const std::wstring& name :
       {std::wstring(L"../Garden.tbx"), folder.file(L"Garden.tbx"), std::wstring(L"..")}) {
    ComPtr<IStorage> storage;
    ComPtr<IStream> data, toolbox;
    const std::wstring path = folder.file(L"in/run.rlt");
    ASSERT_OK(StgCreateDocfile(path.c_str(), STGM_CREATE | STGM_READWRITE, 0, storage.out()));
    ASSERT_OK(storage->CreateStream(L"LayersAndTables", STGM_CREATE, 0, 0, data.out()));
    ASSERT_OK(KelStreamWrite(data.get(), std::int64_t{0}));
    ASSERT_OK(storage->CreateStream(L"Toolbox", STGM_CREATE, 0, 0, toolbox.out()));
    ASSERT_OK(WriteString(toolbox.get(), name.c_str()));
    ASSERT_OK(storage->Commit(0));
    EXPECT_NE(unpacked(path).find("does not lie beside it"), std::string::npos);
  }
}

TEST_F(StoredResults, BecomeResultsWithTheirMessagesAndValues) {
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IGPTool> tool;
  ComPtr<IGeoProcessorResult> run;
  const auto geoprocessor = create<IGeoProcessorImpl>(CLSID_GeoProcessor);
  ASSERT_OK(geoprocessor->FindTool(L"Grow_town1", tool.out()));
  ASSERT_OK(process->putref_Tool(tool.get()));
  ASSERT_OK(process->PutValue(L"number", valueOf(L"GPDouble", L"1.5").get()));
  ASSERT_OK(geoprocessor->Run(process.get(), nullptr, nullptr, VARIANT_FALSE, run.out()));
  ASSERT_OK(process->PutValue(L"layer", valueOf(L"GPFeatureLayer", L".\\city.gdb\\points").get()));
  storeProcess(process);

  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IArray> results;
  ASSERT_OK(UnpackGeoprocessingResult2(utilities.get(), file.c_str(), results.out()));
  const auto result = elementAt<IGeoProcessorResult>(results.get(), 0);
  ASSERT_TRUE(result);
  Variant value;
  std::int32_t status = -1;
  ComPtr<IArray> parameters;
  ComPtr<IGPMessages> told;
  ComPtr<ILayer> known;
  result->get_ReturnValue(value.out()), result->get_Status(&status), result->get_Messages(told.out());
  result->get_Parameters(parameters.out());
  EXPECT_EQ(value.vt, VT_R8);
  EXPECT_EQ(value.dblVal, 2.5);
  EXPECT_EQ(status, S_FALSE);
  EXPECT_EQ(narrow(summaryOf(told.get(), 1).view()), "50/0 It may grow further.");
  ComPtr<IGPValue> layerValue;
  GPFunctionBase::UnpackGPValue(elementAt<IGPParameter>(parameters.get(), 1).get(), layerValue.out());
  EXPECT_EQ(toSystemPath(textOf(layerValue).view()), folder.path() / "city.gdb" / "points");
  ASSERT_OK(utilities->FindMapLayer(L"stored points", known.out()));
  EXPECT_TRUE(known);
  utilities->RemoveLayer(L"stored points");
}

TEST_F(StoredResults, TellWhatWasRunWhereTheToolIsMissing) {
  static constexpr CLSID kGone = "{00000004-58C7-4E0C-8A5B-53B6A0D7C9A4}"_guid;
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  {
    const auto registration =
        registerClass<TownTools<kGone>>(kGone, L"test.GoneTools", {CATID_GPFunctionFactories});
    ComPtr<IGPTool> tool;
    ASSERT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"Search_town4", tool.out()));
    ASSERT_OK(process->putref_Tool(tool.get()));
    ASSERT_OK(process->PutValue(L"larger", valueOf(L"GPDouble", L"2.5").get()));
    ASSERT_OK(process->PutValue(L"told", valueOf(L"GPString", L"much").get()));
    storeProcess(process);
  }
  // What is stored again says the same.
  for (const int round : {1, 2}) {
    ComPtr<IArray> results, processes, layers, tables;
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ASSERT_OK(UnpackGeoprocessingResult2(utilities.get(), file.c_str(), results.out())) << round;
    Variant value;
    ComPtr<IGPTool> tool;
    const auto result = elementAt<IGeoProcessorResult>(results.get(), 0);
    ASSERT_OK(result->get_ReturnValue(value.out()));
    EXPECT_EQ(narrow(value.text().view()), "2.5; much");
    ASSERT_OK(result->get_Tool(tool.out()));
    EXPECT_TRUE(FAILED(tool->Execute(nullptr, nullptr, nullptr, nullptr)));
    EXPECT_NE(pendingError().find("'Search_town4' here. The toolbox 'town4' is not installed."),
              std::string::npos);
    ASSERT_OK(UnpackGeoprocessingResult(file.c_str(), processes.out(), layers.out(), tables.out()));
    const auto stored = elementAt<IMdProcess>(processes.get(), 0);
    ComPtr<IArray> parameters;
    auto need = qiroGPParameterTypeRequired;
    ASSERT_OK(stored->get_Parameters(parameters.out()));
    ASSERT_OK(elementAt<IGPParameter>(parameters.get(), 0)->get_ParameterType(&need));
    EXPECT_EQ(need, qiroGPParameterTypeOptional) << "else a task misses values, and never comes to the tool";
    storeProcess(stored);
    utilities->RemoveLayer(L"stored points");
  }
}

TEST_F(StoredResults, TellHowTheRunEnded) {
  constexpr HRESULT lost = static_cast<HRESULT>(0x80010105);
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const struct {
    HRESULT run;
    const char* messages;  // a letter each: information, nothing at all, warning, error; null for no list
    HRESULT status;
    const char* codes;
  } cases[] = {
      {S_OK, "i", S_OK, "0"},
      {S_OK, "iw", S_FALSE, "0 0"},
      {S_OK, "we", E_FAIL, "0 7"},
      {E_ABORT, "i", E_ABORT, "0"},
      {E_ABORT, "w", E_ABORT, "0"},  // a failure stays one
      {E_FAIL, nullptr, E_FAIL, "999998"},
      {lost, "i", E_FAIL, "0 1143"},
      {lost, nullptr, E_FAIL, "1143"},
      {E_UNEXPECTED, "nn", E_FAIL, "999998"},
      {E_UNEXPECTED, "i", E_UNEXPECTED, "0"},
  };
  for (const bool given : {true, false}) {
    for (const auto& one : cases) {
      const auto process = create<IMdProcess>(CLSID_MdProcess);
      const auto result = create<IGeoProcessorResult>(CLSID_GeoProcessorResult);
      const auto messages = one.messages ? create<IGPMessages>(CLSID_GPMessages) : nullptr;
      for (const char* kind = one.messages; kind && *kind; ++kind) {
        if (*kind == 'i') messages->AddMessage(L"Working");
        if (*kind == 'n') messages->AddMessage(L"");
        if (*kind == 'w') messages->AddWarning(L"Careful");
        if (*kind == 'e') messages->AddError(7, L"Broken");
      }
      query<IMdProcessMessages>(process)->putref_Messages(messages.get());
      if (!given) query<IGeoProcessorResultProcess>(result)->putref_Process(process.get());
      std::int32_t status = -1;
      ComPtr<IGPMessages> told;
      ASSERT_OK(PopulateGPResult(utilities.get(), result.get(), given ? process.get() : nullptr, one.run));
      result->get_Status(&status), result->get_Messages(told.out());
      EXPECT_EQ(status, one.status) << one.run << (one.messages ? one.messages : "none");
      EXPECT_EQ(codesOf(told.get()), one.codes);
    }
  }
  const auto result = create<IGeoProcessorResult>(CLSID_GeoProcessorResult);
  EXPECT_EQ(PopulateGPResult(utilities.get(), result.get(), nullptr, S_OK), E_FAIL);
}

TEST_F(StoredResults, AreRefusedWhenTheyAreDamaged) {
  toolboxWith(folder.path().wstring(), L"Garden", L"Raise");
  ASSERT_OK(repack());
  std::string bytes;
  ASSERT_TRUE(readFile(file, bytes));
  for (std::size_t at = 12; at < bytes.size(); at += 7) {
    std::string changed = bytes;
    changed[at] = static_cast<char>(changed[at] ^ 0x81);
    writeQuickly(folder.file(L"bent.rlt"), changed);
    unpacked(folder.file(L"bent.rlt"));
    writeQuickly(folder.file(L"cut.rlt"), bytes.substr(0, at));
    EXPECT_NE(unpacked(folder.file(L"cut.rlt")).find("cut.rlt"), std::string::npos);
  }
}

}  // namespace
}  // namespace qiro::test
