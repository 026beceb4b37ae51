/*
 * Builds a toolbox in a folder and puts one script tool into it, with its parameters described in
 * code. The parameters are made first, then the toolbox and the tool, which is given both the
 * parameters and the script's path before it is stored. A step that fails ends the whole sequence,
 * and the caller learns of it only as false.
 */
#include "scripttool.h"

#include "platform/com/answer.h"
#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/parameter.h"
#include "platform/gp/tooledit.h"

using namespace qiro;

namespace {

// Without the last two arguments this makes a required input; "count" passes both and becomes a
// derived output.
ComPtr<IGPParameter> parameter(const wchar_t* name, const wchar_t* label, const wchar_t* type,
                               qiroGPParameterDirection direction = qiroGPParameterDirectionInput,
                               qiroGPParameterType need = qiroGPParameterTypeRequired) {
  const auto made = create<IGPParameterEdit>(CLSID_GPParameter);
  check(made->put_Name(name));
  check(made->put_DisplayName(label));
  check(made->putref_DataType(dataTypeByName(type).get()));
  check(made->put_Direction(direction));
  check(made->put_ParameterType(need));
  return query<IGPParameter>(made);
}

ComPtr<IGPToolbox> makeToolbox(const String& folder) {
  ComPtr<IWorkspace> workspace;
  ComPtr<IGPToolbox> toolbox;
  check(create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory)->OpenFromFile(folder, 0, workspace.out()));
  check(query<IToolboxWorkspace>(workspace)->CreateToolbox(L"Tour", L"tour", toolbox.out()));
  return toolbox;
}

}  // namespace

bool makeToolboxWithScript(const String& folder, const String& script) {
  // A failed check leaves the lambda at once, and answer turns it into a failed HRESULT, so no
  // later step runs.
  return SUCCEEDED(answer([&] {
    constexpr auto output = qiroGPParameterDirectionOutput;
    const auto parameters = create<IArray>(CLSID_Array);
    // Their order here is their order in the array: three inputs, then two outputs.
    for (const auto& each :
         {parameter(L"in_features", L"Cities", L"GPFeatureLayer"),
          parameter(L"country", L"Country", L"GPString"),
          parameter(L"smallest", L"Smallest Population", L"GPLong"),
          parameter(L"out_features", L"Result", L"DEFeatureClass", output),
          parameter(L"count", L"Number of Cities", L"GPLong", output, qiroGPParameterTypeDerived)})
      check(parameters->Add(each.get()));

    ComPtr<IGPTool> tool;
    check(makeToolbox(folder)->CreateTool(qiroGPToolKindScript, L"LargestCities", L"Largest Cities",
                                          L"Copies the largest cities of a country.", L"", nullptr,
                                          tool.out()));
    check(query<IGPToolParameters>(tool)->putref_Parameters(parameters.get()));
    check(query<IGPScriptTool>(tool)->put_FileName(script));
    // Comes last, so that what is stored has its parameters and script.
    check(tool->Store());
  }));
}
