// GpScriptBase: the core of the object through which scripts run tools. A thread has one; the object that
// a script engine sees (an IDispatch) gets it here and calls its members.
//
//   ComPtr<GpScriptBase> script = GpScriptBase::GetGpScriptBase();
//   ComPtr<IGPEnvironment> setting;
//   ComPtr<IGPTool> tool;
//   if (SUCCEEDED(script->CheckPropertyMethod(L"Buffer_analysis", setting.out(), tool.out()))) …
//
// A script may run as a child of a host, which names a pipe in GP_PIPE_NAME: messages then go to the host,
// and with GP_PROXY_OPS "TRUE" the host does the work as well.
//
// Its members lie in src/scripting, in the files that stand above them here.
//
// Used by one thread at a time. Codes of a run: S_OK; S_FALSE when its messages hold warnings and no
// error; E_FAIL when they hold an error.
#pragma once

#include <memory>
#include <span>

#include "platform/com/answer.h"
#include "platform/gp/geoprocessor.h"
#include "platform/gp/utilities.h"
#include "platform/text/variantvalue.h"
#include "qiro/scripting/datanames.h"
#include "qiro/scripting/listing.h"
#include "qiro/scripting/pipechannel.h"
#include "qiro/scripting/scriptprogress.h"
#include "qiro/support/unknown.h"

namespace qiro {

class ScriptRows;
enum class RowPurpose;
struct CursorQuery;
struct IGpDescribeData;
struct IGpEnumList;
struct IGpEnumObject;
struct IGPNetCDFWorkspace;
struct IGPToolSymbology;
struct IPropertySet;
struct IStringArray;

class GpScriptBase : public Unknown {
 public:
  // The one of this thread, or of the one for which it works; made for the first who asks.
  static ComPtr<GpScriptBase> GetGpScriptBase();
  const wchar_t* GetClassNameW() override { return L"GpScriptBase"; }

  void CheckInternals();
  void ResetInternals();
  HRESULT ResetGeoProcessorOPs(IGPEnvironmentManager* environments);  // null: a new one
  HRESULT ResetEnvironments();
  HRESULT RunASync(bool run, bool* previous);

  // What is a thread's own where several use one object: for as long as one of them calls it.
  struct OfThread {
    ComPtr<IGPEnvironmentManager> settings;
    ComPtr<IGPMessages> messages;
    std::int32_t lastErrorKind = 0;
    String lastErrorText;
  };
  void Exchange(OfThread& other);
  // Names without a folder are looked for in the current workspace: here and in the host.
  HRESULT ShareWorkspace();

  // The text of the last name that was neither a setting nor a tool.
  const String& GetLastErrorText() const { return m_lastErrorText; }
  IGeoProcessorImpl* GetGeoProcessor() const { return m_geoProcessor.get(); }
  PipeChannel* GetOperationsChannel() const { return m_operations; }  // null unless a host does the work

  // --- messages/scriptmessages.cpp: a script's own messages, and those of the last run
  HRESULT AddMessage(const wchar_t* text, std::int32_t code);
  HRESULT AddWarning(const wchar_t* text, std::int32_t code);
  HRESULT AddError(const wchar_t* text, std::int32_t code);
  HRESULT AddReturnMessage(std::int32_t index);
  // To the application whose geoprocessor this is, whatever the pipes; E_FAIL when it does not listen.
  HRESULT AddCallbackMessage(const wchar_t* text);
  HRESULT AddCallbackError(const wchar_t* text);
  HRESULT AddNullMessage();  // a sign of life
  HRESULT AddMessage(qiroGPMessageType type, std::int32_t code);
  HRESULT AddMessage1Args(qiroGPMessageType type, std::int32_t code, const wchar_t* argument);
  HRESULT AddMessage2Args(qiroGPMessageType type, std::int32_t code, const wchar_t* first,
                          const wchar_t* second);
  // By the key of a text of the catalogue, which stands behind its code there.
  HRESULT AddMessage(qiroGPMessageType type, const wchar_t* key);
  HRESULT AddMessage1Args(qiroGPMessageType type, const wchar_t* key, const wchar_t* argument);
  HRESULT AddMessage2Args(qiroGPMessageType type, const wchar_t* key, const wchar_t* first,
                          const wchar_t* second);
  HRESULT GenerateMessage(qiroGPMessageType type, std::int32_t code, BSTR* text);
  HRESULT GenerateMessage1Args(qiroGPMessageType type, std::int32_t code, const wchar_t* argument,
                               BSTR* text);
  HRESULT GenerateMessage2Args(qiroGPMessageType type, std::int32_t code, const wchar_t* first,
                               const wchar_t* second, BSTR* text);
  HRESULT GenerateMessage(qiroGPMessageType type, const wchar_t* key, BSTR* text);
  HRESULT GenerateMessage1Args(qiroGPMessageType type, const wchar_t* key, const wchar_t* argument,
                               BSTR* text);
  HRESULT GenerateMessage2Args(qiroGPMessageType type, const wchar_t* key, const wchar_t* first,
                               const wchar_t* second, BSTR* text);
  HRESULT GetReturnMessages(IGPMessages** messages);
  HRESULT get_MessageCount(std::int32_t* count);
  HRESULT GetMessage(std::int32_t index, BSTR* text);  // -1: the text of all
  HRESULT GetSeverity(std::int32_t index, std::int32_t* severity);
  HRESULT GetReturnCode(std::int32_t index, std::int32_t* code);
  HRESULT GetMessages(VARIANT* severity, BSTR* text);  // 1 warnings, 2 errors, else all
  HRESULT get_MaxSeverity(std::int32_t* severity);
  HRESULT ClearMessages() { return m_returnMessages.reset(), S_OK; }
  static std::int32_t InternalGetMaxSeverity(IGPMessages* messages);
  static void WriteConsoleMessage(IGPMessage* message);
  static HRESULT GenerateSystemErrors(HRESULT code, BSTR* text);
  static HRESULT ChainError(HRESULT code, const wchar_t* text);

  // --- messages/progressor.cpp: progress
  HRESULT SetProgressor(const wchar_t* type, const wchar_t* label, std::int32_t minimum, std::int32_t maximum,
                        std::int32_t interval);
  HRESULT ResetProgressor();
  HRESULT SetProgressorLabel(const wchar_t* label);
  HRESULT SetProgressorPosition(std::int32_t position);  // -1: one step
  HRESULT GetTrackCancel(ITrackCancel** cancel);

  // --- settings.cpp: names, of settings as properties and of tools as methods
  HRESULT CheckPropertyMethod(const String& name, IGPEnvironment** environment, IGPTool** tool);
  HRESULT CheckProperty(const String& name, IGPEnvironment** environment);
  HRESULT CheckMethod(const String& name, IGPTool** tool);
  HRESULT ClearProperty(const String& name);
  HRESULT GetProperty(IGPEnvironment* environment, VARIANT* value);
  HRESULT PutProperty(IGPEnvironment* environment, const VARIANT& value);

  // --- tools/invocation.cpp: runs
  // Outputs come back into the arguments at their positions.
  HRESULT InvokeMethod(IGPTool* tool, std::span<Variant> arguments, ITrackCancel* cancel,
                       IUnknown* environments, VARIANT* returnValue);
  // `asynchronous`: returns at once with a result that fills while the tool runs.
  HRESULT InvokeMethodEx(IGPTool* tool, std::span<Variant> arguments, ITrackCancel* cancel,
                         IUnknown* environments, bool asynchronous, IGeoProcessorResult** result);
  HRESULT CreateResult(IGPTool* tool, const wchar_t* text, IGeoProcessorResult** result);
  HRESULT ValidateDerivedOutputs(IGPTool* tool, IGPEnvironmentManager* environments, IArray* parameters);

  // --- tools/validation.cpp: without a run, and for script code that takes part in one
  HRESULT ValidateMethod(IGPTool* tool, std::span<Variant> arguments, IUnknown* environments);
  HRESULT SetValidateParameters(IArray* parameters, IGPTool* tool);
  HRESULT GetValidateParameters(IArray** parameters, IGPTool** tool);
  HRESULT SetValidateMessages(IGPMessages* messages);
  HRESULT GetValidateMessages(IGPMessages** messages);
  HRESULT SetSymbologyLayer(IGPTool* tool, const wchar_t* parameter, const wchar_t* layer);
  HRESULT GetSymbologyLayer(IGPTool* tool, const wchar_t* parameter, BSTR* layer);
  HRESULT GenerateChoiceList(IArray* values, IGPParameter* parameter, IGPCodedValueDomain** domain);

  // --- values/conversion.cpp: arguments as values
  // S_FALSE for no value: empty, null, "" and "#".
  HRESULT ScriptVariant2GPValue(const VARIANT* argument, IGPParameter* parameter, IArray* parameters,
                                bool reportErrors, bool checkCodedDomain, const wchar_t* toolLabel,
                                IGPValue* currentValue, IGPValue** newValue);
  void Variant2GPValue(VARIANT* argument, IGPDataType* dataType, IGPValue** value);
  HRESULT Variant2DataElement(VARIANT* argument, IDataElement** element);
  HRESULT CreateParameterValue(const wchar_t* text, IGPDataType* type, qiroGPParameterDirection direction,
                               IGPValue** value);
  HRESULT DecodeDETable(IGPValue* value, IDETable** table);
  HRESULT GetNameObjectFromLocation(const wchar_t* path, IName** name);
  HRESULT FindEnvironment(const wchar_t* name, IGPEnvironment** environment);
  HRESULT GetSpRef(const VARIANT* argument, ISpatialReference** reference);
  HRESULT GetValueTable(VARIANT* argument, String& text);
  void GetWorkspace(VARIANT* argument, IWorkspace** workspace);
  HRESULT GetDataType(const wchar_t* name, IGPDataType** type);
  static HRESULT MatchCodedValue(IGPCodedValueDomain* domain, const wchar_t* text, IGPValue** value);

  // --- tools/toolservices.cpp: tools by name
  // Arguments are named by their parameters, or by their positions as text.
  HRESULT Execute(const wchar_t* tool, IPropertySet* arguments, ITrackCancel* cancel, IGPMessages** messages);
  HRESULT GetParameterName(const wchar_t* tool, std::int32_t index, BSTR* name);
  HRESULT CreateGPValueFromVariant(IGPParameter* parameter, const VARIANT& value, IGPValue** result);
  HRESULT Usage(const wchar_t* tool, BSTR* usage);
  HRESULT ToolUsage(IGPTool* tool, BSTR* usage);
  HRESULT Command(const wchar_t* command, BSTR* result);  // S_FALSE when it fails
  HRESULT CheckTaskStatus(IGeoProcessorResult* result);
  HRESULT get_EnvironmentManager(IGPEnvironmentManager** environments);
  HRESULT WithinDispatchApp();

  // --- tools/toolboxes.cpp
  HRESULT get_Toolbox(BSTR* name);  // the one that is asked first
  HRESULT put_Toolbox(const wchar_t* name);
  HRESULT AddToolbox(const wchar_t* path);
  HRESULT AddToolbox(IGPToolbox* toolbox);
  HRESULT RemoveToolbox(const wchar_t* name);
  HRESULT OpenToolbox(const wchar_t* path, IGPToolbox** toolbox);

  // --- tools/scripttool.cpp: the parameters of the script tool that runs; none where no script tools run
  HRESULT get_ParameterCount(std::int32_t* count);
  HRESULT GetParameter(std::int32_t index, IGPValue** value);
  HRESULT SetParameter(std::int32_t index, IGPValue* value);
  HRESULT GetParameterAsText(std::int32_t index, BSTR* text);
  HRESULT GetParameterValues(std::int32_t index,
                             IDispatch** values);  // a list of texts, or of rows with them
  HRESULT SetParameterAsText(std::int32_t index, const wchar_t* text);
  HRESULT CopyParameter(std::int32_t from, std::int32_t to);
  HRESULT GetSystemEnvironment(const wchar_t* name, BSTR* value);
  HRESULT get_IsScriptTool(VARIANT_BOOL* is);  // whether a host does the work

  // --- settingsfile.cpp: flags, and settings in files
  HRESULT get_AddCommandLineToolToResult(VARIANT_BOOL* value);
  HRESULT put_AddCommandLineToolToResult(VARIANT_BOOL value);
  HRESULT get_AddOutputsToMap(VARIANT_BOOL* value);
  HRESULT put_AddOutputsToMap(VARIANT_BOOL value);
  HRESULT get_OverwriteOutput(VARIANT_BOOL* value);
  HRESULT put_OverwriteOutput(VARIANT_BOOL value);
  HRESULT get_TemporaryMapLayers(VARIANT_BOOL* value);
  HRESULT put_TemporaryMapLayers(VARIANT_BOOL value);
  HRESULT get_LogHistory(VARIANT_BOOL* value);
  HRESULT put_LogHistory(VARIANT_BOOL value);
  HRESULT SaveSettings(const wchar_t* file);  // those that hold for this script
  HRESULT LoadSettings(const wchar_t* file);
  // "MERSENNE_TWISTER", "STANDARD_C", else "ACM599".
  static HRESULT CreateRandomNumberGenerator(std::int32_t seed, const wchar_t* type,
                                             IGPRandomNumberGenerator** generator);

  // --- installation.cpp: what is installed
  HRESULT GetInstallInfo(const wchar_t* unused, IPropertySet** info);
  HRESULT GetInstallations(IStringArray** products);
  static bool GetInstallationKeyPath(String& path);  // false for the maker's key alone

  // How scripts see answers: from 9.25 on extents come as envelopes, before as texts.
  HRESULT put_ScriptVersion(double version) { return m_scriptVersion = version, S_OK; }
  HRESULT get_ScriptVersion(double* version) const { return answerValue(m_scriptVersion, version); }

  // --- dataaccess.cpp: data
  HRESULT Exists(VARIANT* data, VARIANT* dataType, VARIANT_BOOL* exists);
  HRESULT RefreshCatalog(VARIANT* data);
  HRESULT GetDataElement(VARIANT* data, VARIANT* dataType, IDataElement** element);
  HRESULT Open(IGPValue* value, IUnknown** object);
  HRESULT OpenFromLocation(const wchar_t* path, IUnknown** object);
  HRESULT TestSchemaLock(const wchar_t* path, BSTR* answer);  // "TRUE", "FALSE" or "ERROR"
  // E_FAIL for what is no NetCDF file.
  static HRESULT CreateGpNetCDFWorkspaceObj(const wchar_t* path, IGPNetCDFWorkspace** value);
  HRESULT Describe(VARIANT* data, VARIANT* dataType, IGpDescribeData** description);
  HRESULT ListFields(VARIANT* data, VARIANT* wildCard, VARIANT* fieldType, IGpEnumObject** fields);
  HRESULT ListIndexes(VARIANT* data, VARIANT* wildCard, IGpEnumObject** indexes);

  // --- lists/scriptlists.cpp: of the current workspace, of tools, settings and toolboxes
  // Missing arguments take everything. Types are words such as "point", "dbase", "raster", "filegdb".
  HRESULT ListFeatureClasses(VARIANT* wildCard, VARIANT* type, VARIANT* featureDataset, IGpEnumList** list);
  HRESULT ListTables(VARIANT* wildCard, VARIANT* type, IGpEnumList** list);
  HRESULT ListDatasets(VARIANT* wildCard, VARIANT* type, IGpEnumList** list);
  HRESULT ListRasters(VARIANT* wildCard, VARIANT* type, IGpEnumList** list);
  HRESULT ListWorkspaces(VARIANT* wildCard, VARIANT* type, IGpEnumList** list);  // full paths
  HRESULT ListFiles(VARIANT* wildCard, IGpEnumList** list);
  HRESULT ListTools(VARIANT* wildCard, IGpEnumList** list);
  HRESULT ListEnvironments(VARIANT* wildCard, IGpEnumList** list);
  HRESULT ListToolboxes(VARIANT* wildCard, IGpEnumList** list);

  // --- names/scriptnames.cpp: as a workspace (else the current one) takes them
  // GetLastErrorText tells what was wrong with a name.
  static bool IsInlineVariable(const wchar_t* name);
  HRESULT ValidateFieldName(const wchar_t* name, VARIANT* workspace, BSTR* valid);
  HRESULT ValidateTableName(const wchar_t* name, VARIANT* workspace, BSTR* valid);
  HRESULT QualifyFieldName(const wchar_t* name, VARIANT* workspace, BSTR* qualified);
  HRESULT QualifyTableName(const wchar_t* name, VARIANT* workspace, BSTR* qualified);
  HRESULT ParseFieldName(const wchar_t* name, VARIANT* workspace, BSTR* parts);
  HRESULT ParseTableName(const wchar_t* name, VARIANT* workspace, BSTR* parts);
  HRESULT CreateScratchName(VARIANT* prefix, VARIANT* suffix, VARIANT* dataType, VARIANT* workspace,
                            BSTR* path);
  HRESULT CreateUniqueName(const wchar_t* name, VARIANT* workspace, BSTR* path);

  // --- rows/cursors.cpp
  // Fields and sort fields are separated by ";": "NAME D;POP". Without a reference rows come in that of the
  // data; `area` is an envelope. Releasing the rows ends the cursor.
  HRESULT SearchCursor(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields, VARIANT* sort,
                       VARIANT* area, IGpEnumObject** rows);
  HRESULT UpdateCursor(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields, VARIANT* sort,
                       VARIANT* area, IGpEnumObject** rows);
  HRESULT InsertCursor(VARIANT* data, VARIANT* reference, IGpEnumObject** rows);

 protected:
  GpScriptBase();
  ~GpScriptBase() override;

 private:
  HRESULT deliver(qiroGPMessageType type, std::int32_t code, const wchar_t* text);
  HRESULT addGenerated(qiroGPMessageType type, std::int32_t code, HRESULT generated, const BString& text);
  ComPtr<ITrackCancel> tracker();  // null with a host
  HRESULT failWithMessages(HRESULT result,
                           std::initializer_list<std::pair<std::int32_t, const wchar_t*>> messages);
  HRESULT refuseSetting(HRESULT result);
  HRESULT ownSetting(IGPEnvironment* shown, ComPtr<IGPEnvironment>& own);
  HRESULT setFromObject(IUnknown* object, IGPEnvironment* target);
  HRESULT GenerateParameters(IGPTool* tool, std::span<const Variant> arguments, IArray** parameters);
  HRESULT GenerateEnvOverride(IUnknown* environments, IGPEnvironmentManager** manager);
  HRESULT fillDefaultOutputs(IGPTool* tool, std::span<const Variant> arguments, IArray* parameters);
  HRESULT valueFromText(const VARIANT& argument, IGPParameter* parameter, IArray* parameters,
                        bool reportErrors, bool checkCodedDomain, const wchar_t* toolLabel,
                        IGPValue* currentValue, ComPtr<IGPValue>& value);
  ComPtr<IGPValue> valueFromObject(IUnknown* object, IGPParameter* parameter);
  HRESULT valueFromScriptObject(IUnknown* object, IGPParameter* parameter, IGPValue* currentValue,
                                ComPtr<IGPValue>& value, std::int32_t& message);
  HRESULT codeOfRun(HRESULT result);
  HRESULT finish(IGPTool* tool, std::span<Variant> arguments, IArray* parameters, IMdProcess* process,
                 HRESULT hr, IGeoProcessorResultEdit* result);
  ComPtr<IGPValue> valueOfArgument(VARIANT* data, VARIANT* dataType);
  HRESULT exist(IGPValue* value);  // S_FALSE: it does not
  HRESULT noSuchData(VARIANT* data) const;
  HRESULT readRowQuery(VARIANT* data, VARIANT* where, VARIANT* reference, VARIANT* fields, VARIANT* sort,
                       VARIANT* area, CursorQuery& query);
  HRESULT openCursor(RowPurpose purpose, const CursorQuery& query, IGpEnumObject** result);
  static HRESULT explainRefusedRows(const CursorQuery& query, HRESULT code);
  HRESULT openRowsOf(RowPurpose purpose, const CursorQuery& query, std::unique_ptr<ScriptRows>& rows);
  HRESULT decodeTable(VARIANT* data, ComPtr<IDETable>& table);  // S_OK: there is one
  bool lockByHost(const wchar_t* path, String& answer);

  ComPtr<IGPToolSymbology> symbologyOf(IGPTool* tool) const;

  ComPtr<IGeoprocessorScriptParameters> scriptParameters(HRESULT& hr) const;
  HRESULT getFlag(HRESULT (IGPEnvironmentManagerSettings::*get)(VARIANT_BOOL*), VARIANT_BOOL* value);
  HRESULT putFlag(HRESULT (IGPEnvironmentManagerSettings::*put)(VARIANT_BOOL), VARIANT_BOOL value);
  HRESULT listWorkspace(const wchar_t* kind, VARIANT* wildCard, VARIANT* type, VARIANT* dataset,
                        IGpEnumList** list);
  HRESULT listNames(HRESULT (IGeoProcessorImpl::*source)(const wchar_t*, BSTR*), VARIANT* wildCard,
                    IGpEnumList** list);
  template <PipeOperation kQuestion>
  HRESULT answerName(const wchar_t* name, VARIANT* workspace, BSTR* answer);

  // What the script asks, answered by the host or here (src/scripting/pipe/work.h).
  template <PipeOperation kOperation, class... Arguments>
  HRESULT work(Arguments&&... arguments);
  HRESULT askForTool(bool validateOnly, IGPTool* tool, IArray* parameters,
                     IGPEnvironmentManager* environments, ComPtr<IGPMessages>& messages,
                     ComPtr<IGPEnvironmentManager>* settingsOfRun = nullptr);
  HRESULT sendMessage(IGPMessage* message);
  HRESULT changeSetting(IGPEnvironment* environment, const VARIANT& value);
  bool hasHost() const { return m_operations != nullptr; }
  bool hostIsGone();
  HRESULT checkHost() const;  // a failure when there should be one and it is gone

  static void GPValue2Variant(IGPValue* value, VARIANT* variant);

  ComPtr<IGeoprocessorFactory> m_geoProcessorFactory;
  ComPtr<IGeoProcessorImpl> m_geoProcessor;
  bool m_ownsGeoProcessor = false;
  ComPtr<IGPEnvironmentManager> m_environmentManager;
  ComPtr<IGPUtilities> m_utilities;
  ScriptProgress m_progress;
  ComPtr<IGPMessages> m_returnMessages;
  ComPtr<IArray> m_validateParameters;
  ComPtr<IGPTool> m_validateTool;
  ComPtr<IGPMessages> m_validateMessages;
  std::int32_t m_lastErrorKind = 0;
  String m_lastErrorText;
  double m_scriptVersion = 9.0;
  bool m_proxyOperations = false;  // asked for, whether there is a host or not
  bool m_runAsync = false;
  std::int32_t m_invocationCount = 0;
  std::unique_ptr<PipeChannel> m_messageChannel;  // null without a host
  PipeChannel* m_operations = nullptr;            // the same, when the host does the work
  std::pair<unsigned, String> m_toldWorkspace;    // to the host of this process: the forks before it
};

}  // namespace qiro
