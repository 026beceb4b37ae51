// Parameters that hold the cell size or the extent of a tool's output. What the user gave counts; else it
// follows from the settings and the inputs. The output environment gets the same.
#include "platform/com/createinstance.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/shape.h"
#include "platform/raster/analysisutil.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/environmentvalues.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// 0 for a keyword or nothing.
double numberOf(IGPCellSize* value) {
  double size = 0;
  BString text;
  // Only S_OK counts, so another success code such as S_FALSE gives 0 as well.
  return value && value->get_CellSize(&size, text.out()) == S_OK ? size : 0;
}

}  // namespace

// Converts a cell size from one reference to another. The size comes back unchanged if a reference
// is missing, if the two are compatible, or if the projection fails or yields nothing above 0.
double rastertools::projectedSize(double size, ISpatialReference* from, ISpatialReference* to,
                                  IEnvelope* output) {
  if (!from || !to || GEOUTIL_IsRasterSpatialRefCompatiable(from, to)) return size;
  ComPtr<IEnvelope> around;
  // How a size converts depends on the place, so the output's extent is used where it can be
  // projected. Otherwise a square around the origin serves: for a size of 30 it runs from -30 to
  // 30.
  if (!GEOUTIL_IsValidExtent(output) || FAILED(GEOUTIL_ProjectExtent(output, from, around.out())))
    around = makeEnvelope({-size, -size, size, size});
  double projected = 0;
  return SUCCEEDED(GEOUTIL_ProjectCellSize(around.get(), from, size, to, &projected)) && projected > 0
             ? projected
             : size;
}

// Settles the cell size in a fixed order: what the user gave, the analysis environment, a size
// given in the output environment, one derived from a given extent, and last the tool's default.
// The first that yields a number above 0 ends the search.
void GPRasterFuncBase::UpdateAnalysisCellSize(std::int32_t index, IArray* parameters,
                                              ISpatialReference* reference, IGPMessages* messages) {
  ComPtr<IGPValue> value;
  BOOL altered = 0;
  if (!m_outputEnvironment || !UnpackGPValueForUpdate(parameters, index, value.out(), &altered)) return;
  const auto outputReference = referenceOf(m_outputEnvironment.get());
  auto size = query<IGPCellSize>(value);

  if (isFilled(value.get()) && altered) {
    double given = 0;  // keywords have none, and stay: they ask the inputs
    if (!size && !query<IDEGeoDataset>(value)) return;
    // A failure is reported only for a cell size value. A dataset whose size can't be read leaves
    // given at 0, and then nothing is changed.
    if (m_rasterHelper->GetCellSize(value.get(), outputReference.get(), &given) != S_OK && size)
      return ReportInvalidCellSize(recordAt(index), messages), void();
    if (!(given > 0) && size) {
      std::int32_t kind = 0;
      ComPtr<IArray> inputs;
      const bool isSmallest = textOf(value.get()).CompareNoCase(L"MINOF") == 0;
      // The number is read before SetCellSize replaces the setting, so that it can serve if the
      // inputs yield no size.
      m_outputEnvironment->GetCellSize(&kind, &given);
      // CalcCellSize takes its rule from the environment, so the keyword has to be stored there
      // first. With inputs of 10 and 30, MINOF gives 10 and any other keyword 30.
      m_outputEnvironment->SetCellSize(isSmallest ? qiroSmallestCellSize : qiroLargestCellSize, nullptr);
      CollectionInputGeos(parameters, index, inputs.out(), false);
      double found = 0;
      CalcCellSize(inputs.get(), outputReference.get(), m_outputEnvironment.get(), &found);
      if (found > 0) given = found;
    }
    if (given > 0) widenForCells(parameters, given), giveCellSize(*m_outputEnvironment, given);
    return;
  }

  ClearParameterAltered(parameters, index);
  // A value of another type that holds text, such as a dataset, is left alone. Only an empty one
  // is replaced by a new cell size.
  if (!size && !textOf(value.get()).IsEmpty()) return;
  if (!size) size = create<IGPCellSize>(CLSID_GPCellSize);
  if (!size) return;
  const auto put = [&](double number) {
    size->put_CellSize(Variant(number));
    GPFunctionBase::PackGPValue(query<IGPValue>(size).get(), parameters, index);
  };
  std::int32_t kind = 0;
  double derived = 0;
  if (m_analysisEnvironment) m_analysisEnvironment->GetCellSize(&kind, &derived);
  // The kind is not looked at here: a number above 0 from the analysis environment is enough. It
  // goes to the parameter only, not to the output environment.
  if (derived > 0) return put(derived);

  m_outputEnvironment->GetCellSize(&kind, &derived);
  if (kind == qiroGivenSetting && derived > 0) {
    ComPtr<IEnvelope> output;
    m_outputEnvironment->GetExtent(&kind, output.out());
    // The number is taken to be in the units of reference and is converted to those of the output
    // before it is stored.
    derived = projectedSize(derived, reference, outputReference.get(), output.get());
  } else {
    ComPtr<IEnvelope> extent;
    // The environment may hold a number along with a kind other than given. It is reset so that it
    // can't pass the test below as a derived size.
    derived = 0;
    m_outputEnvironment->GetExtent(&kind, extent.out());
    if (kind == qiroGivenSetting && GEOUTIL_IsValidExtent(extent.get()))
      GetSnapOr250RuleCellSize(extent.get(), &derived);
  }
  if (derived > 0) {
    put(derived);
    giveCellSize(*m_outputEnvironment, derived);
    return;
  }
  GPFunctionBase::PackGPValue(query<IGPValue>(size).get(), parameters, index);
  SetDefaultAnalysisCellSize(index, value.get());
  ComPtr<IGPValue> settled;
  // The value is read again from the parameters, since the default is set by index and not through
  // size. A size that is still unknown is reported only during execution; validation lets it pass.
  UnpackGPValue(parameters, index, nullptr, settled.out());
  if (m_validatingFromExecute && !(numberOf(query<IGPCellSize>(settled).get()) > 0))
    ReportInvalidCellSize(recordAt(index), messages);
}

namespace {

// What an extent parameter may hold. Datasets are only read.
struct ExtentValue {
  // One value seen through two interfaces: each pointer is null where the value does not support
  // it, and the methods act on those that are there.
  explicit ExtentValue(const ComPtr<IGPValue>& from)
      : value(from), kinded(query<IGPExtent>(from)), envelope(query<IGPEnvelope>(from)) {}

  bool isKnown() const {
    return kinded || envelope || query<IGeoDataset>(value) || query<IDEGeoDataset>(value);
  }
  // Null, and false, for an extent that only names a rule.
  ComPtr<IEnvelope> given() const {
    qiroGPExtentEnum kind = qiroGPExtentOperation;
    ComPtr<IEnvelope> extent;
    if (envelope) envelope->get_Envelope(extent.out());
    // A kinded value has the last word: if it names a rule, the result is null even when the
    // envelope interface has returned something.
    if (kinded && (FAILED(kinded->GetExtent(&kind, extent.out())) || kind != qiroGPExtentGiven))
      return nullptr;
    return extent;
  }
  void take(IEnvelope* extent) const {
    if (kinded) kinded->PutExtent(qiroGPExtentGiven, extent);
    if (envelope) envelope->putref_Envelope(extent);
  }

  ComPtr<IGPValue> value;
  ComPtr<IGPExtent> kinded;
  ComPtr<IGPEnvelope> envelope;
};

}  // namespace

// Settles an extent parameter from the user's value, or else the analysis environment. If that is
// not valid, the dataset it depends on is tried, then the output environment. If none is valid, it
// stores the value as it is and returns S_FALSE.
HRESULT GPRasterFuncBase::UpdateExtent(std::int32_t index, IArray* parameters) {
  ComPtr<IGPValue> held;
  BOOL altered = 0;
  if (!UnpackGPValueForUpdate(parameters, index, held.out(), &altered)) return S_OK;
  ExtentValue value(held);
  if (!value.isKnown()) return S_OK;
  if (!m_outputEnvironment) return E_FAIL;
  const auto reference = referenceOf(m_outputEnvironment.get());
  // Keeps parameter and output environment alike: both get the same extent, projected to the
  // output reference. If the projection fails, neither is touched.
  const auto settle = [&](IEnvelope* extent) {
    ComPtr<IEnvelope> projected;
    RETURN_IF_FAILED(GEOUTIL_ProjectExtent(extent, reference.get(), projected.out()));
    value.take(projected.get());
    GPFunctionBase::PackGPValue(value.value.get(), parameters, index);
    return giveExtent(*m_outputEnvironment, projected.get());
  };

  std::int32_t kind = 0;
  ComPtr<IEnvelope> extent;
  // A dataset counts as given once it is altered and filled. A kinded value must also hold an
  // actual extent, so one that only names a rule is derived.
  const bool isGiven = altered && isFilled(held.get()) && (!value.kinded || value.given());
  if (!isGiven) {
    if (m_analysisEnvironment) m_analysisEnvironment->GetExtent(&kind, extent.out());
  } else if (value.kinded || value.envelope) {
    extent = value.given();
  } else {
    m_rasterHelper->GetExtent(held.get(), nullptr, extent.out());
  }
  if (GEOUTIL_IsValidExtent(extent.get())) {
    if (isGiven) m_outputEnvironment->put_ExtentIsDerived(VARIANT_FALSE);
    return settle(extent.get()), S_OK;
  }

  // Reached also when the user's own extent is not valid: it no longer counts as altered, and the
  // search goes on.
  ClearParameterAltered(parameters, index);
  if (!value.kinded && !value.envelope) {
    const ParamRecord* const record = recordAt(index);
    const bool isKinded = record && record->dataTypeCLSID && *record->dataTypeCLSID == CLSID_GPExtent;
    // A dataset can't take an extent, so a new value of the type that the record declares takes
    // its place.
    value = ExtentValue(create<IGPValue>(isKinded ? CLSID_GPExtent : CLSID_GPEnvelope));
    if (!value.value) return E_FAIL;
  }
  ComPtr<IGPValue> dependency;
  if (GetSingleDependValue(index, parameters, dependency.out()) && query<IDEGeoDataset>(dependency))
    m_rasterHelper->GetExtent(dependency.get(), nullptr, extent.out());
  if (!GEOUTIL_IsValidExtent(extent.get())) m_outputEnvironment->GetExtent(&kind, extent.out());
  if (!GEOUTIL_IsValidExtent(extent.get())) {
    GPFunctionBase::PackGPValue(value.value.get(), parameters, index);
    return S_FALSE;
  }
  return settle(extent.get());
}

}  // namespace qiro
