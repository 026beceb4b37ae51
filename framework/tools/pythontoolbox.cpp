// A Python toolbox: one file with the tools and what they ask for.
//
//   toolbox = {"label": "Garden Tools", "alias": "garden"}
//   tools = [{"name": "Water", "parameters": [{"name": "beds", "type": "GPFeatureLayer"}]}]
//
//   def Water():
//       beds = tovask.GetParameterAsText(0)
//
// "toolbox" and "tools" are plain literals: they are read, and nothing of the file runs before one of its
// tools does.
#include "framework/tools/pythontoolbox.h"

#include <algorithm>

#include "framework/scripting/scriptreader.h"
#include "framework/scripting/scripttoolrun.h"
#include "framework/tools/filetool.h"
#include "framework/tools/heldobjects.h"
#include "framework/tools/scriptfindings.h"
#include "framework/tools/toolboxmetadata.h"
#include "framework/tools/workingpackage.h"
#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/gp/gpdatatype.h"
#include "platform/os/canonicalpath.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

[[noreturn]] void refuse(const String& file, const std::wstring& reason) {
  throw Failure{E_FAIL, L"The toolbox '" + file.str() + L"' cannot be used: " + reason};
}

// The place of a word in the list becomes the value of the enumeration, so each list must keep the
// order of its enumerators. For "need", 'Optional' is second and gives 1. Case does not matter,
// and where nothing is said the first word holds: no "direction" means Input.
template <class Number>
Number choiceIn(IJSONObject* object, const wchar_t* name, std::initializer_list<const wchar_t*> choices,
                const String& file) {
  const String given = textIn(object, name);
  std::int32_t index = 0;
  for (const wchar_t* const choice : choices) {
    if (given.CompareNoCase(choice) == 0 || (index == 0 && given.IsEmpty()))
      return static_cast<Number>(index);
    ++index;
  }
  std::wstring words;
  for (const wchar_t* const choice : choices) words += (words.empty() ? L"" : L" or ") + std::wstring(choice);
  refuse(file, L"'" + given.str() + L"' is no " + name + L" of a parameter. Use " + words + L".");
}

// A name that is misspelt would be passed over, and a tool ask for what nobody meant.
void checkNames(IJSONObject& said, std::initializer_list<std::wstring_view> known, const String& file) {
  std::int32_t count = 0;
  check(said.get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    BString name;
    Variant value;
    check(said.GetMember(i, name.out(), value.out()));
    // The spelling must be exact, case included: 'Label' is refused where 'label' is known.
    if (std::ranges::find(known, name.view()) != known.end()) continue;
    std::wstring names;
    for (const std::wstring_view each : known) names += (names.empty() ? L"" : L", ") + std::wstring(each);
    refuse(file, L"it says '" + std::wstring(name.view()) + L"' where only " + names + L" have a meaning.");
  }
}

// "%packageWorkspace%/roads.shp" lies beside the toolbox.
String initialIn(IJSONObject* said, const String& file) {
  // Looks at the start of the text only, without regard to case. For D:/garden/tools.pyt the 19
  // characters of the prefix are cut from '%packageWorkspace%/roads.shp' and the folder is put
  // before the rest, which gives D:/garden/roads.shp. Other text is returned as it is.
  const String text = textIn(said, L"value"), folder = L"%packageWorkspace%/";
  return text.StartsWithNoCase(folder.view())
             ? FileSystemPath(file).GetPath() + L"/" + text.Mid(folder.GetLength())
             : text;
}

ComPtr<IGPParameter> parameterOf(IJSONObject* said, const String& file) {
  const auto parameter = create<IGPParameterEdit>(CLSID_GPParameter);
  const String name = textIn(said, L"name"), label = textIn(said, L"label"), type = textIn(said, L"type");
  const auto dataType = dataTypeByName(type.IsEmpty() ? L"GPString" : type.c_str());
  ComPtr<IGPValue> value;
  // Comes before the tests below, so that a misspelt 'nmae' is reported as such and not as a
  // missing name.
  checkNames(*said, {L"name", L"label", L"type", L"value", L"direction", L"need"}, file);
  if (name.IsEmpty()) refuse(file, L"a parameter has no name.");
  if (!dataType) refuse(file, L"there is no data type '" + type.str() + L"'.");
  // A type that is no value table keeps this 1 and passes. A table type that counts no columns is
  // refused, with an example of how they are written.
  std::int32_t columns = 1;
  if (const auto table = query<IGPValueTableType>(dataType)) check(table->get_Count(&columns));
  if (columns == 0)
    refuse(file, L"'" + name.str() + L"' needs its columns: \"type\": \"GPValueTable(GPString,GPLong)\".");
  const String initial = initialIn(said, file);
  const HRESULT made = dataType->CreateValue(initial.IsEmpty() ? nullptr : initial.c_str(), value.out());
  // An initial value needs S_OK: another success code, such as S_FALSE, is taken to mean that the
  // text did not fit. Without a text only a failure counts.
  if (FAILED(made) || (made != S_OK && !initial.IsEmpty()))
    refuse(file, L"'" + initial.str() + L"' is no value for '" + name.str() + L"'.");
  check(parameter->put_Name(name));
  check(parameter->put_DisplayName(label.IsEmpty() ? name : label));
  check(parameter->putref_DataType(dataType.get()));
  check(parameter->put_Direction(
      choiceIn<qiroGPParameterDirection>(said, L"direction", {L"Input", L"Output"}, file)));
  check(parameter->put_ParameterType(
      choiceIn<qiroGPParameterType>(said, L"need", {L"Required", L"Optional", L"Derived"}, file)));
  check(parameter->putref_Value(value.get()));
  return query<IGPParameter>(parameter);
}

// Its script is the toolbox; that is changed as a file, and not through its tools.
class PythonTool final : public Object<ParameterizedTool, IGPScriptTool> {
 public:
  PythonTool(ComPtr<IGPToolbox> toolbox, StoredTool tool, String file)
      : Object(std::move(toolbox), std::move(tool)), file_(std::move(file)) {}
  ~PythonTool() override { isGone(); }

  HRESULT Store() override { return E_ACCESSDENIED; }
  HRESULT CopyTo(IGPToolbox*, IGPTool** copy) override {
    // The caller's pointer is set to null before the refusal, so that he does not release
    // something that he was never given.
    return copy ? (*copy = nullptr, E_NOTIMPL) : E_POINTER;
  }

  ComPtr<IGPTool> copyToRunAlong() override {
    // Made directly and not through heldTool(), so the copy is an object apart from the one that
    // toolOf() gives out. Its parameters are set from this tool's, since the constructor is given
    // none.
    const auto copy = make<PythonTool>(toolbox_, tool_, file_);
    ComPtr<IArray> parameters;
    check(get_ParameterInfo(parameters.out()));
    check(copy->putref_Parameters(parameters.get()));
    return copy;
  }

  HRESULT get_FileName(BSTR* file) override { return answerText(file_.view(), file); }
  HRESULT put_FileName(const wchar_t*) override { return E_ACCESSDENIED; }
  HRESULT get_IsEmbedded(VARIANT_BOOL* embedded) override { return answerBool(false, embedded); }
  HRESULT get_ValidationScript(BSTR* script) override { return answerText({}, script); }
  HRESULT put_ValidationScript(const wchar_t*) override { return E_ACCESSDENIED; }
  HRESULT get_Owner(IUnknown** owner) override { return query<IUnknown>(toolbox_).copyTo(owner); }
  HRESULT ParseScript(const wchar_t*, VARIANT_BOOL, ITrackCancel* cancel, IArray** findings,
                      BSTR* baseFolder) override {
    return findingsOf(file_, file_, cancel, findings, baseFolder);
  }
  HRESULT WriteFindings(IArray* findings, VARIANT_BOOL) override { return writeFindings(file_, findings); }

  HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    const auto run = std::make_shared<ScriptToolRun>();
    run->parameters = parameters, run->settings = environments, run->cancel = cancel;
    // One file serves several tools, so the run must be told which function to call: for the tool
    // 'Water' that is Water().
    run->function = tool_.name;
    return answer([&] {
      const String folder = FileSystemPath(file_).GetPath();
      return runScript(placeInWorkingPackage(file_, folder, environments), run, messages);
    });
  }

 private:
  const String file_;
};

// Keeps nothing of its own but the path. Questions about the tools or the alias go through said()
// to readPythonToolbox, and toolOf() builds a tool from the answer. The toolbox is changed by
// editing its file, so the methods that would set, create or delete something answer
// E_ACCESSDENIED.
class PythonToolbox final
    : public Object<IGPToolbox, IScriptFileToolbox, ToolDataset<qiroDTToolbox>, ToolboxMetadata> {
 public:
  // The answer is dropped. The call is there for what it may throw: then no toolbox comes into
  // being for the file.
  explicit PythonToolbox(String path) : path_(std::move(path)) { said(); }
  ~PythonToolbox() override { held().forget(this); }

  static HeldObjects<PythonToolbox>& held() {
    // Created once and never deleted, so that a toolbox which is released late, while the program
    // ends, still finds the list in its destructor.
    static auto* const toolboxes = new HeldObjects<PythonToolbox>;
    return *toolboxes;
  }

  HRESULT get_PathName(BSTR* path) override { return answerText(path_.view(), path); }
  HRESULT get_Name(BSTR* name) override { return answerText(path_.GetBaseName().view(), name); }
  HRESULT get_Alias(BSTR* alias) override {
    return answer([&] { return answerText(textIn(about().get(), L"alias"), alias); });
  }
  HRESULT put_Alias(const wchar_t*) override { return E_ACCESSDENIED; }
  HRESULT get_HelpFile(BSTR* file) override { return answerText({}, file); }
  HRESULT get_HelpContext(std::int32_t* context) override { return answerValue(0, context); }
  HRESULT SetHelp(const wchar_t*, std::int32_t) override { return E_ACCESSDENIED; }

  HRESULT get_Tools(IEnumGPTool** tools) override {
    return answer([&] {
      std::vector<ComPtr<IGPTool>> list;
      // A single tool that toolOf() refuses ends the whole list.
      for (const auto& each : objectsIn(arrayIn(said().get(), L"tools").get())) list.push_back(toolOf(*each));
      return enumerate<IEnumGPTool, IGPTool>(std::move(list)).copyTo(tools);
    });
  }
  HRESULT OpenTool(const wchar_t* name, IGPTool** tool) override {
    if (!tool) return E_POINTER;
    *tool = nullptr;
    return answer([&]() -> HRESULT {
      // Only the tool asked for is built, so a fault in another one does not stand in the way.
      // Case does not matter, the first match is taken, and no match gives S_FALSE with a null
      // tool.
      for (const auto& each : objectsIn(arrayIn(said().get(), L"tools").get()))
        if (String(textIn(each.get(), L"name")).CompareNoCase(name) == 0) return toolOf(*each).copyTo(tool);
      return S_FALSE;
    });
  }
  HRESULT CreateTool(qiroGPToolKind, const wchar_t*, const wchar_t*, const wchar_t*, const wchar_t*,
                     IGPFunction*, IGPTool** tool) override {
    if (tool) *tool = nullptr;
    return E_ACCESSDENIED;
  }
  HRESULT DeleteTool(IGPTool*) override { return E_ACCESSDENIED; }

 private:
  std::wstring_view toolboxFile() const override { return path_.view(); }
  ComPtr<IJSONObject> said() const { return readPythonToolbox(path_); }
  ComPtr<IJSONObject> about() const { return objectIn(said().get(), L"toolbox"); }
  ComPtr<IGPTool> toolOf(IJSONObject& said) {
    StoredTool tool;
    checkNames(said, {L"name", L"label", L"description", L"parameters"}, path_);
    tool.kind = qiroGPToolKindScript;
    tool.name = textIn(&said, L"name"), tool.displayName = textIn(&said, L"label");
    tool.description = textIn(&said, L"description");
    if (tool.name.IsEmpty()) refuse(path_, L"a tool has no name.");
    const auto parameters = create<IArray>(CLSID_Array);
    // The parameters are all read before heldTool() is asked, so a refusal leaves a tool that is
    // already in use as it was.
    for (const auto& each : objectsIn(arrayIn(&said, L"parameters").get()))
      check(parameters->Add(parameterOf(each.get(), path_).get()));
    const ComPtr<IGPToolbox> toolbox(this);
    const auto made = heldTool(this, tool.name, [&] { return make<PythonTool>(toolbox, tool, path_); });
    // Done for a tool that was held already as well as for a new one: it then asks for what the
    // file says now.
    check(query<IGPToolParameters>(made)->putref_Parameters(parameters.get()));
    return made;
  }

  const FileSystemPath path_;
};

}  // namespace

ComPtr<IGPToolbox> openPythonToolbox(const String& path) {
  // Looked up by the canonical path, so that two spellings of one file lead to one toolbox. The
  // object itself keeps the spelling with which it was first opened, and get_PathName() answers
  // with that.
  return PythonToolbox::held().get(canonicalPath(path.view()), [&] { return make<PythonToolbox>(path); });
}

void requireFunctions(IGPToolbox& toolbox) {
  BString path;
  check(toolbox.get_PathName(path.out()));
  // Opening and listing do not look at "flaw"; here it counts. Its text becomes the reason in the
  // message, and an empty one lets the toolbox pass.
  const String flaw = textIn(readPythonToolbox(path.c_str()).get(), L"flaw");
  if (!flaw.IsEmpty()) refuse(path.c_str(), flaw.str());
}

}  // namespace qiro
