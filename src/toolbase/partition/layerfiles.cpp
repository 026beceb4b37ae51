#include "src/toolbase/partition/layerfiles.h"

#include <ctime>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/tables.h"
#include "platform/gp/utilities.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "src/toolbase/partition/machinesettings.h"

namespace qiro {
namespace {

// The layer of a value: its own, or the one that this process knows by its text.
ComPtr<ILayer> layerOf(IGPValue* value) {
  auto layer = query<ILayer>(layerObjectOf(value));
  BString name;
  if (layer) return layer;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (utilities && SUCCEEDED(value->GetAsText(name.out())) && !name.IsEmpty()) {
    utilities->FindMapLayer(name, layer.out());
    if (!layer) utilities->FindLayer(name, layer.out(), nullptr);
  }
  return layer;
}

String freeFile(const String& folder, const String& name) {
  const String start = folder + asFileName(name) + L"_" + timeStamp(std::time(nullptr));
  String path = start + L".lyr";
  for (int i = 1; FileExists(path.view()); ++i) path = start + String::formatted(L"_%d.lyr", i);
  return path;
}

ComPtr<IGPValue> savedAsFile(ILayer* layer, const String& folder) {
  BString name;
  layer->get_Name(name.out());
  const String path = freeFile(folder, name.c_str());
  const auto utilities = create<IGPUtilities2>(CLSID_GPUtilities);
  const auto value = create<IGPString>(CLSID_GPString);
  if (!utilities || !value || FAILED(utilities->SaveLayerFile(layer, path)) || FAILED(value->put_Value(path)))
    return nullptr;
  return query<IGPValue>(value);
}

bool replaceIn(IGPMultiValue& list, const String& folder) {
  bool replaced = false;
  std::int32_t count = 0;
  list.get_Count(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    list.get_Value(i, value.out());
    const auto file = withLayerFiles(value.get(), folder);
    replaced |= file && SUCCEEDED(list.Replace(i, file.get()));
  }
  return replaced;
}

bool replaceIn(IGPValueTable& table, const String& folder) {
  bool replaced = false;
  std::int32_t count = 0;
  table.get_RecordCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPValue> value;
    table.GetValue(i, 0, value.out());
    const auto file = withLayerFiles(value.get(), folder);
    replaced |= file && SUCCEEDED(table.SetValue(i, 0, file.get()));
  }
  return replaced;
}

}  // namespace

ComPtr<IGPValue> withLayerFiles(IGPValue* value, const String& folder) {
  if (!value) return nullptr;
  if (const auto list = query<IGPMultiValue>(value))
    return replaceIn(*list, folder) ? ComPtr<IGPValue>(value) : nullptr;
  if (const auto layer = layerOf(value)) {
    if (auto file = savedAsFile(layer.get(), folder)) return file;
  }
  const auto table = query<IGPValueTable>(value);
  return table && replaceIn(*table, folder) ? ComPtr<IGPValue>(value) : nullptr;
}

}  // namespace qiro
