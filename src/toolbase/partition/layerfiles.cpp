/*
 * Replaces layers inside tool values by layer files, going down through lists and tables.
 * withLayerFiles finds the layers and calls savedAsFile for each, which writes the file under a
 * name from freeFile and wraps its path in a string value.
 */
#include "src/toolbase/partition/layerfiles.h"

#include <ctime>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/tables.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valueparts.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "src/toolbase/partition/machinesettings.h"

namespace qiro {
namespace {

// A layer "Roads/A" becomes Roads_A_20260131235959.lyr; if that exists, _1, _2 and so on are tried
// before the extension. The stamp counts whole seconds, so layers of the same name saved in one go
// need the number.
String freeFile(const String& folder, const String& name) {
  const String start = folder + asFileName(name) + L"_" + timeStamp(std::time(nullptr));
  String path = start + L".lyr";
  for (int i = 1; FileExists(path.view()); ++i) path = start + String::formatted(L"_%d.lyr", i);
  return path;
}

// A value may have other rows than its layer by now: the result of a tool keeps those that it had.
ComPtr<IGPValue> savedAsFile(IGPValue* layered, const String& folder) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto value = create<IGPString>(CLSID_GPString);
  ComPtr<ILayer> layer;
  BString name;
  // The layer is decoded from the value itself, so that the file gets the rows of the value.
  if (!utilities || !value || FAILED(utilities->DecodeLayer(layered, layer.out()))) return nullptr;
  layer->get_Name(name.out());
  const String path = freeFile(folder, name.c_str());
  if (FAILED(query<IGPUtilities2>(utilities)->SaveLayerFile(layer.get(), path)) ||
      FAILED(value->put_Value(path)))
    return nullptr;
  return query<IGPValue>(value);
}

}  // namespace

// Other words in a table may be called as a layer is.
ComPtr<IGPValue> withLayerFiles(IGPValue* value, const String& folder) {
  if (!value) return nullptr;
  const bool isLayer = !query<IGPMultiValue>(value) && layerMeantBy<ILayer>(value);
  if (const auto file = isLayer ? savedAsFile(value, folder) : nullptr) return file;
  const bool isTable = static_cast<bool>(query<IGPValueTable>(value));
  bool replaced = false;
  // A list of a layer and a path gets the file for the first and keeps the second, for which the
  // answer is null. The list itself is then returned, which tells the caller to store it again.
  changeMembers(value, [&](const ValuePart& part) {
    const bool mayBeLayer = !isTable || namesData(part.type.get());
    const auto file = mayBeLayer ? withLayerFiles(part.value.get(), folder) : nullptr;
    replaced |= static_cast<bool>(file);
    return file;
  });
  return replaced ? ComPtr<IGPValue>(value) : nullptr;
}

}  // namespace qiro
