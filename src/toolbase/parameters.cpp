#include "qiro/toolbase/parameters.h"

#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/gp/domain.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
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

// Null for none, and for an empty one.
ComPtr<IGPValue> filledValue(IArray* values, std::int32_t index) {
  ComPtr<IGPValue> value;
  GPFunctionBase::UnpackGPValue(values, index, value.out());
  return isFilled(value.get()) ? value : nullptr;
}

// "roads_Copy2" is proposed where "roads_Copy" is taken.
std::wstring withoutNumber(std::wstring name) {
  while (!name.empty() && name.back() >= L'0' && name.back() <= L'9') name.pop_back();
  return name;
}
std::wstring withoutNumber(IGPValue* output) {
  FileSystemPath path(textOf(output));
  path.SetExtension(L"");
  return withoutNumber(path.str());
}

// Whether the tool has named an output itself. Not every host says which values somebody has given.
bool isProposed(IGPParameter* output, IGPValue* value, const wchar_t* tool) {
  return output && !told(output, &IGPParameter::get_Altered) &&
         withoutNumber(value).ends_with(withoutNumber(std::wstring(L"_") + tool));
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
  BString name;
  const auto before = filledValue(values, output);
  if (!filledValue(values, input) || FAILED(tool->get_Name(name.out())) ||
      (before && !isProposed(elementAt<IGPParameter>(values, output).get(), before.get(), name)))
    return;
  GPFunctionBase::GenerateDefaultOutputPath(environments, tool, values, values, nullptr, output, input, L"",
                                            0);
  // Who has emptied it wants no name of his own.
  if (const auto own = elementAt<IGPParameterEdit>(values, output)) own->put_Altered(VARIANT_FALSE);
  // What a run has written stays where it is as long as the input does.
  if (before && withoutNumber(before.get()) == withoutNumber(filledValue(values, output).get()))
    GPFunctionBase::PackGPValue(before.get(), values, output);
}

}  // namespace qiro
