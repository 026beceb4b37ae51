// The scripting object's life and its framework objects.
#include <map>
#include <mutex>

#include "platform/com/createinstance.h"
#include "platform/os/process.h"
#include "platform/os/workingthread.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/utilities/storedpaths.h"

namespace qiro {
namespace {

struct ScriptObject final : GpScriptBase {};

// By the threads that made them: scripts in several threads have settings, messages and pipes of their own.
struct Scripts {
  // Recursive because GetGpScriptBase makes an object while it holds the lock and the destructor
  // locks as well: a release on the same thread in between would otherwise block for good.
  std::recursive_mutex mutex;
  // The pointers are not owned. An object takes its own entry out when it is destroyed.
  std::map<ThreadNumber, GpScriptBase*> all;
};
Scripts& scripts() {
  static auto& instance = *new Scripts;  // outlives objects that are released at the very end
  return instance;
}

}  // namespace

ComPtr<GpScriptBase> GpScriptBase::GetGpScriptBase() {
  const std::lock_guard lock(scripts().mutex);
  if (const auto known = scripts().all.find(workingThread()); known != scripts().all.end())
    return ComPtr<GpScriptBase>(known->second);
  const ComPtr<ScriptObject> made = make<ScriptObject>();
  made->CheckInternals();
  scripts().all[workingThread()] = made.get();
  return ComPtr<GpScriptBase>(made.get());
}

GpScriptBase::GpScriptBase()
    : m_geoProcessorFactory(create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)),
      m_utilities(create<IGPUtilities>(CLSID_GPUtilities)) {
  // S_FALSE is taken to mean that the processor is this object's own, which makes the destructor
  // shut it down.
  if (m_geoProcessorFactory)
    m_ownsGeoProcessor = m_geoProcessorFactory->GetGeoprocessor(m_geoProcessor.out()) == S_FALSE;
  CheckInternals();
  std::wstring name, operations;
  if (readEnvironment("GP_PIPE_NAME", name)) m_messageChannel = std::make_unique<PipeChannel>(name);
  // A pipe that did not open is dropped, so that later tests for null are enough.
  if (m_messageChannel && !m_messageChannel->isOpen()) m_messageChannel.reset();
  m_proxyOperations =
      readEnvironment("GP_PROXY_OPS", operations) && String(operations).CompareNoCase(L"TRUE") == 0;
  // Borrowed from m_messageChannel, so it must not be used after the channel is gone.
  if (m_proxyOperations) m_operations = m_messageChannel.get();
  // Has to follow the creation of processor and utilities, as it reads from both.
  ResetGeoProcessorOPs(nullptr);
}

// The order matters: the processor's flags are reset while it is still held, the settings go
// before it, and the factory is shut down last. A processor that is not owned is cleaned up but
// keeps running.
GpScriptBase::~GpScriptBase() {
  ResetInternals();
  if (m_geoProcessor) {
    m_geoProcessor->CleanUp();
    if (m_ownsGeoProcessor) m_geoProcessor->Shutdown();
  }
  m_environmentManager.reset();
  m_geoProcessor.reset();
  if (m_ownsGeoProcessor && m_geoProcessorFactory) m_geoProcessorFactory->Shutdown();
  const std::lock_guard lock(scripts().mutex);
  // Searched by object, not by thread, since the last release may come from a thread other than
  // the one that made it.
  std::erase_if(scripts().all, [this](const auto& entry) { return entry.second == this; });
}

void GpScriptBase::CheckInternals() {
  if (m_geoProcessor) m_geoProcessor->put_Scripting(VARIANT_TRUE);
}

void GpScriptBase::ResetInternals() {
  if (!m_messageChannel || !m_messageChannel->isOfParent()) ResetProgressor();
  if (!m_geoProcessor) return;
  m_geoProcessor->put_Scripting(VARIANT_FALSE);
  m_geoProcessor->put_WithinDispatchApplication(VARIANT_FALSE);
}

// A given manager is used as it is. With null a new one is made whose parent is the processor's,
// so that settings changed here stay apart from it.
HRESULT GpScriptBase::ResetGeoProcessorOPs(IGPEnvironmentManager* environments) {
  if (environments) {
    m_environmentManager = environments;
  } else {
    ComPtr<IGPEnvironmentManager> parent;
    m_environmentManager = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
    if (m_geoProcessor) m_geoProcessor->get_EnvironmentManager(parent.out());
    if (m_environmentManager) m_environmentManager->putref_Parent(parent.get());
  }
  GeoprocessingUtil::UpdateCurrentWorkspace(m_environmentManager.get(), m_utilities.get());
  return S_OK;
}

HRESULT GpScriptBase::ResetEnvironments() {
  RETURN_IF_FAILED(ResetGeoProcessorOPs(nullptr));
  return ShareWorkspace();
}

// A plain swap: calling it again with the same argument puts everything back.
void GpScriptBase::Exchange(OfThread& other) {
  std::swap(m_environmentManager, other.settings);
  std::swap(m_returnMessages, other.messages);
  std::swap(m_lastErrorKind, other.lastErrorKind);
  std::swap(m_lastErrorText, other.lastErrorText);
}

// Asking for it is not enough: the processor must offer IGeoprocessorExecution and agree.
// Otherwise it stays off and the call still succeeds; previous lets a caller restore the earlier
// state.
HRESULT GpScriptBase::RunASync(bool run, bool* previous) {
  if (previous) *previous = m_runAsync;
  VARIANT_BOOL can = VARIANT_FALSE;
  const auto execution = run ? query<IGeoprocessorExecution>(m_geoProcessor) : nullptr;
  if (execution) execution->get_CanRunAsync(&can);
  m_runAsync = can == VARIANT_TRUE;
  return S_OK;
}

}  // namespace qiro
