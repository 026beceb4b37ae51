// Testing the values of a tool against its parameters, with the standard messages.
#include "framework/utilities/gputilities.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/fields.h"
#include "platform/gp/gpdatatype.h"
#include "platform/text/format.h"
#include "platform/text/stringtable.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

enum Code : std::int32_t {
  kDoesNotExist = 110,
  kNotInDomain = 192,
  kExistsAlready = 258,
  kNeedsValue = 590,
  kWrongType = 591,
  kNoSuchField = 671,
};

template <class... Inserts>
void setError(IGPMessage* message, Code code, const Inserts&... inserts) {
  const auto edit = query<IGPMessageEdit>(message);
  const auto* const text = installedTable(L"messages").find(code);
  if (!edit) return;
  edit->put_Type(qiroGPMessageTypeError);
  edit->put_ErrorCode(code);
  const String filled =
      formatAny(text ? *text : std::wstring(), std::initializer_list<FormatArg>{FormatArg(inserts)...});
  edit->put_Description(filled);
}

bool isError(IGPMessage* message) {
  VARIANT_BOOL error = VARIANT_FALSE;
  return message && SUCCEEDED(message->IsError(&error)) && error;
}

String labelOf(IGPParameter* parameter) {
  BString label;
  if (FAILED(parameter->get_DisplayName(label.out())) || label.IsEmpty()) parameter->get_Name(label.out());
  return label.c_str();
}

// Multivalues are tested member by member, so that the message names the one that does not fit.
template <class Test>
void forEachMember(IGPValue* value, Test test) {
  const auto list = query<IGPMultiValue>(value);
  std::int32_t count = 0;
  if (!list) return test(value);
  list->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> member;
    if (SUCCEEDED(list->get_Value(i, member.out())) && member) test(member.get());
  }
}

bool fitsType(IGPDataType* type, IGPValue* value) {
  ComPtr<IGPMessage> message;
  return !type || (type->ValidateValue(value, nullptr, message.out()) == S_OK && !isError(message.get()));
}

bool fitsDomain(IGPDomain* domain, IGPValue* value) {
  ComPtr<IGPMessage> message;
  return !domain || (domain->MemberOf(value, message.out()) == S_OK && !isError(message.get()));
}

bool isTable(IGPDataType* type) { return type && query<IGPValueTableType>(type); }

// The value of the first parameter that this one depends on.
ComPtr<IGPValue> valueOfDependency(IGPParameter* parameter, IArray* parameters, IArray* values) {
  ComPtr<IEnumBSTR> names;
  BString wanted;
  ComPtr<IGPValue> value;
  if (FAILED(parameter->get_ParameterDependencies(names.out())) || !names) return nullptr;
  if (names->Next(wanted.out()) != S_OK) return nullptr;
  std::int32_t index = 0;
  for (const auto& other : elementsOf<IGPParameter>(parameters)) {
    BString name;
    if (other && SUCCEEDED(other->get_Name(name.out())) && String(name.c_str()).CompareNoCase(wanted) == 0) {
      GPFunctionBase::UnpackGPValue(values, index, value.out());
      return value;
    }
    ++index;
  }
  return nullptr;
}

}  // namespace

HRESULT GPUtilities::ValidateParameter(IGPParameter* parameter, IUnknown* element,
                                       VARIANT_BOOL checkExistence, IGPEnvironmentManager* environments,
                                       IGPMessage* message) {
  if (!parameter || !message) return E_POINTER;
  ComPtr<IGPValue> value;
  ComPtr<IGPDataType> type;
  ComPtr<IGPDomain> domain;
  bool derived = false;
  qiroGPParameterType need = qiroGPParameterTypeRequired;
  qiroGPParameterDirection direction = qiroGPParameterDirectionInput;
  RETURN_IF_FAILED(GPFunctionBase::UnpackGPValue(element, value.out(), &derived));
  parameter->get_ParameterType(&need);
  parameter->get_Direction(&direction);
  parameter->get_DataType(type.out());
  parameter->get_Domain(domain.out());

  if (need == qiroGPParameterTypeDerived) return S_OK;
  if (!isFilled(value.get())) {
    if (need == qiroGPParameterTypeRequired) setError(message, kNeedsValue, labelOf(parameter));
    return S_OK;
  }
  if (!fitsType(type.get(), value.get())) {
    BString typeName;
    if (type) type->get_DisplayName(typeName.out());
    return setError(message, kWrongType, labelOf(parameter), typeName), S_OK;
  }
  if (isTable(type.get())) {
    if (!fitsDomain(domain.get(), value.get())) setError(message, kNotInDomain, textOfValue(value.get()));
    return S_OK;
  }
  VARIANT_BOOL namesData = VARIANT_FALSE, overwrite = VARIANT_TRUE;
  if (type) IsDatasetType(type.get(), &namesData);
  if (const auto settings = query<IGPEnvironmentManagerSettings>(environments))
    settings->get_OverwriteOutput(&overwrite);

  forEachMember(value.get(), [&](IGPValue* member) {
    if (isError(message)) return;
    const String text = textOfValue(member);
    VARIANT_BOOL exists = VARIANT_TRUE;
    // What a model will have made by then does not exist yet.
    if (namesData && checkExistence && !derived) Exists(member, &exists);
    if (direction == qiroGPParameterDirectionInput && !exists) return setError(message, kDoesNotExist, text);
    if (direction == qiroGPParameterDirectionOutput) {
      if (namesData && checkExistence && exists && !overwrite) setError(message, kExistsAlready, text);
      return;
    }
    if (!fitsDomain(domain.get(), member)) setError(message, kNotInDomain, text);
  });
  return S_OK;
}

HRESULT GPUtilities::InternalValidate(IArray* parameters, IArray* values, VARIANT_BOOL updateValues,
                                      VARIANT_BOOL checkExistence, IGPEnvironmentManager* environments,
                                      IGPMessages** messages) {
  if (!parameters || !messages) return E_POINTER;
  *messages = nullptr;
  const auto list = create<IGPMessages>(CLSID_GPMessages);
  if (!list) return E_FAIL;
  if (updateValues && environments) RETURN_IF_FAILED(environments->ApplyTo(values));

  std::int32_t index = 0;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    const auto message = create<IGPMessage>(CLSID_GPMessage);
    const auto element = elementAt<IUnknown>(values, index);
    if (!parameter || !message) return E_FAIL;
    RETURN_IF_FAILED(
        ValidateParameter(parameter.get(), element.get(), checkExistence, environments, message.get()));

    // A field must be one of the table that the parameter depends on.
    ComPtr<IGPDataType> type;
    ComPtr<IGPValue> value;
    parameter->get_DataType(type.out());
    if (element) GPFunctionBase::UnpackGPValue(element.get(), value.out());
    if (!isError(message.get()) && isFilled(value.get()) && dataTypeName(type.get()) == L"Field") {
      ComPtr<IFields> fields;
      const auto table = valueOfDependency(parameter.get(), parameters, values);
      if (table && SUCCEEDED(GetFields(table.get(), fields.out())) && fields) {
        std::int32_t found = -1;
        const String name = textOfValue(value.get());
        if (FAILED(fields->FindField(name, &found)) || found < 0) setError(message.get(), kNoSuchField, name);
      }
    }
    RETURN_IF_FAILED(list->Add(message.get()));
    ++index;
  }

  // Outputs are described by what the valid inputs are.
  if (updateValues) {
    for (const auto& output : elementsOf<IGPParameter3>(values)) {
      ComPtr<IGPSchema> schema;
      VARIANT_BOOL altered = VARIANT_FALSE;
      if (!output || FAILED(output->get_Schema(schema.out())) || !schema) continue;
      output->get_Altered(&altered);
      if (!altered) RETURN_IF_FAILED(schema->UpdateSchema(output.get(), values, environments, L""));
    }
  }
  return list.copyTo(messages);
}

}  // namespace qiro
