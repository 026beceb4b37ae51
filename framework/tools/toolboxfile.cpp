/*
 * Opens, creates, changes and deletes toolbox files, and shows the folder that they lie in as a
 * workspace. openToolboxFile hands out one shared ToolboxFile for a file; its questions go through
 * read(), which keeps the last parsed content, and its changes go through change(), which loads,
 * alters and commits. Between BeginChanges and EndChanges both work on one pending StoredTools
 * instead, and the file is written at the end. ToolReference values lead from a tool to its file
 * or installed name and back again.
 */
#include "framework/tools/toolboxfile.h"

#include <memory>
#include <optional>
#include <utility>

#include "framework/tools/filetool.h"
#include "framework/tools/heldobjects.h"
#include "framework/tools/pythontoolbox.h"
#include "framework/tools/storedtools.h"
#include "framework/tools/toolboxes.h"
#include "framework/tools/toolboxmetadata.h"
#include "framework/tools/tooldataset.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/os/filestate.h"
#include "platform/os/fileturn.h"
#include "platform/os/utf8.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

constexpr const wchar_t* kEnding = L".tbx";

// "CountFeatures_sample"
String withAlias(const BString& name, const BString& alias) {
  return alias.IsEmpty() ? String(name.c_str()) : String(name.c_str()) + L"_" + alias.c_str();
}
// The alias is reached through the function's full name and the factory that it tells. Only a
// failing get_Name is an error; where a later step gives nothing, the alias stays empty and the
// bare name is the answer. A function "CountFeatures" of a factory with the alias "sample" gives
// "CountFeatures_sample".
String installedNameOf(IGPFunction& function) {
  ComPtr<IName> fullName;
  ComPtr<IUnknown> factory;
  BString name, alias;
  check(function.get_Name(name.out()));
  if (SUCCEEDED(function.get_FullName(fullName.out())))
    if (const auto known = query<IGPName>(fullName)) known->get_Factory(factory.out());
  if (const auto toolbox = query<IGPFunctionFactory>(factory)) toolbox->get_Alias(alias.out());
  return withAlias(name, alias);
}

class ToolboxFile final
    : public Object<IGPToolbox, IGPToolboxChanges, ToolDataset<qiroDTToolbox>, ToolboxMetadata> {
 public:
  // Reads at once, so that a failure to read shows when the toolbox is opened and not at the first
  // question.
  explicit ToolboxFile(String path) : path_(std::move(path)) { read(); }
  ~ToolboxFile() override { heldToolboxes().forget(this); }

  static HeldObjects<ToolboxFile>& heldToolboxes() {
    // Made with new and never deleted: a toolbox that is released late, while the statics of the
    // program are being destroyed, can still call forget().
    static auto* const toolboxes = new HeldObjects<ToolboxFile>;
    return *toolboxes;
  }
  // Compares what the file has now with what the caller has read, inside the change itself, so
  // that nobody can write between the check and the commit. The throw comes before the commit and
  // nothing is written. The result is read back under tool.name, which differs from before.name
  // when the tool is renamed.
  StoredTool store(const StoredTool& before, const StoredTool& tool) {
    StoredTool stored;
    check(change([&](StoredTools& tools) {
      if (tools.has(before.name) && !isSame(tools.tool(before.name), before))
        throw Failure{E_FAIL, L"The tool '" + before.name.str() + L"' in '" + path_.str() +
                                  L"' has changed since it was opened. Open it again to change it."};
      tools.replace(before.name, tool);
      stored = tools.tool(tool.name);
    }));
    return stored;
  }
  ComPtr<IGPTool> add(const StoredTool& tool) {
    StoredTool stored;
    check(change([&](StoredTools& tools) { tools.add(tool), stored = tools.tool(tool.name); }));
    return toolOf(stored);
  }

  // From here until EndChanges, changes gather in this one object without being written, and
  // read() answers from it, so the caller sees his own pending changes.
  HRESULT BeginChanges() override {
    return answer([&] { changes_ = std::make_shared<StoredTools>(path_, StorageFile::Use::Change); });
  }
  HRESULT EndChanges() override {
    return answer([&] {
      // changes_ is emptied before the commit: even when that throws, the toolbox is out of its
      // pending state and the next question goes to the file. Without a BeginChanges this does
      // nothing.
      if (const auto changes = std::exchange(changes_, nullptr)) changes->commit();
    });
  }

  HRESULT get_PathName(BSTR* path) override { return answerText(path_.view(), path); }
  HRESULT get_Name(BSTR* name) override { return answerText(path_.GetBaseName().view(), name); }
  HRESULT get_Alias(BSTR* alias) override {
    // read() can throw, so it is called inside answer(). The pointer that it returns lives until
    // the whole expression ends, which keeps the viewed text alive while it is copied.
    return answer([&] { return answerText(read()->alias.view(), alias); });
  }
  HRESULT put_Alias(const wchar_t* alias) override {
    return change([&](StoredTools& tools) { tools.alias = alias; });
  }
  HRESULT get_HelpFile(BSTR* file) override {
    return answer([&] { return answerText(read()->helpFile.view(), file); });
  }
  HRESULT get_HelpContext(std::int32_t* context) override {
    return answer([&] { return answerValue(read()->helpContext, context); });
  }
  HRESULT SetHelp(const wchar_t* file, std::int32_t context) override {
    return change([&](StoredTools& tools) { tools.helpFile = file, tools.helpContext = context; });
  }
  HRESULT get_Workspace(IWorkspace** workspace) override {
    return toolboxFolder(path_.GetPath()).copyTo(workspace);
  }

  HRESULT get_Tools(IEnumGPTool** tools) override {
    return answer([&] {
      // One content is held for the whole list, so names and tools fit together even if the file
      // is changed meanwhile.
      const auto stored = read();
      std::vector<ComPtr<IGPTool>> list;
      for (const String& name : stored->names()) list.push_back(toolOf(stored->tool(name)));
      return enumerate<IEnumGPTool, IGPTool>(std::move(list)).copyTo(tools);
    });
  }
  // A name that the toolbox does not have is no error: the answer is S_FALSE with a null tool.
  // findTool(reference) relies on this when it goes on to the installed tool.
  HRESULT OpenTool(const wchar_t* name, IGPTool** tool) override {
    if (!tool) return E_POINTER;
    *tool = nullptr;
    return answer([&]() -> HRESULT {
      const auto stored = read();
      return stored->has(name) ? toolOf(stored->tool(name)).copyTo(tool) : S_FALSE;
    });
  }
  // A function is needed for the function kind only, and just its installed name is stored, not
  // the object. The caller may pass null for `tool` when he does not want the new one back.
  HRESULT CreateTool(qiroGPToolKind kind, const wchar_t* name, const wchar_t* displayName,
                     const wchar_t* description, const wchar_t* category, IGPFunction* function,
                     IGPTool** tool) override {
    if (tool) *tool = nullptr;
    if (kind == qiroGPToolKindFunction && !function) return E_POINTER;
    return answer([&] {
      StoredTool stored;
      stored.kind = kind;
      stored.name = name, stored.displayName = displayName, stored.description = description;
      stored.category = category;
      if (kind == qiroGPToolKindFunction) stored.installed = installedNameOf(*function);
      const auto made = add(stored);
      return tool ? made.copyTo(tool) : S_OK;
    });
  }
  HRESULT DeleteTool(IGPTool* tool) override {
    // Only a FileTool knows the name under which it is stored. Another kind of tool gives
    // E_INVALIDARG, and null gives E_POINTER.
    const auto* const own = dynamic_cast<const FileTool*>(tool);
    if (!own) return tool ? E_INVALIDARG : E_POINTER;
    return change([&](StoredTools& tools) { tools.remove(own->storedAs()); });
  }

 private:
  // Who looks for a tool asks several times, and who has many tools has a large file: it is taken apart again
  // only when it holds something else.
  std::shared_ptr<const StoredTools> read() {
    if (changes_) return changes_;
    // The state is taken before the bytes are read. If the file changes in between, the remembered
    // state is the older one, the next question finds a difference, and the file is read again.
    const auto state = FileState::of(toSystemPath(path_.view()));
    const bool isSettled = state && state->isSettled();
    if (known_ && isSettled && state == knownState_) return known_;
    std::string bytes;
    const bool isThere = readFile(path_.view(), bytes);
    // Forgotten until the reading has succeeded: if StoredTools throws below, the old content is
    // not taken for current at the next question.
    knownState_.reset();
    // A new state with the same bytes, as after a file was only touched, keeps the parsed tools.
    if (!known_ || !isThere || bytes != knownBytes_) {
      known_ = std::make_shared<const StoredTools>(path_, StorageFile::Use::Read);
      knownBytes_ = std::move(bytes);
    }
    // While the state is not settled it is not remembered, so the next question compares the bytes
    // again.
    if (isSettled) knownState_ = state;
    return known_;
  }
  // Outside BeginChanges the turn is taken before the file is loaded and kept until after the
  // commit, so that two writers cannot both start from the same content and lose one change. If
  // `change` throws, the commit is skipped and answer() reports the failure. Pending changes only
  // alter changes_.
  template <class Change>
  HRESULT change(Change&& change) {
    return answer([&] {
      if (changes_) return change(*changes_);
      const FileTurn turn(path_.view());
      StoredTools tools(path_, StorageFile::Use::Change);
      change(tools);
      tools.commit();
    });
  }
  std::wstring_view toolboxFile() const override { return path_.view(); }
  ComPtr<IGPTool> toolOf(StoredTool tool) { return openFileTool(ComPtr<IGPToolbox>(this), std::move(tool)); }

  const FileSystemPath path_;
  std::shared_ptr<StoredTools> changes_;  // that wait for their end; else null
  std::shared_ptr<const StoredTools> known_;
  // What the file held when known_ was made; equal bytes spare the parsing.
  std::string knownBytes_;
  std::optional<FileState> knownState_;  // of the file that has been read; none while it may change unseen
};

// Of two that make the same toolbox at the same moment one is told that there is one.
void makeToolbox(const String& path, const wchar_t* alias) {
  StoredTools tools(path, StorageFile::Use::Create);
  if (!makeNewFile(path.view())) StoredTools(path, StorageFile::Use::Create);
  // A toolbox whose first commit fails leaves no file behind: it is deleted and the error goes on
  // to the caller.
  try {
    tools.alias = alias;
    tools.commit();
  } catch (...) {
    DeleteFileW(path.view());
    throw;
  }
}

// The toolbox files of one folder.
class ToolboxFolder final : public Object<IWorkspace, IToolboxWorkspace> {
 public:
  explicit ToolboxFolder(FileSystemPath folder) : folder_(std::move(folder)) {}

  // Takes the file name with its ending, while CreateToolbox and DeleteToolbox add ".tbx"
  // themselves: what was created as "Towns" is opened as "Towns.tbx".
  HRESULT OpenToolbox(const wchar_t* fileName, IGPToolbox** toolbox) override {
    if (!toolbox) return E_POINTER;
    *toolbox = nullptr;
    return answer([&] { return openToolboxFile(pathOf(fileName)).copyTo(toolbox); });
  }
  HRESULT CreateToolbox(const wchar_t* name, const wchar_t* alias, IGPToolbox** toolbox) override {
    if (!toolbox) return E_POINTER;
    *toolbox = nullptr;
    return answer([&] {
      const String path = pathOf(name) + kEnding;
      makeToolbox(path, alias);
      return openToolboxFile(path).copyTo(toolbox);
    });
  }
  HRESULT DeleteToolbox(const wchar_t* name) override {
    return answer([&] {
      const String path = pathOf(name) + kEnding;
      // Asked before the file is deleted, since afterwards there is nothing left to ask. Deleting
      // a link leaves the metadata alone.
      const bool ownsMetadata = !isLink(path.view());
      if (!DeleteFileW(path.view()))
        throw Failure{lastErrorCode(),
                      L"The toolbox '" + path.str() + L"' cannot be deleted: " + errorText(lastError())};
      if (ownsMetadata) putMetadataBeside(path.view(), nullptr);
    });
  }

  HRESULT get_PathName(BSTR* path) override { return answerText(folder_.view(), path); }
  HRESULT get_Type(qiroWorkspaceType* type) override { return answerValue(qiroFileSystemWorkspace, type); }
  HRESULT get_WorkspaceFactory(IWorkspaceFactory** factory) override {
    return create<IWorkspaceFactory>(CLSID_ToolboxWorkspaceFactory).copyTo(factory);
  }
  HRESULT get_ConnectionProperties(IPropertySet**) override { return E_NOTIMPL; }
  HRESULT get_Datasets(qiroDatasetType, IEnumDataset**) override { return E_NOTIMPL; }
  HRESULT get_DatasetNames(qiroDatasetType, IEnumDatasetName**) override { return E_NOTIMPL; }
  HRESULT IsDirectory(VARIANT_BOOL* directory) override { return answerBool(true, directory); }
  HRESULT Exists(VARIANT_BOOL* exists) override { return answerBool(isFolder(folder_.view()), exists); }
  HRESULT ExecuteSQL(const wchar_t*) override { return E_NOTIMPL; }

 private:
  // Accepts a plain file name only: an empty one, or one with a separator such as "a/b", throws,
  // and the answer() around each caller turns that into E_INVALIDARG.
  String pathOf(const wchar_t* name) const {
    const String file(name);
    if (file.IsEmpty() || file.FindOneOf(L"/\\") >= 0)
      throw Failure{E_INVALIDARG, L"'" + file.str() + L"' is no name of a toolbox."};
    FileSystemPath path(folder_);
    path.AppendFile(file);
    return path;
  }

  const FileSystemPath folder_;
};

class ToolboxFolderFactory final : public Object<IWorkspaceFactory> {
 public:
  HRESULT get_ClassID(IUID** classId) override {
    return makeUid(CLSID_ToolboxWorkspaceFactory).copyTo(classId);
  }
  HRESULT get_WorkspaceType(qiroWorkspaceType* type) override {
    return answerValue(qiroFileSystemWorkspace, type);
  }
  HRESULT get_WorkspaceDescription(VARIANT_BOOL plural, BSTR* text) override {
    return answerText(plural ? L"Toolbox Folders" : L"Toolbox Folder", text);
  }
  // A folder need not hold a toolbox to count; a null path answers false.
  HRESULT IsWorkspace(const wchar_t* path, VARIANT_BOOL* is) override {
    return answerBool(path && isFolder(path), is);
  }
  HRESULT OpenFromFile(const wchar_t* path, std::int32_t, IWorkspace** workspace) override {
    if (!workspace) return E_POINTER;
    *workspace = nullptr;
    if (!path || !isFolder(path))
      return reportError(E_INVALIDARG, L"There is no folder '" + String(path).str() + L"'.");
    return toolboxFolder(path).copyTo(workspace);
  }
  HRESULT Open(IPropertySet*, std::int32_t, IWorkspace**) override { return E_NOTIMPL; }
  HRESULT ReadConnectionPropertiesFromFile(const wchar_t*, IPropertySet**) override { return E_NOTIMPL; }
  HRESULT Create(const wchar_t*, const wchar_t*, IPropertySet*, std::int32_t, IWorkspaceName**) override {
    return E_NOTIMPL;
  }
  HRESULT Copy(IWorkspaceName*, const wchar_t*, IWorkspaceName**, VARIANT_BOOL*) override {
    return E_NOTIMPL;
  }
  HRESULT Move(IWorkspaceName*, const wchar_t*, VARIANT_BOOL*) override { return E_NOTIMPL; }
};

// Registers the class while the statics are initialized; ToolboxFolder::get_WorkspaceFactory
// creates the factory by this id.
const ClassRegistration registration =
    registerClass<ToolboxFolderFactory>(CLSID_ToolboxWorkspaceFactory, L"qiro.ToolboxWorkspaceFactory");

}  // namespace

// Does not ask whether the folder exists; OpenFromFile does so beforehand, and Exists tells it
// later.
ComPtr<IWorkspace> toolboxFolder(const String& folder) {
  return make<ToolboxFolder>(wholePath(folder.view()));
}

// Its tools store paths as seen from its folder.
ComPtr<IGPToolbox> openToolboxFile(const String& words) {
  const String path = wholePath(words.view());
  // Decided by the ending in any case, so "Tools.PYT" counts too; such toolboxes are not kept in
  // heldToolboxes().
  if (path.EndsWithNoCase(L".pyt")) return openPythonToolbox(path);
  // The canonical path is the key, so that different spellings of one path lead to one object. The
  // object keeps the path by which it was first opened.
  return ToolboxFile::heldToolboxes().get(canonicalPath(path.view()),
                                          [&] { return make<ToolboxFile>(path); });
}

// The toolbox must be a ToolboxFile: the cast to a reference throws for another kind, whereas
// addTool checks and explains.
StoredTool storeTool(IGPToolbox* toolbox, const StoredTool& before, const StoredTool& tool) {
  return dynamic_cast<ToolboxFile&>(*toolbox).store(before, tool);
}
ComPtr<IGPTool> addTool(IGPToolbox* toolbox, const StoredTool& tool) {
  auto* const file = dynamic_cast<ToolboxFile*>(toolbox);
  if (!file) throw Failure{E_INVALIDARG, L"Tools can be copied into toolbox files only."};
  return file->add(tool);
}

// Null gives an empty reference, and an installed tool its name with the alias alone. A tool of a
// file gives all three parts, of which `installed` is the name of the tool that it stands for.
ToolReference referenceTo(IGPTool* tool) {
  ComPtr<IGPToolbox> toolbox;
  BString name, alias, path;
  if (!tool) return {};
  check(tool->get_Name(name.out()));
  check(tool->get_Toolbox(toolbox.out()));
  if (toolbox) check(toolbox->get_Alias(alias.out())), check(toolbox->get_PathName(path.out()));
  const auto* const own = dynamic_cast<const FileTool*>(tool);
  if (!own) return {withAlias(name, alias), L"", L""};
  return {own->stored().installed, path.c_str(), toolbox ? own->storedAs() : String()};
}

ComPtr<IGPTool> findTool(const ToolReference& reference) {
  ComPtr<IGPTool> tool;
  // The file goes first. If it is gone, or no longer has the tool, the installed name is tried,
  // and null is left when that is empty or unknown.
  if (!reference.toolbox.IsEmpty() && FileExists(reference.toolbox.view()))
    check(openToolboxFile(reference.toolbox)->OpenTool(reference.name, tool.out()));
  return tool || reference.installed.IsEmpty() ? tool : findTool(reference.installed);
}

ComPtr<IGPTool> missingTool(const ToolReference& reference) {
  StoredTool tool;
  tool.name = reference.label(), tool.installed = reference.installed;
  // The null toolbox is what lets ToolLink::find() say that there is no such tool, instead of
  // naming what a stored tool needs.
  return makeToolLink(nullptr, std::move(tool));
}

}  // namespace qiro
