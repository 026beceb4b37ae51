/*
 * Builds the call text of a tool by joining its name with one piece for each listed parameter. The
 * tool overload walks the parameter array and leaves derived parameters out, while the parameter
 * overload formats whatever it is given.
 */
#include "framework/tools/toolusage.h"

#include "platform/com/array.h"
#include "platform/text/bstring.h"

namespace qiro {

String usageOf(IGPParameter* parameter) {
  BString name;
  ComPtr<IGPDataType> type;
  ComPtr<IGPDomain> domain;
  qiroGPParameterType need = qiroGPParameterTypeRequired;
  if (!parameter || FAILED(parameter->get_Name(name.out()))) return {};
  parameter->get_ParameterType(&need);
  parameter->get_DataType(type.out());
  parameter->get_Domain(domain.out());

  // A short list of choices says more than the parameter's name.
  String content(name.c_str());
  std::int32_t count = 0;
  const auto codes = query<IGPCodedValueDomain>(domain);
  // With no codes, or more than eight, the name stays.
  if (codes && SUCCEEDED(codes->get_CodeCount(&count)) && count > 0 && count <= 8) {
    content = L"";
    for (std::int32_t i = 0; i < count; ++i) {
      BString code;
      codes->get_Name(i, code.out());
      if (i > 0) content += L" | ";
      content += code.c_str();
    }
  }
  // Wraps whatever content was chosen, so an optional list of the choices A and B ends as "{;A |
  // B...}".
  if (query<IGPMultiValueType>(type)) content += L";" + content + L"...";
  // Anything but required gets braces, also a derived parameter asked for directly.
  return need == qiroGPParameterTypeRequired ? L"<" + content + L">" : L"{" + content + L"}";
}

String usageOf(IGPTool* tool) {
  BString name;
  ComPtr<IArray> parameters;
  if (!tool || FAILED(tool->get_Name(name.out())) || FAILED(tool->get_ParameterInfo(parameters.out())))
    return {};
  String usage(name.c_str());
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    qiroGPParameterType need = qiroGPParameterTypeRequired;
    if (parameter) parameter->get_ParameterType(&need);
    if (parameter && need != qiroGPParameterTypeDerived) usage += L" " + usageOf(parameter.get());
  }
  return usage;
}

}  // namespace qiro
