// What a run of a tool leaves behind: the process (tool, values, environments) and its result.
#pragma once

#include "platform/gp/toolbox.h"

namespace qiro {

// This interface and the four IMdProcess ones after it derive from IUnknown separately, though
// CLSID_MdProcess answers them all. Move between them with QueryInterface: get_Tool here and
// get_Name of IMdProcessElement both have slot 3, so a forced cast would call the wrong method.
struct IMdProcess : IUnknown {
  static constexpr GUID iid = "{890D0DD1-0F70-4235-9D01-09DE87EC949C}"_guid;
  virtual HRESULT get_Tool(IGPTool** tool) = 0;
  virtual HRESULT putref_Tool(IGPTool* tool) = 0;
  virtual HRESULT get_Parameters(IArray** parameters) = 0;  // its own, with their values
  // Values are found by the name of their parameter, not by its position in the array of
  // get_Parameters.
  virtual HRESULT GetValue(const wchar_t* parameter, IGPValue** value) = 0;
  virtual HRESULT PutValue(const wchar_t* parameter, IGPValue* value) = 0;  // null is allowed
  virtual HRESULT get_EnvironmentManager(IGPEnvironmentManager** environments) = 0;
  virtual HRESULT putref_EnvironmentManager(IGPEnvironmentManager* environments) = 0;
};
struct IMdProcessElement : IUnknown {
  static constexpr GUID iid = "{1CCBE393-62A0-4E14-8A1A-BB9B8849C3D8}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
  virtual HRESULT put_Name(const wchar_t* name) = 0;
  // What is found comes back in the messages, apart from the HRESULT, so a caller has to look at
  // both.
  virtual HRESULT Validate(VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                           IGPMessages** messages) = 0;
};
struct IMdProcessMessages : IUnknown {
  static constexpr GUID iid = "{BF5ADCDD-A477-4CD5-936A-62C939C6D46A}"_guid;
  // Success does not promise an object here; test the pointer before use.
  virtual HRESULT get_Messages(IGPMessages** messages) = 0;  // may be null
  virtual HRESULT putref_Messages(IGPMessages* messages) = 0;
};
struct IMdProcessText : IUnknown {
  static constexpr GUID iid = "{C2A4B06B-5960-4CC2-B53F-2E70443A1BEC}"_guid;
  virtual HRESULT get_Text(BSTR* text) = 0;
  virtual HRESULT put_Text(const wchar_t* text) = 0;
};
struct IMdProcessToolReplace : IUnknown {
  static constexpr GUID iid = "{09EED259-6B26-43B9-BF9F-72FD3D93131D}"_guid;
  virtual HRESULT ReplaceTool(IGPTool* tool, VARIANT_BOOL keepValues) = 0;
};
// IMdProcess, IMdProcessElement, …Messages, …Text, …ToolReplace, IClone, IPersistStream
inline constexpr CLSID CLSID_MdProcess = "{3ADA678C-034D-497C-B893-7ED9E40CA9D0}"_guid;

// Read only. The five setters of IGeoProcessorResultEdit match these getters in order, but are
// reached through QueryInterface.
struct IGeoProcessorResult : IUnknown {
  static constexpr GUID iid = "{E6F5ED50-72BB-42AE-B62F-B749185E2792}"_guid;
  virtual HRESULT get_Status(std::int32_t* status) = 0;
  // The caller initialises the VARIANT before the call and clears it afterwards, since it may hold
  // a string or an object.
  virtual HRESULT get_ReturnValue(VARIANT* value) = 0;
  virtual HRESULT get_Tool(IGPTool** tool) = 0;
  virtual HRESULT get_Parameters(IArray** parameters) = 0;
  virtual HRESULT get_Messages(IGPMessages** messages) = 0;
};
struct IGeoProcessorResultEdit : IUnknown {
  static constexpr GUID iid = "{5D033AA6-ECF8-43C7-AC32-51FD266B9A0C}"_guid;
  virtual HRESULT put_Status(std::int32_t status) = 0;
  virtual HRESULT put_ReturnValue(const VARIANT& value) = 0;
  virtual HRESULT putref_Tool(IGPTool* tool) = 0;
  virtual HRESULT putref_Parameters(IArray* parameters) = 0;
  virtual HRESULT putref_Messages(IGPMessages* messages) = 0;
};
// Leads from a result to the process behind it, and so to the environments, which
// IGeoProcessorResult does not offer.
struct IGeoProcessorResultProcess : IUnknown {
  static constexpr GUID iid = "{23C0C81F-421A-44D9-A123-AE12B3C4E282}"_guid;
  virtual HRESULT get_Process(IMdProcess** process) = 0;
  virtual HRESULT putref_Process(IMdProcess* process) = 0;
};
// IGeoProcessorResult, …Edit, …Process, IPersistStream
inline constexpr CLSID CLSID_GeoProcessorResult = "{867650FA-BD08-49F9-BA7A-BD4CEA917D78}"_guid;

// How a value wants to be seen in a result; asked before its text.
struct IGPVariantContent : IUnknown {
  static constexpr GUID iid = "{C872280B-FD3D-497F-931A-BF13ACAED8FD}"_guid;
  // The VARIANT belongs to the caller, who clears it after use.
  virtual HRESULT GetContent(VARIANT* value) = 0;
};

}  // namespace qiro
