// Clear Selection: all rows of a layer count again. A layer that a tool has made of some data is forgotten.
#include "platform/carto/layerwords.h"
#include "platform/gp/utilities.h"
#include "qiro/copying/selections.h"
#include "toolboxes/management/tools.h"

namespace management {
namespace {

using namespace sample;

class ClearSelectionOfLayer final : public Object<GPFunctionBase> {
 public:
  ClearSelectionOfLayer() : Object(L"ClearSelection", CLSID_ManagementToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_layer", L"Layer", L"GPTableView"}}, out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages*) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IGPValue> value;
    BString name;
    RETURN_IF_FAILED(UnpackGPValue(values, 0, value.out()));
    RETURN_IF_FAILED(value->GetAsText(name.out()));
    ClearSelection(utilities.get(), value.get());
    ComPtr<IUnknown> layer;
    BString words;
    RETURN_IF_FAILED(utilities->FindTableView(name, layer.out(), nullptr));
    if (const auto made = query<ILayerWords>(layer)) made->get_Words(words.out());
    return words.IsEmpty() ? S_OK : utilities->RemoveLayer(name);
  }
};

}  // namespace

ComPtr<IGPFunction> makeClearSelection() { return make<ClearSelectionOfLayer>(); }

}  // namespace management
