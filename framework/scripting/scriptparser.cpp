// The places in a script that name data, tools, toolboxes and other scripts (CLSID_ScriptParser). What the
// names are for is known from the tools that are called with them.
#include <cerrno>

#include "framework/scripting/calledtools.h"
#include "framework/scripting/scriptreader.h"
#include "platform/com/array.h"
#include "platform/com/createinstance.h"
#include "platform/gp/scripting.h"
#include "platform/gp/tooledit.h"
#include "platform/gp/valuetext.h"
#include "platform/os/files.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// One place in a script, backed by the JSON object that the reader sent for it. The getters look
// up their member in that object on each call, and put_NewValue writes into the same object. That
// is how RebuildText later finds the new value, without any copying back.
class Finding final : public Object<IScriptFinding> {
 public:
  Finding(ComPtr<IJSONObject> said, std::int32_t flags, ComPtr<IGPDataType> type)
      : said_(std::move(said)), flags_(flags), type_(std::move(type)) {}

  IJSONObject* said() const { return said_.get(); }
  // Those of imports say where something lies, and are not written into the script.
  bool isChanged() const {
    // An empty new value counts as none, so a finding that has only that does not cause a rebuild.
    return !(flags_ & qiroScriptFindingImport) && !textIn(said_.get(), L"newValue").empty();
  }

  HRESULT get_Text(BSTR* text) override { return give(L"text", text); }
  HRESULT get_Length(std::int32_t* characters) override { return give(L"length", characters); }
  HRESULT get_NewValue(BSTR* text) override { return give(L"newValue", text); }
  HRESULT put_NewValue(const wchar_t* text) override { return said_->AddText(L"newValue", text); }
  HRESULT get_Workspace(BSTR* path) override { return give(L"workspace", path); }
  HRESULT get_ScratchWorkspace(BSTR* path) override { return give(L"scratch", path); }
  HRESULT get_Line(std::int32_t* line) override { return give(L"line", line); }
  HRESULT get_Column(std::int32_t* column) override { return give(L"column", column); }
  HRESULT get_EndLine(std::int32_t* line) override { return give(L"endLine", line); }
  HRESULT get_EndColumn(std::int32_t* column) override { return give(L"endColumn", column); }
  HRESULT get_Flags(std::int32_t* flags) override { return answerValue(flags_, flags); }
  HRESULT get_DataType(IGPDataType** type) override { return type_.copyTo(type); }
  HRESULT get_NewVariable(BSTR* name) override { return give(L"newVariable", name); }
  HRESULT get_OldVariable(BSTR* name) override { return give(L"oldVariable", name); }
  HRESULT get_SourceScript(BSTR* path) override { return give(L"script", path); }

 private:
  HRESULT give(const wchar_t* member, BSTR* text) {
    return answer([&] { return answerText(textIn(said_.get(), member), text); });
  }
  HRESULT give(const wchar_t* member, std::int32_t* number) {
    return answer([&] { return answerValue(numberIn(said_.get(), member), number); });
  }

  // Only the pointer is const: the object itself changes through put_NewValue, and ScriptParser
  // hands it on to rebuildScript.
  const ComPtr<IJSONObject> said_;
  const std::int32_t flags_;
  // Null unless useOf found the parameter of a tool that the text is given to.
  const ComPtr<IGPDataType> type_;
};

// The first tool or reader that a text is given to counts: what a script makes before it reads it is its own.
// Many ask first whether it exists.
std::int32_t useOf(IJSONObject& said, CalledTools& tools, ComPtr<IGPDataType>& type) {
  // Set by Exists, which decides nothing by itself, so the loop goes on. If Exists comes first and
  // a tool later, the flags of the tool are returned; if nothing else follows, the text counts as
  // read.
  bool isAskedFor = false;
  for (const auto& use : objectsIn(arrayIn(&said, L"uses").get())) {
    const String member = textIn(use.get(), L"member");
    const std::int32_t argument = tools.argumentOf(*use);
    // The order of the tests matters: a reader or a scratch place returns its one flag at once,
    // without a data type, before the member is looked at as a tool.
    if (argument == 0 && CalledTools::reads(member)) return qiroScriptFindingRead;
    if (CalledTools::takesScratchPlace(member, argument)) return qiroScriptFindingScratch;
    isAskedFor |= argument == 0 && member.CompareNoCase(L"Exists") == 0;
    if (!CalledTools::isTool(member)) continue;
    std::int32_t flags = qiroScriptFindingInTool;
    // Compares the beginning only, so longer names such as CalculateFields get the flag as well.
    if (member.StartsWithNoCase(L"CalculateField")) flags |= qiroScriptFindingCalculateField;
    // A tool whose parameter is not known still ends the search: the text is then marked as used
    // in a tool, but has no data type and no output flag.
    if (const auto parameter = tools.parameterOf(member, argument)) {
      check(parameter->get_DataType(type.out()));
      // The first argument of a tool that makes a database counts as output even where the
      // parameter itself is an input.
      const bool isHome = argument == 0 && CalledTools::makesDatabase(member);
      if (isHome || isOutput(parameter.get())) flags |= qiroScriptFindingOutput;
    }
    return flags;
  }
  return isAskedFor ? qiroScriptFindingRead : 0;
}

// Joins three sources of flags: the marks that the reader has set, the tool that is called at this
// place, and the use that is made of the text. Null means that the place calls something that is
// no tool; Parse then leaves it out, so its list can be shorter than what the reader found.
ComPtr<IScriptFinding> findingOf(const ComPtr<IJSONObject>& said, CalledTools& tools) {
  constexpr std::pair<const wchar_t*, std::int32_t> kMarks[] = {
      {L"isWorkspace", qiroScriptFindingWorkspace}, {L"isScratch", qiroScriptFindingScratch},
      {L"isToolbox", qiroScriptFindingToolbox},     {L"import", qiroScriptFindingImport},
      {L"joined", qiroScriptFindingJoined},         {L"begins", qiroScriptFindingBegins},
      {L"isWritten", qiroScriptFindingOutput}};
  std::int32_t flags = 0;
  ComPtr<IGPDataType> type;
  for (const auto& [mark, flag] : kMarks)
    if (isTrueIn(said.get(), mark)) flags |= flag;
  if (const String called = textIn(said.get(), L"called"); !called.IsEmpty()) {
    if (!CalledTools::isTool(called)) return nullptr;
    flags |= qiroScriptFindingTool;
    // The number of arguments decides here: a call that names no output may still make one.
    if (tools.makesUnnamed(called, numberIn(said.get(), L"arguments"))) flags |= qiroScriptFindingOutput;
  }
  // useOf also fills the data type, so it has to run before the finding is made.
  flags |= useOf(*said, tools, type);
  return make<Finding>(said, flags, type);
}

// What it has parsed last it knows: that is not read again, and not written where it stands already.
class ScriptParser final : public Object<IScriptParser, IScriptWriter> {
 public:
  // Lets the reader find the places, makes the toolboxes among them known, then turns each place
  // into a finding. `source` is a path or the script itself, as scriptSource decides. The answer
  // is set to null first, so that a failure leaves no stale pointer with the caller.
  HRESULT Parse(const wchar_t* name, const wchar_t* source, VARIANT_BOOL, ITrackCancel* cancel,
                IArray** findings) override {
    if (!findings) return E_POINTER;
    *findings = nullptr;
    return answer([&] {
      const auto list = create<IArray>(CLSID_Array);
      // Cancelling is looked at only here, before the reader is asked; Parse does not look again
      // afterwards.
      check(GPFunctionBase::CheckTrackCancel(cancel, nullptr));
      const ReadScript script = readFindings(scriptSource(name, source));
      const auto said = objectsIn(script.findings.get());
      // Kept as a pair, and only once the reading has succeeded: after a failed one the source and
      // text of the parse before still belong together.
      source_ = source, text_ = script.text;
      CalledTools tools(name);
      // A pass of its own, before any finding is made: findingOf asks `tools` about calls, and a
      // toolbox may stand later in the list than a call of one of its tools.
      for (const auto& each : said) {
        if (!isTrueIn(each.get(), L"isToolbox")) continue;
        const String inPackage = textIn(each.get(), L"inPackage");
        if (inPackage.IsEmpty())
          tools.addToolbox(textIn(each.get(), L"text"));
        else
          tools.addToolboxOfPackage(inPackage);
      }
      for (const auto& each : said)
        if (const auto finding = findingOf(each, tools)) check(list->Add(finding.get()));
      return list.copyTo(findings);
    });
  }
  HRESULT GetText(const wchar_t* path, BSTR* text) override {
    return answer([&] { return answerText(readScript(path).view(), text); });
  }
  // Gives back the new text only; it neither writes a file nor changes what the parser remembers.
  // Without a changed finding the old text is returned and the reader is not asked. If one has
  // changed, the unchanged ones are sent along too.
  HRESULT RebuildText(const wchar_t* source, IArray* findings, BSTR* text) override {
    return answer([&] {
      const auto said = create<IJSONArray>(CLSID_JSONArray);
      bool isChanged = false;
      for (const auto& each : elementsOf<IScriptFinding>(findings)) {
        // Only findings of this class carry the reader's object, so other implementations of the
        // interface are skipped.
        auto* const own = dynamic_cast<Finding*>(each.get());
        if (!own) continue;
        check(said->AddObject(own->said()));
        isChanged |= own->isChanged();
      }
      const String old = textOf(source);
      return answerText((isChanged ? rebuildScript(old, *said) : old).view(), text);
    });
  }
  HRESULT MakeLiteral(const wchar_t* text, BSTR* literal) override {
    return answer([&] { return answerText(pythonLiteral(text).view(), literal); });
  }
  HRESULT WriteText(const wchar_t* path, const wchar_t* text, const wchar_t* like) override {
    return answer([&] {
      if (source_ != path || text_ != text)
        writeScript(path, text, like);
      else if (source_ != like && !CopyFileW(like, path, true) && lastError() != EEXIST)
        throw Failure{lastErrorCode(), errorText(lastError())};
    });
  }

 private:
  // The text that was parsed last is used again for the same source, even if the file has changed
  // since: the lines and columns of the findings refer to that text. For another source, a script
  // given as text is returned as it is, and a file is read.
  String textOf(const String& source) const {
    if (source == source_) return text_;
    const ScriptSource script = scriptSource(source, source);
    return script.isText ? script.source : readScript(script.source);
  }

  String source_, text_;
};

const ClassRegistration registration = registerClass<ScriptParser>(CLSID_ScriptParser, L"qiro.ScriptParser");

}  // namespace
}  // namespace qiro
