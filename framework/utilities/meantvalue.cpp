#include "framework/utilities/meantvalue.h"

#include <vector>

#include "framework/utilities/catalog.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/messages.h"
#include "platform/gp/tables.h"
#include "platform/gp/utilities.h"
#include "platform/text/bstring.h"
#include "platform/text/texttools.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

String textOf(IGPValue* value) {
  BString text;
  if (value) value->GetAsText(text.out());
  return text.c_str();
}

bool isSameType(IGPDataType* type, IGPValue* value) {
  ComPtr<IGPDataType> own;
  value->get_DataType(own.out());
  return own && dataTypeName(own.get()) == dataTypeName(type);
}

// Types whose values are used as they come: data, lists and tables, and those that hold anything.
bool takesAnyForm(IGPDataType* type) {
  VARIANT_BOOL namesData = VARIANT_FALSE;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (query<IGPCompositeDataType>(type) || query<IGPValueTableType>(type) || !utilities) return true;
  utilities->IsDatasetType(type, &namesData);
  return namesData || dataTypeName(type) == L"GPVariant";
}

// The list with its members converted; itself when all stay as they are.
template <class Convert>
ComPtr<IGPValue> withMembers(IGPValue* value, Convert convert) {
  ComPtr<IGPValue> changed;
  std::int32_t count = 0;
  const auto list = query<IGPMultiValue>(value);
  list->get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> one;
    if (FAILED(list->get_Value(i, one.out())) || !one) continue;
    const ComPtr<IGPValue> own = convert(one.get());
    if (own == one) continue;
    if (!changed) changed = cloneOf(value);
    if (const auto copy = query<IGPMultiValue>(changed)) copy->Replace(i, own.get());
  }
  return changed ? changed : value;
}

// Whether a tool writes data to the path that the parameter holds.
bool makesData(IGPParameter* parameter) {
  qiroGPParameterDirection direction = qiroGPParameterDirectionInput;
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> value;
  return SUCCEEDED(parameter->get_Direction(&direction)) && direction == qiroGPParameterDirectionOutput &&
         SUCCEEDED(parameter->get_DataType(type.out())) && type &&
         SUCCEEDED(type->CreateValue(nullptr, value.out())) && query<IDataElement>(value);
}

String containerOf(const String& path) { return catalogPlace(path).container; }

// An output that came as an object, or with variables in its path, may still have a relative one.
HRESULT putIntoWorkspace(ComPtr<IGPValue>& output, IGPEnvironmentManager* environments) {
  const auto element = query<IDataElement>(output);
  const String workspace = environments ? GPFunctionBase::GetCurrentWorkspace(environments) : String();
  BString path;
  if (!element || workspace.IsEmpty() || FAILED(element->get_CatalogPath(path.out()))) return S_OK;
  const String full = outputCatalogPath(path.c_str(), workspace);
  if (full == path.c_str()) return S_OK;
  output = cloneOf(output);
  return query<IDataElement>(output)->put_CatalogPath(full);
}

ComPtr<IGPValue> choiceFor(IGPDomain* domain, IGPValue* value) {
  if (!query<IGPCodedValueDomain>(domain)) return value;
  if (query<IGPMultiValue>(value))
    return withMembers(value, [&](IGPValue* one) { return choiceFor(domain, one); });
  const String text = textOf(value);
  const auto chosen = codedValue(domain, text);
  return chosen && textOf(chosen.get()).CompareNoCase(text) != 0 ? chosen : value;
}

}  // namespace

bool acceptsValue(IGPDataType* type, IGPValue* value) {
  ComPtr<IGPMessage> message;
  VARIANT_BOOL error = VARIANT_FALSE;
  if (!type) return true;
  const HRESULT hr = type->ValidateValue(value, nullptr, message.out());
  if (message) message->IsError(&error);
  return hr == S_OK && !error;
}

ComPtr<IGPValue> withVariables(IGPValue* value, IGPEnvironmentManager* environments) {
  const auto variables = query<IGPVariableManager>(environments);
  ComPtr<IGPDataType> type;
  if (!variables || !value || textOf(value).Find(L'%') < 0) return value;
  if (FAILED(value->get_DataType(type.out())) || query<IGPExpressionType>(type)) return value;
  const auto expander = create<IInlineVariableExpander>(CLSID_InlineVariableExpander);
  ComPtr<IGPValue> resolved;
  if (expander) expander->ResolveValue(value, variables.get(), resolved.out());
  return resolved ? resolved : value;
}

HRESULT valueOfText(IGPParameter* parameter, const String& text, IGPValue** value) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  BString workspace;
  ComPtr<IGPDataType> type;
  RETURN_IF_FAILED(utilities->get_CurrentWorkspace(workspace.out()));
  RETURN_IF_FAILED(parameter->get_DataType(type.out()));
  // Where a path with variables leads is known once they are filled in.
  const bool isPlace = makesData(parameter) && text.Find(L'%') < 0;
  const String wanted = isPlace ? outputCatalogPath(textOfPiece(text), workspace.c_str()) : text;
  const HRESULT hr = utilities->MakeValueForType(wanted, type.get(), value);
  if (isPlace && *value && containerOf(textOf(*value)).CompareNoCase(containerOf(wanted)) != 0) {
    // What has the name in another feature dataset is not what is to be replaced.
    (*value)->Release();
    *value = nullptr;
    return type->CreateValue(wanted, value);
  }
  if ((hr == S_OK && *value) || dataTypeName(type.get()) != L"GPExtent") return hr;
  const auto extent = extentOfData(textOfPiece(text));
  return extent ? extent.copyTo(value) : hr;
}

ComPtr<IGPValue> extentOfData(const String& path) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto value = create<IGPExtent>(CLSID_GPExtent);
  const KeptError quiet;
  ComPtr<IUnknown> data;
  ComPtr<IEnvelope> extent;
  if (path.IsEmpty() || FAILED(utilities->OpenDatasetFromPath(path, data.out()))) return nullptr;
  const auto place = query<IGeoDataset>(data);
  if (!place || FAILED(place->get_Extent(extent.out())) || !extent) return nullptr;
  return SUCCEEDED(value->PutExtent(qiroGPExtentGiven, extent.get())) ? query<IGPValue>(value) : nullptr;
}

ComPtr<IGPValue> asOwnOf(IGPDataType* type, IGPValue* value) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  if (!type || !value || FAILED(value->IsEmpty(&empty)) || empty || isSameType(type, value)) return value;
  if (const auto list = query<IGPMultiValueType>(type)) {
    ComPtr<IGPDataType> member;
    list->get_MemberDataType(member.out());
    if (!query<IGPMultiValue>(value)) return asOwnOf(member.get(), value);
    return withMembers(value, [&](IGPValue* one) { return asOwnOf(member.get(), one); });
  }
  if (takesAnyForm(type)) return value;
  if (!acceptsValue(type, value)) {
    const auto extent = dataTypeName(type) == L"GPExtent" ? extentOfData(textOf(value)) : nullptr;
    return extent ? extent : value;
  }
  ComPtr<IGPValue> own;
  if (type->CreateValue(textOf(value), own.out()) != S_OK || !own) return value;
  // The text of an area does not name its coordinate system.
  if (const auto area = query<IGPEnvelope>(value); area && query<IGPExtent>(own)) {
    ComPtr<IEnvelope> envelope;
    area->get_Envelope(envelope.out());
    query<IGPExtent>(own)->PutExtent(qiroGPExtentGiven, envelope.get());
  }
  return own;
}

// The code itself goes before a name: one choice may be called as another is stored.
ComPtr<IGPValue> codedValue(IGPDomain* domain, const String& text) {
  const auto codes = query<IGPCodedValueDomain>(domain);
  std::int32_t count = 0;
  ComPtr<IGPValue> named;
  if (codes) codes->get_CodeCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    BString name;
    if (FAILED(codes->get_Value(i, value.out())) || !value) continue;
    if (textOf(value.get()).CompareNoCase(text) == 0) return cloneOf(value);
    codes->get_Name(i, name.out());
    if (!named && name.CompareNoCase(text) == 0) named = value;
  }
  return cloneOf(named);
}

HRESULT takeAsMeant(IArray* parameters, IGPEnvironmentManager* environments) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPDataType> type;
    ComPtr<IGPDomain> domain;
    ComPtr<IGPValue> value;
    if (!parameter) continue;
    parameter->get_DataType(type.out());
    parameter->get_Value(value.out());
    // The variables of a model are shared: they stay what they are.
    if (!value || query<IGPVariable>(value)) continue;
    parameter->get_Domain(domain.out());
    const auto chosen = choiceFor(domain.get(), value.get());
    auto meant = asOwnOf(type.get(), withVariables(chosen.get(), environments).get());
    if (makesData(parameter.get())) RETURN_IF_FAILED(putIntoWorkspace(meant, environments));
    if (meant != value) RETURN_IF_FAILED(query<IGPParameterEdit>(parameter)->putref_Value(meant.get()));
  }
  return S_OK;
}

}  // namespace qiro
