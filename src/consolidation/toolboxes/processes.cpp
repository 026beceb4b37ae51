/*
 * Turns a process into the one that a package holds, working on a clone so that the given process
 * stays as it is. With the process's own settings in hand, it swaps the tool for its packed copy,
 * notes the map layers that stand for outputs, and then rewrites the parameter values. A table of
 * rules is asked in order for each value, and the first that holds decides whether the data is
 * packed or the value gets a name in the scratch places. Where a running process makes its data is
 * remembered in the run, so processes must be packed in the order in which they run.
 */
#include "src/consolidation/toolboxes/processes.h"

#include <algorithm>
#include <utility>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/layervalues.h"
#include "platform/gp/tables.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "src/consolidation/mentions.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/toolboxes/handedon.h"
#include "src/consolidation/toolboxes/maplayers.h"
#include "src/consolidation/toolboxes/opendata.h"
#include "src/consolidation/toolboxes/tools.h"
#include "src/consolidation/toolboxes/toolsettings.h"
#include "src/consolidation/toolboxes/values.h"

namespace qiro::consolidation {
namespace {

// The tool says where it lies, not its user.
bool isMadeByTool(IGPParameter& parameter) {
  // Derived counts only for outputs, managed for either direction. A parameter without
  // IGPParameter3 leaves `managed` false and is judged by its type alone.
  auto need = qiroGPParameterTypeRequired;
  VARIANT_BOOL managed = VARIANT_FALSE;
  check(parameter.get_ParameterType(&need));
  if (const auto more = query<IGPParameter3>(&parameter)) check(more->get_Managed(&managed));
  return (isOutput(&parameter) && need == qiroGPParameterTypeDerived) || managed;
}

}  // namespace

// A call that fails counts as a no and throws nothing.
bool exists(const PackageRun& run, const ComPtr<IGPValue>& value) {
  const KeptError quiet;
  VARIANT_BOOL answer = VARIANT_FALSE;
  return SUCCEEDED(run.utilities->Exists(value.get(), &answer)) && answer;
}

// Data inside a database gets its place in the scratch database, any other in the scratch folder.
// The run remembers the answer by path, so an output and a later input of the same path end up
// with the same name.
String scratchPlaceOf(PackageRun& run, const String& path) {
  const GPCatalogPath whole(pathMeant(run, path));
  return run.tools.outputs.of(whole, !whole.GetDatabase().IsEmpty());
}

// Hands back the given object itself where nothing changes, which packValuesOf takes as the sign
// to leave the parameter alone. A layer comes back as a copy in any case, since the data element
// that it carried has to go.
ComPtr<IGPValue> inScratchPlace(PackageRun& run, const ComPtr<IGPValue>& value) {
  BString text;
  const auto copy = cloneOf(value);
  const auto element = query<IDataElement>(copy);
  const auto layer = query<IGPLayer>(copy);
  // Neither data nor layer: a text cannot be moved, so it stays and the user is warned of what it
  // mentions.
  if (!element && !layer) {
    const String told = textOf(value.get());
    return warnOfMention(run, L"The text '" + told + L"'", told.str()), value;
  }
  if (layer) check(layer->putref_DataElement(nullptr));  // what it showed here
  check(element ? element->get_CatalogPath(text.out()) : layer->get_NameString(text.out()));
  const GPCatalogPath path(text.c_str());
  // An empty path has nothing to move, and one that already lies in an output place would
  // otherwise be renamed a second time. A layer's relative path is taken for a mere layer name and
  // kept.
  if (path.IsEmpty() || staysOutside(path) || liesInOutputPlace(run, path) || (layer && path.IsRelative()))
    return layer ? copy : value;
  const String place = scratchPlaceOf(run, path);
  check(element ? element->put_CatalogPath(place) : layer->put_NameString(place));
  return copy;
}

namespace {

// A value of a process, of which the rules below ask what becomes of it.
struct Given {
  PackageRun& run;
  const ComPtr<IGPValue>& value;
  IGPParameter& parameter;
  const ProcessUse processUse;
  const ValueUse& use;
};

bool staysHere(const Given& given) { return given.processUse == ProcessUse::StaysHere; }
// When the tool will run again, whatever is not an input is made anew. For a run that is shown,
// only what the tool places itself is, and its other outputs go on to the later rules.
bool isMadeAnew(const Given& given) {
  return (given.processUse == ProcessUse::Runs && !isInput(&given.parameter)) ||
         isMadeByTool(given.parameter);
}
// Looks at what processes before this one have made, as packProcess adds a process's own outputs
// only after its values are packed.
bool isMadeBefore(const Given& given) {
  return isInput(&given.parameter) && given.run.inHand.madeHere.contains(placeOf(given.value));
}
bool isOpenInput(const Given& given) { return isInput(&given.parameter) && isOpen(given.run, given.value); }
// Must be asked before hasNoVariables: one member with a '%' would otherwise send the whole list
// on as a single value.
bool isListOfInputs(const Given& given) {
  return isInput(&given.parameter) &&
         (query<IGPMultiValue>(given.value) || query<IGPValueTable>(given.value));
}
// An output of a finished run whose data has gone since: there is nothing to copy, so it only
// keeps its name in the scratch places.
bool isLostOutput(const Given& given) {
  return !isInput(&given.parameter) && query<IDataElement>(given.value) && !exists(given.run, given.value);
}
// One '%' anywhere is enough for a no, whether or not it belongs to a variable. Such a value goes
// on to the rules below.
bool hasNoVariables(const Given& given) { return textOf(given.value.get()).Find(L'%') < 0; }
// Or will be, when another tool has made it.
bool isThereOnceFilled(const Given& given) {
  // Outputs that still have variables are left to the last rule, which places them in scratch.
  if (!isInput(&given.parameter)) return false;
  const auto filled = withVariables(given.run, given.value);
  return exists(given.run, filled) || isMadeByTools(given.run, textOf(filled.get()));
}
bool isAnyOther(const Given&) { return true; }

ComPtr<IGPValue> packed(const Given& given) { return packValue(given.run, given.value, given.use); }
ComPtr<IGPValue> packedOnceFilled(const Given& given) {
  return packValue(given.run, withVariables(given.run, given.value), given.use);
}
ComPtr<IGPValue> packedAsOpen(const Given& given) { return packOpenValue(given.run, given.value); }
ComPtr<IGPValue> madeInScratchPlace(const Given& given) { return inScratchPlace(given.run, given.value); }

// The first whose question is answered by yes. What is there is packed; what comes to be while tools run is not.
constexpr struct {
  bool (*holds)(const Given&);
  ComPtr<IGPValue> (*pack)(const Given&);
} kRules[] = {
    {staysHere, packed},  // only the layers that it names are noted
    {isMadeAnew, madeInScratchPlace},
    {isMadeBefore, packed},
    {isOpenInput, packedAsOpen},
    {isListOfInputs, packed},  // each member may have variables
    {isLostOutput, madeInScratchPlace},
    {hasNoVariables, packed},
    {isThereOnceFilled, packedOnceFilled},
    {isAnyOther, madeInScratchPlace},
};

// The search needs no check for the end, because the last rule says yes to everything. It has to
// stay last, and a new rule belongs above it.
ComPtr<IGPValue> packedValue(const Given& given) {
  return std::ranges::find_if(kRules, [&](const auto& rule) { return rule.holds(given); })->pack(given);
}

}  // namespace

std::set<std::wstring> packValuesOf(PackageRun& run, IMdProcess& process, ProcessUse use) {
  std::set<std::wstring> made;
  ComPtr<IArray> parameters;
  ComPtr<IGPEnvironmentManager> settings;
  check(process.get_Parameters(parameters.out()));
  check(process.get_EnvironmentManager(settings.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    VARIANT_BOOL altered = VARIANT_FALSE;
    check(parameter->get_Altered(&altered));
    check(parameter->get_Value(value.out()));
    // Taken before the value is replaced, since later inputs name the old place. It also stands
    // above the test for variables, so that an output held by a model's variable is noted too.
    if (value && use == ProcessUse::Runs && !isInput(parameter.get()))
      if (const std::wstring place = placeOf(value); !place.empty()) made.insert(place);
    if (!value || query<IGPVariable>(value)) continue;  // variables are their model's
    const ValueUse valueUse{.parameter = nameOf(parameter.get()),
                            .withData = use != ProcessUse::StaysHere,
                            .withMemory = use == ProcessUse::Shows};
    // Holds only while this one value is packed, and only for outputs of a run that is over.
    run.inHand.isShown = use == ProcessUse::Shows && !isInput(parameter.get());
    const auto now = packedValue({run, value, *parameter, use, valueUse});
    run.inHand.isShown = false;
    if (isSameObject(now.get(), value.get())) continue;
    check(process.PutValue(nameOf(parameter.get()), now.get()));
    // The flag read before the swap is put back, so a value counts as given by the user just where
    // it did before.
    check(query<IGPParameterEdit>(parameter)->put_Altered(altered));
  }
  if (settings && use != ProcessUse::StaysHere) packSettings(run, *settings);
  return made;
}

// Without `withEmpty` only filled values are marked, and empty parameters keep the flag that they
// have.
void markAltered(IMdProcess& process, bool withEmpty) {
  ComPtr<IArray> parameters;
  check(process.get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    check(parameter->get_Value(value.out()));
    if (withEmpty || isFilled(value.get()))
      check(query<IGPParameterEdit>(parameter)->put_Altered(VARIANT_TRUE));
  }
}

namespace {

// For a tool that calls its parameters otherwise: each takes the value that stood in its place.
void replaceByPlace(IMdProcess& process, IGPTool* tool) {
  // The values must be read before putref_Tool, for afterwards the process answers with the new
  // tool's parameters.
  ComPtr<IArray> before, now;
  std::vector<ComPtr<IGPValue>> values;
  check(process.get_Parameters(before.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(before))
    check(parameter->get_Value(values.emplace_back().out()));
  check(process.putref_Tool(tool));
  check(process.get_Parameters(now.out()));
  std::size_t place = 0;
  for (const auto& parameter : elementsOf<IGPParameter>(now)) {
    // With five old values and six new parameters the sixth keeps what the new tool gives it. With
    // four new ones the fifth value is dropped.
    if (place == values.size()) break;
    check(process.PutValue(nameOf(parameter.get()), values[place++].get()));
  }
}

}  // namespace

// A tool that packTool hands back unchanged needs no replacing. Otherwise the values are carried
// over to the packed tool, by place where its parameters have other names.
void packToolOf(PackageRun& run, IMdProcess& process) {
  ComPtr<IGPTool> tool;
  check(process.get_Tool(tool.out()));
  if (!tool) throw Failure{E_FAIL, L"A process does not say which tool it is of."};
  const auto packed = packTool(run, tool);
  if (isSameObject(packed.get(), tool.get())) return;
  if (isOfPersonalGeodatabases(*tool)) return replaceByPlace(process, packed.get());
  check(query<IMdProcessToolReplace>(&process)->ReplaceTool(packed.get(), VARIANT_TRUE));
}

namespace {

// Layers of the open map that stand for outputs, or show what earlier runs have made, draw what comes. With the
// data that they show now.
void packLayersOfOutputs(PackageRun& run, IMdProcess& process) {
  ComPtr<IArray> parameters;
  check(process.get_Parameters(parameters.out()));
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    check(parameter->get_Value(value.out()));
    if (!value || isInput(parameter.get())) continue;
    // The names and texts are those from before packValuesOf, which would have put scratch places
    // into them. That is why packProcess calls this first.
    const String name = nameOf(parameter.get()), text = textOf(value.get());
    const auto layer = query<IGPLayer>(value) ? mapLayer(value.get()) : nullptr;
    if (told(layer, &ILayer::get_Valid))
      run.inHand.parameterLayers.push_back({name, query<IUnknown>(packMapLayer(run, layer, text, true))});
    else if (query<IDataElement>(value) && exists(run, value))
      packWhatShows(run, pathMeant(run, text), name, true);
  }
}

}  // namespace

PackedProcess packProcess(PackageRun& run, const ComPtr<IMdProcess>& process, ProcessUse use) {
  const bool withData = use != ProcessUse::StaysHere;
  const auto copy = cloneOf(process);
  if (!copy) throw Failure{E_FAIL, L"The process of the result cannot be copied."};
  ComPtr<IGPEnvironmentManager> settings;
  std::vector<ParameterLayer> layers;
  std::optional<FieldTexts> texts;
  std::set<std::wstring> made;
  check(copy->get_EnvironmentManager(settings.out()));
  {
    const WithSettings here(run, settings.get());
    // Made while the clone still has its old tool and values. takeOver follows once both have been
    // replaced.
    if (withData) texts.emplace(run, *copy);
    if (withData) packToolOf(run, *copy);
    if (use != ProcessUse::StaysHere && !run.options.stagingLayout) packLayersOfOutputs(run, *copy);
    made = packValuesOf(run, *copy, use);
    if (texts) texts->takeOver();
    layers = std::move(run.inHand.parameterLayers);
  }
  // Merged only now, so that a tool which reads and writes "/x/lots.shp" still has its input
  // packed as data that is there, while the next process finds that path among what was made. Uses
  // other than Runs add nothing.
  run.inHand.madeHere.merge(made);
  // What the run has told names places of this machine.
  if (const auto told = query<IMdProcessMessages>(copy); told && withData)
    check(told->putref_Messages(nullptr));
  return {copy, std::move(layers), std::move(texts)};
}

}  // namespace qiro::consolidation
