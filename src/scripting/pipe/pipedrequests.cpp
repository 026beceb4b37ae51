// What the scripting object asks its host to do.
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "qiro/scripting/gpscriptbase.h"
#include "qiro/scripting/pipecalls.h"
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

HRESULT GpScriptBase::checkHost() const { return hasHost() ? m_operations->requireHost() : S_OK; }

// The tool comes back with what it made of its derived outputs, the settings that were no defaults, and with its
// messages. A host that could not read the request sends messages alone.
HRESULT GpScriptBase::askForTool(bool validateOnly, IGPTool* tool, IArray* parameters,
                                 IGPEnvironmentManager* environments, ComPtr<IGPMessages>& messages,
                                 ComPtr<IGPEnvironmentManager>* settingsOfRun) {
  const auto process = scripting::processOf(tool, parameters);
  if (!process) return E_FAIL;
  process->putref_EnvironmentManager(travellingSettings(environments).get());

  m_operations->clear();
  RETURN_IF_FAILED(m_operations->add(process.get()));
  m_operations->ask(validateOnly ? PipeOperation::validateTool : PipeOperation::runTool);
  if (!validateOnly) m_operations->awaitAnswer();
  const HRESULT hr = m_operations->readWord() == 1 ? S_OK : E_FAIL;
  RETURN_IF_FAILED(checkHost());
  RETURN_IF_FAILED(m_operations->readBlob());
  ComPtr<IUnknown> done;
  RETURN_IF_FAILED(m_operations->takeAny(done));
  const auto run = query<IMdProcess>(done);
  scripting::takeOutputs(run.get(), parameters, validateOnly);
  if (run && settingsOfRun) run->get_EnvironmentManager(settingsOfRun->out());
  messages = create<IGPMessages>(CLSID_GPMessages);
  if (!messages) return E_FAIL;
  RETURN_IF_FAILED(query<IPersistStream>(messages)->Load(m_operations->reply()));
  return hr;
}

}  // namespace qiro
