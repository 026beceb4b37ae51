// What stands around the run of a raster tool.
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/losses.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/lossesonmap.h"
#include "platform/text/told.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/raster/statusevents.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/raster/environmentvalues.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

enum : std::int32_t { kInvalidParameters = 581, kReportedProblem = 10367 };
// The operator finished, and has something to say.
constexpr HRESULT kFinishedWithProblem = 266406;

// The counterpart of TakeTracker in PrepareExecute; FinishExecute calls it on every way out.
void letTrackerGo() {
  if (const auto progress = create<IRasterProgress>(CLSID_RasterProgress)) progress->LetTrackerGo();
}

// What the operator left behind becomes a message; true for an error.
bool reportState(IRasterErrorState& state, IGPErrorService& errors, IGPMessages* messages) {
  std::int32_t type = kNoRasterMessage, code = 0;
  BString first, second;
  if (FAILED(state.GetState(&type, &code, first.out(), second.out())) || type == kNoRasterMessage)
    return false;
  const auto kind = static_cast<qiroGPMessageType>(type);
  // The number of inserts chooses the call. A filled second text takes both along, even if the
  // first is empty; with neither the code stands alone.
  if (!second.IsEmpty()) {
    errors.AddWithInserts(kind, code, first, second, messages);
  } else if (!first.IsEmpty()) {
    errors.AddWithInsert(kind, code, first, messages);
  } else {
    errors.AddByCode(kind, code, messages);
  }
  // Emptied after it has been told, so that the same state cannot be reported twice.
  state.PutState(kNoRasterMessage, 0, L"", L"");
  return type == qiroGPMessageTypeError;
}

// Whoever has reported an error answers E_FAIL, which adds nothing to it, unless a sentence is pending.
bool isReported(HRESULT hr, IGPMessages* messages) {
  std::int32_t severity = 0;
  ComPtr<IErrorInfo> pending;
  // GetErrorInfo takes the pending error away from the thread. It is put back at once, because
  // this is only a look and whoever reports later still needs it.
  GetErrorInfo(0, pending.out());
  SetErrorInfo(0, pending.get());
  if (messages) messages->get_MaxSeverity(&severity);
  // A severity above 1 is an error, as in ChainErrors. E_FAIL with severity 2 and nothing pending
  // is reported; with severity 1, or with another failure code, it is not.
  return hr == E_FAIL && severity > 1 && !pending;
}

// An input on the map of the output: what has no place there, and what takes more room than anybody expects.
void tellOnMap(IUnknown* input, IEnvelope* given, IRasterSupport& helper, const raster::CellGrid& wanted,
               const CoordinateSystem& map) {
  double size = 0;
  ComPtr<IEnvelope> extent;
  // Without a valid extent and a cell size nothing can be compared. The negated test also turns
  // away a size that is not a number.
  if (FAILED(helper.GetExtent(input, nullptr, extent.out())) || !GEOUTIL_IsValidExtent(extent.get()) ||
      FAILED(helper.GetCellSize(input, nullptr, &size)) || !(size > 0))
    return;
  const auto reference = told(extent, &IGeometry::get_SpatialReference);
  const auto own = coordinateSystemOf(reference.get());
  const WKSEnvelope all = envelopeOf(extent.get());
  // What is left out is measured on the whole input, growth only on the part inside the given
  // area. An input that merely reaches beyond that area is therefore not blamed for cells nobody
  // asked for.
  raster::tellLeftOut(raster::CellGrid::ofSize(all, size, size), own.get(), wanted, &map);
  const WKSEnvelope part = given ? extentOver(given, reference.get(), all) : all;
  if (!part.IsEmpty()) raster::tellGrown(raster::CellGrid::ofSize(part, size, size), own.get(), wanted, &map);
}

void tellOnMap(IArray* inputs, IGPEnvironmentManager* environments, IRasterSupport& helper,
               IRasterAnalysisEnvironment* environment, IDataElement* output) {
  const auto wanted = cellsOfEnvironment(environment);
  const auto map = coordinateSystemOf(referenceOf(environment).get());
  // Without the cells and the coordinate system of the output there is no map to compare with, and
  // nothing is told.
  if (!wanted || !map) return;
  const auto given = GPFunctionBase::GetAOI(environments, nullptr);
  const Losses losses(GPCatalogPath(pathOf(output)).GetFile().str());
  const KeptError quiet;
  // The result for an input is dropped. These are hints, and an input that cannot be measured must
  // not stop the tool.
  for (const auto& input : elementsOf<IUnknown>(inputs))
    answer([&] { tellOnMap(input.get(), given.get(), helper, *wanted, *map); });
}

}  // namespace

// Starts a run: the tracker and the messages are held from here until FinishExecute lets them go.
// A run that is already cancelled answers E_ABORT at once.
HRESULT GPRasterFuncBase::DialogStartup(ITrackCancel* trackCancel, IGPMessages* messages) {
  m_trackCancel = trackCancel;
  m_messages = messages;
  m_statusBroadcaster.reset();
  m_statusBroadcaster = make<BroadcastRasterStatusEvent>(trackCancel);
  return CheckTrackCancel();
}

// A tracker that does not answer S_OK counts as cancelled, just like one that says stop. Without a
// tracker nothing can be cancelled.
HRESULT GPRasterFuncBase::CheckTrackCancel() {
  VARIANT_BOOL goOn = VARIANT_TRUE;
  return m_trackCancel && (m_trackCancel->Continue(&goOn) != S_OK || !goOn) ? E_ABORT : S_OK;
}
// The text is not used; the call only serves as another chance to notice a cancel.
HRESULT GPRasterFuncBase::PrintMessage(const wchar_t*) { return CheckTrackCancel(); }

HRESULT GPRasterFuncBase::ValidateFromExecute(IArray* parameters, IGPEnvironmentManager* environments,
                                              IGPMessages* messages) {
  ComPtr<IGPMessages> found;
  m_paramValues = create<IArray>(CLSID_Array);
  // ExistenceTest reads this flag. While it is set, the place of an output is tested, lists of
  // rasters are opened and a derived input must already exist.
  m_validatingFromExecute = 1;
  const HRESULT hr = answer([&] { return Validate(parameters, VARIANT_FALSE, environments, found.out()); });
  // Reset before the result is looked at, so a failed validation does not leave later ones in the
  // stricter mode.
  m_validatingFromExecute = 0;
  RETURN_IF_FAILED(hr);
  if (ChainErrors(found.get(), messages) == S_OK) return S_OK;
  SetErrorInfo(0, nullptr);  // the messages say it all
  return E_FAIL;
}

// Severity 0 passes silently. Above 1 the whole validation goes to the caller and the answer is
// S_FALSE, which ValidateFromExecute turns into E_FAIL. At 1 only the warning about the z factor
// is carried over.
HRESULT GPRasterFuncBase::ChainErrors(IGPMessages* validation, IGPMessages* messages) {
  std::int32_t severity = 0;
  if (!validation || FAILED(validation->get_MaxSeverity(&severity)) || severity == 0) return S_OK;
  if (severity > 1) {
    AddError(E_FAIL, kInvalidParameters, String(), validation);
    if (messages) messages->AddMessages(validation);
    return S_FALSE;
  }
  // Message i is taken as that of parameter i, so the validation must hold its messages in the
  // order of the parameters. Only the first parameter with this name is looked at.
  for (std::int32_t i = 0; i < m_paramCount; ++i) {
    if (String(m_paramRecords[i].name).CompareNoCase(L"z_factor") != 0) continue;
    ComPtr<IGPMessage> message;
    VARIANT_BOOL warns = VARIANT_FALSE;
    if (SUCCEEDED(validation->get_Message(i, message.out())) && message) message->IsWarning(&warns);
    if (warns) ReportNoZunitsWarning(&m_paramRecords[i], messages);
    break;
  }
  return S_OK;
}

// Completes the environment, hands it to the operator and clears the error state, with a look for
// a cancel before and after. FinishExecute undoes what is set up here.
HRESULT GPRasterFuncBase::PrepareExecute(IRasterAnalysisPrivate* rasterOp) {
  RETURN_IF_FAILED(CheckTrackCancel());
  if (const auto datasets = query<IAnalysisEnvironmentExtended>(m_analysisEnvironment)) {
    ComPtr<IDEGeoDataset> snapRaster, mask;
    ComPtr<IGeoDataset> opened;
    datasets->get_SnapRasterElement(snapRaster.out());
    datasets->get_MaskElement(mask.out());
    // A snap raster that cannot be opened is passed over, but a mask that cannot be opened ends
    // the run, since without it cells would be computed that were to be left out.
    if (snapRaster && SUCCEEDED(m_rasterHelper->OpenGeoDataset(snapRaster.get(), opened.out())))
      datasets->putref_SnapRaster(opened.get());
    if (mask) {
      RETURN_IF_FAILED(m_rasterHelper->OpenGeoDataset(mask.get(), opened.out()));
      RETURN_IF_FAILED(datasets->putref_Mask(opened.get()));
    }
  }
  if (rasterOp && m_analysisEnvironment)
    RETURN_IF_FAILED(rasterOp->putref_AnalysisEnvironment(m_analysisEnvironment.get()));
  // Only operators with this interface can be told the pixel types and the number of bands; others
  // run without.
  if (const auto told = query<IRasterOpBaseSPS>(rasterOp)) {
    SendOutputPixelTypesToOp(told.get());
    SendOutputBandCountToOp(told.get());
  }
  if (const auto progress = create<IRasterProgress>(CLSID_RasterProgress))
    progress->TakeTracker(m_trackCancel.get());
  std::int32_t first = -1;
  ComPtr<IArray> inputs;
  GetOutputParamIndex(0, first);
  CollectionInputGeos(m_paramValues.get(), -1, inputs.out(), false);
  tellOnMap(inputs.get(), m_envManager.get(), *m_rasterHelper, m_outputEnvironment.get(),
            elementAt<IDataElement>(m_paramValues.get(), first).get());
  if (!m_errorState) m_errorState = create<IRasterErrorState>(CLSID_RasterErrorState);
  // Whatever an earlier operator left is wiped out, or FinishExecute would report it as the
  // outcome of this run.
  if (m_errorState) m_errorState->PutState(kNoRasterMessage, 0, L"", L"");
  return CheckTrackCancel();
}

// Cleans up after success and failure alike and settles the final result. Reporting has to come
// before m_messages is dropped, and the cancel has to be asked for while the tracker is still
// there.
HRESULT GPRasterFuncBase::FinishExecute(HRESULT hr) {
  const auto errors = create<IGPErrorService>(CLSID_GPErrorService);
  // Taken out of the member, so the next run starts with a state of its own.
  const ComPtr<IRasterErrorState> state = std::exchange(m_errorState, nullptr);
  const bool isStopped = CheckTrackCancel() != S_OK;
  bool isExplained = false;
  m_analysisEnvironment.reset();
  m_paramValues.reset();
  deleteConvertedInputs();
  letTrackerGo();
  m_statusBroadcaster.reset();
  if (errors && state) isExplained = reportState(*state, *errors, m_messages);
  // An error that the operator left outweighs its success: S_OK becomes E_FAIL. As it has been
  // explained already, no second message follows.
  if (isExplained && SUCCEEDED(hr)) hr = E_FAIL;
  // 266406 is positive and thus a success code. An error from the line above has replaced it by
  // now, so the warning appears only when nothing worse was told.
  if (errors && hr == kFinishedWithProblem)
    errors->AddByCode(qiroGPMessageTypeWarning, kReportedProblem, m_messages);
  // A cancel changes only a success. A run that failed by itself keeps its own code.
  if (SUCCEEDED(hr) && isStopped) hr = E_ABORT;
  if (hr == E_ABORT) SetErrorInfo(0, nullptr);  // what broke off did not fail
  isExplained = isExplained || isReported(hr, m_messages);
  if (errors && FAILED(hr) && !isExplained) errors->ReportHResult(hr, m_messages, nullptr);
  m_messages = nullptr;
  m_trackCancel.reset();
  return hr;
}

namespace {

// The keyword of a parameter as a number; 1 while it cannot be read.
template <class Value>
HRESULT readKeyword(Value* value, const auto& readText, const auto& convert) {
  if (!value) return E_POINTER;
  BString keyword;
  *value = static_cast<Value>(1);
  // A parameter that cannot be read ends here, and the 1 from above stays in place.
  RETURN_IF_FAILED(readText(keyword.out()));
  return convert(keyword);
}

}  // namespace

HRESULT GPRasterFuncBase::GetResampleEnum(std::int32_t index, qiroGeoAnalysisResampleEnum* value) {
  // The lambda writes through value without a test of its own, because readKeyword has turned a
  // null pointer away before it calls either lambda.
  return readKeyword(
      value, [&](BSTR* text) { return GetBSTR(index, text); },
      [&](const BString& text) { return m_rasterHelper->GetResampling(text, value); });
}
HRESULT GPRasterFuncBase::GetMosaicEnum(std::int32_t index, rstMosaicOperatorType* value) {
  return readKeyword(
      value, [&](BSTR* text) { return GetBSTR(index, text); },
      [&](const BString& text) { return m_rasterHelper->GetMosaicOperator(text, value); });
}
HRESULT GPRasterFuncBase::GetTransformEnum(std::int32_t index, qiroGeoTransTypeEnum* value) {
  return readKeyword(
      value, [&](BSTR* text) { return GetBSTR(index, text); },
      [&](const BString& text) { return m_rasterHelper->GetTransformation(text, value); });
}

}  // namespace qiro
