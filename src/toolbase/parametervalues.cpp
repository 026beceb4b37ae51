// Reading and writing the values of a tool's parameters.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// What is opened on the way to a value.
template <class Holder>
HRESULT unpackHeld(Holder& holder, IGPValue** value, bool* derived) {
  ComPtr<IGPValue> held;
  RETURN_IF_FAILED(holder.get_Value(held.out()));
  return GPFunctionBase::UnpackGPValue(held.get(), value, derived);
}

HRESULT unpackVariable(IGPVariable& variable, IGPValue** value, bool* derived) {
  const HRESULT hr = unpackHeld(variable, value, derived);
  VARIANT_BOOL isDerived = VARIANT_FALSE;
  if (derived && !*derived && SUCCEEDED(variable.get_Derived(&isDerived)))
    *derived = isDerived != VARIANT_FALSE;
  return hr;
}

HRESULT packIntoVariable(IGPValue* value, IGPVariable& variable) {
  ComPtr<IGPValue> current;
  RETURN_IF_FAILED(variable.get_Value(current.out()));
  return query<IGPVariable>(current) ? GPFunctionBase::PackGPValue(value, current.get())
                                     : variable.putref_Value(value);
}

HRESULT packIntoParameter(IGPValue* value, IGPParameter& parameter) {
  const auto edit = query<IGPParameterEdit>(&parameter);
  if (!edit) return E_FAIL;
  ComPtr<IGPValue> current;
  RETURN_IF_FAILED(parameter.get_Value(current.out()));
  if (!query<IGPVariable>(current)) return edit->putref_Value(value);
  RETURN_IF_FAILED(GPFunctionBase::PackGPValue(value, current.get()));
  return edit->put_HasBeenValidated(VARIANT_FALSE);
}

// The value at an index as one of the typed kinds, unless it is empty; null otherwise.
template <class Kind>
ComPtr<Kind> filledValue(IArray* values, std::int32_t index) {
  ComPtr<IGPValue> value;
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (FAILED(GPFunctionBase::UnpackGPValue(values, index, value.out())) || !value) return nullptr;
  if (FAILED(value->IsEmpty(&empty)) || empty) return nullptr;
  return query<Kind>(value);
}

// Changes the value at an index. A variable hands out a copy, so the value is stored back.
template <class Kind, class Value>
void setTyped(IArray* values, std::int32_t index, const Value& newValue) {
  ComPtr<IGPValue> value;
  if (FAILED(GPFunctionBase::UnpackGPValue(values, index, value.out()))) return;
  const auto typed = query<Kind>(value);
  if (!typed || FAILED(typed->put_Value(newValue))) return;
  const auto parameter = elementAt<IGPParameter>(values, index);
  ComPtr<IGPValue> held;
  if (parameter) parameter->get_Value(held.out());
  if (query<IGPVariable>(held) || elementAt<IGPVariable>(values, index)) {
    GPFunctionBase::PackGPValue(value.get(), values, index);
  }
}

// Asks the element at an index as T; an element of another kind leaves everything as it is.
template <class T, class Ask>
HRESULT withElement(IArray* values, std::int32_t index, Ask ask) {
  if (!values) return E_POINTER;
  ComPtr<IUnknown> element;
  RETURN_IF_FAILED(values->get_Element(index, element.out()));
  if (const auto typed = query<T>(element)) ask(*typed);
  return S_OK;
}

}  // namespace

HRESULT GPFunctionBase::UnpackGPValue(IUnknown* element, IGPValue** value, bool* derived) {
  if (!value) return E_POINTER;
  if (derived) *derived = false;
  if (const auto variable = query<IGPVariable>(element)) return unpackVariable(*variable, value, derived);
  if (const auto parameter = query<IGPParameter>(element)) return unpackHeld(*parameter, value, derived);
  if (const auto setting = query<IGPEnvironment>(element)) return unpackHeld(*setting, value, derived);
  *value = query<IGPValue>(element).detach();
  return S_OK;
}

HRESULT GPFunctionBase::UnpackGPValue(IArray* values, std::int32_t index, IGPValue** value, bool* derived) {
  if (!values) return E_POINTER;
  ComPtr<IUnknown> element;
  RETURN_IF_FAILED(values->get_Element(index, element.out()));
  return UnpackGPValue(element.get(), value, derived);
}

HRESULT GPFunctionBase::PackGPValue(IGPValue* value, IUnknown* element) {
  if (!value || !element) return E_POINTER;
  if (const auto variable = query<IGPVariable>(element)) return packIntoVariable(value, *variable);
  if (const auto parameter = query<IGPParameter>(element)) return packIntoParameter(value, *parameter);
  return E_FAIL;
}

HRESULT GPFunctionBase::PackGPValue(IGPValue* value, IArray* values, std::int32_t index) {
  if (!values || !value) return E_POINTER;
  ComPtr<IUnknown> element;
  RETURN_IF_FAILED(values->get_Element(index, element.out()));
  const HRESULT packed = PackGPValue(value, element.get());
  if (SUCCEEDED(packed)) return packed;
  // A bare value is exchanged in the array itself.
  const auto edit = query<IArrayEdit>(values);
  return edit && query<IGPValue>(element) ? edit->Replace(index, value) : packed;
}

HRESULT GPFunctionBase::UnpackDataElement(IArray* values, std::int32_t index, IDataElement** element) {
  if (!element) return E_POINTER;
  ComPtr<IGPValue> value;
  RETURN_IF_FAILED(UnpackGPValue(values, index, value.out()));
  const auto data = query<IDataElement>(value);
  if (!data) return E_FAIL;
  BString path;
  data->get_CatalogPath(path.out());
  return (path.IsEmpty() ? ComPtr<IDataElement>() : data).copyTo(element);
}

HRESULT GPFunctionBase::UnpackOutputFCDataElement(IArray* values, std::int32_t index, IGPUtilities* utilities,
                                                  IDataElement** element) {
  RETURN_IF_FAILED(UnpackDataElement(values, index, element));
  if (!*element || !utilities) return S_OK;
  const auto data = ComPtr<IDataElement>::attach(std::exchange(*element, nullptr));
  BString path;
  data->get_CatalogPath(path.out());
  ComPtr<IUnknown> container;
  // In a folder a feature class is a shapefile, and its name says so.
  if (SUCCEEDED(utilities->GetObjectForPath(path, container.out())) && query<IFolderContainer>(container)) {
    // "roads.v2" is "roads.v2.shp": another ending would be the name of other data.
    const String named(path.c_str());
    if (!named.EndsWithNoCase(L".shp")) RETURN_IF_FAILED(data->put_CatalogPath(named + L".shp"));
  }
  return data.copyTo(element);
}

HRESULT GPFunctionBase::CloneArray(IArray* source, IArray** copy) {
  if (!source || !copy) return E_POINTER;
  *copy = nullptr;
  const auto result = create<IArray>(CLSID_Array);
  if (!result) return E_FAIL;
  for (const ComPtr<IUnknown>& element : elementsOf<IUnknown>(source)) {
    RETURN_IF_FAILED(result->Add(cloneOf(element).get()));
  }
  return result.copyTo(copy);
}

bool GPFunctionBase::GetDoubleValue(IArray* values, std::int32_t index, double* value) {
  if (!value) return false;
  *value = 0;
  const auto number = filledValue<IGPDouble>(values, index);
  return number && SUCCEEDED(number->get_Value(value));
}

bool GPFunctionBase::GetLongValue(IArray* values, std::int32_t index, std::int32_t* value) {
  const auto number = filledValue<IGPLong>(values, index);
  return number && SUCCEEDED(number->get_Value(value));
}

bool GPFunctionBase::GetBSTRValue(IArray* values, std::int32_t index, BSTR* value) {
  if (!value) return false;
  if (const auto text = filledValue<IGPString>(values, index)) return SUCCEEDED(text->get_Value(value));
  answerText({}, value);
  return false;
}

bool GPFunctionBase::GetFieldNameValue(IArray* values, std::int32_t index, BSTR* value) {
  const auto field = filledValue<IField>(values, index);
  return field && SUCCEEDED(field->get_Name(value));
}

bool GPFunctionBase::GetBooleanValue(IArray* values, std::int32_t index, bool* value) {
  const auto flag = filledValue<IGPBoolean>(values, index);
  VARIANT_BOOL read = VARIANT_FALSE;
  if (!flag || FAILED(flag->get_Value(&read))) return false;
  *value = read == VARIANT_TRUE;
  return true;
}

void GPFunctionBase::SetBSTRValue(IArray* values, std::int32_t index, const wchar_t* value) {
  setTyped<IGPString>(values, index, value);
}
void GPFunctionBase::SetBooleanValue(IArray* values, std::int32_t index, bool value) {
  setTyped<IGPBoolean>(values, index, value ? VARIANT_TRUE : VARIANT_FALSE);
}
void GPFunctionBase::SetLongValue(IArray* values, std::int32_t index, std::int32_t value) {
  setTyped<IGPLong>(values, index, value);
}
void GPFunctionBase::SetDoubleValue(IArray* values, std::int32_t index, double value) {
  setTyped<IGPDouble>(values, index, value);
}

void GPFunctionBase::EnableParameter(IArray* values, std::int32_t index, VARIANT_BOOL enabled) {
  withElement<IGPParameterEdit>(values, index, [&](IGPParameterEdit& edit) { edit.put_Enabled(enabled); });
}
HRESULT GPFunctionBase::GetAltered(IArray* values, std::int32_t index, VARIANT_BOOL* altered) {
  if (!altered) return E_POINTER;
  *altered = VARIANT_FALSE;
  return withElement<IGPParameter>(values, index,
                                   [&](IGPParameter& parameter) { parameter.get_Altered(altered); });
}
HRESULT GPFunctionBase::PutAltered(IArray* values, std::int32_t index, VARIANT_BOOL altered) {
  return withElement<IGPParameterEdit>(values, index,
                                       [&](IGPParameterEdit& edit) { edit.put_Altered(altered); });
}
HRESULT GPFunctionBase::GetValidated(IArray* values, std::int32_t index, VARIANT_BOOL* validated) {
  if (!validated) return E_POINTER;
  *validated = VARIANT_FALSE;
  return withElement<IGPParameter>(
      values, index, [&](IGPParameter& parameter) { parameter.get_HasBeenValidated(validated); });
}
HRESULT GPFunctionBase::PutValidated(IArray* values, std::int32_t index, VARIANT_BOOL validated) {
  return withElement<IGPParameterEdit>(values, index,
                                       [&](IGPParameterEdit& edit) { edit.put_HasBeenValidated(validated); });
}
HRESULT GPFunctionBase::GetDomain(IArray* values, std::int32_t index, IGPDomain** domain) {
  if (!domain) return E_POINTER;
  *domain = nullptr;
  return withElement<IGPParameter>(values, index,
                                   [&](IGPParameter& parameter) { parameter.get_Domain(domain); });
}
HRESULT GPFunctionBase::PutDomain(IArray* values, std::int32_t index, IGPDomain* domain) {
  return withElement<IGPParameterEdit>(values, index,
                                       [&](IGPParameterEdit& edit) { edit.putref_Domain(domain); });
}

}  // namespace qiro
