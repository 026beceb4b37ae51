// A function of a library as a tool, and its factory as a toolbox. What the library fixed cannot be
// changed through them: the setters answer S_FALSE. A function is somebody else's code: what it throws ends
// the call, not the process.
#pragma once

#include <utility>
#include <vector>

#include "framework/tools/runsalong.h"
#include "framework/tools/tooldataset.h"
#include "platform/com/object.h"
#include "platform/gp/toolbox.h"
#include "platform/objects/xmlpropertyset.h"
#include "platform/text/bstring.h"
#include "platform/text/string.h"

namespace qiro {

class FunctionTool final : public Object<IGPTool, IGPToolSymbology, IMetadata, ToolDataset<qiroDTTool>>,
                           public RunsAlong {
 public:
  FunctionTool(ComPtr<IGPFunction> function, ComPtr<IGPFunctionFactory> factory)
      : function_(std::move(function)), factory_(std::move(factory)) {}

  HRESULT get_Name(BSTR* name) override { return function_->get_Name(name); }
  HRESULT put_Name(const wchar_t*) override { return S_FALSE; }
  HRESULT get_DisplayName(BSTR* name) override;  // the name when it has no other
  HRESULT put_DisplayName(const wchar_t*) override { return S_FALSE; }
  HRESULT get_Description(BSTR* text) override;
  HRESULT put_Description(const wchar_t*) override { return S_FALSE; }
  HRESULT get_Toolbox(IGPToolbox** toolbox) override;
  HRESULT get_ParameterInfo(IArray** parameters) override;
  HRESULT GetRenderer(IGPParameter* parameter, IUnknown** renderer) override;
  HRESULT Validate(IArray* parameters, VARIANT_BOOL updateValues, IGPEnvironmentManager* environments,
                   IGPMessages** messages) override;
  HRESULT Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                  IGPMessages* messages) override;
  HRESULT get_HelpFile(BSTR* file) override { return function_->get_HelpFile(file); }
  HRESULT put_HelpFile(const wchar_t*) override { return S_FALSE; }
  HRESULT get_HelpContext(std::int32_t* context) override { return function_->get_HelpContext(context); }
  HRESULT put_HelpContext(std::int32_t) override { return S_FALSE; }
  HRESULT get_StoreRelativePaths(VARIANT_BOOL* relative) override {
    return relative ? (*relative = VARIANT_FALSE, S_OK) : E_POINTER;
  }
  HRESULT put_StoreRelativePaths(VARIANT_BOOL) override { return S_FALSE; }
  HRESULT Store() override { return S_FALSE; }

  // The file that the library has for the tool; none where that is missing.
  HRESULT get_Metadata(IPropertySet** metadata) override;
  HRESULT putref_Metadata(IPropertySet*) override { return S_FALSE; }
  HRESULT Update(std::int32_t, std::int32_t) override { return S_OK; }

  // Given once, a layer stands at the parameter whenever the tool is asked for them.
  HRESULT SetSymbologyLayer(const wchar_t* parameter, const wchar_t* layerFile) override;
  HRESULT GetSymbologyLayer(const wchar_t* parameter, BSTR* layerFile) override;

  ComPtr<IGPTool> copyToRunAlong() override;
  bool hasOpenEdits() const;
  void endEdits();  // that a run has left open: a result may keep the tool, and others edit by then

 private:
  template <class Call>
  HRESULT guarded(Call&& call);

  ComPtr<IGPFunction> function_;
  ComPtr<IGPFunctionFactory> factory_;
  std::vector<std::pair<String, String>> symbologyLayers_;  // by parameter
};

}  // namespace qiro
