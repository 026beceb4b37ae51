// What the scripting object asks its host to do.
#include "src/scripting/pipe/pipedrequests.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "qiro/support/gpenvconstants.h"
#include "src/scripting/tools/toolprocess.h"

namespace qiro {

// A message has no answer: a broken pipe shows here or not at all.
HRESULT GpScriptBase::sendMessage(IGPMessage* message) {
  const auto copy = create<IClone>(CLSID_GPMessage);
  if (!copy) return E_FAIL;
  RETURN_IF_FAILED(copy->Assign(query<IClone>(message).get()));
  m_messageChannel->clear();
  RETURN_IF_FAILED(query<IPersistStream>(copy)->Save(m_messageChannel->request(), false));
  return m_messageChannel->ask(PipeOperation::message) ? S_OK : E_FAIL;
}

HRESULT GpScriptBase::askForStatus(PipeOperation operation, std::uint32_t& status) {
  m_operations->ask(operation);
  status = m_operations->readStatus();
  RETURN_IF_FAILED(checkHost());
  return status == 1 ? S_OK : E_FAIL;
}

HRESULT GpScriptBase::checkHost() const {
  if (!hasHost() || m_operations->isOpen()) return S_OK;
  return reportError(E_FAIL, L"The host that works for this script is gone.");
}

// All settings that hold for a tool or for the script, in one manager: parents stay behind.
ComPtr<IGPEnvironmentManager> GpScriptBase::travellingSettings(IGPEnvironmentManager* environments) {
  const auto settings = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  if (settings) settings->putref_Parent(environments);
  if (const auto all = query<IGPEnvironmentManagerPrepare>(settings)) all->Prepare();
  return settings;
}

// The tool comes back with what it made of its derived outputs, and with its messages. A host that could not
// read the request sends messages alone.
HRESULT GpScriptBase::askForTool(bool validateOnly, IGPTool* tool, IArray* parameters,
                                 IGPEnvironmentManager* environments, ComPtr<IGPMessages>& messages) {
  const auto process = scripting::processOf(tool, parameters);
  if (!process) return E_FAIL;
  process->putref_EnvironmentManager(travellingSettings(environments).get());

  m_operations->clear();
  RETURN_IF_FAILED(m_operations->add(process.get()));
  m_operations->ask(validateOnly ? PipeOperation::validateTool : PipeOperation::runTool);
  const HRESULT hr = m_operations->readWord() == 1 ? S_OK : E_FAIL;
  RETURN_IF_FAILED(checkHost());
  RETURN_IF_FAILED(m_operations->readBlob());
  ComPtr<IUnknown> done;
  RETURN_IF_FAILED(LoadObject(done, m_operations->reply()));
  scripting::takeOutputs(query<IMdProcess>(done).get(), parameters, validateOnly);
  messages = create<IGPMessages>(CLSID_GPMessages);
  if (!messages) return E_FAIL;
  RETURN_IF_FAILED(query<IPersistStream>(messages)->Load(m_operations->reply()));
  return hr;
}

// The host looks names up in the workspace that it is told here. A password is nothing that it is told, so
// the script's own is kept.
HRESULT GpScriptBase::putPipedProperty(IGPEnvironment* environment, const VARIANT& value) {
  BString name;
  ComPtr<IGPEnvironment> password;
  ComPtr<IGPEnvironmentManager> updated, parent;
  RETURN_IF_FAILED(environment->get_Name(name.out()));
  RETURN_IF_FAILED(
      askForObject(PipeOperation::putEnvironment, updated, name.c_str(), value, m_environmentManager.get()));
  if (m_geoProcessor) m_geoProcessor->get_EnvironmentManager(parent.out());
  updated->putref_Parent(parent.get());
  RETURN_IF_FAILED(CheckProperty(GPEnvConstants::c_processingServerPassword, password.out()));
  RETURN_IF_FAILED(updated->AddEnvironment(cloneOf(password).get()));
  m_environmentManager = updated;
  return S_OK;
}

}  // namespace qiro
