// The scripting object's life and its framework objects.
#include <map>
#include <mutex>
#include <thread>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/os/pipe.h"
#include "platform/os/process.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/utilities/storedpaths.h"

namespace qiro {
namespace {

struct ScriptObject final : GpScriptBase {};

// By the threads that made them: scripts in several threads have settings and messages of their own. A
// process that works for a host has one pipe, and so one object for all threads, under no thread's id.
struct Scripts {
  std::recursive_mutex mutex;
  std::map<std::thread::id, GpScriptBase*> all;
};
Scripts& scripts() {
  static auto& instance = *new Scripts;  // outlives objects that are released at the very end
  return instance;
}

}  // namespace

ComPtr<GpScriptBase> GpScriptBase::GetGpScriptBase() {
  const std::lock_guard lock(scripts().mutex);
  for (const std::thread::id thread : {std::thread::id(), std::this_thread::get_id()}) {
    if (const auto known = scripts().all.find(thread); known != scripts().all.end())
      return ComPtr<GpScriptBase>(known->second);
  }
  const ComPtr<ScriptObject> made = make<ScriptObject>();
  made->CheckInternals();
  const bool hasPipe = made->m_pipe != INVALID_HANDLE_VALUE;
  scripts().all[hasPipe ? std::thread::id() : std::this_thread::get_id()] = made.get();
  return ComPtr<GpScriptBase>(made.get());
}

GpScriptBase::GpScriptBase()
    : m_geoProcessorFactory(create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)),
      m_utilities(create<IGPUtilities>(CLSID_GPUtilities)) {
  if (m_geoProcessorFactory)
    m_ownsGeoProcessor = m_geoProcessorFactory->GetGeoprocessor(m_geoProcessor.out()) == S_FALSE;
  CheckInternals();
  std::wstring name, operations;
  if (readEnvironment("GP_PIPE_NAME", name)) m_pipe = openPipe(name);
  m_proxyOperations =
      readEnvironment("GP_PROXY_OPS", operations) && String(operations).CompareNoCase(L"TRUE") == 0;
  if (m_pipe != INVALID_HANDLE_VALUE) m_messageChannel = std::make_unique<PipeChannel>(m_pipe);
  if (m_proxyOperations) m_operations = m_messageChannel.get();
  ResetGeoProcessorOPs(nullptr);
}

GpScriptBase::~GpScriptBase() {
  ResetInternals();
  if (m_pipe != INVALID_HANDLE_VALUE) CloseHandle(m_pipe);
  if (m_geoProcessor) {
    m_geoProcessor->CleanUp();
    if (m_ownsGeoProcessor) m_geoProcessor->Shutdown();
  }
  m_environmentManager.reset();
  m_geoProcessor.reset();
  if (m_ownsGeoProcessor && m_geoProcessorFactory) m_geoProcessorFactory->Shutdown();
  const std::lock_guard lock(scripts().mutex);
  std::erase_if(scripts().all, [this](const auto& entry) { return entry.second == this; });
}

void GpScriptBase::CheckInternals() {
  if (m_geoProcessor) m_geoProcessor->put_Scripting(VARIANT_TRUE);
}

void GpScriptBase::ResetInternals() {
  ResetProgressor();
  if (!m_geoProcessor) return;
  m_geoProcessor->put_Scripting(VARIANT_FALSE);
  m_geoProcessor->put_WithinDispatchApplication(VARIANT_FALSE);
}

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
  return updateWorkspace();
}

HRESULT GpScriptBase::RunASync(bool run, bool* previous) {
  if (previous) *previous = m_runAsync;
  VARIANT_BOOL can = VARIANT_FALSE;
  const auto execution = run ? query<IGeoprocessorExecution>(m_geoProcessor) : nullptr;
  if (execution) execution->get_CanRunAsync(&can);
  m_runAsync = can == VARIANT_TRUE;
  return S_OK;
}

}  // namespace qiro
