/*
 * Builds the parameter array of a tool from short descriptions, in the order given, which is the
 * order in which the tool later finds its values. The first entry that cannot be built ends the
 * work, so a caller gets a whole array or a failure.
 */
#include "parameters.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"

namespace sample {

using namespace qiro;

namespace {

ComPtr<IGPParameter> parameterOf(const ParameterInfo& info) {
  const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
  if (!parameter) return nullptr;
  const auto type = dataTypeByName(info.dataType);
  ComPtr<IGPValue> value;
  // The data type is looked up by its text at run time, so a misspelt name shows up here, and the
  // message tells which parameter has it.
  if (!type || FAILED(type->CreateValue(nullptr, value.out()))) {
    reportError(E_INVALIDARG, L"The parameter '" + std::wstring(info.name) +
                                  L"' has the unknown data type '" + info.dataType + L"'.");
    return nullptr;
  }
  parameter->put_Name(info.name);
  parameter->put_DisplayName(info.label);
  parameter->putref_DataType(type.get());
  parameter->putref_Value(value.get());
  // Direction and type are separate: kOutput gives an output that is required, kDerived an output
  // that the user does not fill in.
  const bool output = info.use == kOutput || info.use == kDerived;
  parameter->put_Direction(output ? qiroGPParameterDirectionOutput : qiroGPParameterDirectionInput);
  parameter->put_ParameterType(info.use == kOptional  ? qiroGPParameterTypeOptional
                               : info.use == kDerived ? qiroGPParameterTypeDerived
                                                      : qiroGPParameterTypeRequired);
  if (info.dependsOn) parameter->AddDependency(info.dependsOn);
  return query<IGPParameter>(parameter);
}

}  // namespace

HRESULT parameters(std::initializer_list<ParameterInfo> infos, IArray** out) {
  const auto list = create<IArray>(CLSID_Array);
  if (!list) return E_FAIL;
  for (const ParameterInfo& info : infos) {
    const auto parameter = parameterOf(info);
    if (!parameter) return E_FAIL;
    RETURN_IF_FAILED(list->Add(parameter.get()));
  }
  return list.copyTo(out);
}

}  // namespace sample
