// Starting and stopping the topology engine, its graphs, and the words for what it answers.
#include <cstring>

#include "platform/com/createinstance.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "qiro/overlay/overlaybase.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/support/library.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Code 0 is what counts as success throughout, whatever the kind.
constexpr TE_Status kSuccess{1, 0};
constexpr std::int32_t kLeastMemory = 10, kMostMemory = 4000;
constexpr std::int32_t kTooLarge = 629, kTooSmall = 630;

constexpr HRESULT kEngineError = detail::code(0x80040559);
constexpr GUID kEngineErrorSource = "{C08348E2-5AC1-4D88-A2D0-B675317BB6CD}"_guid;
constexpr int kGeneralText = 4409;

// Ranges of codes with texts of their own: the id is the code and an offset.
int textOf(TE_Status status) {
  // The offset falls by one behind each code that is left out, which keeps the ids of kind 3 in
  // one run: 137 gives 4299, 139 gives 4300 and 249 gives 4408. A code in a gap, such as 138, gets
  // the general text.
  constexpr struct {
    std::int32_t kind, first, last;
    int offset;
  } ranges[] = {{2, 1, 162, 4000},   {2, 292, 292, 3710}, {3, 1, 137, 4162},
                {3, 139, 140, 4161}, {3, 142, 163, 4160}, {3, 165, 249, 4159}};
  for (const auto& range : ranges) {
    if (status.kind == range.kind && status.code >= range.first && status.code <= range.last)
      return status.code + range.offset;
  }
  return kGeneralText;
}

}  // namespace

// The engine has to run before a context can be opened. If the context fails, the engine is
// stopped again, so that a failure leaves nothing running.
TE_Status OverlayBase::StartEngine() {
  if (const TE_Status started = TE_Engine_Start(); started.code) return started;
  const TE_Status opened = TE_Context_Open(&m_context);
  if (opened.code) {
    TE_Engine_Stop();
    return opened;
  }
  // Set before the limits are applied, because applyMemoryLimits does nothing without it. Limits
  // given before the start take effect here.
  m_engineStarted = true;
  applyMemoryLimits();
  return opened;
}

// Takes down in reverse order. If the context does not close, the engine and the flag stay as they
// are and the call can be repeated.
TE_Status OverlayBase::StopEngine() {
  if (const TE_Status closed = TE_Context_Close(m_context); closed.code) return closed;
  m_context = nullptr;
  m_engineStarted = false;
  return TE_Engine_Stop();
}

// A size of -1 leaves the engine's own setting alone.
void OverlayBase::applyMemoryLimits() const {
  if (!m_engineStarted) return;
  if (m_overlayAllocSize != -1) TE_Context_Set_OverlayAllocSize(m_context, m_overlayAllocSize);
  if (m_physicalAllocSize != -1) TE_Context_Set_OverlayPhysicalAllocSize(m_context, m_physicalAllocSize);
}

void OverlayBase::SetMemoryLimits(std::int32_t overlayAllocSize, std::int32_t physicalAllocSize) {
  const auto limited = [](std::int32_t size) {
    // 5 becomes 10 and 5000 becomes 4000, while -1 passes unchanged as "not set".
    return size == -1 ? size : std::clamp(size, kLeastMemory, kMostMemory);
  };
  m_overlayAllocSize = limited(overlayAllocSize);
  m_physicalAllocSize = limited(physicalAllocSize);
  // Only a changed physical size is reported: 5 as too small, 5000 as too large.
  if (m_messages && m_physicalAllocSize != physicalAllocSize) {
    GPFunctionBase::AddMessageArgs(qiroGPMessageTypeWarning,
                                   physicalAllocSize < kLeastMemory ? kTooSmall : kTooLarge, m_messages.get(),
                                   GPEnvConstants::c_tilingThreshold, m_physicalAllocSize);
  }
  // Before the engine runs this does nothing, and StartEngine makes up for it.
  applyMemoryLimits();
}

// `keys` and `values` run in parallel and must both hold `count` entries.
void OverlayBase::SetAreaLengthLookup(std::int32_t count, const std::int32_t* keys, const double* values) {
  for (std::int32_t i = 0; i < count; ++i) m_areaLengthLookup.SetAt(keys[i], values[i]);
}

// Only makes the names and registers them; the engine hears of the graph in OpenGraph. A counter
// at 7 gives "DN7" and "GN7" and moves on to 8. `graphs` keeps a bare pointer to this object, so
// DeleteGraph has to take it out before the object goes.
TE_Status OverlayBase::CreateGraph(Graphs& graphs, std::int32_t& counter) {
  const std::string number = std::to_string(counter++);
  const auto name = [&](char* field, const char* prefix) {
    const std::string text = prefix + number;
    // The extra byte is the closing zero.
    std::memcpy(field, text.c_str(), text.size() + 1);
  };
  name(m_graphName.data, "DN");
  name(m_graphName.graph, "GN");
  graphs.SetAt(fromUtf8(m_graphName.graph).c_str(), this);
  return kSuccess;
}

TE_Status OverlayBase::OpenGraph() {
  const TE_Status opened = TE_Graph_Open(m_context, m_graphName, &m_graph);
  // A graph that does not open takes the context and the engine down with it, so StartEngine is
  // needed before another try. If the context does not close either, the state stays as it was.
  if (opened.code && TE_Context_Close(m_context).code == 0) {
    m_context = nullptr;
    m_engineStarted = false;
    TE_Engine_Stop();
  }
  return opened;
}

TE_Status OverlayBase::DeleteGraph(Graphs& graphs) {
  graphs.RemoveKey(fromUtf8(m_graphName.graph).c_str());
  // Clearing the member first keeps a second call from closing the graph again; that call simply
  // succeeds.
  TE_Graph* const graph = std::exchange(m_graph, nullptr);
  return graph ? TE_Graph_Close(graph) : kSuccess;
}

void OverlayBase::PopulateParams(double tolerance, TE_GraphParams* params) {
  params->name = m_graphName;
  params->extent = {m_xMin, m_yMin, m_xMax, m_yMax};
  params->tolerance = tolerance == -1.0 ? m_fuzzyTol : 0.0;
  params->weight = -1.0;
  params->rules = 0;
  params->ranks = 32;
  QeshCoordRefGetXY(m_coordRef.get(), &params->xOrigin, &params->yOrigin, &params->xyUnits);
  QeshCoordRefGetM(m_coordRef.get(), &params->mOrigin, &params->mUnits);
  QeshCoordRefGetZ(m_coordRef.get(), &params->zOrigin, &params->zUnits);
}

// Turns a status into an error with text for the caller. Without a recorder the code goes back
// alone.
HRESULT OverlayBase::GenerateError(TE_Status status) {
  if (status.code == 0) return S_OK;
  const auto recorder = create<IErrorRecorder>(CLSID_ErrorRecorder);
  if (!recorder) return kEngineError;
  recorder->Clear();
  return recorder->Report(kEngineError, &kEngineErrorSource, BString(textOf(status), resourceModule()));
}

}  // namespace qiro
