// Clear Selection: all rows of a layer count again. A layer that a tool has made of some data is forgotten.
#include "platform/carto/layerwords.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/utilities.h"
#include "platform/text/filesystempath.h"
#include "qiro/copying/selections.h"
#include "toolboxes/management/tools.h"

namespace management {
namespace {

class ClearSelectionOfLayer final : public Object<GPFunctionBase> {
 public:
  ClearSelectionOfLayer() : Object(L"ClearSelection", CLSID_ManagementToolbox) {}

  HRESULT get_ParameterInfo(IArray** out) override {
    return parameters({{L"in_layer", L"Layer", L"GPTableView"}}, out);
  }
  HRESULT Execute(IArray* values, ITrackCancel*, IGPEnvironmentManager*, IGPMessages* messages) override {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    ComPtr<IGPValue> value;
    BString name;
    RETURN_IF_FAILED(UnpackGPValue(values, 0, value.out()));
    RETURN_IF_FAILED(value->GetAsText(name.out()));
    ClearSelection(utilities.get(), value.get());
    ComPtr<IUnknown> named;
    BString words;
    const auto layer = layerObjectOf(value.get());
    if (const auto made = query<ILayerWords>(layer)) made->get_Words(words.out());
    if (words.IsEmpty()) return tellOfName(*utilities, name.c_str(), messages), S_OK;
    RETURN_IF_FAILED(utilities->FindTableView(name, named.out(), nullptr));
    // The name may mean another one by now. A layer that is deleted leaves its data.
    return isSameObject(named.get(), layer.get()) ? utilities->RemoveLayer(name)
                                                  : utilities->Delete(value.get());
  }

 private:
  // A path means all rows: what is selected there has a name, and goes on under it.
  static void tellOfName(IGPUtilities& utilities, const String& path, IGPMessages* messages) {
    const FileSystemPath file(path);
    for (const String& name : {String(file.GetFile()), String(file.GetBaseName())}) {
      ComPtr<IUnknown> named;
      if (name == path || FAILED(utilities.FindTableView(name, named.out(), nullptr)) || !named) continue;
      if (!isMadeByTool(named.get()) || Place::of(named.get()) != Place::at(path, L"")) continue;
      messages->AddWarning(String::formatted(
          L"'%s' means all rows. Those that are selected there stay so under the name '%s'.", path, name));
      return;
    }
  }
};

}  // namespace

ComPtr<IGPFunction> makeClearSelection() { return make<ClearSelectionOfLayer>(); }

}  // namespace management
