// Parameters while the user fills them in: their values, what they depend on, and the messages that they
// keep.
#include <bit>

#include "platform/com/createinstance.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

// Takes the wrappers off until a plain value is left. A parameter that holds a variable that holds
// a value takes three calls, one for each layer.
HRESULT GPRasterFuncBase::GetGPValue(IUnknown* element, VARIANT_BOOL* derived, IGPValue** value) {
  if (!element || !value) return E_POINTER;
  ComPtr<IGPValue> held;
  *value = nullptr;
  if (derived) *derived = VARIANT_FALSE;
  if (const auto variable = query<IGPVariable>(element)) {
    RETURN_IF_FAILED(variable->get_Value(held.out()));
    const HRESULT hr = GetGPValue(held.get(), derived, value);  // a failure when it has no value yet
    // The inner call has reset the flag, so the variable is asked after it, and just when nothing
    // further in was derived. One derived variable in the chain is therefore enough.
    if (derived && !*derived) variable->get_Derived(derived);
    return hr;
  }
  if (const auto parameter = query<IGPParameter>(element)) {
    RETURN_IF_FAILED(parameter->get_Value(held.out()));
    // A parameter without a value gives S_OK and a null value, while a variable without one gives
    // a failure. Callers have to test the value as well as the result.
    return held ? GetGPValue(held.get(), derived, value) : S_OK;
  }
  return query<IGPValue>(element).copyTo(value);
}

// An empty place in the array gives S_OK with a null value, so success alone doesn't mean that
// there is something to read.
HRESULT GPRasterFuncBase::UnpackGPValue(IArray* values, std::int32_t index, VARIANT_BOOL* derived,
                                        IGPValue** value) {
  if (!values || !value) return E_POINTER;
  ComPtr<IUnknown> element;
  *value = nullptr;
  RETURN_IF_FAILED(values->get_Element(index, element.out()));
  return element ? GetGPValue(element.get(), derived, value) : S_OK;
}

// Reports whether the value could be read and, apart from that, whether the user changed it. The
// altered flag is written before the value is fetched, so it is set even when 0 comes back.
BOOL GPRasterFuncBase::UnpackGPValueForUpdateOutput(IArray* parameters, std::int32_t index, IGPValue** value,
                                                    BOOL* altered) {
  const auto parameter = elementAt<IGPParameter>(parameters, index);
  VARIANT_BOOL changed = VARIANT_FALSE;
  if (!parameter || !value || !altered) return 0;
  parameter->get_Altered(&changed);
  *altered = changed == VARIANT_TRUE;
  return GetGPValue(parameter.get(), nullptr, value) == S_OK;
}
BOOL GPRasterFuncBase::UnpackGPValueForUpdate(IArray* parameters, std::int32_t index, IGPValue** value,
                                              BOOL* altered) {
  ComPtr<IGPValue> held;
  if (!UnpackGPValueForUpdateOutput(parameters, index, value, altered)) return 0;
  // The parameter's value is fetched again without unwrapping, since the value from the call above
  // no longer shows whether it came from a variable. When 0 is returned for that reason, value and
  // altered are already filled.
  elementAt<IGPParameter>(parameters, index)->get_Value(held.out());
  // A run has copies of its model's variables; before it they are the model's own.
  return m_validatingFromExecute || !query<IGPVariable>(held);
}
BOOL GPRasterFuncBase::UnpackGPValueForUpdateEmpty(IArray* parameters, std::int32_t index, IGPValue** value,
                                                   BOOL* altered) {
  // The order matters: value is read just after the first call has succeeded, when it is known not
  // to be a null pointer.
  return UnpackGPValueForUpdate(parameters, index, value, altered) && !isFilled(*value);
}

HRESULT GPRasterFuncBase::IsParameterAltered(std::int32_t index, IArray* parameters, VARIANT_BOOL* altered) {
  if (!parameters || !altered) return E_POINTER;
  *altered = VARIANT_FALSE;
  const auto parameter = elementAt<IGPParameter>(parameters, index);
  return parameter ? parameter->get_Altered(altered) : E_FAIL;
}
// A parameter that can't be read counts as not altered.
BOOL GPRasterFuncBase::IsAltered(IArray* parameters, std::int32_t index) {
  VARIANT_BOOL altered = VARIANT_FALSE;
  return SUCCEEDED(IsParameterAltered(index, parameters, &altered)) && altered == VARIANT_TRUE;
}
void GPRasterFuncBase::ClearParameterAltered(IArray* parameters, std::int32_t index) {
  if (const auto edit = elementAt<IGPParameterEdit>(parameters, index)) edit->put_Altered(VARIANT_FALSE);
}

// The lowest set bit is the first parameter that this one depends on: a mask of 6, binary 110,
// gives 1. An empty mask is caught first, because counting its zeros would give 32 and not -1.
std::int32_t GPRasterFuncBase::GetSingleDependIndexByRecord(const ParamRecord* record) {
  return record && record->dependencyMask ? std::countr_zero(record->dependencyMask) : -1;
}
std::int32_t GPRasterFuncBase::GetSingleDependIndex(std::int32_t index) {
  return GetSingleDependIndexByRecord(recordAt(index));
}
std::int32_t GPRasterFuncBase::GetNthDependDependIndex(std::int32_t index, std::int32_t n) {
  const ParamRecord* const record = recordAt(index);
  std::uint32_t mask = record ? record->dependencyMask : 0;
  // Each round clears the lowest set bit. A mask of 22 has bits 1, 2 and 4: n of 0 gives 1, n of 1
  // leaves 20 and gives 2, n of 2 leaves 16 and gives 4. An n of 3 empties the mask and gives -1,
  // as a negative n does.
  for (; mask && n > 0; --n) mask &= mask - 1;
  return mask && n == 0 ? std::countr_zero(mask) : -1;
}
std::int32_t GPRasterFuncBase::GetNthParamDependIndex(std::int32_t index, std::int32_t other) {
  const ParamRecord* const record = recordAt(index);
  // The range is tested before the shift, since shifting a 32-bit value by a negative count or by
  // 32 and more is undefined.
  const bool depends = record && other >= 0 && other < 32 && (record->dependencyMask >> other & 1);
  return depends ? other : -1;
}

// The -1 that the index finders return for no dependency ends here. On 0 the value is null, and a
// value that isn't filled in is treated like a missing one.
BOOL GPRasterFuncBase::GetDependValue(std::int32_t index, IArray* parameters, IGPValue** value) {
  if (!value) return 0;
  ComPtr<IGPValue> found;
  *value = nullptr;
  if (index < 0 || FAILED(UnpackGPValue(parameters, index, nullptr, found.out())) || !isFilled(found.get()))
    return 0;
  return found.copyTo(value) == S_OK;
}
BOOL GPRasterFuncBase::GetSingleDependValue(std::int32_t index, IArray* parameters, IGPValue** value) {
  return GetDependValue(GetSingleDependIndex(index), parameters, value);
}
BOOL GPRasterFuncBase::GetSingleDependValueByRecord(const ParamRecord* record, IArray* parameters,
                                                    IGPValue** value) {
  return GetDependValue(GetSingleDependIndexByRecord(record), parameters, value);
}
BOOL GPRasterFuncBase::GetNthDependDependValue(std::int32_t index, std::int32_t n, IArray* parameters,
                                               IGPValue** value) {
  return GetDependValue(GetNthDependDependIndex(index, n), parameters, value);
}

// Whoever is marked already was visited: parameters that depend on each other end the search.
HRESULT GPRasterFuncBase::SetDepdendentees(std::int32_t index, IArray* parameters, std::int32_t* marks) {
  if (!marks || !recordAt(index)) return E_INVALIDARG;
  // Marked before the recursion, which keeps a circle from running forever. The caller supplies a
  // zeroed array with a place for each parameter. If 2 depends on 1 and 3 on 2, a start at 1 marks
  // 1, 2 and 3.
  marks[index] = 1;
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    if (!marks[i] && GetNthParamDependIndex(i, index) == index) SetDepdendentees(i, parameters, marks);
  }
  return S_OK;
}

// Here m_maxParamCount is the lower bound and m_paramCount the upper one, and both counts are
// themselves accepted.
HRESULT GPRasterFuncBase::CheckParameterCount(IArray* parameters, IGPMessages* messages) {
  const std::int32_t count = countOf(parameters);
  return count > m_paramCount || count < m_maxParamCount
             ? ReportInvalidParameterCount(m_maxParamCount, m_paramCount, messages)
             : S_OK;
}

HRESULT GPRasterFuncBase::UpdateMessages(IGPMessages* messages, const std::int32_t* validated) {
  if (!messages || !validated) return E_POINTER;
  // The first call has nothing to merge with, so the messages are taken over whole, whatever
  // validated says.
  if (!m_validationMessages) {
    m_validationMessages = create<IGPMessages>(CLSID_GPMessages);
    return m_validationMessages ? m_validationMessages->AddMessages(messages) : E_FAIL;
  }
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    // Message i belongs to parameter i. A parameter that was just validated sends its new message
    // to the kept list; one that wasn't gets its kept message back into the new list. Afterwards
    // both lists agree for these parameters. A failure midway leaves the earlier ones already
    // replaced.
    IGPMessages* const from = validated[i] ? messages : m_validationMessages.get();
    IGPMessages* const to = validated[i] ? m_validationMessages.get() : messages;
    ComPtr<IGPMessage> message;
    RETURN_IF_FAILED(from->get_Message(i, message.out()));
    RETURN_IF_FAILED(to->Replace(i, message.get()));
  }
  return S_OK;
}

// Methods other than bilinear and cubic fall back to nearest neighbor, which makes no new cell
// values.
HRESULT GPRasterFuncBase::GetRstResmapleType(qiroGeoAnalysisResampleEnum method, rstResamplingTypes* type) {
  if (!type) return E_POINTER;
  *type = method == qiroGeoAnalysisResampleBilinear ? RSP_BilinearInterpolation
          : method == qiroGeoAnalysisResampleCubic  ? RSP_CubicConvolution
                                                    : RSP_NearestNeighbor;
  return S_OK;
}

}  // namespace qiro
