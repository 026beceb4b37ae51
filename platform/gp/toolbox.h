// Tools and the toolboxes that keep them: functions of a library, models and scripts.
//
//   ComPtr<IGPTool> tool;
//   if (toolbox->OpenTool(L"Buffer", tool.out()) == S_OK) tool->get_ParameterInfo(parameters.out());
#pragma once

#include "platform/gp/function.h"

namespace qiro {

struct IMdProcess;
struct IGPToolbox;

// How a tool does its work.
enum qiroGPToolKind : std::int32_t {
  qiroGPToolKindFunction = 1,
  qiroGPToolKindModel = 2,
  qiroGPToolKindScript = 3,
  qiroGPToolKindTask = 7,
};

// Answers IDataset too: its name, its full name, the workspace of its toolbox.
struct IGPTool : IUnknown {
  static constexpr GUID iid = "{3F9B6FE3-0291-4D40-B57D-A2BE141A0BDB}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  virtual HRESULT get_DisplayName(BSTR* name) = 0;
  virtual HRESULT put_DisplayName(const wchar_t* name) = 0;
  virtual HRESULT get_Description(BSTR* text) = 0;
  virtual HRESULT put_Description(const wchar_t* text) = 0;
  virtual HRESULT get_Toolbox(IGPToolbox** toolbox) = 0;  // may be null
  // A fresh array of parameters, holding their default values, at every call.
  virtual HRESULT get_ParameterInfo(IArray** parameters) = 0;
  virtual HRESULT GetRenderer(IGPParameter* parameter, IUnknown** renderer) = 0;  // may be null
  // One message a parameter, at its index. Changes values in the array when asked to.
  virtual HRESULT Validate(IArray* parameters, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                           IGPMessages** messages) = 0;
  virtual HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                          IGPMessages* messages) = 0;
  virtual HRESULT get_HelpFile(BSTR* file) = 0;
  virtual HRESULT put_HelpFile(const wchar_t* file) = 0;
  virtual HRESULT get_HelpContext(std::int32_t* context) = 0;
  virtual HRESULT put_HelpContext(std::int32_t context) = 0;
  // Whether the tool's stored paths are kept relative to its toolbox.
  virtual HRESULT get_StoreRelativePaths(VARIANT_BOOL* relative) = 0;
  virtual HRESULT put_StoreRelativePaths(VARIANT_BOOL relative) = 0;
  virtual HRESULT Store() = 0;  // keeps the changed tool in its toolbox
};

struct IEnumGPTool : IUnknown {
  static constexpr GUID iid = "{A18C0527-7001-42A1-8494-44BAD11A5C36}"_guid;
  virtual HRESULT Next(IGPTool** tool) = 0;  // S_FALSE and null at the end
  virtual HRESULT Reset() = 0;
};

// Answers IDataset too: its name is the toolbox's name.
struct IGPToolbox : IUnknown {
  static constexpr GUID iid = "{335F72EE-B4BE-49B0-9139-7EB6CE6D49C8}"_guid;
  virtual HRESULT get_PathName(BSTR* path) = 0;  // of its file
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_Alias(BSTR* alias) = 0;  // may be empty
  virtual HRESULT put_Alias(const wchar_t* alias) = 0;
  virtual HRESULT get_Tools(IEnumGPTool** tools) = 0;
  virtual HRESULT OpenTool(const wchar_t* name, IGPTool** tool) = 0;  // S_FALSE and null when unknown
  virtual HRESULT CreateTool(qiroGPToolKind kind, const wchar_t* name, const wchar_t* displayName,
                             const wchar_t* description, const wchar_t* category, IGPFunction* function,
                             IGPTool** tool) = 0;
  virtual HRESULT DeleteTool(IGPTool* tool) = 0;
  virtual HRESULT get_HelpFile(BSTR* file) = 0;
  virtual HRESULT get_HelpContext(std::int32_t* context) = 0;
  virtual HRESULT SetHelp(const wchar_t* file, std::int32_t context) = 0;
};

// Of toolbox files that nobody else knows yet: between the two calls changes are kept in memory, and then
// written together. Without the second call they are lost.
struct IGPToolboxChanges : IUnknown {
  static constexpr GUID iid = "{9C2B6E0D-4F0B-4C64-9B2A-7D3A51E8C6F4}"_guid;
  virtual HRESULT BeginChanges() = 0;
  virtual HRESULT EndChanges() = 0;
};

// Marks a toolbox that is one script file; its full name gives the file's path.
struct IScriptFileToolbox : IUnknown {
  static constexpr GUID iid = "{11DB5E3C-E4D3-435E-BC51-2F340B76BA6D}"_guid;
};

// Toolboxes of the installation are never copied or changed; their names and they themselves say so.
struct IGPInstalledToolbox : IUnknown {
  static constexpr GUID iid = "{C0AA4530-7483-47DA-875A-153EBA044592}"_guid;
  virtual HRESULT get_IsInstalled(VARIANT_BOOL* installed) = 0;
};

// A folder whose toolboxes are files.
struct IToolboxWorkspace : IUnknown {
  static constexpr GUID iid = "{F8647C12-529E-4CBD-A2E9-456109948128}"_guid;
  virtual HRESULT OpenToolbox(const wchar_t* fileName, IGPToolbox** toolbox) = 0;
  // Writes NAME.tbx; a failure when there is one.
  virtual HRESULT CreateToolbox(const wchar_t* name, const wchar_t* alias, IGPToolbox** toolbox) = 0;
  virtual HRESULT DeleteToolbox(const wchar_t* name) = 0;
};
// IWorkspaceFactory; its workspaces answer IToolboxWorkspace
inline constexpr CLSID CLSID_ToolboxWorkspaceFactory = "{C1233E2E-B06E-4E56-AD7A-5C8FD769EB7F}"_guid;

// The name object of a tool; answers IName (opens to the tool) and IDatasetName too.
struct IGPToolName : IUnknown {
  static constexpr GUID iid = "{742BA17B-31E3-44FD-9E0F-3868D40486D3}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_ToolboxName(IName** name) = 0;  // its text is the toolbox's path
};

struct IGPToolCopy : IUnknown {
  static constexpr GUID iid = "{2FB41154-9D50-411A-841D-11A3D48A2528}"_guid;
  virtual HRESULT CopyTo(IGPToolbox* target, IGPTool** copy) = 0;  // the copy is stored there
};

// Marks a tool that is copied before it runs, so that a run cannot change it.
struct IGPCopyOnUseTool : IUnknown {
  static constexpr GUID iid = "{19CDF313-8363-46DC-A356-3334C9B83BA1}"_guid;
  virtual HRESULT put_Text(const wchar_t* text) = 0;
};

// The layer files that say how outputs are drawn, by parameter name.
struct IGPToolSymbology : IUnknown {
  static constexpr GUID iid = "{ADA6B529-E9E7-4CF1-875F-BFB55C666B76}"_guid;
  virtual HRESULT SetSymbologyLayer(const wchar_t* parameter, const wchar_t* layerFile) = 0;
  virtual HRESULT GetSymbologyLayer(const wchar_t* parameter, BSTR* layerFile) = 0;
};

struct IGPScriptTool : IUnknown {
  static constexpr GUID iid = "{2B3C449C-D974-47D1-AFCC-F9C0BC708EC6}"_guid;
  virtual HRESULT get_FileName(BSTR* file) = 0;
  virtual HRESULT put_FileName(const wchar_t* file) = 0;
  virtual HRESULT get_IsEmbedded(VARIANT_BOOL* embedded) = 0;  // the script is kept in the toolbox
  // The script that validates the tool's parameters.
  virtual HRESULT get_ValidationScript(BSTR* script) = 0;
  virtual HRESULT put_ValidationScript(const wchar_t* script) = 0;
  virtual HRESULT get_Owner(IUnknown** owner) = 0;  // may be null; answers a path text
  // The places in the script that name data, and putting new values there. See scripting.h.
  virtual HRESULT ParseScript(const wchar_t* path, VARIANT_BOOL embedded, ITrackCancel* cancel,
                              IArray** findings, BSTR* baseFolder) = 0;
  virtual HRESULT WriteFindings(IArray* findings, VARIANT_BOOL store) = 0;
};

struct IEnumMdProcess : IUnknown {
  static constexpr GUID iid = "{9EFD3E9C-A6AA-497F-8E87-B21085FCB32A}"_guid;
  virtual HRESULT Next(IMdProcess** process) = 0;
  virtual HRESULT Reset() = 0;
};
struct IEnumGPVariable : IUnknown {
  static constexpr GUID iid = "{14E8D4D2-B39C-4437-8E2A-A362ABAE4A52}"_guid;
  virtual HRESULT Next(IGPVariable** variable) = 0;
  virtual HRESULT Reset() = 0;
};

// The processes and variables of a model, in its order.
struct IToolModel : IUnknown {
  static constexpr GUID iid = "{A472419F-C831-43BE-B722-DA069BB3EBE9}"_guid;
  virtual HRESULT get_Processes(IEnumMdProcess** processes) = 0;
  virtual HRESULT get_Variables(IEnumGPVariable** variables) = 0;
  virtual HRESULT get_VariableManager(IGPVariableManager** manager) = 0;
  virtual HRESULT GetVariable(const wchar_t* name, IGPVariable** variable) = 0;  // may be null
};
struct IGPModelTool : IUnknown {
  static constexpr GUID iid = "{65274637-F8DE-4B8F-AB31-1456689943E9}"_guid;
  virtual HRESULT get_Model(IToolModel** model) = 0;
  virtual HRESULT putref_Model(IToolModel* model) = 0;  // a changed model takes effect when handed back
};

// What is installed in a folder of its own, with help and toolboxes of its own; its classes are registered in
// CATID_InstalledExtensions.
struct IInstalledExtension : IUnknown {
  static constexpr GUID iid = "{CAD53770-A929-4EF5-888C-FDB802350D3E}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT get_InstallFolder(BSTR* folder) = 0;
};
inline constexpr CATID CATID_InstalledExtensions = "{6E264847-6AAF-4050-8CC9-16B0CDDD620D}"_guid;

// A variable's list of values, where it holds more than one.
struct IGPVariableList : IUnknown {
  static constexpr GUID iid = "{9C5185C9-DFDD-4452-9F64-5BA4803DBD6F}"_guid;
  virtual HRESULT get_Kind(std::int32_t* kind) = 0;  // 0 a value, 1 a list
  virtual HRESULT put_Kind(std::int32_t kind) = 0;
  virtual HRESULT AddValue(IGPValue* value) = 0;
  virtual HRESULT RemoveAll() = 0;
  virtual HRESULT get_Count(std::int32_t* count) = 0;
  virtual HRESULT get_Value(std::int32_t index, IGPValue** value) = 0;
  virtual HRESULT Replace(std::int32_t index, IGPValue* value) = 0;
};
// The path that a variable is stored with.
struct IGPVariablePath : IUnknown {
  static constexpr GUID iid = "{D581F2CA-E5C6-4AAF-BB56-4A1AF5934128}"_guid;
  virtual HRESULT get_Path(BSTR* path) = 0;
  virtual HRESULT put_Path(const wchar_t* path) = 0;
};
struct IMdVariableSymbology : IUnknown {
  static constexpr GUID iid = "{1A26CBBC-398C-4A03-B8E8-4EC9846A4383}"_guid;
  virtual HRESULT get_SymbologyLayer(BSTR* layerFile) = 0;
  virtual HRESULT put_SymbologyLayer(const wchar_t* layerFile) = 0;
};

// A tool that stands for one preset process, as packages and services carry it.
struct IGPTask : IUnknown {
  static constexpr GUID iid = "{00AEF4C5-57E6-438E-8278-66CFD0AD9B45}"_guid;
  virtual HRESULT get_Process(IMdProcess** process) = 0;
  virtual HRESULT putref_Process(IMdProcess* process) = 0;
  virtual HRESULT get_Kind(std::int32_t* kind) = 0;  // 1: all outputs are derived
  virtual HRESULT get_IsPackaged(VARIANT_BOOL* packaged) = 0;
  virtual HRESULT put_IsPackaged(VARIANT_BOOL packaged) = 0;
  // What a user may change of a parameter: `answer` as the user chose it, and the choices.
  virtual HRESULT GetParameter(const wchar_t* name, std::int32_t* answer, IGPParameter** parameter,
                               IGPDomain** choices) = 0;
  virtual HRESULT PutParameter(const wchar_t* name, std::int32_t answer, IGPParameter* parameter,
                               IGPDomain* choices) = 0;
  virtual HRESULT get_Layer(const wchar_t* parameter, IUnknown** layer) = 0;
  virtual HRESULT putref_Layer(const wchar_t* parameter, IUnknown* layer) = 0;
};
struct IGPTaskText : IUnknown {
  static constexpr GUID iid = "{E6470B2F-40C6-4A38-A09D-2268E5BA16C4}"_guid;
  virtual HRESULT get_Text(BSTR* text) = 0;
  virtual HRESULT put_Text(const wchar_t* text) = 0;
};

}  // namespace qiro
