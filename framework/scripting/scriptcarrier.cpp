// Scripts for another place (CLSID_ScriptCarrier). What a text is for only its tool knows: whether it names
// data, and whether that is read or made.
#include <algorithm>
#include <set>
#include <tuple>
#include <vector>

#include "framework/scripting/calledtools.h"
#include "framework/scripting/scriptreader.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/datafiles/dataformats.h"
#include "platform/gp/carriedscripts.h"
#include "platform/gp/valuetext.h"
#include "platform/json/textlist.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

// Narrows what a program read from a script says about itself, so that it lists the folders opened
// for reading, the scripts that write and the tools called. ReadProgram gets the program from
// readProgram, and Uses judges each use or call by its member, argument and mode. Where the role
// of a tool's argument is unknown, it counts as data, both for reading and for writing. The
// program's calls feed both the writers and the tools, so they are removed only after both lists
// are built.
class Uses {
 public:
  // Toolboxes that the program names are added before the first question, because parameterOf and
  // argumentOf answer from what tools_ knows.
  Uses(const String& script, IJSONObject& program) : tools_(script) {
    for (const String& toolbox : textsIn(&program, L"toolboxes")) tools_.addToolbox(toolbox);
  }

  // Whether data is looked for by the texts that a call is given. In doubt it is.
  bool mayRead(IJSONObject& use) {
    // Without a member the mode alone decides: none, "rb" and "a+" may read, while "w" and "a" do
    // not.
    const String member = textIn(&use, L"member"), mode = textIn(&use, L"mode");
    if (member.IsEmpty()) return mode.IsEmpty() || mode.Find(L'r') >= 0 || mode.Find(L'+') >= 0;
    const std::int32_t argument = tools_.argumentOf(use);
    // Only argument 0 names the data here; texts in later arguments, such as a filter, are not
    // looked for.
    if (CalledTools::reads(member) || member.CompareNoCase(L"Exists") == 0) return argument == 0;
    if (!CalledTools::isTool(member)) return false;
    const auto parameter = tools_.parameterOf(member, argument);
    // An argument without a known parameter counts as read. A known one has to be an input whose
    // type is a dataset's.
    return !parameter || (!isOutput(parameter.get()) && takesData(*parameter));
  }

  // The same for writing, with the arguments of a call that do not lead elsewhere.
  bool mayWrite(IJSONObject& call) {
    const String member = textIn(&call, L"member");
    const auto beside = objectsIn(arrayIn(&call, L"beside").get());
    // A cursor writes to its first argument, so it counts only when that is among those in
    // `beside`. With an empty `beside` the answer is false.
    if (member.CompareNoCase(L"UpdateCursor") == 0 || member.CompareNoCase(L"InsertCursor") == 0)
      return std::ranges::any_of(beside, [&](const auto& use) { return tools_.argumentOf(*use) == 0; });
    if (!CalledTools::isTool(member)) return false;
    // Asked before `beside` is looked at: a tool may make data that none of its arguments names,
    // which the number of arguments tells.
    if (tools_.makesUnnamed(member, numberIn(&call, L"arguments"))) return true;
    return std::ranges::any_of(beside, [&](const auto& use) {
      // One argument is enough: one with no known parameter, one that the tool changes, or the
      // first of a tool that makes a database.
      const std::int32_t argument = tools_.argumentOf(*use);
      return !tools_.parameterOf(member, argument) || tools_.changes(member, argument) ||
             (argument == 0 && CalledTools::makesDatabase(member));
    });
  }

 private:
  // No type, or a failed IsDatasetType, means no data. A failed get_DataType goes to check instead
  // and is not taken for a no.
  bool takesData(IGPParameter& parameter) const {
    ComPtr<IGPDataType> type;
    VARIANT_BOOL isData = VARIANT_FALSE;
    check(parameter.get_DataType(type.out()));
    return type && SUCCEEDED(utilities_->IsDatasetType(type.get(), &isData)) && isData;
  }

  CalledTools tools_;
  const ComPtr<IGPUtilities> utilities_ = create<IGPUtilities>(CLSID_GPUtilities);
};

// What only a run names, where it may be data that is read.
ComPtr<IJSONArray> openedFolders(IJSONObject& program, Uses& uses) {
  // The folder objects are not copied: those of the program itself get their script and line and
  // go into the new list.
  const auto folders = create<IJSONArray>(CLSID_JSONArray);
  std::set<std::tuple<std::wstring, std::wstring, std::int32_t>> known;
  for (const auto& opened : objectsIn(arrayIn(&program, L"opened").get())) {
    const auto given = objectsIn(arrayIn(opened.get(), L"uses").get());
    // An opening without any uses is kept, since nothing rules out that it reads. One with uses is
    // left out only when none of them may read.
    if (!given.empty() && std::ranges::none_of(given, [&](const auto& use) { return uses.mayRead(*use); }))
      continue;
    for (const auto& folder : objectsIn(arrayIn(opened.get(), L"folders").get())) {
      const std::wstring script = textIn(opened.get(), L"script");
      const std::int32_t line = numberIn(opened.get(), L"line");
      const std::wstring path = textIn(folder.get(), L"path");
      const bool isTold =  // each line of it
          isTrueIn(folder.get(), L"hasHome") || formatOf(path).kind == DataFormatKind::connection;
      if (!known.emplace(path, isTold ? script : L"", isTold ? line : 0).second) continue;
      check(folder->AddText(L"script", script.c_str()));
      check(folder->AddLong(L"line", line));
      check(folders->AddObject(folder.get()));
    }
  }
  return folders;
}

// A script that is already marked as writing is taken without a look at its calls; otherwise the
// first call that may write settles it.
ComPtr<IJSONArray> writersAmong(IJSONObject& program, Uses& uses) {
  const auto writers = create<IJSONArray>(CLSID_JSONArray);
  for (const auto& script : objectsIn(arrayIn(&program, L"calls").get())) {
    const auto calls = objectsIn(arrayIn(script.get(), L"calls").get());
    if (isTrueIn(script.get(), L"writes") ||
        std::ranges::any_of(calls, [&](const auto& call) { return uses.mayWrite(*call); }))
      check(writers->AddVariant(Variant(textIn(script.get(), L"script").c_str())));
  }
  return writers;
}

// Names that differ only in case are one tool, listed as first met. isTool is asked first, so
// other members never enter the set.
ComPtr<IJSONArray> calledTools(IJSONObject& program) {
  const auto tools = create<IJSONArray>(CLSID_JSONArray);
  std::set<String, LessNoCase> known;
  for (const auto& script : objectsIn(arrayIn(&program, L"calls").get()))
    for (const auto& call : objectsIn(arrayIn(script.get(), L"calls").get()))
      if (const String name = textIn(call.get(), L"member");
          CalledTools::isTool(name) && known.insert(name).second)
        check(tools->AddVariant(Variant(name)));
  return tools;
}

class ScriptCarrier final : public Object<IScriptCarrier> {
 public:
  // The result is null from the start, so a failure within answer leaves no half-made program with
  // the caller.
  HRESULT ReadProgram(const wchar_t* path, const wchar_t* text, const wchar_t* home, VARIANT_BOOL anywhere,
                      IJSONObject* stays, IJSONObject** program) override {
    if (!program) return E_POINTER;
    *program = nullptr;
    return answer([&] {
      const auto said = readProgram(path, text, home, anywhere, stays);
      Uses uses(path, *said);
      check(said->AddArray(L"opened", openedFolders(*said, uses).get()));
      check(said->AddArray(L"writers", writersAmong(*said, uses).get()));
      check(said->AddArray(L"tools", calledTools(*said).get()));
      check(said->Remove(L"calls"));
      return said.copyTo(program);
    });
  }
  // `places` is dereferenced for moveScript, so null is refused here together with a null `moved`.
  HRESULT Move(const wchar_t* text, IJSONObject* places, const wchar_t* home, IJSONObject** moved) override {
    if (!places || !moved) return E_POINTER;
    *moved = nullptr;
    return answer([&] { return moveScript(text, *places, home).copyTo(moved); });
  }
  HRESULT GetPlaces(const wchar_t* path, IJSONObject** places) override {
    if (!places) return E_POINTER;
    *places = nullptr;
    return answer([&] { return placesOfScript(path).copyTo(places); });
  }
};

// Runs when static objects are initialised; nothing in this code calls it by name.
const ClassRegistration registration =
    registerClass<ScriptCarrier>(CLSID_ScriptCarrier, L"qiro.ScriptCarrier");

}  // namespace
}  // namespace qiro
