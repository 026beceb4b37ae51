// The tools of toolbox files. Each kind is a class: one stands for an installed tool, others are models,
// scripts or tasks of a user's own. What a kind needs beside names and texts is its content, which is read at
// the first question for it: listing tools reads none, and nothing runs before Execute.
#pragma once

#include <functional>
#include <vector>

#include "framework/tools/runsalong.h"
#include "framework/tools/storedtools.h"
#include "framework/tools/tooldataset.h"
#include "platform/com/object.h"
#include "platform/gp/tooledit.h"
#include "platform/text/bstring.h"

namespace qiro {

class FileTool : public IGPTool,
                 public IGPToolCopy,
                 public IGPToolSymbology,
                 public ToolDataset<qiroDTTool>,
                 public RunsAlong {
 public:
  using Interfaces = InterfaceList<IGPTool, IGPToolCopy, IGPToolSymbology, IDataset>;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  // `toolbox` is null for a tool that is in none.
  FileTool(ComPtr<IGPToolbox> toolbox, StoredTool tool);

  const StoredTool& stored() const { return tool_; }
  const String& storedAs() const { return inFile_.name; }
  // As it stands in a toolbox of that folder.
  StoredTool describedFor(const String& folder);
  // Somebody has changed the file. What was changed here and is not stored yet stays.
  void takeChanges(const StoredTool& tool);

  HRESULT get_Name(BSTR* name) override { return answerText(tool_.name.view(), name); }
  HRESULT put_Name(const wchar_t* name) override { return put(tool_.name, name); }
  HRESULT get_DisplayName(BSTR* name) override {
    return tool_.displayName.IsEmpty() ? get_Name(name) : answerText(tool_.displayName.view(), name);
  }
  HRESULT put_DisplayName(const wchar_t* name) override { return put(tool_.displayName, name); }
  HRESULT get_Description(BSTR* text) override { return answerText(tool_.description.view(), text); }
  HRESULT put_Description(const wchar_t* text) override { return put(tool_.description, text); }
  HRESULT get_HelpFile(BSTR* file) override { return answerText(tool_.helpFile.view(), file); }
  HRESULT put_HelpFile(const wchar_t* file) override { return put(tool_.helpFile, file); }
  HRESULT get_HelpContext(std::int32_t* context) override { return answerValue(tool_.helpContext, context); }
  HRESULT put_HelpContext(std::int32_t context) override {
    return answer([&] { changed(), tool_.helpContext = context; });
  }
  HRESULT get_Toolbox(IGPToolbox** toolbox) override { return toolbox_.copyTo(toolbox); }
  HRESULT get_StoreRelativePaths(VARIANT_BOOL* relative) override { return answerBool(true, relative); }
  HRESULT put_StoreRelativePaths(VARIANT_BOOL) override { return S_FALSE; }  // there are no others
  HRESULT Validate(IArray* parameters, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override;
  HRESULT GetRenderer(IGPParameter* parameter, IUnknown** renderer) override;
  HRESULT Store() override;
  HRESULT CopyTo(IGPToolbox* target, IGPTool** copy) override;
  ComPtr<IGPTool> copyToRunAlong() override;  // as the tool is now, stored or not

 protected:
  virtual void read(IStream*) {}
  virtual void write(IStream*) {}
  // Before the content is used.
  void ready();
  void changed();
  String folder() const;  // of the toolbox
  // At the end of classes whose tools are one object.
  void isGone() const;

  const ComPtr<IGPToolbox> toolbox_;
  StoredTool tool_;

 private:
  HRESULT put(String& text, const wchar_t* value) {
    return answer([&] { changed(), text = value; });
  }

  StoredTool inFile_;  // as it was read or stored last
  bool isRead_ = false, isChanged_ = false;
};

// Models and scripts say themselves what they ask for.
class ParameterizedTool : public FileTool, public IGPToolParameters {
 public:
  using Interfaces = InterfaceList<IGPTool, IGPToolCopy, IGPToolSymbology, IDataset, IGPToolParameters>;
  using FileTool::FileTool;

  HRESULT QueryInterface(REFIID id, void** out) override = 0;
  ULONG AddRef() override = 0;
  ULONG Release() override = 0;

  HRESULT get_ParameterInfo(IArray** parameters) override;
  HRESULT putref_Parameters(IArray* parameters) override;
  HRESULT SetSymbologyLayer(const wchar_t* parameter, const wchar_t* layerFile) override;
  HRESULT GetSymbologyLayer(const wchar_t* parameter, BSTR* layerFile) override;

 protected:
  void read(IStream* content) override;
  void write(IStream* content) override;

 private:
  ComPtr<IGPParameter> find(const wchar_t* name);

  std::vector<ComPtr<IGPParameter>> parameters_;
};

// A model, script or task is one object as long as somebody holds it: who walks through tools that run each
// other knows them again. What stands for an installed tool is a new object each time, since a run may leave
// something in it.
ComPtr<FileTool> openFileTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool);

// The same for tools that a toolbox describes in its own way.
ComPtr<FileTool> heldTool(IGPToolbox* toolbox, const String& name,
                          const std::function<ComPtr<FileTool>()>& make);

// What the kinds are made by.
ComPtr<FileTool> makeToolLink(const ComPtr<IGPToolbox>& toolbox, StoredTool tool);
ComPtr<FileTool> makeModelTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool);
ComPtr<FileTool> makeScriptTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool);
ComPtr<FileTool> makeTaskTool(const ComPtr<IGPToolbox>& toolbox, StoredTool tool);

}  // namespace qiro
