// Does one thing with the weather tools, in a process that has heard of nothing yet.
//
//   station make FOLDER              a toolbox file there, with a model that has a temperature
//   station write FILE | read FILE   a temperature as XML
//   station run TOOLBOX TOOL VALUES  a tool of the toolbox file; "-" for installed ones
#include <cstdio>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/parameter.h"
#include "platform/gp/scriptobject.h"
#include "platform/gp/tooledit.h"
#include "platform/os/files.h"
#include "qiro/support/latebound.h"
#include "qiro/utilities/xmlfiles.h"

using namespace qiro;

namespace {

// Works through the registered data types, so it needs the weather library to be known to the
// process. The failures thrown here end in the answer call of main, which makes a code of them. A
// null text is used for values that a step has yet to fill.
ComPtr<IGPValue> temperature(const wchar_t* text) {
  ComPtr<IGPValue> value;
  const auto type = dataTypeByName(L"Temperature");
  if (!type) throw Failure{E_FAIL, L"Nobody knows temperatures."};
  check(type->CreateValue(text, value.out()));
  return value;
}

// A variable is also an IGPValue: makeModel hands the variable itself to the processes, and two
// processes that name the same one are linked by it.
ComPtr<IGPVariable> variable(const wchar_t* name, const ComPtr<IGPValue>& value) {
  const auto made = create<IGPVariable>(CLSID_GPVariable);
  check(made->put_Name(name));
  check(made->putref_DataType(dataTypeByName(L"Temperature").get()));
  check(made->putref_Value(value.get()));
  return made;
}

// Two steps, each by 10 degrees, beginning with 5C.
void makeModel(const String& folder) {
  ComPtr<IWorkspace> place;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IGPTool> model, warm;
  ComPtr<IToolModel> steps;
  // The folder is opened as a workspace of toolboxes, and the toolbox is made in it.
  check(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)->OpenFromFile(folder, 0, place.out()));
  check(query<IToolboxWorkspace>(place)->CreateToolbox(L"House", L"house", toolbox.out()));
  check(toolbox->CreateTool(qiroGPToolKindModel, L"Heat", L"", L"", L"", nullptr, model.out()));
  // The name is that of the tool and the alias of its toolbox, joined by an underscore.
  check(create<IGeoProcessorImpl>(CLSID_GeoProcessor)->FindTool(L"Warm_weather", warm.out()));
  check(query<IGPModelTool>(model)->get_Model(steps.out()));
  // The one parameter of the model is derived, so a caller gives nothing and gets a temperature
  // back.
  const auto end = create<IGPParameterEdit>(CLSID_GPParameter);
  end->put_Name(L"end"), end->put_DisplayName(L"End");
  end->putref_DataType(dataTypeByName(L"Temperature").get()), end->putref_Value(temperature(nullptr).get());
  end->put_ParameterType(qiroGPParameterTypeDerived), end->put_Direction(qiroGPParameterDirectionOutput);
  const auto parameters = create<IArray>(CLSID_Array);
  check(parameters->Add(end.get()));
  check(query<IGPToolParameters>(model)->putref_Parameters(parameters.get()));
  // Only the first variable has a value. Running the steps gives 5C + 10 = 15C in between and 15C
  // + 10 = 25C in last.
  const auto start = variable(L"Start", temperature(L"5C")),
             between = variable(L"Between", temperature(nullptr)),
             last = variable(L"End", temperature(nullptr));
  const auto by = create<IGPDouble>(CLSID_GPDouble);
  by->put_Value(10);
  // between is the end of the first process and the start of the second, which is what makes a
  // chain of the two.
  for (const auto& [from, to] : {std::pair{start, between}, {between, last}}) {
    const auto process = create<IMdProcess>(CLSID_MdProcess);
    check(process->putref_Tool(warm.get()));
    check(process->PutValue(L"start", query<IGPValue>(from).get()));
    check(process->PutValue(L"by", query<IGPValue>(by).get()));
    check(process->PutValue(L"end", query<IGPValue>(to).get()));
    check(query<IToolModelEdit>(steps)->AddProcess(process.get()));
  }
  // The steps were taken from the model above and are put back once both processes are in them;
  // Store comes last, so that it finds the parameters and the steps in place.
  check(query<IGPModelTool>(model)->putref_Model(steps.get()));
  check(model->Store());
}

// Prints the value as text, so a file from "station write" gives 7C. What was read must be a
// geoprocessing value, as its text is asked for without a further check.
void readXml(const wchar_t* file) {
  ComPtr<IUnknown> object;
  BString text;
  check(GeoprocessingUtil::ReadObjectFromXmlFile(file, object.out()));
  check(query<IGPValue>(object)->GetAsText(text.out()));
  std::puts(toUtf8(text.view()).c_str());
}

// Goes through IDispatch, as a script would. A toolbox that can't be added throws and ends the
// process with 1, whereas a tool that fails has its messages printed and the process still ends
// with 0; a caller has to read the output to tell.
void run(const wchar_t* toolbox, const wchar_t* tool, std::vector<Variant> values) {
  LateBound gp(create<IDispatch>(CLSID_GeoprocessorObject));
  Variant result, text, messages;
  // The property has to be set before the tool is called, as the call below is what would use it.
  if (const char* const partitions = std::getenv("PARTITIONS"))
    gp.put(L"cartographicPartitions", String(fromUtf8(partitions)));
  // Looks at the first character alone, so "-" skips the toolbox and leaves the installed tools.
  if (*toolbox != L'-' && FAILED(gp.call(L"AddToolbox", {toolbox}, result)))
    throw Failure{E_FAIL, gp.thrown().str()};
  const HRESULT hr = gp.call(tool, std::move(values), result);
  gp.call(L"GetMessages", {FAILED(hr) ? 2 : 1}, messages);
  // There is a result object only after a success. After a failure text stays empty and the
  // messages are printed alone.
  if (SUCCEEDED(hr)) LateBound(result).call(L"GetOutput", {0}, text);
  std::puts(toUtf8((FAILED(hr) ? messages.text() : text.text() + messages.text()).view()).c_str());
}

}  // namespace

int main(int argc, char** argv) {
  std::vector<String> given;
  for (int i = 1; i < argc; ++i) given.push_back(fromUtf8(argv[i]));
  // Whatever is thrown inside becomes a code here, and its words are fetched below from the error
  // info of the thread.
  const HRESULT hr = answer([&] {
    if (given[0] == L"make") return makeModel(given[1]);
    if (given[0] == L"write")
      return GeoprocessingUtil::WriteObjectToXmlFile(temperature(L"7C").get(), given[1]);
    if (given[0] == L"read") return readXml(given[1]);
    // Any other word than the three above lands here; the values are what follows the toolbox and
    // the tool, from the fourth argument on.
    run(given[1], given[2], {given.begin() + 3, given.end()});
  });
  if (SUCCEEDED(hr)) return 0;
  ComPtr<IErrorInfo> reason;
  BString words;
  // GetErrorInfo answers S_FALSE when there is none, which SUCCEEDED would let through, hence the
  // comparison with S_OK.
  if (GetErrorInfo(0, reason.out()) == S_OK && reason) reason->GetDescription(words.out());
  return std::printf("failed: %s\n", toUtf8(words.view()).c_str()), 1;
}
