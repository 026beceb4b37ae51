// Goes through all that a tool names, and changes it where it stands: defaults and choices of its parameters, the values,
// variables and settings of its model, and what its task keeps for a user. Scripts are texts, and left to others.
//
//   class Moved : public ToolWalk {
//     void changeValue(IGPValue* value) override { … }
//   };
//   Moved().changeTool(*tool);   // who has it changed stores it
#pragma once

#include "platform/carto/layer.h"
#include "platform/gp/result.h"
#include "platform/gp/tooledit.h"
#include "platform/text/string.h"

namespace qiro::consolidation {

class ToolWalk {
 public:
  void changeTool(IGPTool& tool);
  void changeProcess(IMdProcess& process);

 protected:
  ToolWalk() = default;
  ~ToolWalk() = default;

  virtual void changeValue(IGPValue* value) = 0;  // which may be null
  // A layer file that shows how outputs are drawn.
  virtual String changedFile(const String& file) { return file; }
  // Which a task keeps to draw a value.
  virtual void changeLayer(ILayer&) {}
  // One that a process runs.
  virtual void meetTool(const ComPtr<IGPTool>&) {}

 private:
  void changeDefaults(IGPTool& tool);
  void changeModel(IGPModelTool& tool);
  void changeTask(IGPTask& task);
  void changeUsersPart(IGPTask& task, const wchar_t* parameter);
  void changeParameter(IGPParameter& parameter);
  void changeChoices(IGPDomain* domain);
  void changeSettings(IGPEnvironmentManager* settings);
  template <class Reader, class Writer>
  void changeSymbology(Reader& reader, Writer& writer);
};

}  // namespace qiro::consolidation
