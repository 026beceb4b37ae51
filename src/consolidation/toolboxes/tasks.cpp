/*
 * Points the tasks of a package at copies of what they name, and brings the data of tasks that
 * stay where they are. packTask packs the process first, puts it into the task and notes its
 * layers in run.tools.taskLayers; then a TaskParameter for each parameter of the packed process
 * treats what the task says of it. That object reads the task's answer when it is made, and packs
 * preset, choices and layer in this order, as choices are judged by the preset's former text.
 * packDataOf goes through presets and choices too, but puts nothing back into the task.
 */
#include "src/consolidation/toolboxes/tasks.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/gp/choices.h"
#include "platform/gp/domain.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/takeninhand.h"
#include "src/consolidation/toolboxes/processes.h"
#include "src/consolidation/toolboxes/resultparts.h"
#include "src/consolidation/toolboxes/sidefiles.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/consolidation/toolboxes/values.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// What the task says of one parameter of its process.
class TaskParameter {
 public:
  TaskParameter(PackageRun& run, IGPTask& task, const FieldTexts& texts, IGPParameter& ofProcess)
      : run_(run), task_(task), texts_(texts), ofProcess_(ofProcess) {
    check(ofProcess.get_Name(name_.out()));
    check(ofProcess.get_Direction(&direction_));
    check(task.GetParameter(name_, &answer_, parameter_.out(), domain_.out()));
  }

  void pack() {
    RunningTracker::goOn();
    if (parameter_) {
      packPreset();
      if (const auto choices = query<IGPCodedValueDomain>(domain_)) packChoices(*choices);
      // Put back after both steps, since packChoices can replace the domain and the preset once
      // more. The answer itself returns as it was read.
      check(task_.PutParameter(name_, answer_, parameter_.get(), domain_.get()));
    }
    // Stands outside the condition, because a task can keep a layer for a parameter of which it
    // says nothing else.
    packLayer();
  }

 private:
  void packPreset() {
    ComPtr<IGPValue> value;
    BString symbology;
    check(parameter_->get_Value(value.out()));
    // Taken before packing, while the texts can still be compared with the names and values of the
    // source's choices.
    if (value) presets_ = textsOf(*value);
    const bool isOutput = direction_ == qiroGPParameterDirectionOutput;
    // Outputs have no data to bring yet and get a place in the scratch workspace. Whether a preset
    // is a choice's name is asked here, while domain_ still holds the source's choices.
    if (value) putPreset(isOutput ? inScratchPlace(run_, value) : packGiven(value, isNameOfChoice(value)));
    check(query<IGPParameter3>(parameter_)->get_SymbologyLayer(symbology.out()));
    if (!symbology.IsEmpty())
      check(query<IGPParameterEdit3>(parameter_)->put_SymbologyLayer(packSymbology(run_, symbology.c_str())));
  }
  static std::vector<String> textsOf(IGPValue& value) {
    std::vector<String> texts;
    for (const ValuePart& part : membersOf(&value)) texts.push_back(textOf(part.value.get()));
    return texts;
  }
  // A value that is no code of the domain has no name there, and is taken for a name itself. With
  // the code "/d/lots.shp" called "Lots", the preset "Lots" is a name and "/d/lots.shp" is not.
  bool isNameOfChoice(const ComPtr<IGPValue>& value) const {
    const auto choices = query<IGPCodedValueDomain>(domain_);
    return choices && told(choices, &IGPCodedValueDomain::FindName, value.get()).IsEmpty();
  }
  ComPtr<IGPValue> packGiven(const ComPtr<IGPValue>& value, bool isName) const {
    const auto packed = packValue(run_, value, {.mayBeMissing = true});
    // Choices keep their names in the package, so a preset that is such a name must not follow
    // changed field names, or it would no longer match.
    return isName ? packed : texts_.follow(ofProcess_, packed);
  }
  void putPreset(const ComPtr<IGPValue>& value) {
    check(query<IGPParameterEdit>(parameter_)->putref_Value(value.get()));
  }

  // Without any the parameter accepts all that its type does.
  void packChoices(IGPCodedValueDomain& choices) {
    // Two domains grow side by side: `packed` has the copied values and goes to the task, `texts`
    // has strings for a parameter that takes texts.
    const auto packed = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain),
               texts = create<IGPCodedValueDomain>(CLSID_GPCodedValueDomain);
    std::int32_t count = 0;
    check(choices.get_CodeCount(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      RunningTracker::goOn();
      ComPtr<IGPValue> value;
      BString name;
      check(choices.get_Value(i, value.out()));
      check(choices.get_Name(i, name.out()));
      if (value) packChoice(value, name, *packed, *texts);
    }
    check(packed->get_CodeCount(&count));
    // Choices can be left out on the way, so they are counted anew. When none is left, task and
    // parameter both get null.
    domain_ = count > 0 ? query<IGPDomain>(packed) : nullptr;
    const auto accepted = count > 0 && takesTexts(*parameter_) ? query<IGPDomain>(texts) : domain_;
    check(query<IGPParameterEdit>(parameter_)->putref_Domain(accepted.get()));
  }
  // Data to choose from goes to servers. Others get what is preset. It is called by its name: where it lies
  // changes with the package.
  void packChoice(const ComPtr<IGPValue>& value, const wchar_t* name, IGPCodedValueDomain& packed,
                  IGPCodedValueDomain& texts) {
    ComPtr<IGPDataType> type;
    check(value->get_DataType(type.out()));
    const bool isData = namesData(type.get());
    // A preset may say a choice by its name or by its value, in either case of letters.
    const bool isPreset = std::ranges::any_of(presets_, [&](const String& preset) {
      return preset.CompareNoCase(name) == 0 || preset.CompareNoCase(textOf(value.get())) == 0;
    });
    // With "Lots" preset, and "Roads" another choice that names data, "Roads" is left out with a
    // warning unless one of the two options is set.
    if (isData && !isPreset && !run_.options.stagingLayout && !run_.options.convertAllData)
      return report(qiroGPMessageTypeWarning, kNotEverythingPackaged,
                    L"'" + String(name) + L"', a choice for '" + String(name_.c_str()) + L"'");
    const auto choice = packGiven(value, false);
    check(packed.AddCode(choice.get(), name));
    // Data is offered by its name, "Lots", where other values are offered by their packed text.
    // The name beside it is the same in both domains.
    check(texts.AddStringCode(isData ? String(name) : textOf(choice.get()), name));
    // Once the domain holds names, a preset that still says a path would be none of its choices,
    // so the name takes its place. With several presets this is not done, since one name would
    // replace the whole list.
    if (!isData || !isPreset || !takesTexts(*parameter_) || presets_.size() > 1) return;
    const auto text = create<IGPString>(CLSID_GPString);
    check(text->put_Value(name));
    putPreset(query<IGPValue>(text));
  }

  // Which the task keeps to draw the value.
  void packLayer() {
    ComPtr<IUnknown> kept;
    check(task_.get_Layer(name_, kept.out()));
    const auto layer = query<ILayer>(kept);
    if (!layer) return;
    const auto copy = cloneLayer(run_, layer, nullptr).layer;
    if (!copy)
      throw Failure{E_FAIL, L"The layer of '" + String(name_.c_str()).str() + L"' cannot be copied."};
    // Needs the namespace, because the method of the same name hides the function.
    consolidation::packLayer(run_, layer, copy, nullptr);
    check(task_.putref_Layer(name_, copy.get()));
  }

  PackageRun& run_;
  IGPTask& task_;
  // Belongs to the packed process, which must live longer than this object.
  const FieldTexts& texts_;
  IGPParameter& ofProcess_;
  BString name_;
  qiroGPParameterDirection direction_ = qiroGPParameterDirectionInput;
  std::int32_t answer_ = 0;
  ComPtr<IGPParameter> parameter_;  // null when the task says nothing of it
  ComPtr<IGPDomain> domain_;
  std::vector<String> presets_;  // the text before anything was packed; of a list, those of its members
};

}  // namespace

bool takesTexts(IGPParameter& parameter) {
  ComPtr<IGPDataType> type;
  ComPtr<IGPValue> value;
  check(parameter.get_DataType(type.out()));
  // `list` holds the type itself, so `type` can be overwritten while its member type is asked for.
  if (const auto list = query<IGPMultiValueType>(type)) check(list->get_MemberDataType(type.out()));
  // Finds out by trying: the type must make a value, and this must be a string. Success codes
  // other than S_OK count as a no.
  return type && type->CreateValue(L"", value.out()) == S_OK && query<IGPString>(value);
}

void packTask(PackageRun& run, IGPTask& task) {
  ComPtr<IMdProcess> process;
  ComPtr<IArray> parameters;
  ComPtr<IGPEnvironmentManager> settings;
  check(task.get_Process(process.out()));
  if (process) {
    // Read from the source's process before the packed one replaces it, since the task's own
    // values still name the source's data.
    check(process->get_EnvironmentManager(settings.out()));
    const PackedProcess packed = packProcess(run, process, ProcessUse::Runs);
    check(task.putref_Process(packed.process.get()));
    // The entry is found again by the identity of the task object, not by its name.
    run.tools.taskLayers.push_back({&task, layersFor(packed, qiroGPParameterDirectionInput),
                                    layersFor(packed, qiroGPParameterDirectionOutput)});
    check(packed.process->get_Parameters(parameters.out()));
    const WithSettings here(run, settings.get());  // its user's values are read like its own
    for (const auto& parameter : elementsOf<IGPParameter>(parameters))
      TaskParameter(run, task, *packed.texts, *parameter).pack();
  }
  // A task without a process comes here too. Where everything stays by reference, its packaged
  // mark and its text are kept.
  if (run.options.keepAllByReference) return;
  check(task.put_IsPackaged(VARIANT_FALSE));
  check(query<IGPTaskText>(&task)->put_Text(L""));
}

void packDataOf(PackageRun& run, IGPTask& task) {
  ComPtr<IMdProcess> process;
  ComPtr<IGPToolbox> toolbox;
  ComPtr<IArray> parameters;
  ComPtr<IGPEnvironmentManager> settings;
  BString path;
  check(query<IGPTool>(&task)->get_Toolbox(toolbox.out()));
  if (toolbox) check(toolbox->get_PathName(path.out()));
  check(task.get_Process(process.out()));
  if (!process || run.folders.hold(path.c_str())) return;  // what lies in the package has its data there
  check(process->get_Parameters(parameters.out()));
  check(process->get_EnvironmentManager(settings.out()));
  // Both hold until the function ends, so that presets and choices are read from the toolbox's
  // folder and with the process's settings.
  const WithinToolbox here(run, path.c_str());
  const WithSettings own(run, settings.get());
  for (const auto& ofProcess : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPParameter> parameter;
    ComPtr<IGPDomain> domain;
    ComPtr<IGPValue> value;
    std::int32_t answer = 0;
    const String name = nameOf(ofProcess.get());
    check(task.GetParameter(name, &answer, parameter.out(), domain.out()));
    // Outputs have nothing to bring, and where the task says nothing of a parameter there is
    // neither preset nor choice.
    if (!parameter || isOutput(ofProcess.get())) continue;
    check(parameter->get_Value(value.out()));
    // The answer is dropped: the call is made for the copy that it leaves in the package.
    packValue(run, value, {.parameter = name, .mayBeMissing = true});
    for (const auto& choice : choicesIn(domain.get())) packValue(run, choice, {.mayBeMissing = true});
  }
}

}  // namespace qiro::consolidation
