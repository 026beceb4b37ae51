// The geoprocessor: finds tools by name and runs them, with one set of environments and toolboxes.
//
//   ComPtr<IGeoProcessorImpl> geoprocessor;
//   create<IGeoprocessorFactory>(CLSID_SharedGeoProcessor)->GetGeoprocessor(geoprocessor.out());
#pragma once

#include "platform/gp/result.h"

namespace qiro {

struct IVariantArray;

struct IGeoProcessorImpl : IUnknown {
  static constexpr GUID iid = "{22F78AE4-974A-46BE-8F1D-5B71B98D7442}"_guid;
  virtual HRESULT get_EnvironmentManager(IGPEnvironmentManager** environments) = 0;
  virtual HRESULT get_CancelTracker(ITrackCancel** cancel) = 0;  // answers IProgressor too

  // By name ("Buffer_analysis", "analysis.Buffer"); S_FALSE and null when unknown.
  virtual HRESULT FindTool(const wchar_t* name, IGPTool** tool) = 0;
  virtual HRESULT Execute(IGPTool* tool, IArray* parameters, ITrackCancel* cancel,
                          IGPMessages** messages) = 0;
  // Runs a process; with `async` at once answers a result that fills while the tool runs.
  virtual HRESULT Run(IMdProcess* process, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                      VARIANT_BOOL async, IGeoProcessorResult** result) = 0;
  virtual HRESULT GetTaskStatus(IGeoProcessorResult* result) = 0;
  virtual HRESULT Command(const wchar_t* command, BSTR* result) = 0;

  // Names separated by ",", filtered by a pattern (null for all).
  virtual HRESULT ListTools(const wchar_t* pattern, BSTR* names) = 0;
  virtual HRESULT ListEnvironments(const wchar_t* pattern, BSTR* names) = 0;
  virtual HRESULT ListToolboxes(const wchar_t* pattern, BSTR* names) = 0;
  virtual HRESULT GetToolUsage(const wchar_t* tool, BSTR* usage) = 0;
  virtual HRESULT GetParameterUsage(IGPParameter* parameter, BSTR* usage) = 0;

  virtual HRESULT get_Toolbox(BSTR* name) = 0;
  virtual HRESULT put_Toolbox(const wchar_t* name) = 0;
  virtual HRESULT AddToolboxFile(const wchar_t* path) = 0;
  virtual HRESULT AddToolbox(IGPToolbox* toolbox) = 0;
  virtual HRESULT RemoveToolbox(const wchar_t* name) = 0;
  virtual HRESULT OpenToolbox(const wchar_t* path, IGPToolbox** toolbox) = 0;

  // The choices of a parameter, given all parameters of its tool; null when there is no list.
  virtual HRESULT GetChoices(IArray* parameters, IGPParameter* parameter, IGPCodedValueDomain** choices) = 0;
  // S_OK and another value when that takes the place of the given one.
  virtual HRESULT SubstituteValue(IGPValue* value, IArray* parameters, IGPParameter* parameter,
                                  IGPValue** substitute) = 0;
  virtual HRESULT OpenLocation(const wchar_t* path, IUnknown** object) = 0;

  virtual HRESULT AddMessage(IGPMessage* message) = 0;
  virtual HRESULT SaveSettings(const wchar_t* file) = 0;
  virtual HRESULT LoadSettings(const wchar_t* file) = 0;
  virtual HRESULT put_Scripting(VARIANT_BOOL scripting) = 0;
  virtual HRESULT put_WithinDispatchApplication(VARIANT_BOOL within) = 0;
  virtual HRESULT get_AddCommandLineToolToResult(VARIANT_BOOL* add) = 0;
  virtual HRESULT put_AddCommandLineToolToResult(VARIANT_BOOL add) = 0;
  virtual HRESULT CleanUp() = 0;
  virtual HRESULT Shutdown() = 0;
};

// The parameters of the script tool that runs, or is validated, right now.
struct IGeoprocessorScriptParameters : IUnknown {
  static constexpr GUID iid = "{A26E9C00-1B8A-4426-8344-659BDAB5D101}"_guid;
  virtual HRESULT get_ParameterCount(std::int32_t* count) = 0;
  virtual HRESULT GetParameter(std::int32_t index, IUnknown** value) = 0;
  virtual HRESULT SetParameter(std::int32_t index, IGPValue* value) = 0;
  virtual HRESULT GetParameterAsText(std::int32_t index, BSTR* text) = 0;
  virtual HRESULT SetParameterAsText(std::int32_t index, const wchar_t* text) = 0;
  virtual HRESULT CopyParameter(std::int32_t from, std::int32_t to) = 0;
  virtual HRESULT GetSystemEnvironment(const wchar_t* name, BSTR* value) = 0;
  virtual HRESULT GetValidation(IArray** parameters, IGPTool** tool) = 0;
};

struct IGeoprocessorExecution : IUnknown {
  static constexpr GUID iid = "{E54DC24F-C978-47C6-8C5B-943528D5EE25}"_guid;
  // S_FALSE for a text outside the parameter's choices.
  virtual HRESULT CreateValue(IGPValue* current, const wchar_t* text, IGPParameter* parameter,
                              IGPValue** value) = 0;
  virtual HRESULT get_CanRunAsync(VARIANT_BOOL* can) = 0;
  virtual HRESULT get_KeepsProcess(VARIANT_BOOL* keeps) = 0;  // results take the process
  virtual HRESULT putref_EnvironmentManager(IGPEnvironmentManager* environments) = 0;
};

struct IGeoprocessorCallbackSink : IUnknown {
  static constexpr GUID iid = "{1264C9A8-0AFE-4903-87BA-A39B1F72779D}"_guid;
  virtual HRESULT AddCallbackMessage(IGPMessage* message) = 0;  // may be null
};

struct IGeoprocessorFactory : IUnknown {
  static constexpr GUID iid = "{02BFEDA5-FB9A-4653-963F-D232BE447104}"_guid;
  // S_FALSE tells the caller that it owns the geoprocessor and must shut it down.
  virtual HRESULT GetGeoprocessor(IGeoProcessorImpl** geoprocessor) = 0;
  virtual HRESULT Shutdown() = 0;
};
inline constexpr CLSID CLSID_SharedGeoProcessor = "{602B0005-0AD2-41F1-A831-C640D8586CAD}"_guid;

// A geoprocessor of its own, for programs. Its settings are its own too.
struct IGeoProcessor : IUnknown {
  static constexpr GUID iid = "{86760F59-C322-4506-9AE0-9871CCB528FE}"_guid;
  virtual HRESULT GetEnvironment(const wchar_t* name, VARIANT* value) = 0;
  virtual HRESULT SetEnvironment(const wchar_t* name, const VARIANT& value) = 0;
  virtual HRESULT Execute(const wchar_t* tool, IVariantArray* values, ITrackCancel* cancel,
                          IGeoProcessorResult** result) = 0;
  virtual HRESULT get_OverwriteOutput(VARIANT_BOOL* overwrite) = 0;
  virtual HRESULT put_OverwriteOutput(VARIANT_BOOL overwrite) = 0;
  virtual HRESULT get_AddOutputsToMap(VARIANT_BOOL* add) = 0;
  virtual HRESULT put_AddOutputsToMap(VARIANT_BOOL add) = 0;
  virtual HRESULT get_LogHistory(VARIANT_BOOL* log) = 0;
  virtual HRESULT put_LogHistory(VARIANT_BOOL log) = 0;
};
// IGeoProcessor, IGeoProcessorImpl
inline constexpr CLSID CLSID_GeoProcessor = "{8EEBD7BC-6313-4C09-AE83-7AA9AE207714}"_guid;

}  // namespace qiro
