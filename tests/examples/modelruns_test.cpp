// What the steps of a model hand to each other is their run's own, whoever else runs the model at the same time.
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "platform/com/variantarray.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/tooledit.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "tests/support/geodatabase.h"
#include "tests/support/killedchild.h"
#include "tests/toolbase/fixture.h"

namespace qiro::test {
namespace {

constexpr int kPlaces = 12, kRunners = 3, kRuns = 3;

ComPtr<IGPVariable> variableOf(const wchar_t* name, const wchar_t* type) {
  const auto variable = create<IGPVariable>(CLSID_GPVariable);
  variable->put_Name(name), variable->putref_DataType(dataTypeByName(type).get());
  variable->putref_Value(valueOf(type, nullptr).get());
  return variable;
}

class ModelRuns : public OfEveryKind<Geodatabase> {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    createPoints(L"places", kPlaces);
    closeWorkspace();
    std::filesystem::create_directory(folder.path() / "scratch");
    ComPtr<IWorkspace> toolboxes;
    ASSERT_OK(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)
                  ->OpenFromFile(folder.path().wstring().c_str(), 0, toolboxes.out()));
    ASSERT_OK(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Runs", L"runs", toolbox.out()));
  }

  ComPtr<IMdProcess> stepOf(const ComPtr<IGPTool>& tool,
                            std::initializer_list<std::pair<const wchar_t*, ComPtr<IGPValue>>> values) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    EXPECT_OK(process->putref_Tool(tool.get()));
    for (const auto& [name, value] : values) EXPECT_OK(process->PutValue(name, value.get())) << narrow(name);
    return process;
  }
  ComPtr<IMdProcess> copying(const std::wstring& from, const ComPtr<IGPValue>& to,
                             const ComPtr<IGPVariable>& rows) {
    ComPtr<IGPTool> copy;
    EXPECT_OK(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"CopyFeatures_sample", copy.out()));
    const auto process =
        stepOf(copy, {{L"in_features", valueOf(L"GPFeatureLayer", from.c_str())}, {L"out_features", to}});
    if (!rows) return process;
    EXPECT_OK(process->PutValue(L"where", query<IGPValue>(rows).get()));
    return process;
  }
  ComPtr<IMdProcess> copying(const std::wstring& from, const std::wstring& to,
                             const ComPtr<IGPVariable>& rows = {}) {
    return copying(from, valueOf(L"DEFeatureClass", to.c_str()), rows);
  }
  ComPtr<IGPTool> modelOf(const wchar_t* name, const ComPtr<IArray>& parameters,
                          std::initializer_list<ComPtr<IMdProcess>> steps) {
    ComPtr<IGPTool> tool;
    ComPtr<IToolModel> model;
    EXPECT_OK(toolbox->CreateTool(qiroGPToolKindModel, name, L"", L"", L"", nullptr, tool.out()));
    EXPECT_OK(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->get_Model(model.out()));
    for (const auto& step : steps) EXPECT_OK(query<IToolModelEdit>(model)->AddProcess(step.get()));
    EXPECT_OK(query<IGPModelTool>(tool)->putref_Model(model.get()));
    EXPECT_OK(tool->Store());
    return tool;
  }
  // Copies the rows of a condition to the place, does something else, and copies what is there by then to "kept".
  void makeModels(const std::wstring& place, bool hasInner) {
    const auto rows = variableOf(L"rows", L"GPSQLExpression"),
               ofInner = variableOf(L"rows", L"GPSQLExpression"),
               kept = variableOf(L"kept", L"DEFeatureClass");
    const auto parameter = [] { return parameterOf(L"rows", L"GPSQLExpression", nullptr); };
    const auto all = arrayOf<IGPParameter>(
        {parameter(), parameterOf(L"kept", L"DEFeatureClass", nullptr, qiroGPParameterTypeRequired,
                                  qiroGPParameterDirectionOutput)});
    const auto write = copying(path(L"places"), place, hasInner ? ofInner : rows),
               other = copying(path(L"places"), L"%scratchGDB%/other"),
               read = copying(place, query<IGPValue>(kept), nullptr);
    if (!hasInner) return static_cast<void>(modelOf(L"Chain", all, {write, other, read}));
    const auto inner = modelOf(L"Inner", arrayOf<IGPParameter>({parameter()}), {write, other});
    modelOf(L"Chain", all, {stepOf(inner, {{L"rows", query<IGPValue>(rows)}}), other, read});
  }

  // How many rows the model has kept, or what it says.
  std::string run(const std::wstring& rows, const std::wstring& kept) {
    const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
    const auto values = create<IVariantArray>(CLSID_VariantArray);
    ComPtr<IGeoProcessorResult> result;
    ComPtr<IGPMessages> messages;
    ComPtr<IUnknown> made;
    BString told;
    geoprocessor->SetEnvironment(L"scratchWorkspace", Variant(folder.file(L"scratch").c_str()));
    geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
    EXPECT_OK(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile(file.c_str()));
    for (const std::wstring& value : {rows, kept}) values->Add(Variant(value.c_str()));
    const HRESULT hr = geoprocessor->Execute(L"Chain_runs", values.get(), nullptr, result.out());
    if (result) result->get_Messages(messages.out());
    if (FAILED(hr))
      return messages            ? query<IGPMessage>(messages)->get_Description(told.out()),
             narrow(told.view()) : pendingError();
    EXPECT_OK(create<IGPUtilities>(CLSID_GPUtilities)->OpenDatasetFromPath(kept.c_str(), made.out()));
    return std::to_string(count(query<ITable>(made).get()));
  }
  // Each time with other rows.
  void work(int runner) {
    for (int i = 0; i < kRuns; ++i) {
      const int rows = 1 + (runner * kRuns + i) % kPlaces;
      EXPECT_EQ(run(L"NUM < " + std::to_wstring(rows), L"in_memory/kept" + std::to_wstring(runner)),
                std::to_string(rows));
    }
  }

  // The toolbox of a package with the same tools.
  std::wstring packed() {
    const std::wstring package = folder.file(L"package");
    const auto all = create<ISet>(CLSID_Set);
    ConsolidateProjectClass packing;
    std::filesystem::remove_all(package), std::filesystem::create_directory(package);
    all->Add(toolbox.get());
    EXPECT_OK(packing.ConsolidateToolboxes(all.get(), true, true, package.c_str(), nullptr, false, L"",
                                           nullptr, nullptr, nullptr));
    return package + L"/v105/Runs.tbx";
  }

  ComPtr<IGPToolbox> toolbox;
  std::wstring file = folder.file(L"Runs.tbx");
};
INSTANTIATE_FOR_KINDS(ModelRuns);

// In another process, which has nothing open before.
pid_t begin(const std::function<void()>& steps) {
  const pid_t child = ::fork();
  if (child != 0) return child;
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  steps();
  ::_exit(::testing::Test::HasFailure());
}
bool hasSucceeded(pid_t child) {
  int status = 0;
  return ::waitpid(child, &status, 0) == child && status == 0;
}

TEST_P(ModelRuns, ReadWhatTheyHaveWrittenThemselves) {
  enum class By { processes, threads, packed };
  const struct {
    const char* name;
    std::wstring place;
    By runners = By::processes;
    bool isForFiles = true;
  } cases[] = {
      {"scratch", L"%scratchGDB%/near"},
      {"shared", path(L"near"), By::processes, false},
      {"shapefile", folder.file(L"near.shp")},
      {"scratch, threads", L"%scratchGDB%/near", By::threads},
      {"in memory, threads", L"in_memory/near", By::threads},
      {"packed", path(L"near"), By::packed},  // which chooses a scratch place
  };
  for (const auto& one : cases) {
    if (onServer && one.isForFiles) continue;
    for (const bool hasInner : {false, true}) {
      SCOPED_TRACE(std::string(one.name) + (hasInner ? ", written by an inner model" : ""));
      for (const wchar_t* const name : {L"Chain", L"Inner"}) {
        ComPtr<IGPTool> old;
        if (toolbox->OpenTool(name, old.out()) == S_OK && old) toolbox->DeleteTool(old.get());
      }
      makeModels(one.place, hasInner);
      file = one.runners == By::packed ? packed() : folder.file(L"Runs.tbx");
      std::vector<pid_t> processes;
      std::vector<std::thread> threads;
      for (int i = 0; i < kRunners; ++i)
        if (one.runners == By::threads)
          threads.emplace_back([this, i] { work(i); });
        else
          processes.push_back(begin([this, i] { work(i); }));
      for (std::thread& thread : threads) thread.join();
      for (const pid_t process : processes) EXPECT_TRUE(hasSucceeded(process));
    }
  }
}

}  // namespace
}  // namespace qiro::test
