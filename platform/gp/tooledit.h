// Making tools of one's own in a toolbox file. What is changed takes effect with IGPTool::Store.
//
//   toolbox->CreateTool(qiroGPToolKindModel, L"Accessible", L"", L"", L"", nullptr, tool.out());
//   query<IGPToolParameters>(tool)->putref_Parameters(parameters);   // what it asks its users for
//   query<IGPModelTool>(tool)->get_Model(model.out());
//   query<IToolModelEdit>(model)->AddProcess(buffer);
//   query<IGPModelTool>(tool)->putref_Model(model);
//   tool->Store();
#pragma once

#include "platform/gp/toolbox.h"

namespace qiro {

// Models and scripts. A model's parameter is the variable that is called like its display name.
struct IGPToolParameters : IUnknown {
  static constexpr GUID iid = "{9B6C2F0E-4A3D-4C55-8E0B-71D8F4A2C6B1}"_guid;
  virtual HRESULT putref_Parameters(IArray* parameters) = 0;  // copied
};

struct IToolModelEdit : IUnknown {
  static constexpr GUID iid = "{9B6C2F0E-4A3D-4C55-8E0B-71D8F4A2C6B2}"_guid;
  // Names are unique in a model, letter case aside.
  virtual HRESULT AddVariable(IGPVariable* variable) = 0;
  // Behind the others. The variables in its parameters become the model's.
  virtual HRESULT AddProcess(IMdProcess* process) = 0;
};

// A script that is kept in its toolbox, without a file of its own.
struct IGPScriptText : IUnknown {
  static constexpr GUID iid = "{9B6C2F0E-4A3D-4C55-8E0B-71D8F4A2C6B3}"_guid;
  virtual HRESULT get_Text(BSTR* text) = 0;  // empty for a script that is a file
  virtual HRESULT put_Text(const wchar_t* text) = 0;
};

// Offered by CLSID_ScriptParser.
struct IScriptWriter : IUnknown {
  static constexpr GUID iid = "{9B6C2F0E-4A3D-4C55-8E0B-71D8F4A2C6B4}"_guid;
  // In the encoding and with the line ends of the script `like`, which may be the same file. The old file
  // stays when this fails.
  virtual HRESULT WriteText(const wchar_t* path, const wchar_t* text, const wchar_t* like) = 0;
};

}  // namespace qiro
