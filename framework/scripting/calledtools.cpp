/*
 * Answers questions about the calls in a script from the calls' names and from the parameters of
 * the tools behind them. Some answers need nothing but a comparison of names, without regard to
 * case; the others go through parameterOf, which looks a tool up in a geoprocessor held by this
 * object and keeps its parameters. What is kept is not looked up again, so toolboxes have to be
 * added before the first question about their tools. Lookups that fail leave no error text behind:
 * the answer is then null, false or a plain count.
 */
#include "framework/scripting/calledtools.h"

#include <vector>

#include "framework/scripting/scriptmembers.h"
#include "platform/com/createinstance.h"
#include "platform/gp/arguments.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "qiro/scripting/commandline.h"

namespace qiro {

CalledTools::CalledTools(const String& script)
    : folder_(FileSystemPath(script).GetPath()),
      geoprocessor_(create<IGeoProcessorImpl>(CLSID_GeoProcessor)),
      utilities_(create<IGPUtilities>(CLSID_GPUtilities)) {}

// A relative path is taken from the script's folder, not from the current folder of the process.
void CalledTools::addToolbox(const String& path) {
  const FileSystemPath given(path);
  add(given.IsRelative() ? folder_ + L"/" + path : path);
}
// For a script in /a/scripts, "T.tbx" is /a/scripts/T.tbx if that exists, else /a/T.tbx.
void CalledTools::addToolboxOfPackage(const String& path) {
  const String beside = folder_ + L"/" + path;
  add(FileExists(beside.view()) ? beside : FileSystemPath(folder_).GetPath() + L"/" + path);
}

// Compares with the table of the script object, so a member added there stops being a tool here
// too. The two names below are not in that table.
bool CalledTools::isTool(const String& name) {
  for (const members::Description& member : members::all())
    if (name.CompareNoCase(member.name) == 0) return false;
  return name.CompareNoCase(L"CreateObject") != 0 && name.CompareNoCase(L"ExecuteError") != 0;
}

bool CalledTools::reads(const String& member) {
  for (const wchar_t* const reader :
       {L"SearchCursor", L"UpdateCursor", L"InsertCursor", L"Describe", L"ListFields", L"ListIndexes"})
    if (member.CompareNoCase(reader) == 0) return true;
  return false;
}
bool CalledTools::takesScratchPlace(const String& member, std::int32_t argument) {
  return (member.CompareNoCase(L"CreateScratchName") == 0 && argument == 3) ||
         (member.CompareNoCase(L"CreateUniqueName") == 0 && argument == 1);
}
bool CalledTools::makesDatabase(const String& tool) {
  return tool.StartsWithNoCase(L"CreateFileGDB") || tool.StartsWithNoCase(L"CreatePersonalGDB");
}

// The count of arguments given is also the place of the first one left out: after two arguments
// the search starts at place 2 and ends where parameterOf gives null.
bool CalledTools::makesUnnamed(const String& tool, std::int32_t arguments) {
  for (ComPtr<IGPParameter> next; (next = parameterOf(tool, arguments)); ++arguments)
    if (isOutput(next.get())) return true;
  return false;
}
bool CalledTools::changes(const String& tool, std::int32_t argument) {
  const auto given = parameterOf(tool, argument);
  if (!given || isOutput(given.get()) || tool.StartsWithNoCase(L"CalculateField")) return given != nullptr;
  // Filled by the call of parameterOf above, so the entry exists and is not null here.
  IArray* const parameters = parameters_[tool].get();
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IArray> sources;
    if (!isDerivedData(*parameter)) continue;
    GeoprocessingUtil::GetDependentParameters(parameters, parameter.get(), sources.out());
    for (const auto& source : elementsOf<IGPParameter>(sources))
      if (isSameObject(source, given)) return true;
  }
  return false;
}

// A name that fits none of three parameters gives 3; for a tool that is not found every name gives
// 0.
std::int32_t CalledTools::argumentOf(IJSONObject& use) {
  const String tool = textIn(&use, L"member"), name = textIn(&use, L"name");
  if (name.IsEmpty()) return numberIn(&use, L"argument");
  std::int32_t place = 0;
  for (ComPtr<IGPParameter> next; (next = parameterOf(tool, place)); ++place) {
    BString own;
    if (SUCCEEDED(next->get_Name(own.out())) && name.CompareNoCase(own) == 0) break;
  }
  return place;
}

// Place 2 is found by pairing three empty arguments and taking the parameter of the last pair;
// fewer pairs than arguments mean that there is no such place. The place must not be negative.
ComPtr<IGPParameter> CalledTools::parameterOf(const String& tool, std::int32_t argument) {
  auto known = parameters_.find(tool);
  if (known == parameters_.end()) {
    ComPtr<IGPTool> found;
    ComPtr<IArray> parameters;
    if (geoprocessor_->FindTool(tool, found.out()) == S_OK && found)
      found->get_ParameterInfo(parameters.out());
    SetErrorInfo(0, nullptr);
    // Null is kept as well, so an unknown tool is searched for once.
    known = parameters_.emplace(tool, parameters).first;
  }
  const std::vector<Variant> given(static_cast<std::size_t>(argument) + 1);
  const auto pairs = pairArguments(known->second.get(), given);
  return pairs.size() == given.size() ? pairs.back().parameter : nullptr;
}

bool CalledTools::isDerivedData(IGPParameter& parameter) const {
  auto kind = qiroGPParameterTypeRequired;
  ComPtr<IGPDataType> type;
  VARIANT_BOOL isData = VARIANT_FALSE;
  check(parameter.get_ParameterType(&kind));
  check(parameter.get_DataType(type.out()));
  return kind == qiroGPParameterTypeDerived && type &&
         SUCCEEDED(utilities_->IsDatasetType(type.get(), &isData)) && isData;
}

void CalledTools::add(const String& full) {
  if (full.EndsWithNoCase(L".so") || !FileSystemPath(full).Exists()) return;  // loading one would run it
  ComPtr<IGPToolbox> toolbox;
  if (SUCCEEDED(geoprocessor_->OpenToolbox(full, toolbox.out())) && toolbox)
    geoprocessor_->AddToolbox(toolbox.get());
  SetErrorInfo(0, nullptr);
}

}  // namespace qiro
