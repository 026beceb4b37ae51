// How many bands the outputs have, and parameters that hold a number of bands.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// How the bands of a tool's outputs follow from its inputs.
enum BandRule : std::int32_t { kOneBand = 0, kFirstInput = 1, kSecondInput = 2, kLeftAlone = 9 };

}  // namespace

// Works out one band count by the rule in m_outputStackMode and hands it to SetBandCountToParams,
// which writes it to the raster outputs from the first one on. If that first output is not an
// IDERasterDataset, nothing is written and the call still succeeds.
HRESULT GPRasterFuncBase::SetOutputParamBandCount(IArray* values) {
  if (!values) return E_POINTER;
  std::int32_t index = -1, count = 0;
  ComPtr<IGPValue> output;
  RETURN_IF_FAILED(GetFirstRasterOutput(values, &index, output.out()));
  if (!query<IDERasterDataset>(output)) return S_OK;
  // An input that is still empty counts as one band, since bands starts at 1 and is only asked for
  // when there is a value.
  const auto bandsOf = [&](const ComPtr<IGPValue>& input) {
    std::int32_t bands = 1;
    if (isFilled(input.get())) GetBandCount(input.get(), &bands);
    return bands;
  };

  switch (m_outputStackMode) {
    case kOneBand:
      break;
    case kLeftAlone:
      return S_FALSE;
    case kFirstInput:
    case kSecondInput: {
      ComPtr<IGPValue> input;
      // The rule doubles as a position: kFirstInput (1) gives parameter 0 and kSecondInput (2)
      // gives parameter 1.
      UnpackGPValue(values, m_outputStackMode - kFirstInput, nullptr, input.out());
      if (!query<IDEGeoDataset>(input)) return S_OK;
      count = bandsOf(input);
      break;
    }
    default:
      // Any other mode takes the smallest count among the inputs. Constants are passed over, as
      // they would pull it down: inputs of 4 bands, a constant and 3 bands give 3.
      for (std::int32_t i = 0; i < m_paramCount; ++i) {
        ComPtr<IDEGeoDataset> input;
        GetNthDEGeoInput(i, values, VARIANT_FALSE, input.out());
        if (!input || query<IConstantValue>(input)) continue;
        const std::int32_t bands = bandsOf(query<IGPValue>(input));
        count = count == 0 ? bands : std::min(count, bands);
      }
  }
  // The count is still 0 for kOneBand, or when no input was counted, and becomes 1 here.
  return SetBandCountToParams(index, values, std::max(count, 1));
}

HRESULT GPRasterFuncBase::SetBandCountToParams(std::int32_t firstIndex, IArray* parameters,
                                               std::int32_t count) {
  if (!parameters) return E_POINTER;
  // The list may be shorter than the tool's records, so the loop keeps within both.
  const std::int32_t end = std::min(m_paramCount, countOf(parameters));
  for (std::int32_t i = std::max(firstIndex, 0); i < end; ++i) {
    const ParamRecord& record = m_paramRecords[i];
    if (record.direction != qiroGPParameterDirectionOutput || !record.dataTypeCLSID ||
        *record.dataTypeCLSID != CLSID_DERasterDatasetType)
      continue;
    ComPtr<IGPValue> value;
    UnpackGPValue(parameters, i, nullptr, value.out());
    const auto output = query<IDERasterDataset>(value);
    if (!output) continue;
    output->put_BandCount(count);
    GPFunctionBase::PackGPValue(value.get(), parameters, i);
  }
  return S_OK;
}

// Keeps a parameter for a number of bands within what the input it depends on has. Without such an
// input the value is emptied.
void GPRasterFuncBase::UpdateNumberOfBands(std::int32_t index, IArray* parameters, VARIANT_BOOL mayChange) {
  ComPtr<IGPValue> value, dependency;
  BOOL altered = 0;
  std::int32_t number = 0, bands = 0;
  if (!UnpackGPValueForUpdate(parameters, index, value.out(), &altered)) return;
  const auto wanted = query<IGPLong>(value);
  if (!wanted) return;
  if (!GetSingleDependValue(index, parameters, dependency.out())) {
    value->Empty();
    return;
  }
  // Only a multivalue is asked for its bands. With any other dependency the limit stays 0 and the
  // method ends in the next branch, before a domain is set.
  if (query<IGPMultiValue>(dependency)) GetBandCount(dependency.get(), &bands);
  if (isFilled(value.get())) wanted->get_Value(&number);
  if (bands == 0) {
    // Nobody knows a limit yet.
    if (!altered || number <= 0) ClearParameterAltered(parameters, index);
    return;
  }

  // With 4 bands, a 3 from the user stays. A 6 loses its altered mark and, if mayChange is set,
  // becomes 4.
  const bool isChosen = altered && number >= 1 && number <= bands;
  if (!isChosen) ClearParameterAltered(parameters, index);
  if (mayChange && !isChosen) {
    wanted->put_Value(bands);
    GPFunctionBase::PackGPValue(value.get(), parameters, index);
  }
  const ParamRecord* const record = recordAt(index);
  // The upper end is set on a clone, so that the record's own domain keeps its range for the next
  // call.
  const auto range = query<IGPRangeDomain>(cloneOf(record ? record->domain : nullptr));
  const auto most = create<IGPDouble>(CLSID_GPDouble);
  const auto edit = elementAt<IGPParameterEdit>(parameters, index);
  if (!range || !most || !edit) return;
  most->put_Value(bands);
  range->putref_MaxValue(query<IGPValue>(most).get());
  edit->putref_Domain(query<IGPDomain>(range).get());
}

}  // namespace qiro
