// Models with many processes, and runs with many messages.
#include <functional>
#include <utility>

#include "benchmarks/growth/race.h"
#include "benchmarks/places.h"
#include "platform/com/variantarray.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"

using namespace qiro;

namespace {

// The data type turns the text into a value, and the variable carries name, type and value. It is
// returned as a value itself, so it can be given to a process, and the same variable given to two
// processes connects them.
ComPtr<IGPValue> variable(const std::wstring& name, const wchar_t* type, const wchar_t* text) {
  const auto made = create<IGPVariable>(CLSID_GPVariable);
  ComPtr<IGPValue> value;
  const auto dataType = dataTypeByName(type);
  need(dataType->CreateValue(text, value.out()), "value");
  made->put_Name(name.c_str()), made->putref_DataType(dataType.get()), made->putref_Value(value.get());
  return query<IGPValue>(made);
}

// Takes the model out of the tool, adds the processes, puts it back and stores the tool. processOf
// is called once for each number, in rising order; copies_of_model relies on that, as each of its
// processes continues from the one before.
void fillModel(IGPTool& tool, int processes, const std::function<ComPtr<IMdProcess>(int)>& processOf) {
  ComPtr<IToolModel> model;
  need(query<IGPModelTool>(&tool)->get_Model(model.out()), "model");
  for (int i = 0; i < processes; ++i)
    need(query<IToolModelEdit>(model)->AddProcess(processOf(i).get()), "add");
  need(query<IGPModelTool>(&tool)->putref_Model(model.get()), "model");
  need(tool.Store(), "store");
}

ComPtr<IMdProcess> processOf(const wchar_t* toolName,
                             std::initializer_list<std::pair<const wchar_t*, ComPtr<IGPValue>>> values) {
  ComPtr<IGPTool> tool;
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  need(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(toolName, tool.out()), "tool");
  // The tool comes before the values, since these are put by the names of its parameters.
  need(process->putref_Tool(tool.get()), "process");
  for (const auto& [name, value] : values) need(process->PutValue(name, value.get()), "value");
  return process;
}

// Made, stored, opened and run. The processes are told which table is there.
using Processes = std::function<std::function<ComPtr<IMdProcess>(int)>(const std::wstring& table)>;
// The processes are given in two stages: the outer function is called once with the path of the
// table and returns the one that makes process number i. What it captures is thus shared by all
// processes of one model.
double timeOf(int size, const Processes& processes) {
  const auto folder = std::filesystem::temp_directory_path() / ("growth" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const Place place(folder, L"town");
  place.createClass(L"points", qiroGeometryPoint);
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  need(geoprocessor->SetEnvironment(L"scratchWorkspace", Variant(folder.wstring().c_str())),
       "scratch workspace");
  // copies_of_model writes to the same ten places over and over, so later processes have to
  // replace what earlier ones made.
  geoprocessor->put_OverwriteOutput(VARIANT_TRUE);
  // The clock covers the whole way from the empty toolbox to the end of the run; the geodatabase
  // and its one class are there before.
  const double time = seconds([&] {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> model;
    ComPtr<IGeoProcessorResult> result;
    const auto factory = create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory);
    need(factory->OpenFromFile(folder.wstring().c_str(), 0, toolboxes.out()), "folder");
    need(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", toolbox.out()), "toolbox");
    need(toolbox->CreateTool(qiroGPToolKindModel, L"Count", L"", L"", L"", nullptr, model.out()), "tool");
    fillModel(*model, size, processes(place.path + L"/points"));
    model.reset(), toolbox.reset(), toolboxes.reset();  // what runs comes from the file
    need(query<IGeoProcessorImpl>(geoprocessor)->AddToolboxFile((folder / "Town.tbx").wstring().c_str()),
         "add toolbox");
    need(geoprocessor->Execute(L"Count", create<IVariantArray>(CLSID_VariantArray).get(), nullptr,
                               result.out()),
         "run");
  });
  std::filesystem::remove_all(folder);
  return time;
}

// Each describes the same table, and has a variable of its own for the number of rows.
const GrowthRace processes("processes_of_model", 300, [](int size) {
  return timeOf(size, [](const std::wstring& table) {
    // The input is made once, when the lambda is, and all processes refer to this one variable;
    // only the row counts are made anew for each.
    return [input = variable(L"input", L"GPTableView", table.c_str())](int i) {
      return processOf(
          L"DescribeDataset_sample",
          {{L"in_dataset", input}, {L"row_count", variable(L"rows" + std::to_wstring(i), L"GPLong", L"0")}});
    };
  });
});

// Each copies what the one before it has made.
const GrowthRace copies("copies_of_model", 100, [](int size) {
  return timeOf(size, [](const std::wstring& table) {
    return [last = variable(L"input", L"DEFeatureClass", table.c_str())](int i) mutable {
      // Ten names in turn: process 10 reads copy9 and writes copy0 again. Input and output are
      // never the same place, as neighbouring numbers differ in their last digit.
      const std::wstring place =
          L"%scratchGDB%/copy" + std::to_wstring(i % 10);  // SQLite reads all tables anew
      const auto next = variable(L"copy" + std::to_wstring(i), L"DEFeatureClass", place.c_str());
      // The exchange hands out the previous variable as input and keeps the new one for the next
      // call. Process 0 reads the table and writes copy0, process 1 reads copy0 and writes copy1.
      return processOf(L"CopyFeatures_sample",
                       {{L"in_features", std::exchange(last, next)}, {L"out_features", next}});
    };
  });
});

// Whoever adds one asks how it stands.
const GrowthRace messages("messages_of_run", 20'000, [](int size) {
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  return seconds([&] {
    std::int32_t severity = 0;
    for (int i = 0; i < size; ++i) {
      // If each question went through the whole list, 20,000 messages would take about 200 million
      // looks.
      need(list->AddMessage(L"a message"), "message");
      need(list->get_MaxSeverity(&severity), "severity");
    }
  });
});

}  // namespace
