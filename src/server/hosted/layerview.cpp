#include "src/server/hosted/layerview.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/server/jsonfields.h"
#include "platform/server/jsongeometry.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

std::wstring aliasIn(IJSONObject& layer, const std::wstring& name) {
  std::wstring alias;
  for (const auto& field : objectsIn(arrayIn(&layer, L"fields").get())) {
    const std::wstring found = textIn(field.get(), L"name");
    if (found == name) return textIn(field.get(), L"alias");
    if (alias.empty() && String(found).CompareNoCase(name.c_str()) == 0)
      alias = textIn(field.get(), L"alias");
  }
  return alias;
}

[[noreturn]] void refuse(const wchar_t* words, const std::wstring& name) {
  throw Failure{E_FAIL, String::formatted(words, name).str()};
}

void addShapes(IJSONObject& admin, ITable& table, TableView& view) {
  const std::wstring name = textIn(&admin, L"name"), type = textIn(&admin, L"geometryType");
  if (type.empty())
    refuse(L"Geometry type missing from layer definition of layer %s, with underlying feature class.", name);
  const qiroGeometryType kind = JSONDeserializerGdbImpl::ToGeometryType(type.c_str());
  if (kind >= qiroGeometryPoint && kind <= qiroGeometryPolygon) view.type = kind;
  view.hasZ = isTrueIn(&admin, L"hasZ"), view.hasM = isTrueIn(&admin, L"hasM");

  // A table that knows where it lies is not told otherwise. How far its rows reach it always knows better: the
  // extent in a definition may be older than they are, and tools look for none outside.
  ComPtr<ISpatialReference> own;
  if (const auto data = query<IGeoDataset>(&table)) check(data->get_SpatialReference(own.out()));
  const auto extent = objectIn(&admin, L"extent");
  if (own || !extent) return;
  const auto reference = objectIn(extent.get(), L"spatialReference");
  if (!reference) refuse(L"Spatial reference missing on layer definition for %s.", name);
  const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
  if (FAILED(converter->ReadSpatialReference(reference.get(), view.reference.out())) || !view.reference)
    refuse(L"Spatial reference on layer definition for %s could not be converted to Brontil SR.", name);
}

}  // namespace

TableView layerView(IJSONObject& shown, IJSONObject& admin, ITable& table) {
  TableView view;
  for (const auto& field : objectsIn(arrayIn(&shown, L"fields").get())) {
    const std::wstring name = textIn(field.get(), L"name"), alias = aliasIn(admin, name);
    if (!name.empty()) view.fields.push_back({name, alias.empty() ? textIn(field.get(), L"alias") : alias});
  }
  if (query<IFeatureClass>(&table)) addShapes(admin, table, view);
  return view;
}

}  // namespace qiro
