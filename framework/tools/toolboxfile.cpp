#include "framework/tools/toolboxfile.h"

#include <mutex>

#include "framework/tools/storedtools.h"
#include "framework/tools/toolboxes.h"
#include "framework/tools/tooldataset.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/valueobject.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

constexpr const wchar_t* kEnding = L".tbx";

// Reading and writing again must not be interrupted by another change.
std::mutex changing;

template <class Change>
HRESULT changeFile(const String& path, Change&& change) {
  return answer([&] {
    const std::lock_guard lock(changing);
    StoredTools tools(path, StorageFile::Use::Change);
    change(tools);
    tools.commit();
  });
}

// A tool as the file describes it; the installed tool behind it does the work.
class FileTool final : public Object<IGPTool, ToolDataset<qiroDTTool>> {
 public:
  FileTool(ComPtr<IGPToolbox> toolbox, String path, StoredTool tool)
      : toolbox_(std::move(toolbox)), path_(std::move(path)), tool_(std::move(tool)), storedAs_(tool_.name) {}

  const StoredTool& stored() const { return tool_; }
  const String& storedAs() const { return storedAs_; }  // its name in the file

  HRESULT get_Name(BSTR* name) override { return answerText(tool_.name.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return tool_.name = name, S_OK; }
  HRESULT get_DisplayName(BSTR* name) override {
    return tool_.displayName.IsEmpty() ? get_Name(name) : answerText(tool_.displayName.view(), name);
  }
  HRESULT put_DisplayName(const wchar_t* name) override { return tool_.displayName = name, S_OK; }
  HRESULT get_Description(BSTR* text) override {
    return ownOr(tool_.description, &IGPTool::get_Description, text);
  }
  HRESULT put_Description(const wchar_t* text) override { return tool_.description = text, S_OK; }
  HRESULT get_HelpFile(BSTR* file) override { return ownOr(tool_.helpFile, &IGPTool::get_HelpFile, file); }
  HRESULT put_HelpFile(const wchar_t* file) override { return tool_.helpFile = file, S_OK; }
  HRESULT get_HelpContext(std::int32_t* context) override { return answerValue(tool_.helpContext, context); }
  HRESULT put_HelpContext(std::int32_t context) override { return tool_.helpContext = context, S_OK; }
  HRESULT get_Toolbox(IGPToolbox** toolbox) override { return toolbox_.copyTo(toolbox); }
  HRESULT get_StoreRelativePaths(VARIANT_BOOL* relative) override { return answerBool(true, relative); }
  HRESULT put_StoreRelativePaths(VARIANT_BOOL) override { return S_FALSE; }  // there are no others
  HRESULT Store() override {
    if (!toolbox_) return S_FALSE;
    RETURN_IF_FAILED(changeFile(path_, [&](StoredTools& tools) { tools.replace(storedAs_, tool_); }));
    return storedAs_ = tool_.name, S_OK;
  }

  HRESULT get_ParameterInfo(IArray** parameters) override {
    return installed([&](IGPTool& tool) { return tool.get_ParameterInfo(parameters); });
  }
  HRESULT GetRenderer(IGPParameter* parameter, IUnknown** renderer) override {
    return installed([&](IGPTool& tool) { return tool.GetRenderer(parameter, renderer); });
  }
  HRESULT Validate(IArray* parameters, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override {
    return installed(
        [&](IGPTool& tool) { return tool.Validate(parameters, updateValues, environments, messages); });
  }
  HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override {
    return installed([&](IGPTool& tool) { return tool.Execute(parameters, cancel, environments, messages); });
  }

 private:
  template <class Call>
  HRESULT installed(Call&& call) const {
    if (tool_.kind != qiroGPToolKindFunction)
      return reportError(E_NOTIMPL, L"The tool '" + tool_.name.str() + L"' was made by a newer release.");
    if (!installed_) installed_ = findTool(tool_.installed, L"");
    if (installed_) return call(*installed_);
    if (!toolbox_) return reportError(E_FAIL, L"There is no tool '" + tool_.name.str() + L"' here.");
    return reportError(E_FAIL, L"The tool '" + tool_.name.str() + L"' needs '" + tool_.installed.str() +
                                   L"', which is not installed here." + toolboxProblems().str());
  }
  HRESULT ownOr(const String& own, HRESULT (IGPTool::*others)(BSTR*), BSTR* text) const {
    const auto tool = own.IsEmpty() ? findTool(tool_.installed, L"") : nullptr;
    return tool ? (tool.get()->*others)(text) : answerText(own.view(), text);
  }

  const ComPtr<IGPToolbox> toolbox_;
  const String path_;
  StoredTool tool_;
  String storedAs_;
  mutable ComPtr<IGPTool> installed_;  // the same for all steps of a run
};

// "CountFeatures_sample"
String withAlias(const BString& name, const BString& alias) {
  return alias.IsEmpty() ? String(name.c_str()) : String(name.c_str()) + L"_" + alias.c_str();
}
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

class ToolboxFile final : public Object<IGPToolbox, ToolDataset<qiroDTToolbox>> {
 public:
  explicit ToolboxFile(String path) : path_(std::move(path)) { read(); }

  HRESULT get_PathName(BSTR* path) override { return answerText(path_.view(), path); }
  HRESULT get_Name(BSTR* name) override { return answerText(path_.GetBaseName().view(), name); }
  HRESULT get_Alias(BSTR* alias) override {
    return answer([&] { return answerText(read().alias.view(), alias); });
  }
  HRESULT put_Alias(const wchar_t* alias) override {
    return changeFile(path_, [&](StoredTools& tools) { tools.alias = alias; });
  }
  HRESULT get_HelpFile(BSTR* file) override {
    return answer([&] { return answerText(read().helpFile.view(), file); });
  }
  HRESULT get_HelpContext(std::int32_t* context) override {
    return answer([&] { return answerValue(read().helpContext, context); });
  }
  HRESULT SetHelp(const wchar_t* file, std::int32_t context) override {
    return changeFile(path_, [&](StoredTools& tools) { tools.helpFile = file, tools.helpContext = context; });
  }
  HRESULT get_Workspace(IWorkspace** workspace) override {
    return toolboxFolder(path_.GetPath()).copyTo(workspace);
  }

  HRESULT get_Tools(IEnumGPTool** tools) override {
    return answer([&] {
      const StoredTools stored = read();
      std::vector<ComPtr<IGPTool>> list;
      for (const String& name : stored.names()) list.push_back(toolOf(stored.tool(name)));
      return enumerate<IEnumGPTool, IGPTool>(std::move(list)).copyTo(tools);
    });
  }
  HRESULT OpenTool(const wchar_t* name, IGPTool** tool) override {
    if (!tool) return E_POINTER;
    *tool = nullptr;
    return answer([&]() -> HRESULT {
      const StoredTools stored = read();
      return stored.has(name) ? toolOf(stored.tool(name)).copyTo(tool) : S_FALSE;
    });
  }
  HRESULT CreateTool(qiroGPToolKind kind, const wchar_t* name, const wchar_t* displayName,
                     const wchar_t* description, const wchar_t* category, IGPFunction* function,
                     IGPTool** tool) override {
    if (tool) *tool = nullptr;
    if (kind != qiroGPToolKindFunction)
      return reportError(E_NOTIMPL, L"Toolbox files take installed tools only.");
    if (!function) return E_POINTER;
    return answer([&] {
      StoredTool stored;
      stored.name = name, stored.displayName = displayName, stored.description = description;
      stored.category = category, stored.installed = installedNameOf(*function);
      check(changeFile(path_, [&](StoredTools& tools) { tools.add(stored); }));
      return tool ? toolOf(std::move(stored)).copyTo(tool) : S_OK;
    });
  }
  HRESULT DeleteTool(IGPTool* tool) override {
    const auto* const own = dynamic_cast<const FileTool*>(tool);
    if (!own) return tool ? E_INVALIDARG : E_POINTER;
    return changeFile(path_, [&](StoredTools& tools) { tools.remove(own->storedAs()); });
  }

 private:
  StoredTools read() const { return StoredTools(path_, StorageFile::Use::Read); }
  ComPtr<IGPTool> toolOf(StoredTool tool) {
    return make<FileTool>(ComPtr<IGPToolbox>(this), path_, std::move(tool));
  }

  const FileSystemPath path_;
};

// The toolbox files of one folder.
class ToolboxFolder final : public Object<IWorkspace, IToolboxWorkspace> {
 public:
  explicit ToolboxFolder(FileSystemPath folder) : folder_(std::move(folder)) {}

  HRESULT OpenToolbox(const wchar_t* fileName, IGPToolbox** toolbox) override {
    if (!toolbox) return E_POINTER;
    *toolbox = nullptr;
    return answer([&] { return ComPtr<IGPToolbox>(make<ToolboxFile>(pathOf(fileName))).copyTo(toolbox); });
  }
  HRESULT CreateToolbox(const wchar_t* name, const wchar_t* alias, IGPToolbox** toolbox) override {
    if (!toolbox) return E_POINTER;
    *toolbox = nullptr;
    return answer([&] {
      const String path = pathOf(name) + kEnding;
      {
        const std::lock_guard lock(changing);
        StoredTools tools(path, StorageFile::Use::Create);
        tools.alias = alias;
        tools.commit();
      }
      return ComPtr<IGPToolbox>(make<ToolboxFile>(path)).copyTo(toolbox);
    });
  }
  HRESULT DeleteToolbox(const wchar_t* name) override {
    return answer([&] {
      const String path = pathOf(name) + kEnding;
      if (!DeleteFileW(path.view()))
        throw Failure{lastErrorCode(),
                      L"The toolbox '" + path.str() + L"' cannot be deleted: " + errorText(lastError())};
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

const ClassRegistration registration =
    registerClass<ToolboxFolderFactory>(CLSID_ToolboxWorkspaceFactory, L"qiro.ToolboxWorkspaceFactory");

}  // namespace

ComPtr<IWorkspace> toolboxFolder(const String& folder) { return make<ToolboxFolder>(folder); }

ComPtr<IGPTool> toolByName(const String& installedName) {
  StoredTool tool;
  tool.name = tool.installed = installedName;
  return make<FileTool>(nullptr, L"", std::move(tool));
}

String installedNameOf(IGPTool* tool) {
  if (const auto* const own = dynamic_cast<const FileTool*>(tool)) return own->stored().installed;
  BString name, alias;
  ComPtr<IGPToolbox> toolbox;
  if (tool) tool->get_Name(name.out()), tool->get_Toolbox(toolbox.out());
  if (toolbox) toolbox->get_Alias(alias.out());
  return withAlias(name, alias);
}

}  // namespace qiro
