// Parameters as services describe them, and back.
#include "platform/com/classid.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/text/told.h"
#include "qiro/server/clientvalues.h"
#include "qiro/server/drawing.h"
#include "qiro/server/toolvalues.h"

namespace qiro::GPServerUtil {
namespace {

// What the parameter holds, or an empty value of its type.
ComPtr<IGPValue> valueOf(IGPParameter& parameter) {
  ComPtr<IGPValue> value;
  ComPtr<IGPDataType> type;
  check(parameter.get_Value(value.out()));
  // The type is fetched only if there is no value, so below it is also the sign that an empty
  // value has to be made.
  if (!value) check(parameter.get_DataType(type.out()));
  if (type) check(type->CreateValue(L"", value.out()));
  return value;
}

// For a list the type of its members, not that of the list. The getters' results are not checked:
// callers must expect null, which also comes for a null value.
ComPtr<IGPDataType> typeOfValue(IGPValue* value) {
  ComPtr<IGPDataType> type;
  if (const auto list = query<IGPMultiValue>(value))
    list->get_MemberDataType(type.out());
  else if (value)
    value->get_DataType(type.out());
  return type;
}

// Throws a bare HRESULT, so it must be called where something catches it, as the body of answer
// does in SetParameterDomain.
ComPtr<IGPValue> truth(VARIANT_BOOL is) {
  const auto value = create<IGPBoolean>(CLSID_GPBoolean);
  if (!value) throw E_FAIL;
  check(value->put_Value(is));
  return query<IGPValue>(value);
}

// The result is dropped: a control that cannot be set does not make the caller fail.
void useListControl(IGPParameterEdit& parameter) {
  parameter.put_ControlCLSID(makeUid(CLSID_MdListCtrl).get());
}

// A failed call means invalid, no message means valid. With a message it depends on whether that
// is an error: a warning lets the value pass, and a message that cannot be asked counts as an
// error.
bool isValid(IGPDataType& type, IGPDomain* domain, IGPValue* value) {
  ComPtr<IGPMessage> message;
  VARIANT_BOOL error = VARIANT_FALSE;
  if (FAILED(type.ValidateValue(value, domain, message.out()))) return false;
  return !message || (SUCCEEDED(message->IsError(&error)) && !error);
}

}  // namespace

// Copies the plain properties first, then has GetReturnValue turn the parameter's value into the
// one that the service describes. Type name, drawing description and choices are all taken from
// that second value, so they must follow it. `info` stays null unless every step succeeds.
HRESULT GetParameterInfo(IGPTool* tool, IArray* parameters, IGPParameter* parameter, std::int32_t maxRecords,
                         ICompositeLayer* group, IGPParameterInfo** info, IGPDomain** domain, bool loadData) {
  if (!info) return E_POINTER;
  *info = nullptr;
  if (!parameter) return E_FAIL;
  return answer([&]() -> HRESULT {
    const auto made = create<IGPParameterInfo>(CLSID_GPParameterInfo);
    BString name, displayName, category, typeName;
    auto direction = qiroGPParameterDirectionInput;
    auto type = qiroGPParameterTypeRequired;
    ComPtr<IGPValue> value;
    if (!made) return E_FAIL;
    check(parameter->get_Name(name.out()));
    check(parameter->get_DisplayName(displayName.out()));
    check(parameter->get_Direction(&direction));
    check(parameter->get_ParameterType(&type));
    if (const auto newer = query<IGPParameter3>(parameter)) check(newer->get_Category(category.out()));
    check(made->put_Name(name));
    check(made->put_DisplayName(displayName));
    check(made->put_Category(category));
    check(made->put_Direction(direction));
    check(made->put_ParameterType(type));

    // A parameter that holds nothing is described by an empty value of its type, from valueOf, so
    // that a data type can still be named below.
    check(GetReturnValue(tool, parameter, valueOf(*parameter).get(), direction, loadData, nullptr, maxRecords,
                         group, value.out()));
    if (!value) return E_FAIL;
    // A list of datasets goes out without its members. The list object itself stays, since the
    // data type is read from it next.
    if (query<IGPMultiValue>(value) && IsDatasetType(value.get()) == S_OK) check(value->Empty());
    check(GetDataType(value.get(), typeName.out()));
    check(made->put_DataType(typeName));
    SetLayerDrawingDescription(value.get(), tool, parameter, group);
    check(made->putref_Value(value.get()));
    // Only inputs have choices to offer, and they are looked up only if the caller also takes the
    // domain.
    if (direction == qiroGPParameterDirectionInput && domain) {
      ComPtr<IStringArray> choices;
      GetChoiceList(parameters, parameter, value.get(), choices.out(), domain);
      if (choices) check(made->putref_ChoiceList(choices.get()));
    }
    return made.copyTo(info);
  });
}

// The way back from GetParameterInfo. A null `info` is no failure: the answer is S_FALSE with a
// null parameter, so a caller that tests only for failure must still look at the pointer.
HRESULT CreateParameter(IGPParameterInfo* info, IGPParameter** parameter) {
  if (!parameter) return E_POINTER;
  *parameter = nullptr;
  if (!info) return S_FALSE;
  return answer([&]() -> HRESULT {
    const auto made = create<IGPParameterEdit>(CLSID_GPParameter);
    BString name, displayName, category;
    auto direction = qiroGPParameterDirectionInput;
    auto type = qiroGPParameterTypeRequired;
    ComPtr<IStringArray> choices;
    ComPtr<IGPValue> described, value;
    ComPtr<IGPDataType> dataType;
    if (!made) return E_FAIL;
    check(info->get_Name(name.out()));
    check(info->get_DisplayName(displayName.out()));
    check(info->get_Category(category.out()));
    check(info->get_Direction(&direction));
    check(info->get_ParameterType(&type));
    check(info->get_Value(described.out()));
    check(info->get_ChoiceList(choices.out()));
    check(made->put_Name(name));
    check(made->put_DisplayName(displayName));
    check(made->put_Direction(direction));
    // An output becomes derived whatever the description says; an input keeps its described type,
    // required or optional.
    check(made->put_ParameterType(direction == qiroGPParameterDirectionOutput ? qiroGPParameterTypeDerived
                                                                              : type));
    if (const auto newer = query<IGPParameterEdit3>(made)) check(newer->put_Category(category));
    // The codes get the type of the described value, not the local type that ConvertDataType may
    // find next.
    if (choices) SetParameterDomain(made.get(), described.get(), choices.get());
    check(ConvertDataType(made.get(), described.get(), direction, false, value.out(), dataType.out()));
    // Without a local counterpart the described value serves itself, as a copy, so that parameter
    // and description do not share one object. The type then has to come from that copy.
    if (!value && described) {
      value = cloneOf(described);
      check(value->get_DataType(dataType.out()));
    }
    if (dataType) check(made->putref_DataType(dataType.get()));
    if (value) check(made->putref_Value(value.get()));
    return query<IGPParameter>(made).copyTo(parameter);
  });
}

// Turns the texts of the choices into a domain of coded values. Nothing to choose from is no
// failure: with a null or empty list the answer is S_OK and the parameter keeps the domain it has.
HRESULT SetParameterDomain(IGPParameterEdit* parameter, IGPValue* value, IStringArray* choices) {
  std::int32_t count = 0;
  if (!parameter || !choices || FAILED(choices->get_Count(&count)) || count == 0) return S_OK;
  return answer([&] {
    const auto type = typeOfValue(value);
    const auto domain = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
    const bool isTruth =
        query<IGPBoolean>(value) || (query<IGPMultiValue>(value) && query<IGPBooleanType>(type));
    // For truth values the texts are mere labels: the first stands for the value that is set now,
    // each later one for the opposite. If the value is false, the choices "No" and "Yes" become
    // false and true. A list of truth values has no single value to go by and starts with true.
    VARIANT_BOOL first = VARIANT_TRUE;
    if (const auto own = query<IGPBoolean>(value)) check(own->get_Value(&first));
    // Without a type no text can become a code, and the parameter is left alone. Truth values need
    // none, as truth makes their codes.
    if (!domain || (!type && !isTruth)) return S_OK;
    for (std::int32_t i = 0; i < count; ++i) {
      BString text;
      ComPtr<IGPValue> code;
      check(choices->get_Element(i, text.out()));
      if (isTruth)
        code = truth(i == 0 ? first : first ? VARIANT_FALSE : VARIANT_TRUE);
      else
        type->CreateValue(text, code.out());
      // A text that yields no value of the type is left out, and the other choices remain.
      if (code) check(domain->AddCode(code.get(), text));
    }
    check(parameter->putref_Domain(query<IGPDomain>(domain).get()));
    if (query<IGPMultiValue>(value)) useListControl(*parameter);
    return S_OK;
  });
}

// Settles the parameter's type first and its value last, as the value is tested against both type
// and domain. If `value` is a list, only the type of its members is used.
HRESULT SetParameterValue(IGPParameterEdit* parameter, qiroGPParameterDirection direction, IGPValue* value,
                          IStringArray* choices) {
  if (!parameter) return E_POINTER;
  return answer([&]() -> HRESULT {
    const auto list = query<IGPMultiValue>(value);
    auto type = typeOfValue(value);
    ComPtr<IGPValue> working(value), local;
    // For a list an empty member takes its place, because the conversion below has to find the
    // local type of a member.
    if (list && type) check(type->CreateValue(L"", working.out()));
    ComPtr<IGPDataType> localType;
    if (working)
      check(ConvertDataType(parameter, working.get(), direction, false, local.out(), localType.out()));
    if (local) working = local, type = localType;
    // Neither the value nor the conversion named a type, yet the steps below call methods on it.
    if (!type) type = create<IGPDataType>(CLSID_GPDefaultDataType);
    // The list is built anew around the local member type and starts empty: the members of the
    // given list are not carried over.
    if (list) {
      const auto listType = create<IGPMultiValueType>(CLSID_GPMultiValueType);
      const auto empty = create<IGPMultiValue>(CLSID_GPMultiValue);
      if (!listType || !empty) return E_FAIL;
      check(listType->putref_MemberDataType(type.get()));
      check(empty->putref_MemberDataType(type.get()));
      type = query<IGPDataType>(listType), working = query<IGPValue>(empty);
    }
    check(parameter->putref_DataType(type.get()));
    if (list && choices) useListControl(*parameter);
    // Rows are none of the choices, which name layers: a form is drawn from their fields.
    const auto domain = query<IGPRecordSet>(working)
                            ? nullptr
                            : told(query<IGPParameter>(parameter), &IGPParameter::get_Domain);
    // Three attempts: the value as it is, the same value emptied, and a new empty value of the
    // type, which is taken without a further test. Work is done on a copy, so that emptying does
    // not reach the caller's value.
    auto candidate = cloneOf(working);
    if (candidate && !isValid(*type, domain.get(), candidate.get())) candidate->Empty();
    if (!candidate || !isValid(*type, domain.get(), candidate.get()))
      check(type->CreateValue(L"", candidate.out()));
    return parameter->putref_Value(candidate.get());
  });
}

}  // namespace qiro::GPServerUtil
