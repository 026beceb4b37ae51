#include "framework/tools/functiontool.h"

#include <exception>
#include <optional>

#include "framework/tools/toolboxes.h"
#include "framework/utilities/layervalue.h"
#include "framework/utilities/meantvalue.h"
#include "framework/utilities/valuebynow.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/descriptions.h"
#include "platform/gp/toolboxlibrary.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/os/utf8.h"
#include "platform/text/variantvalue.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "qiro/toolbase/namingrun.h"
#include "qiro/utilities/metadatafiles.h"

namespace qiro {
namespace {

ComPtr<IGPParameter> parameterNamed(IArray* parameters, const wchar_t* wanted) {
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    BString name;
    if (parameter && SUCCEEDED(parameter->get_Name(name.out())) && name.CompareNoCase(wanted) == 0)
      return parameter;
  }
  return nullptr;
}

class FunctionToolbox final
    : public Object<IGPToolbox, IGPInstalledToolbox, IToolboxLibrary, ToolDataset<qiroDTToolbox>> {
 public:
  explicit FunctionToolbox(ComPtr<IGPFunctionFactory> factory) : factory_(std::move(factory)) {}

  HRESULT get_PathName(BSTR* path) override { return answerText({}, path); }
  HRESULT get_Name(BSTR* name) override { return factory_->get_Name(name); }
  HRESULT get_Alias(BSTR* alias) override { return factory_->get_Alias(alias); }
  HRESULT put_Alias(const wchar_t*) override { return S_FALSE; }
  HRESULT get_Tools(IEnumGPTool** tools) override {
    ComPtr<IArray> names;
    std::vector<ComPtr<IGPTool>> list;
    RETURN_IF_FAILED(factory_->GetFunctionNames(names.out()));
    for (const auto& function : elementsOf<IGPName>(names)) {
      BString name;
      ComPtr<IGPTool> tool;
      if (function && SUCCEEDED(function->get_Name(name.out())) && OpenTool(name, tool.out()) == S_OK)
        list.push_back(tool);
    }
    return enumerate<IEnumGPTool, IGPTool>(std::move(list)).copyTo(tools);
  }
  HRESULT OpenTool(const wchar_t* name, IGPTool** tool) override {
    if (!tool) return E_POINTER;
    *tool = nullptr;
    ComPtr<IGPFunction> function;
    RETURN_IF_FAILED(factory_->GetFunction(name, function.out()));
    return function ? ComPtr<IGPTool>(make<FunctionTool>(function, factory_)).copyTo(tool) : S_FALSE;
  }
  HRESULT CreateTool(qiroGPToolKind, const wchar_t*, const wchar_t*, const wchar_t*, const wchar_t*,
                     IGPFunction*, IGPTool** tool) override {
    if (tool) *tool = nullptr;
    return E_ACCESSDENIED;
  }
  HRESULT DeleteTool(IGPTool*) override { return E_ACCESSDENIED; }
  HRESULT get_HelpFile(BSTR* file) override { return answerText({}, file); }
  HRESULT get_HelpContext(std::int32_t* context) override {
    return context ? (*context = 0, S_OK) : E_POINTER;
  }
  HRESULT SetHelp(const wchar_t*, std::int32_t) override { return S_FALSE; }

  HRESULT get_IsInstalled(VARIANT_BOOL* installed) override {
    return installed ? (*installed = VARIANT_TRUE, S_OK) : E_POINTER;
  }
  HRESULT get_LibraryPath(BSTR* path) override {
    return answer([&] { return answerText(userLibraryOf(factory_.get()).view(), path); });
  }

 private:
  ComPtr<IGPFunctionFactory> factory_;
};

}  // namespace

ComPtr<IGPToolbox> toolboxOf(IGPFunctionFactory* factory) {
  return factory ? ComPtr<IGPToolbox>(make<FunctionToolbox>(ComPtr<IGPFunctionFactory>(factory))) : nullptr;
}

template <class Call>
HRESULT FunctionTool::guarded(Call&& call) {
  const auto stopped = [this](const std::wstring& reason) {
    BString label;
    get_DisplayName(label.out());
    return reportError(E_FAIL, String(label.c_str()).str() + L" stopped unexpectedly" + reason);
  };
  try {
    return call();
  } catch (const Failure&) {
    return answerException();  // the tool's own words
  } catch (HRESULT) {
    return answerException();  // those of the call that has failed
  } catch (const std::exception& error) {
    return stopped(L": " + fromUtf8(error.what()));
  } catch (...) {
    return stopped(L".");
  }
}

HRESULT FunctionTool::get_DisplayName(BSTR* name) {
  BString label;
  return SUCCEEDED(function_->get_DisplayName(label.out())) && !label.IsEmpty() ? label.copyTo(name)
                                                                                : get_Name(name);
}

HRESULT FunctionTool::get_ParameterInfo(IArray** parameters) {
  RETURN_IF_FAILED(guarded([&] { return function_->get_ParameterInfo(parameters); }));
  for (const auto& [name, layer] : symbologyLayers_) {
    if (const auto edit = query<IGPParameterEdit3>(parameterNamed(*parameters, name)))
      edit->put_SymbologyLayer(layer);
  }
  return S_OK;
}

HRESULT FunctionTool::get_Metadata(IPropertySet** metadata) {
  BString file;
  ComPtr<IPropertySet> read;
  if (!metadata) return E_POINTER;
  *metadata = nullptr;
  RETURN_IF_FAILED(function_->get_MetadataFile(file.out()));
  const HRESULT hr = GeoprocessingUtil::LoadMetadataFile(file, read.out());
  return hr == S_OK && read ? read.copyTo(metadata) : hr;
}

HRESULT FunctionTool::SetSymbologyLayer(const wchar_t* parameter, const wchar_t* layerFile) {
  ComPtr<IArray> parameters;
  RETURN_IF_FAILED(get_ParameterInfo(parameters.out()));
  if (!parameterNamed(parameters.get(), parameter))
    return reportError(E_INVALIDARG, L"The tool has no parameter '" + String(parameter).str() + L"'.");
  symbologyLayers_.emplace_back(parameter, layerFile);  // the last one holds
  return S_OK;
}

HRESULT FunctionTool::GetSymbologyLayer(const wchar_t* parameter, BSTR* layerFile) {
  if (!layerFile) return E_POINTER;
  *layerFile = nullptr;
  ComPtr<IArray> parameters;
  RETURN_IF_FAILED(get_ParameterInfo(parameters.out()));
  const auto found = query<IGPParameter3>(parameterNamed(parameters.get(), parameter));
  return found ? found->get_SymbologyLayer(layerFile)
               : reportError(E_INVALIDARG, L"The tool has no parameter '" + String(parameter).str() + L"'.");
}

HRESULT FunctionTool::Execute(IArray* parameters, ITrackCancel* cancel, IGPEnvironmentManager* environments,
                              IGPMessages* messages) {
  return guarded([&] { return function_->Execute(parameters, cancel, environments, messages); });
}

bool FunctionTool::hasOpenEdits() const {
  const auto* const own = dynamic_cast<GPFunctionBase*>(function_.get());
  return own && own->hasOpenEdits();
}

void FunctionTool::endEdits() {
  if (auto* const own = dynamic_cast<GPFunctionBase*>(function_.get())) own->discardEdits();
}

// A run may leave something in its function.
ComPtr<IGPTool> FunctionTool::copyToRunAlong() {
  BString name;
  ComPtr<IGPFunction> function;
  check(get_Name(name.out()));
  if (factory_) check(factory_->GetFunction(name, function.out()));
  if (!function) return this;
  const auto copy = make<FunctionTool>(function, factory_);
  copy->symbologyLayers_ = symbologyLayers_;
  return copy;
}

HRESULT FunctionTool::get_Description(BSTR* text) {
  BString name;
  ComPtr<IGPName> described;
  RETURN_IF_FAILED(get_Name(name.out()));
  if (factory_) factory_->GetFunctionName(name, described.out());
  return described ? described->get_Description(text) : answerText({}, text);
}

HRESULT FunctionTool::get_Toolbox(IGPToolbox** toolbox) { return toolboxOf(factory_.get()).copyTo(toolbox); }

HRESULT FunctionTool::GetRenderer(IGPParameter* parameter, IUnknown** renderer) {
  if (!renderer) return E_POINTER;
  *renderer = nullptr;
  Variant answer;
  RETURN_IF_FAILED(function_->GetRenderer(parameter, answer.out()));
  return ComPtr<IUnknown>(answer.object()).copyTo(renderer);
}

namespace {

ComPtr<IGPValue> valueIn(const ComPtr<IGPParameter3>& parameter) {
  ComPtr<IGPValue> value;
  GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
  return value;
}

// Outputs that nobody named are proposed, and described by what the inputs are. A step of a model has a variable there, which
// may be empty; one of a derived output holds what an earlier run has made.
HRESULT describeOutputs(IArray* parameters, IGPEnvironmentManager* environments, const wchar_t* tool) {
  for (const auto& output : elementsOf<IGPParameter3>(parameters)) {
    ComPtr<IGPSchema> schema;
    if (!output || FAILED(output->get_Schema(schema.out())) || !schema) continue;
    const bool isDerived = told(output, &IGPParameter::get_ParameterType) == qiroGPParameterTypeDerived;
    const auto before = valueIn(output);
    const bool wasFilled = isFilled(before.get());
    const bool wasGiven = wasFilled && told(output, &IGPParameter::get_Altered);
    if (wasGiven && !isDerived) continue;
    RETURN_IF_FAILED(schema->UpdateSchema(output.get(), parameters, environments, tool));
    const auto now = valueIn(output);
    if (!wasFilled && isFilled(now.get())) query<IGPParameterEdit>(output)->put_Altered(VARIANT_FALSE);
    // What a step has selected in this very data is selected for the next one, which may be run alone.
    if (wasGiven && selectedRowsOf(before.get()) && placeKnownTo(before.get()) == placeKnownTo(now.get()))
      RETURN_IF_FAILED(GPFunctionBase::PackGPValue(before.get(), output.get()));
  }
  return S_OK;
}

// What took the place of an input would be all that is left of it. Tools that change an input on purpose say so by a
// derived output. Where a tool has found a fault of its own, its words stay.
void refuseOutputsOverInputs(IArray* parameters, IGPMessages* messages) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  std::vector<std::int32_t> inputs, outputs;
  for (std::int32_t i = 0; i < countOf(parameters); ++i) {
    const auto parameter = elementAt<IGPParameter>(parameters, i);
    ComPtr<IGPValue> value;
    ComPtr<IGPMessage> found;
    if (!told(parameter, &IGPParameter::get_Enabled)) continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    if (isInput(parameter.get())) {
      if (namesData(told(parameter, &IGPParameter::get_DataType).get())) inputs.push_back(i);
    } else if (query<IDataElement>(value) &&
               told(parameter, &IGPParameter::get_ParameterType) != qiroGPParameterTypeDerived) {
      messages->get_Message(i, found.out());
      if (!told(found, &IGPMessage::IsError)) outputs.push_back(i);
    }
  }
  for (const std::int32_t output : outputs)
    for (const std::int32_t input : inputs)
      GPFunctionBase::TestInputNotOutput(utilities.get(), parameters, parameters, input, -1, output,
                                         messages);
}

}  // namespace

// The function's own word comes between the framework's tests: it completes the values before them, and
// adds to their messages.
HRESULT FunctionTool::Validate(IArray* parameters, VARIANT_BOOL updateValues,
                               IGPEnvironmentManager* environments, IGPMessages** messages) {
  return guarded([&] {
    const auto own = query<IGPFunction2>(function_);
    // In a run they are its own copies already, and keep what the function completes.
    std::optional<ModelVariables> variables;
    if (!NamingRun::isOn()) variables.emplace(parameters);
    const Descriptions question;
    const GivenValues given(parameters, updateValues ? GivenValues::Of::none : GivenValues::Of::all);
    RETURN_IF_FAILED(takeAsMeant(parameters, nullptr));
    if (updateValues) {
      BString name;
      get_Name(name.out());
      if (own) RETURN_IF_FAILED(own->UpdateParameters(parameters, environments));
      if (question.haveAged()) RETURN_IF_FAILED(takeAsMeant(parameters, nullptr));
      RETURN_IF_FAILED(describeOutputs(parameters, environments, name));
    }
    RETURN_IF_FAILED(function_->Validate(parameters, updateValues, environments, messages));
    for (const auto& parameter : elementsOf<IGPParameterEdit>(parameters)) {
      if (parameter) parameter->put_HasBeenValidated(VARIANT_TRUE);
    }
    if (own && *messages) RETURN_IF_FAILED(own->UpdateMessages(parameters, environments, *messages));
    if (*messages) refuseOutputsOverInputs(parameters, *messages);
    return S_OK;
  });
}

}  // namespace qiro
