#include "qiro/scripting/commandline.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "qiro/support/texthelpers.h"
#include "src/scripting/values/parametervalues.h"

namespace qiro {
namespace {

using namespace scripting;

// Rows that travel with the value have no text of their own.
bool hasText(IGPValue* value) {
  return isFilled(value) && (query<IGPRecordSet>(value) || !textOf(value).IsEmpty());
}

bool holdsPaths(IGPValue* value) {
  return std::ranges::any_of(membersOf(value), [](const ValuePart& part) -> bool {
    return static_cast<bool>(query<IDataElement>(part.value));
  });
}

String withLineFeeds(String text) {
  text.Replace(std::wstring_view(L"\r\n"), L"\n");
  if (!text.IsEmpty() && text.GetAt(text.GetLength() - 1) == L'\r') text = text.Left(text.GetLength() - 1);
  text.Replace(std::wstring_view(L"\r"), L"\n");
  return text;
}

// The text of a value that is there: what a user calls it, else what it says.
String contentOf(IGPParameter* parameter, IGPValue* value) {
  BString name;
  ComPtr<IGPDomain> domain;
  ComPtr<IGPDataType> type;
  if (query<IGPRecordSet>(value) && SUCCEEDED(value->get_DataType(type.out())) && type) {
    type->get_DisplayName(name.out());
    return name.c_str();
  }
  parameter->get_Domain(domain.out());
  if (const auto codes = query<IGPCodedValueDomain>(domain)) codes->FindName(value, name.out());
  return name.IsEmpty() ? textOf(value) : String(name.c_str());
}

String quotedArgument(const String& text, bool scriptSyntax) {
  if (!scriptSyntax && GeoprocessingUtil::NeedsQuote(text)) {
    const String quote = text.Find(L'\'') >= 0 ? L"\"" : L"'";
    return quote + text + quote;
  }
  if (text.Find(L'"') >= 0) return L"'" + text + L"'";
  return scriptSyntax ? L"\"" + text + L"\"" : text;
}

// Without a value of its own, an argument shows what the tool gives the parameter by itself.
String defaultArgument(IGPUtilities* utilities, IArray* ownParameters, std::int32_t index,
                       bool scriptSyntax) {
  ComPtr<IGPValue> value;
  const auto own = elementAt<IUnknown>(ownParameters, index);
  if (own) utilities->UnpackValue(own.get(), value.out());
  const String text = value ? textOf(value.get()) : String(L"#");
  return scriptSyntax ? L"\"" + text + L"\"" : text;
}

template <class Find>
HRESULT collectDependents(IArray* parameters, IGPParameter* parameter, IArray** out, Find find) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!parameters || !parameter) return E_INVALIDARG;
  const auto found = create<IArray>(CLSID_Array);
  ComPtr<IEnumBSTR> names;
  if (!found) return E_FAIL;
  parameter->get_ParameterDependencies(names.out());
  if (names) names->Reset();
  for (BString name; names && names->Next(name.out()) == S_OK;) {
    if (const auto object = find(name)) RETURN_IF_FAILED(found->Add(object.get()));
  }
  return countOf(found.get()) > 0 ? found.copyTo(out) : S_OK;
}

}  // namespace

String GeoprocessingUtil::GenerateCommandLine(IGPUtilities* utilities, IGPTool* tool, IArray* parameters,
                                              bool scriptSyntax) {
  BString name, alias;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IArray> own;
  if (!utilities || !tool) return {};
  tool->get_Name(name.out());
  tool->get_Toolbox(toolbox.out());
  tool->get_ParameterInfo(own.out());
  if (toolbox) toolbox->get_Alias(alias.out());
  const bool positional = alias.CompareNoCase(L"gsx") == 0;

  String line = scriptSyntax ? positional ? L"tovask.gp." : L"tovask." : L"";
  line += name.c_str();
  if (!alias.IsEmpty()) line += String(L"_") + alias.c_str();
  if (scriptSyntax) line += L'(';
  bool first = true;
  for (std::int32_t i = 0; i < countOf(parameters); ++i) {
    const auto parameter = elementAt<IGPParameter>(parameters, i);
    ComPtr<IGPValue> value;
    if (!parameter || isDerived(parameter.get())) continue;
    utilities->UnpackValue(parameter.get(), value.out());
    if (!value) continue;
    line += scriptSyntax ? first ? L"" : L", " : L" ";
    first = false;
    if (scriptSyntax && !positional) line += nameOf(parameter.get()) + L"=";
    if (!hasText(value.get())) {
      line += defaultArgument(utilities, own.get(), i, scriptSyntax);
      continue;
    }
    String text = withLineFeeds(contentOf(parameter.get(), value.get()));
    if (scriptSyntax && holdsPaths(value.get())) text.Replace(std::wstring_view(L"\\"), L"/");
    line += quotedArgument(text, scriptSyntax);
  }
  return scriptSyntax ? line + L")" : line;
}

HRESULT GeoprocessingUtil::GetDependentParameter(IArray* parameters, const wchar_t* name,
                                                 IGPParameter** parameter) {
  if (!parameter) return E_POINTER;
  *parameter = nullptr;
  if (!parameters || !name || !*name) return S_FALSE;
  for (const auto& candidate : elementsOf<IGPParameter>(parameters)) {
    if (candidate && nameOf(candidate.get()).CompareNoCase(name) == 0) return candidate.copyTo(parameter);
  }
  return S_OK;
}

HRESULT GeoprocessingUtil::GetDependentValue(IArray* parameters, const wchar_t* name, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPParameter> parameter;
  const HRESULT hr = GetDependentParameter(parameters, name, parameter.out());
  if (parameter) parameter->get_Value(value);
  return hr;
}

HRESULT GeoprocessingUtil::GetDependentValues(IArray* parameters, IGPParameter* parameter, IArray** values) {
  return collectDependents(parameters, parameter, values, [&](const wchar_t* name) {
    ComPtr<IGPValue> value;
    GetDependentValue(parameters, name, value.out());
    return value;
  });
}
HRESULT GeoprocessingUtil::GetDependentParameters(IArray* parameters, IGPParameter* parameter,
                                                  IArray** dependents) {
  return collectDependents(parameters, parameter, dependents, [&](const wchar_t* name) {
    ComPtr<IGPParameter> found;
    GetDependentParameter(parameters, name, found.out());
    return found;
  });
}

HRESULT GeoprocessingUtil::GetFirstDatasetInputValue(IArray* parameters, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPDataType> type;
    if (!parameter || isOutput(parameter.get()) || FAILED(parameter->get_DataType(type.out()))) continue;
    if (namesData(type.get())) return parameter->get_Value(value);
  }
  return S_FALSE;
}

}  // namespace qiro
