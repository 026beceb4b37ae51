#include "framework/tools/clientrun.h"

#include "platform/geodatabase/dataelement.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Values that the server has made are offered, and so is the data behind them.
void take(ClientWords& words, IGPValue* value) {
  const auto takePart = [&](const ValuePart& part) -> ComPtr<IGPValue> {
    take(words, part.value.get());
    return nullptr;
  };
  if (!value || changeMembers(value, takePart)) return;
  const String text = textOf(value);
  const bool isData = query<IDataElement>(value) || query<IGPLayer>(value) || query<IGPTableView>(value);
  if (isForeign(value)) return query<IDataElement>(value) ? words.closeFile(text) : words.add(text);
  if (isData || query<IGPString>(value)) words.offer(text);
  changeParts(value, takePart);
}

std::shared_ptr<ClientWords> wordsIn(IGPTool* tool, IArray* parameters, IGPEnvironmentManager* settings) {
  auto words = std::make_shared<ClientWords>();
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!parameter || isOutput(parameter.get())) continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    take(*words, value.get());
  }
  if (words->isEmpty()) return nullptr;
  const String path = told(told(tool, &IGPTool::get_Toolbox), &IGPToolbox::get_PathName);
  if (!path.IsEmpty()) words->offer(FileSystemPath(path).GetPath());
  if (const auto* const folders = sharedFolders().get())
    for (const String& folder : *folders) words->offer(folder);
  if (!settings) return words;
  for (const wchar_t* const place :
       {GPEnvConstants::c_scratchWorkspace, GPEnvConstants::c_scratchFolder, GPEnvConstants::c_scratchGDB})
    words->offer(GPFunctionBase::GetStringEnv(settings, place));
  words->addOwn(GPFunctionBase::GetCurrentWorkspace(settings));
  return words;
}

}  // namespace

ClientRun::ClientRun(IGPTool* tool, IArray* parameters, IGPEnvironmentManager* settings)
    : parameters_(parameters) {
  if (!ClientWords::current()) words_ = wordsIn(tool, parameters, settings);
  if (words_) part_.emplace(words_);
}

void ClientRun::succeeded() {
  ClientWords* const words = ClientWords::current();
  if (!words) return;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters_)) {
    ComPtr<IGPValue> value;
    if (!parameter || !isOutput(parameter.get())) continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    for (const ValuePart& part : membersOf(value.get()))
      if (query<IDataElement>(part.value)) words->offer(textOf(part.value.get()));
  }
}

}  // namespace qiro
