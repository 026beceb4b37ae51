// A tool of a toolbox file that stands for an installed one: under another name, with texts of its own.
#include "framework/tools/filetool.h"
#include "framework/tools/toolboxes.h"
#include "platform/gp/storagefolder.h"

namespace qiro {
namespace {

// "CopyFeatures_sample" says which toolbox it needs.
String missingToolbox(const String& tool) {
  // The last underscore counts, since tool names may have some themselves: in
  // "Copy_Features_sample" it is at 13, and Mid(14) gives "sample". The answer is empty when there
  // is no underscore or when that toolbox is here, because then the toolbox is not what is
  // missing.
  const int end = tool.ReverseFind(L'_');
  if (end < 0) return {};
  const String wanted = tool.Mid(end + 1);
  for (const auto& factory : functionFactories()) {
    BString alias;
    if (factory->get_Alias(alias.out()) == S_OK && wanted.CompareNoCase(alias) == 0) return {};
  }
  return L" The toolbox '" + wanted + L"' is not installed." + toolboxProblems();
}

// Passes the work on to the installed tool, which is looked up at the first call that needs it and
// then kept. Texts of its own go before those of the installed tool.
class ToolLink final : public Object<FileTool> {
 public:
  using Object::Object;

  HRESULT get_Description(BSTR* text) override {
    return ownOr(tool_.description, &IGPTool::get_Description, text);
  }
  HRESULT get_HelpFile(BSTR* file) override { return ownOr(tool_.helpFile, &IGPTool::get_HelpFile, file); }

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

  HRESULT SetSymbologyLayer(const wchar_t* parameter, const wchar_t* layerFile) override {
    // The installed tool is asked first, and what it refuses is not remembered.
    RETURN_IF_FAILED(
        withSymbology([&](IGPToolSymbology& tool) { return tool.SetSymbologyLayer(parameter, layerFile); }));
    return answer([&] {
      changed();
      // Parameter names are compared without case, and the earlier entry goes, so each parameter
      // has at most one layer file.
      std::erase_if(symbology_, [&](const auto& known) { return known.first.CompareNoCase(parameter) == 0; });
      symbology_.emplace_back(parameter, layerFile);
    });
  }
  HRESULT GetSymbologyLayer(const wchar_t* parameter, BSTR* layerFile) override {
    return withSymbology(
        [&](IGPToolSymbology& tool) { return tool.GetSymbologyLayer(parameter, layerFile); });
  }

 private:
  // Reads what write() has written, in the same order: the count, then a parameter and its layer
  // file for each. The paths go through StorageFolder both ways, stored() there and found() here.
  void read(IStream* content) override {
    std::int32_t count = 0;
    check(KelStreamRead(content, &count));
    symbology_.clear();
    for (; count > 0; --count) {
      auto& [parameter, layerFile] = symbology_.emplace_back();
      check(ReadString(content, parameter));
      check(ReadString(content, layerFile));
      layerFile = StorageFolder::found(layerFile);
    }
  }
  void write(IStream* content) override {
    check(KelStreamWrite(content, static_cast<std::int32_t>(symbology_.size())));
    for (const auto& [parameter, layerFile] : symbology_) {
      check(WriteString(content, parameter));
      check(WriteString(content, StorageFolder::stored(layerFile)));
    }
  }

  // find() throws when the tool is missing, and answer() makes that the result of the call.
  // installed_ then stays null, so the next call searches again and can find a toolbox that was
  // installed since.
  template <class Call>
  HRESULT installed(Call&& call) {
    return answer([&]() -> HRESULT {
      if (!installed_) installed_ = find();
      return call(*installed_);
    });
  }
  template <class Call>
  HRESULT withSymbology(Call&& call) {
    return installed([&](IGPTool& tool) {
      const auto drawn = query<IGPToolSymbology>(&tool);
      return drawn ? call(*drawn) : E_NOTIMPL;
    });
  }
  ComPtr<IGPTool> find() {
    const std::wstring name = L"'" + tool_.name.str() + L"'";
    if (tool_.kind != qiroGPToolKindFunction)
      throw Failure{E_NOTIMPL, L"The tool " + name + L" was made by a newer release."};
    const auto tool = findTool(tool_.installed);
    if (!tool && !toolbox_)
      throw Failure{E_FAIL, L"There is no tool " + name + L" here." + missingToolbox(tool_.installed).str()};
    if (!tool)
      throw Failure{E_FAIL, L"The tool " + name + L" needs '" + tool_.installed.str() +
                                L"', which is not installed here." + toolboxProblems().str()};
    ready();
    // The new object does not know the layer files that were set or stored earlier, so they are
    // given to it before its first use.
    for (const auto& [parameter, layerFile] : symbology_)
      if (const auto drawn = query<IGPToolSymbology>(tool))
        check(drawn->SetSymbologyLayer(parameter, layerFile));
    return tool;
  }
  // Searches by itself instead of through installed(), which would fail: for a missing tool the
  // text is just empty. A text of its own spares the search.
  HRESULT ownOr(const String& own, HRESULT (IGPTool::*others)(BSTR*), BSTR* text) const {
    const auto tool = own.IsEmpty() ? findTool(tool_.installed) : nullptr;
    return tool ? (tool.get()->*others)(text) : answerText(own.view(), text);
  }

  std::vector<std::pair<String, String>> symbology_;  // layer files by parameter
  ComPtr<IGPTool> installed_;                         // the same for all steps of a run
};

}  // namespace

ComPtr<FileTool> makeToolLink(const ComPtr<IGPToolbox>& toolbox, StoredTool tool) {
  return make<ToolLink>(toolbox, std::move(tool));
}

}  // namespace qiro
