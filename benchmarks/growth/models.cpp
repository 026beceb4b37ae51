// Models with many processes, and runs with many messages.
#include "benchmarks/growth/race.h"
#include "benchmarks/places.h"
#include "platform/com/variantarray.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"

using namespace qiro;

namespace {

ComPtr<IGPValue> variable(const std::wstring& name, const wchar_t* type, const wchar_t* text) {
  const auto made = create<IGPVariable>(CLSID_GPVariable);
  ComPtr<IGPValue> value;
  const auto dataType = dataTypeByName(type);
  need(dataType->CreateValue(text, value.out()), "value");
  made->put_Name(name.c_str()), made->putref_DataType(dataType.get()), made->putref_Value(value.get());
  return query<IGPValue>(made);
}

// Each process describes the same table, and has a variable of its own for the number of rows.
void fillModel(IGPTool& tool, IGPTool& describe, const std::wstring& table, int processes) {
  ComPtr<IToolModel> model;
  need(query<IGPModelTool>(&tool)->get_Model(model.out()), "model");
  const auto input = variable(L"input", L"GPTableView", table.c_str());
  for (int i = 0; i < processes; ++i) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    const auto rows = variable(L"rows" + std::to_wstring(i), L"GPLong", L"0");
    need(process->putref_Tool(&describe), "process");
    need(process->PutValue(L"in_dataset", input.get()), "input");
    need(process->PutValue(L"row_count", rows.get()), "output");
    need(query<IToolModelEdit>(model)->AddProcess(process.get()), "add");
  }
  need(query<IGPModelTool>(&tool)->putref_Model(model.get()), "model");
  need(tool.Store(), "store");
}

// Made, stored, opened and run.
const GrowthRace processes("processes_of_model", 300, [](int size) {
  const auto folder = std::filesystem::temp_directory_path() / ("growth" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  const Place place(folder, L"town");
  place.createClass(L"points", qiroGeometryPoint);
  const auto geoprocessor = create<IGeoProcessor>(CLSID_GeoProcessor);
  const auto tools = query<IGeoProcessorImpl>(geoprocessor);
  const double time = seconds([&] {
    ComPtr<IWorkspace> toolboxes;
    ComPtr<IGPToolbox> toolbox;
    ComPtr<IGPTool> describe, model;
    ComPtr<IGeoProcessorResult> result;
    const auto factory = create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory);
    need(factory->OpenFromFile(folder.wstring().c_str(), 0, toolboxes.out()), "folder");
    need(query<IToolboxWorkspace>(toolboxes)->CreateToolbox(L"Town", L"town", toolbox.out()), "toolbox");
    need(toolbox->CreateTool(qiroGPToolKindModel, L"Count", L"", L"", L"", nullptr, model.out()), "tool");
    need(tools->FindTool(L"DescribeDataset_sample", describe.out()), "describe");
    fillModel(*model, *describe, place.path + L"/points", size);
    model.reset(), toolbox.reset(), toolboxes.reset();  // what runs comes from the file
    need(tools->AddToolboxFile((folder / "Town.tbx").wstring().c_str()), "add toolbox");
    need(geoprocessor->Execute(L"Count", create<IVariantArray>(CLSID_VariantArray).get(), nullptr,
                               result.out()),
         "run");
  });
  std::filesystem::remove_all(folder);
  return time;
});

// Whoever adds one asks how it stands.
const GrowthRace messages("messages_of_run", 20'000, [](int size) {
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  return seconds([&] {
    std::int32_t severity = 0;
    for (int i = 0; i < size; ++i) {
      need(list->AddMessage(L"a message"), "message");
      need(list->get_MaxSeverity(&severity), "severity");
    }
  });
});

}  // namespace
