#include "qiro/toolbase/parameters.h"

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/domain.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

namespace {

ComPtr<IGPDomain> numbersFrom(double least) {
  const auto range = create<IGPRangeDomain>(CLSID_GPRangeDomain);
  const auto number = create<IGPDouble>(CLSID_GPDouble);
  number->put_Value(least);
  range->putref_MinValue(query<IGPValue>(number).get());
  return query<IGPDomain>(range);
}

ComPtr<IGPDomain> oneOf(std::initializer_list<const wchar_t*> words) {
  const auto choices = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
  for (const wchar_t* const word : words) choices->AddStringCode(word, word);
  return query<IGPDomain>(choices);
}

bool isFilled(IArray* values, std::int32_t index) {
  ComPtr<IGPValue> value;
  VARIANT_BOOL empty = VARIANT_TRUE;
  GPFunctionBase::UnpackGPValue(values, index, value.out());
  return value && SUCCEEDED(value->IsEmpty(&empty)) && !empty;
}

ComPtr<IGPParameter> parameterOf(const ParameterInfo& info) {
  const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
  if (!parameter) return nullptr;
  const auto type = dataTypeByName(info.dataType);
  ComPtr<IGPValue> value;
  if (!type || FAILED(type->CreateValue(nullptr, value.out()))) {
    reportError(E_INVALIDARG, L"The parameter '" + std::wstring(info.name) +
                                  L"' has the unknown data type '" + info.dataType + L"'.");
    return nullptr;
  }
  parameter->put_Name(info.name);
  parameter->put_DisplayName(info.label);
  parameter->putref_DataType(type.get());
  parameter->putref_Value(value.get());
  const bool output = info.use == kOutput || info.use == kDerived;
  parameter->put_Direction(output ? qiroGPParameterDirectionOutput : qiroGPParameterDirectionInput);
  parameter->put_ParameterType(info.use == kOptional  ? qiroGPParameterTypeOptional
                               : info.use == kDerived ? qiroGPParameterTypeDerived
                                                      : qiroGPParameterTypeRequired);
  if (info.dependsOn) parameter->AddDependency(info.dependsOn);
  if (info.least) parameter->putref_Domain(numbersFrom(*info.least).get());
  if (info.words.size() > 0) parameter->putref_Domain(oneOf(info.words).get());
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

void proposeOutput(IGPFunction* tool, IGPEnvironmentManager* environments, IArray* values,
                   std::int32_t output, std::int32_t input) {
  if (isFilled(values, input) && !isFilled(values, output))
    GPFunctionBase::GenerateDefaultOutputPath(environments, tool, values, values, nullptr, output, input, L"",
                                              0);
}

}  // namespace qiro
