// Outputs whose rows come back inside the answer.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geometry/spatialreference.h"
#include "platform/gp/utilities.h"
#include "platform/os/utf8.h"
#include "platform/server/jsonfeatures.h"
#include "platform/server/jsongeometry.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "src/server/hosted/layerdefinition.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr std::int32_t kMostRows = 10000;
constexpr const wchar_t* kShapeTypes[] = {L"", L"qiroGeometryPoint", L"qiroGeometryMultipoint",
                                          L"qiroGeometryPolyline", L"qiroGeometryPolygon"};

bool hasTooManyRows(ITable& table) {
  std::int32_t rows = 0;
  check(table.RowCount(nullptr, &rows));
  return rows > kMostRows;
}

ComPtr<ISpatialReference> referenceIn(const wchar_t* text) {
  ComPtr<ISpatialReference> reference;
  if (!text || !*text) return reference;
  const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
  if (FAILED(answer(
          [&] { check(converter->ReadSpatialReference(parseJson(toUtf8(text)).get(), reference.out())); })))
    throw E_FAIL;
  return reference;
}

ComPtr<IPropertySet> aliasesIn(IJSONArray* list) {
  auto aliases = create<IPropertySet>(CLSID_PropertySet);
  for (const auto& each : objectsIn(list)) {
    const std::wstring name = textIn(each.get(), L"name"), alias = textIn(each.get(), L"alias");
    if (!name.empty() && !alias.empty()) check(aliases->SetProperty(name.c_str(), Variant(alias.c_str())));
  }
  return aliases;
}

// What shapes are, for both parts of a layer.
struct ShapeMembers {
  std::wstring type;
  ComPtr<IJSONObject> reference;
  void addTo(IJSONObject& json) const {
    if (type.empty()) return;
    check(json.AddText(L"geometryType", type.c_str()));
    check(json.AddObject(L"spatialReference", reference.get()));
  }
};

ShapeMembers shapesOf(IFeatureClass& features, ISpatialReference* output) {
  ShapeMembers shapes;
  const qiroGeometryType type = kindOfLayer(features);
  ComPtr<ISpatialReference> reference(output);
  if (const auto data = query<IGeoDataset>(&features); data && !reference)
    check(data->get_SpatialReference(reference.out()));
  if (!reference) reference = unknownSpatialReference();
  shapes.type = kShapeTypes[type];
  shapes.reference = create<IJSONObject>(CLSID_JSONObject);
  check(create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter)
            ->WriteSpatialReference(reference.get(), shapes.reference.get()));
  return shapes;
}

// Of a table with too many rows those with the lowest ids, or the first ones where it has no ids of its own.
ComPtr<IJSONArray> rowsOf(ITable& table, bool isCut, IFeatureClass* features, ISpatialReference* output) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  if (isCut && !hasPassingIds(table)) {
    BString id;
    check(table.get_OIDFieldName(id.out()));
    check(filter->put_PostfixClause((L"ORDER BY \"" + std::wstring(id.view()) + L"\"").c_str()));
  }
  if (features && output) {
    BString shape;
    check(features->get_ShapeFieldName(shape.out()));
    check(filter->putref_OutputSpatialReference(shape, output));
  }
  return isCut ? featuresJson(table, filter.get(), kMostRows - 1) : featuresJson(table, filter.get());
}

}  // namespace

HRESULT HostedGPFeatureOutput::BuildFeatureCollection(LayerInfo& layerInfo, ScriptLayerMeta&, IJSONObject*,
                                                      const wchar_t* outputSpatialReference) {
  const auto refuse = [&](const wchar_t* words) {
    LogErrorMessage(words, false);
    return explain(E_FAIL, words);
  };
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (!utilities) return E_FAIL;
  ComPtr<IName> name;
  ComPtr<IUnknown> dataset;
  if (FAILED(utilities->GetNameForPath(layerInfo.catalogPath, name.out())) || !name)
    return refuse(L"Failed to create NameObject from output layer catalogPath.");
  if (FAILED(name->Open(dataset.out()))) return refuse(L"Failed to open output layer table NameObject");
  const auto table = query<ITable>(dataset);
  if (!table) return refuse(L"Output layer dataset is not a table.");

  return answer([&] {
    const auto features = query<IFeatureClass>(table);
    const auto output = features ? referenceIn(outputSpatialReference) : nullptr;
    const ShapeMembers shapes = features ? shapesOf(*features, output.get()) : ShapeMembers();
    const auto layer = create<IJSONObject>(CLSID_JSONObject), rows = create<IJSONObject>(CLSID_JSONObject),
               definition = create<IJSONObject>(CLSID_JSONObject);
    ComPtr<IJSONArray> fields;
    BString id;
    const bool isCut = hasTooManyRows(*table);
    if (isCut)
      LogErrorMessage(String::formatted(L"Only the first %d rows of '%s' are in the answer.", kMostRows - 1,
                                        layerInfo.catalogPath),
                      true);
    check(rows->AddArray(L"features", rowsOf(*table, isCut, features.get(), output.get()).get()));
    shapes.addTo(*rows);
    check(layer->AddObject(L"featureSet", rows.get()));

    shapes.addTo(*definition);
    if (FAILED(table->get_OIDFieldName(id.out())) || id.IsEmpty()) throw E_FAIL;
    check(definition->AddText(L"objectIdField", id));
    check(definition->AddText(L"type", L"Feature Layer"));
    check(WriteFieldsJson(table.get(), aliasesIn(layerInfo.fieldAliases.get()).get(), fields.out()));
    check(definition->AddArray(L"fields", fields.get()));
    ComPtr<IJSONObject> drawing = layerInfo.drawingInfo;
    if (features && !drawing) check(WriteDefaultDrawingInfo(kindOfLayer(*features), drawing.out()));
    if (drawing) check(definition->AddObject(L"drawingInfo", drawing.get()));
    check(layer->AddObject(L"layerDefinition", definition.get()));
    layerInfo.featureCollectionLayer = layer;
  });
}

HRESULT HostedGPFeatureOutput::BuildFeatureCollectionOutputs(IJSONObject** output) {
  if (!output) return E_POINTER;
  return answer([&] {
    const auto layers = create<IJSONArray>(CLSID_JSONArray);
    const auto result = create<IJSONObject>(CLSID_JSONObject);
    for (std::size_t i = 0; i < m_layerInfos.size(); ++i) {
      const LayerInfo& info = m_layerInfos[i];
      const auto definition = objectIn(info.featureCollectionLayer.get(), L"layerDefinition");
      ComPtr<IJSONObject> element;
      if (!definition) throw E_FAIL;
      if (info.popupInfo) check(info.featureCollectionLayer->AddObject(L"popupInfo", info.popupInfo.get()));
      if (info.relationships) {
        check(definition->AddLong(L"id", info.id));
        check(definition->AddArray(L"relationships", info.relationships.get()));
      }
      check(layers->AddNewObject(element.out()));
      check(element->AddLong(L"position", m_scriptLayerMetas[i].position));
      check(element->AddObject(L"output", info.featureCollectionLayer.get()));
    }
    check(result->AddArray(L"layers", layers.get()));
    return result.copyTo(output);
  });
}

}  // namespace qiro::HostedGPUtil
