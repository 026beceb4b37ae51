// A model: variables, and processes that run one after the other. A parameter of a process holds a value, or
// one of the variables: what one process makes, others take by sharing the variable.
#pragma once

#include <functional>
#include <map>
#include <mutex>
#include <span>
#include <vector>

#include "platform/com/object.h"
#include "platform/gp/tooledit.h"
#include "platform/text/string.h"
#include "qiro/values/gpvariablebase.h"

namespace qiro {

class ModelRun;

class ToolModel final : public Object<IToolModel, IToolModelEdit> {
 public:
  ToolModel();
  // To run it, with processes and variables of its own, which share each other as before. Their values know of layers what
  // a stored model does, so that it means the same wherever it runs: a layer that was removed is no longer meant.
  ToolModel(const ToolModel& other);

  HRESULT get_Processes(IEnumMdProcess** processes) override;
  HRESULT get_Variables(IEnumGPVariable** variables) override;
  HRESULT get_VariableManager(IGPVariableManager** manager) override;
  HRESULT GetVariable(const wchar_t* name, IGPVariable** variable) override;
  HRESULT AddVariable(IGPVariable* variable) override;
  HRESULT AddProcess(IMdProcess* process) override;

  void save(IStream* stream) const;
  void load(IStream* stream);

  // Process by process, until one fails. The variables keep what was made: run a copy.
  HRESULT run(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
              IGPMessages* messages);

 private:
  struct Named {
    ComPtr<IGPVariable> variable;
    ComPtr<IGPEnvironment> setting;
  };

  HRESULT runSteps(ModelRun& run, ITrackCancel* cancel, IGPEnvironmentManager& settings,
                   IGPMessages* messages);
  ComPtr<IGPVariable> variableOf(IGPParameter& parameter);  // of the model
  ComPtr<IGPValue> valueFor(IGPParameter& parameter);       // what that has by now

  void saveNames(IStream* stream) const;
  void loadNames(IStream* stream);
  void forEachPart(const std::function<void(const ComPtr<IGPValue>&)>& visit) const;
  ComPtr<IGPVariable> find(const wchar_t* name);
  void enter(const ComPtr<IGPVariable>& variable);
  void followNames();                                // variables may be renamed at any time
  ComPtr<IGPVariable> ownOf(IGPVariable* variable);  // takes over what it does not know

  std::vector<ComPtr<IGPVariable>> variables_;
  std::vector<ComPtr<IMdProcess>> processes_;
  ComPtr<IGPEnvironmentManager> settings_;  // the variables are among them, as "%name%" in texts
  std::map<String, Named, LessNoCase> byName_;
  std::uint64_t renamed_ = GPVariableBase::countRenamed();  // when the names were looked at
  std::mutex following_;
};

// A tool that runs one. Several threads may do so at once, and each has a copy.
class ToolOfModel {
 public:
  virtual ComPtr<ToolModel> copyForRun() = 0;

 protected:
  ~ToolOfModel() = default;
};

// Visits the steps of a model from the last to the first, each before those of the model that it runs, and each model once.
// `behind`: how many steps of the outermost one come after it.
void forEachStep(std::span<const ComPtr<IMdProcess>> steps,
                 const std::function<void(const ComPtr<IMdProcess>& step, std::size_t behind)>& visit);

// Visits the values of a step's inputs, or of its outputs.
void forEachValue(IArray* parameters, bool areOutputs,
                  const std::function<void(IGPParameter& parameter, const ComPtr<IGPValue>& value)>& visit);

}  // namespace qiro
