// The records of a tool's outputs, and the default values of its parameters.
#include <algorithm>
#include <cmath>

#include "platform/com/createinstance.h"
#include "qiro/raster/gprasterfuncbase.h"

namespace qiro {

GPGSXFunc::OutputParamExtra::OutputParamExtra(std::int32_t index, const String& tool, double code)
    : paramIndex(index), toolName(tool) {
  if (!(code > 0)) return;
  double rest = code - std::trunc(code + 0.5);
  for (std::int32_t& digit : precisionDigits) {
    if (!(rest > 0)) return;
    rest *= 10;
    digit = static_cast<std::int32_t>(std::trunc(rest + 0.5));
    rest -= digit;
  }
  fraction = workingFraction = rest < 1e-5 ? 0 : rest;
}

void GPRasterFuncBase::SetOutputParamRecords(std::int32_t paramIndex, const BString& tool, double code) {
  m_outputExtras.Add(new OutputParamExtra(paramIndex, String(tool.view()), code));
}

HRESULT GPRasterFuncBase::GetOutputParamIndex(std::int32_t position, std::int32_t& paramIndex) {
  if (position < 0 || position >= m_outputExtras.GetCount()) return E_FAIL;
  return paramIndex = m_outputExtras[position]->paramIndex, S_OK;
}

void GPRasterFuncBase::AddOutputParamFields(std::int32_t paramIndex, IArray* fields, std::int32_t flag) {
  OutputParamExtra* const extra = GetOutParamExtraxFromIndex(paramIndex);
  if (extra) extra->extraFields = fields, extra->extraFieldsFlag = flag;
}

GPGSXFunc::OutputParamExtra* GPRasterFuncBase::GetOutParamExtraxFromIndex(std::int32_t paramIndex) {
  const auto found = std::ranges::find_if(
      m_outputExtras, [&](const OutputParamExtra* extra) { return extra->paramIndex == paramIndex; });
  return found == m_outputExtras.end() ? nullptr : *found;
}

namespace {

// Types whose new values are not empty by themselves.
constexpr CLSID kTypesWithContent[] = {"{2F418EF4-0FB4-40DB-9780-B5EE3926143E}"_guid,
                                       "{B680A910-7C41-4F40-A6E7-14B921265D86}"_guid};

template <class Kind, class Content>
HRESULT makeScalar(REFCLSID valueClass, const Content& content, ComPtr<IGPValue>& value) {
  const auto made = create<Kind>(valueClass);
  if (!made) return E_FAIL;
  RETURN_IF_FAILED(made->put_Value(content));
  return value = query<IGPValue>(made), S_OK;
}

HRESULT valueOfVariant(const VARIANT& given, ComPtr<IGPValue>& value) {
  Variant content(given);
  if (content.isObject()) return (value = query<IGPValue>(content.object())) ? S_OK : E_FAIL;
  switch (content.vt) {
    case VT_BSTR:
      return makeScalar<IGPString>(CLSID_GPString, String(content.text().view()).c_str(), value);
    case VT_BOOL:
      return makeScalar<IGPBoolean>(CLSID_GPBoolean, content.boolVal, value);
    case VT_R4:
    case VT_R8:
      RETURN_IF_FAILED(content.ChangeType(VT_R8));
      return makeScalar<IGPDouble>(CLSID_GPDouble, content.dblVal, value);
    case VT_EMPTY:
    case VT_NULL:
    case VT_ERROR:
      return E_NOTIMPL;
    default:
      return SUCCEEDED(content.ChangeType(VT_I4)) ? makeScalar<IGPLong>(CLSID_GPLong, content.lVal, value)
                                                  : E_NOTIMPL;
  }
}

}  // namespace

HRESULT GPRasterFuncBase::CreateDefaultGPValue(ParamRecord* record) {
  if (!record) return E_POINTER;
  if (record->defaultValue) return S_OK;
  if (record->defaultVariant) return valueOfVariant(*record->defaultVariant, record->defaultValue);
  if (!record->dataType) return S_OK;
  record->dataType->CreateValue(nullptr, record->defaultValue.out());
  if (!record->defaultValue) return E_FAIL;
  if (record->dataTypeCLSID &&
      std::ranges::find(kTypesWithContent, *record->dataTypeCLSID) != std::end(kTypesWithContent))
    record->defaultValue->Empty();
  return S_OK;
}

}  // namespace qiro
