#include "src/server/hosted/layerdefinition.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/shapeforcopy.h"
#include "platform/geometry/geometry.h"
#include "platform/server/jsonfields.h"
#include "platform/server/jsongeometry.h"
#include "platform/text/errortext.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

constexpr const wchar_t* kShapeTypes[] = {L"qiroGeometryPoint", L"qiroGeometryMultipoint",
                                          L"qiroGeometryPolyline", L"qiroGeometryPolygon"};

enum class Kind { text, whole, truth, emptyList, null };
constexpr struct {
  const wchar_t* name;
  Kind kind;
  const wchar_t* text;
  std::int32_t value;
  bool ofFeatures;  // tables are without it
} kDefaults[] = {
    {L"minScale", Kind::whole, L"", 0, true},
    {L"maxScale", Kind::whole, L"", 0, true},
    {L"allowGeometryUpdates", Kind::truth, L"", true, true},
    {L"displayField", Kind::text, L"", 0, false},
    {L"description", Kind::text, L"", 0, false},
    {L"copyrightText", Kind::text, L"", 0, false},
    {L"defaultVisibility", Kind::truth, L"", true, false},
    {L"relationships", Kind::emptyList, L"", 0, false},
    {L"isDataVersioned", Kind::truth, L"", false, false},
    {L"supportsRollbackOnFailureParameter", Kind::truth, L"", true, false},
    {L"supportsAdvancedQueries", Kind::truth, L"", true, false},
    {L"hasAttachments", Kind::truth, L"", false, false},
    {L"htmlPopupType", Kind::text, L"qiroServerHTMLPopupTypeNone", 0, false},
    {L"typeIdField", Kind::text, L"", 0, false},
    {L"types", Kind::null, L"", 0, false},
    {L"templates", Kind::null, L"", 0, false},
    {L"supportedQueryFormats", Kind::text, L"JSON", 0, false},
    {L"hasStaticData", Kind::truth, L"", false, false},
    {L"capabilities", Kind::text, L"Query, Editing, Create, Update, Delete", 0, false},
};

ComPtr<IJSONObject> newObject() {
  auto object = create<IJSONObject>(CLSID_JSONObject);
  return object ? object : throw E_FAIL;
}

// What the definition says about the shapes, read once.
struct Shapes {
  qiroGeometryType type = qiroGeometryNull;
  BString field;
  ComPtr<ISpatialReference> reference;
  ComPtr<IGeometry> extent;
  std::int32_t storedReference = 0;  // the database's own number
  VARIANT_BOOL hasZ = VARIANT_FALSE, hasM = VARIANT_FALSE;
};

ComPtr<IGeometryDef> definitionOf(IFeatureClass& features, const BString& shape) {
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ComPtr<IGeometryDef> definition;
  std::int32_t at = -1;
  check(features.get_Fields(fields.out()));
  check(fields->FindField(shape, &at));
  check(fields->get_Field(at, field.out()));
  check(field->get_GeometryDef(definition.out()));
  return definition;
}

// Null for shapes of several kinds; points where there are none. Curves count as the lines that clients get, and
// shapes that these do not get not at all.
qiroGeometryType commonKind(IFeatureClass& features) {
  const Losses unheard(L"", [](const std::wstring&) {});
  const auto shapes = create<IQueryFilter>(CLSID_QueryFilter);
  ComPtr<IFeatureCursor> rows;
  BString field;
  std::int32_t at = -1;
  check(features.get_ShapeFieldName(field.out()));
  check(features.FindField(field, &at));
  check(shapes->put_SubFields(field));
  check(features.Search(shapes.get(), VARIANT_TRUE, rows.out()));
  auto common = qiroGeometryNull;
  for (const ComPtr<IFeature>& feature : elementsOf(rows)) {
    ComPtr<IGeometry> shape;
    auto kind = qiroGeometryNull;
    if (const HRESULT read = feature->get_Shape(shape.out()); FAILED(read)) {
      if (!hasNoPlace(*feature, at)) throw read;
      takeErrorText();
    }
    if (!shape) continue;
    check(shape->get_GeometryType(&kind));
    if (common != qiroGeometryNull && kind != common) return qiroGeometryNull;
    common = kind;
  }
  return common == qiroGeometryNull ? qiroGeometryPoint : common;
}

Shapes shapesOf(IFeatureClass& features) {
  Shapes shapes;
  ComPtr<IEnvelope> extent;
  shapes.type = kindOfLayer(features);
  check(features.get_ShapeFieldName(shapes.field.out()));
  const ComPtr<IGeometryDef> definition = definitionOf(features, shapes.field);
  check(definition->get_HasZ(&shapes.hasZ));
  check(definition->get_HasM(&shapes.hasM));
  if (const auto data = query<IGeoDataset>(&features)) {
    check(data->get_SpatialReference(shapes.reference.out()));
    data->get_Extent(extent.out());
  }
  if (!extent) extent = create<IEnvelope>(CLSID_Envelope);
  shapes.extent = query<IGeometry>(extent);
  if (const auto stored = query<ITableStorageReference>(&features))
    stored->get_StorageSpatialReferenceID(&shapes.storedReference);
  return shapes;
}

ComPtr<IJSONObject> extentJson(const Shapes& shapes) {
  const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
  const auto extent = newObject(), reference = newObject();
  check(converter->WriteGeometry(shapes.extent.get(), VARIANT_TRUE, extent.get()));
  if (shapes.reference) {
    check(converter->WriteSpatialReference(shapes.reference.get(), reference.get()));
  } else {
    reference->AddLong(L"wkid", 0);
  }
  extent->AddObject(L"spatialReference", reference.get());
  return extent;
}

ComPtr<IJSONObject> storageJson(ITable& table, const Shapes* shapes) {
  BString name;
  const auto dataset = query<IDataset>(&table);
  if (!dataset) throw E_FAIL;
  check(dataset->get_Name(name.out()));
  const auto storage = newObject();
  storage->AddText(L"tableName", name);
  if (!shapes) return storage;
  const auto field = newObject(), extent = extentJson(*shapes);
  field->AddText(L"name", shapes->field);
  storage->AddObject(L"geometryField", field.get());
  extent->AddLong(L"pldsrid", shapes->storedReference);
  storage->AddObject(L"tableExtent", extent.get());
  return storage;
}

std::wstring namesOf(IFields& fields) {
  std::wstring names;
  std::int32_t count = 0;
  check(fields.get_FieldCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString name;
    check(fields.get_Field(i, field.out()));
    check(field->get_Name(name.out()));
    names += (i ? L"," : L"") + std::wstring(name.view());
  }
  return names;
}

void writeIndex(IIndex& index, IJSONObject& json) {
  BString name;
  VARIANT_BOOL ascending = VARIANT_FALSE, unique = VARIANT_FALSE;
  ComPtr<IFields> fields;
  check(index.get_Name(name.out()));
  check(index.get_IsAscending(&ascending));
  check(index.get_IsUnique(&unique));
  check(index.get_Fields(fields.out()));
  if (!name.IsEmpty()) json.AddText(L"name", name);
  json.AddBoolean(L"isAscending", ascending);
  json.AddBoolean(L"isUnique", unique);
  if (fields) json.AddText(L"fields", namesOf(*fields).c_str());
}

void writeIndexes(ITable& table, IJSONObject& layer) {
  ComPtr<IIndexes> indexes;
  check(table.get_Indexes(indexes.out()));
  if (!indexes) return;
  const auto list = create<IJSONArray>(CLSID_JSONArray);
  for (const ComPtr<IIndex>& index : elementsOf(indexes)) {
    ComPtr<IJSONObject> json;
    check(list->AddNewObject(json.out()));
    writeIndex(*index, *json);
  }
  check(layer.AddArray(L"indexes", list.get()));
}

bool hasLength(qiroFieldType type) {
  return type == qiroFieldTypeString || type == qiroFieldTypeDate || type == qiroFieldTypeGUID ||
         type == qiroFieldTypeGlobalID || type == qiroFieldTypeXML;
}

void writeAlias(IField& field, const BString& name, IPropertySet* aliases, IJSONObject& json) {
  Variant given;
  BString own;
  if (aliases && SUCCEEDED(aliases->GetProperty(name, given.out()))) {
    json.AddText(L"alias", given.text());
  } else if (SUCCEEDED(field.get_AliasName(own.out())) && !own.IsEmpty()) {
    json.AddText(L"alias", own);
  }
}

void writeField(IField& field, IPropertySet* aliases, IJSONObject& json) {
  BString name;
  qiroFieldType type = qiroFieldTypeUnknown;
  VARIANT_BOOL editable = VARIANT_FALSE, nullable = VARIANT_FALSE;
  std::int32_t length = 0;
  check(field.get_Name(name.out()));
  check(field.get_Type(&type));
  check(field.get_Editable(&editable));
  check(field.get_IsNullable(&nullable));
  check(field.get_Length(&length));
  json.AddText(L"name", name);
  json.AddText(L"type", JSONHandlerHelpersGDB::FieldsTypeToString(type));
  writeAlias(field, name, aliases, json);
  json.AddBoolean(L"editable", editable);
  json.AddBoolean(L"nullable", nullable);
  if (hasLength(type)) json.AddLong(L"length", length);
}

// The shape with its area and length: the layer answers for them itself.
bool isShapes(IFeatureClass* features, const BString& name) {
  if (!features) return false;
  BString shape;
  features->get_ShapeFieldName(shape.out());
  if (name == shape) return true;  // a server may have "shape" beside "Shape"
  for (const auto get : {&IFeatureClass::get_AreaField, &IFeatureClass::get_LengthField}) {
    ComPtr<IField> field;
    BString its;
    if (SUCCEEDED((features->*get)(field.out())) && field && SUCCEEDED(field->get_Name(its.out())) &&
        name == its)
      return true;
  }
  return false;
}

}  // namespace

qiroGeometryType kindOfLayer(IFeatureClass& features) {
  auto kind = qiroGeometryNull;
  check(features.get_ShapeType(&kind));
  if (kind == qiroGeometryAny) kind = commonKind(features);
  if (kind < qiroGeometryPoint || kind > qiroGeometryPolygon)
    throw Failure{
        E_FAIL, L"The shapes of an output layer are of several kinds, or of one that services do not know."};
  return kind;
}

HRESULT WriteLayerDefinitionJson(ITable* table, IJSONObject** layerDef) {
  if (!table || !layerDef) return E_FAIL;
  return answer([&] {
    BString objectId;
    if (FAILED(table->get_OIDFieldName(objectId.out())) || objectId.IsEmpty()) throw E_FAIL;
    const auto features = query<IFeatureClass>(table);
    const Shapes shapes = features ? shapesOf(*features) : Shapes();
    const auto layer = newObject();
    layer->AddObject(L"adminLayerInfo", storageJson(*table, features ? &shapes : nullptr).get());
    if (features) {
      layer->AddText(L"geometryType", kShapeTypes[shapes.type - 1]);
      layer->AddObject(L"extent", extentJson(shapes).get());
      layer->AddBoolean(L"hasM", shapes.hasM);
      layer->AddBoolean(L"hasZ", shapes.hasZ);
    }
    check(WriteLayerDefinitionDefaults(layer.get(), features != nullptr));
    writeIndexes(*table, *layer);
    return layer.copyTo(layerDef);
  });
}

HRESULT WriteLayerDefinitionDefaults(IJSONObject* layerDef, bool isFeatureLayer) {
  if (!layerDef) return E_POINTER;
  RETURN_IF_FAILED(layerDef->AddText(L"type", isFeatureLayer ? L"Feature Layer" : L"table"));
  for (const auto& [name, kind, text, value, ofFeatures] : kDefaults) {
    if (ofFeatures && !isFeatureLayer) continue;
    RETURN_IF_FAILED(kind == Kind::text    ? layerDef->AddText(name, text)
                     : kind == Kind::whole ? layerDef->AddLong(name, value)
                     : kind == Kind::truth ? layerDef->AddBoolean(name, toVariantBool(value))
                     : kind == Kind::null
                         ? layerDef->AddNull(name)
                         : layerDef->AddArray(name, create<IJSONArray>(CLSID_JSONArray).get()));
  }
  return S_OK;
}

HRESULT WriteFieldsJson(ITable* table, IPropertySet* aliases, IJSONArray** fields) {
  if (!table || !fields) return E_POINTER;
  return answer([&] {
    ComPtr<IFields> all;
    check(table->get_Fields(all.out()));
    const auto features = query<IFeatureClass>(table);
    const auto list = create<IJSONArray>(CLSID_JSONArray);
    for (const ComPtr<IField>& field : elementsOf(all)) {
      ComPtr<IJSONObject> json;
      BString name;
      check(field->get_Name(name.out()));
      if (isShapes(features.get(), name)) continue;
      check(list->AddNewObject(json.out()));
      writeField(*field, aliases, *json);
    }
    return list.copyTo(fields);
  });
}

}  // namespace qiro
