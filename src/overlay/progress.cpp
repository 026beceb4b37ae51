// What the user sees of an overlay: one message for each stage, and the tracker's progress bar. Tiles have
// their own; while they are worked off the messages of the single stages are left out.
#include "qiro/overlay/overlaybase.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

// Messages of the catalogue.
constexpr std::int32_t kReading = 86043, kCracking = 86016, kAssembling = 86005, kTiles = 86042,
                       kAssemblingTiles = 86006;
// Texts of the progress bar.
constexpr int kReadingText = 229, kDissolvingText = 237, kWritingText = 269, kStepText = 270,
              kTilesText = 2251, kAssemblingTilesText = 2253;

constexpr int kFirstStep = 1, kLastStep = 15;

String textOf(int id) { return String(id, resourceModule()); }

// The first one and every hundredth.
bool isShown(std::int32_t count) { return count == 1 || count % 100 == 0; }

void askToContinue(ITrackCancel* cancel) {
  VARIANT_BOOL goOn = VARIANT_TRUE;
  if (cancel) cancel->Continue(&goOn);
}

}  // namespace

// Without messages or an error service the post is dropped silently.
void OverlayBase::post(std::int32_t code, qiroGPMessageType type) {
  const auto service = m_messages ? query<IGPErrorService>(m_gpUtilities) : nullptr;
  if (service) service->AddByCode(type, code, m_messages.get());
}

// Expects m_stepProgressor to be set; the callers test for it. Also used to restart the bar for
// another stage with a new range and text.
void OverlayBase::setUpSteps(std::int32_t range, int textId) {
  m_stepProgressor->put_MinRange(0);
  m_stepProgressor->put_MaxRange(range);
  m_stepProgressor->put_StepValue(1);
  m_stepProgressor->put_Position(0);
  m_stepProgressor->put_Message(textOf(textId).c_str());
  m_stepProgressor->Show();
  askToContinue(m_trackCancel);
}

void OverlayBase::handBackSteps() {
  m_stepProgressor->Hide();
  if (m_trackCancel) m_trackCancel->putref_Progressor(m_stepProgressor.get());
}

HRESULT OverlayBase::StartReading() {
  if (m_messages && !m_readingReported && !m_tilingStarted && !m_assemblingTiles) {
    post(kReading);
    m_readingReported = true;
  }
  return S_OK;
}

HRESULT OverlayBase::StartCracking(int step, int steps) {
  // The first step opens the display of tiles and the last one counts a tile as finished. At level
  // 1 ProcessTile returns at once, and the messages for single stages below apply.
  if (step == kFirstStep || step == kLastStep) ProcessTile(step == kLastStep);
  if (m_tilingStarted || m_assemblingTiles) return S_OK;
  if (m_messages && !m_crackingReported) {
    post(kCracking);
    m_crackingReported = true;
  }
  if (m_progressor) {
    String text;
    text.FormatMessageW(kStepText, resourceModule(), step, steps);
    m_progressor->put_Message(text.c_str());
  }
  return S_OK;
}

HRESULT OverlayBase::StartAssembling() {
  if (!m_messages || m_assemblingReported || m_tilingStarted || m_assemblingTiles) return S_OK;
  post(kAssembling);
  m_assemblingReported = true;
  if (m_stepProgressor) {
    handBackSteps();
    // Let go after it was handed back, so the destructor does not do so again.
    m_stepProgressor.reset();
  }
  return S_OK;
}

// Feature counts are shown outside tiling alone: at 1, 100, 200 and so on.
void OverlayBase::ProcessInputFeatureCount() {
  if (m_tilingStarted || m_assemblingTiles || !m_progressor) return;
  // A step bar left over from an earlier stage would hide the count, so the tracker gets its
  // progressor back first.
  if (m_stepProgressor && !m_stepsStarted) {
    handBackSteps();
    askToContinue(m_trackCancel);
  }
  if (isShown(++m_inputFeatureCount))
    m_progressor->put_Message(String::formatted(textOf(kReadingText), m_inputFeatureCount).c_str());
}

void OverlayBase::ProcessOutputFeatureCount() {
  if (m_tilingStarted || m_assemblingTiles || !m_progressor) return;
  if (isShown(++m_outputFeatureCount))
    m_progressor->put_Message(String::formatted(textOf(kWritingText), m_outputFeatureCount).c_str());
}

// A given extent lifts level 1 to 2.
std::int32_t OverlayBase::GetTileLevel() { return m_currentLevel == 1 && m_extentGiven ? 2 : m_currentLevel; }

HRESULT OverlayBase::SetCurrentLevel(std::int32_t level) { return m_currentLevel = level, S_OK; }

HRESULT OverlayBase::ProcessTile(std::int32_t finished) {
  // Level 1 means no tiling, and once a later stage was reported the tiles are no longer shown.
  if (m_crackingReported || m_assemblingReported || m_assemblingTiles || m_currentLevel == 1) return S_OK;
  if (!std::exchange(m_tilingStarted, true)) {
    if (!m_stepProgressor) {
      m_stepProgressor = query<IStepProgressor>(m_progressor);
      if (m_stepProgressor) {
        // The tracker is left without a progressor while the step bar is driven from here;
        // handBackSteps gives it one again.
        if (m_trackCancel) m_trackCancel->putref_Progressor(nullptr);
        setUpSteps(100, kTilesText);
      }
    }
    post(kTiles);
  }
  if (finished != 1) return S_OK;
  // Four times as many tiles for each level: level 3 gives 1 << 4, so 16 tiles of 0.0625 each, and
  // the bar stands at 6 after the first.
  const std::int64_t tiles = std::int64_t{1} << 2 * (std::clamp(m_currentLevel, 1, 16) - 1);
  m_tileProgress += 1.0 / static_cast<double>(tiles);
  const auto position = static_cast<std::int32_t>(100 * m_tileProgress);
  if (m_stepProgressor) {
    m_stepProgressor->put_Position(position);
    m_stepProgressor->put_Message(textOf(kTilesText).c_str());
  }
  // The shares are powers of two, so their sum is exact and reaches 100 with the last tile.
  // Setting the flag makes further calls return at the top.
  if (position == 100) m_crackingReported = true;
  return S_OK;
}

HRESULT OverlayBase::ProcessPostTile(std::int32_t tile, std::int32_t tiles, std::int32_t done,
                                     std::int32_t work) {
  // True on the first call after the tiles, as m_assemblingTiles is set just below; the bar then
  // starts anew with 100 positions for each tile.
  if (m_tilingStarted && !m_assemblingTiles) {
    if (m_stepProgressor) {
      m_stepProgressor->Hide();
      askToContinue(m_trackCancel);
      setUpSteps(100 * tiles, kAssemblingTilesText);
    }
    post(kAssemblingTiles);
  }
  m_assemblingTiles = true;
  if (m_stepProgressor) {
    // A tile without work counts as complete. Tile 3 with 1 of 4 done stands at 200 + 25 = 225.
    const double part = work > 0 ? static_cast<double>(done) / work : 1;
    m_stepProgressor->put_Position((tile - 1) * 100 + static_cast<std::int32_t>(100 * part));
  }
  // The last piece of the last tile closes the display. m_tilingStarted stays set, so the messages
  // of single stages remain off.
  if (tile == tiles && done == work && !m_assemblingReported) {
    m_crackingReported = m_assemblingReported = true;
    m_assemblingTiles = false;
  }
  return S_OK;
}

// The first call sets up the bar. A completed of -1 leaves the position alone, and steps of -1
// ends the display.
HRESULT OverlayBase::ProcessStepsCompleted(int completed, int steps) {
  if (!std::exchange(m_stepsStarted, true)) {
    if (!m_stepProgressor) {
      m_stepProgressor = query<IStepProgressor>(m_progressor);
      if (m_trackCancel) m_trackCancel->putref_Progressor(nullptr);
    }
    if (m_stepProgressor) {
      m_stepProgressor->Hide();
      askToContinue(m_trackCancel);
      setUpSteps(steps, kDissolvingText);
    }
  }
  if (!m_stepProgressor) return S_OK;
  if (completed != -1) {
    m_stepProgressor->put_Position(completed);
    // The count of features has taken the place of the stage's text.
    if (std::exchange(m_inputFeatureCount, 0)) m_stepProgressor->put_Message(textOf(kDissolvingText).c_str());
  }
  if (steps == -1) {
    m_stepProgressor->put_Message(L"");
    m_stepProgressor->Hide();
    if (m_trackCancel) m_trackCancel->putref_Progressor(m_progressor.get());
    // Lets the next call set up the bar again for another run.
    m_stepsStarted = false;
  }
  return S_OK;
}

}  // namespace qiro
