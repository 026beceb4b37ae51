/*
 * Carries the values of a call into a process that holds the tool, and brings back what a run or a
 * validation has settled. processOf comes first and fills the process's own parameters;
 * takeOutputs later puts some of those in the caller's array. Both pair the two arrays by
 * position, so neither may be reordered in between. The altered marks travel along, because they
 * tell what the script left open.
 */
#include "src/scripting/tools/toolprocess.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/text/filesystempath.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro::scripting {

ComPtr<IMdProcess> processOf(IGPTool* tool, IArray* parameters) {
  const auto process = create<IMdProcess>(CLSID_MdProcess);
  ComPtr<IArray> own;
  if (!process || FAILED(process->putref_Tool(tool)) || FAILED(process->get_Parameters(own.out())))
    return nullptr;
  std::int32_t index = 0;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    // The index moves on before anything can be skipped, so one unreadable parameter does not
    // shift those after it.
    const auto target = elementAt<IGPParameterEdit>(own.get(), index++);
    ComPtr<IGPValue> value;
    VARIANT_BOOL altered = VARIANT_FALSE;
    if (!parameter || !target || FAILED(parameter->get_Value(value.out()))) continue;
    parameter->get_Altered(&altered);
    target->putref_Value(value.get());
    // The mark is set after the value, so the caller's mark stands whatever setting the value does
    // to it.
    target->put_Altered(altered);
  }
  return process;
}

namespace {

// Only the file part counts, so the same name in another folder is no difference. A parameter
// without a value gives an empty name.
String nameOfData(IGPParameter* parameter) {
  ComPtr<IGPValue> value;
  BString text;
  GPFunctionBase::UnpackGPValue(parameter, value.out());
  if (value) value->GetAsText(text.out());
  return FileSystemPath(text.c_str()).GetFile();
}

// What "%scratchGDB%/roads" stands for is known to the run alone, and so is what the tool named itself.
bool isNamedByRun(IGPParameter* given, IGPParameter* run) {
  ComPtr<IGPValue> value;
  BString text;
  GPFunctionBase::UnpackGPValue(given, value.out());
  if (value) value->GetAsText(text.out());
  return String(text.c_str()).Find(L'%') >= 0 || nameOfData(given) != nameOfData(run);
}

}  // namespace

// A required output that the script named is not left open. If the mark cannot be read, an
// optional input counts as not given.
bool isLeftOpen(IGPParameter* parameter) {
  VARIANT_BOOL altered = VARIANT_FALSE;
  if (!parameter) return false;
  if (isOutput(parameter)) return isDerived(parameter);
  parameter->get_Altered(&altered);
  return typeOf(parameter) == qiroGPParameterTypeOptional && !altered;
}

void takeOutputs(IMdProcess* process, IArray* parameters, bool validated) {
  ComPtr<IArray> run;
  const auto edit = query<IArrayEdit>(parameters);
  if (!process || !edit || FAILED(process->get_Parameters(run.out()))) return;
  // The shorter array sets the limit, so no position is read that one of them lacks.
  const std::int32_t count = std::min(countOf(parameters), countOf(run.get()));
  for (std::int32_t i = 0; i < count; ++i) {
    const auto parameter = elementAt<IGPParameter>(run.get(), i);
    const auto own = elementAt<IGPParameter>(parameters, i);
    const bool isNamed = isOutput(parameter.get()) && isNamedByRun(own.get(), parameter.get());
    // The process's parameter object itself takes the place. After a run, an input that the script
    // gave keeps the caller's object.
    if (validated || isNamed || isLeftOpen(own.get())) edit->Replace(i, parameter.get());
  }
}

}  // namespace qiro::scripting
