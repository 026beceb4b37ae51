#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/server/jsonfields.h"
#include "platform/server/jsongeometry.h"
#include "qiro/server/layerdefinitions.h"
#include "qiro/support/library.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/jsonmembers.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr int kInvalidProperty = 273;

[[noreturn]] void refuse(const wchar_t* property, HRESULT code = E_FAIL) {
  String text;
  text.FormatMessageW(kInvalidProperty, resourceModule(), property);
  throw Failure{FAILED(code) ? code : E_FAIL, text.str()};
}

ComPtr<ISpatialReference> referenceIn(IJSONObject& layer) {
  auto json = objectIn(&layer, L"spatialReference");
  if (!hasValue(&layer, L"spatialReference")) {
    const auto extent = objectIn(&layer, L"extent");
    if (!extent) refuse(L"extent");
    json = objectIn(extent.get(), L"spatialReference");
  }
  if (!json) refuse(L"spatialReference");
  const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
  ComPtr<ISpatialReference> reference;
  const HRESULT read = converter->ReadSpatialReference(json.get(), reference.out());
  if (FAILED(read) || !reference) refuse(L"spatialReference", read);
  return reference;
}

// Null for a definition without shapes.
ComPtr<IGeometryDef> geometryIn(IJSONObject& layer) {
  if (!hasValue(&layer, L"geometryType")) return nullptr;
  const qiroGeometryType type =
      JSONDeserializerGdbImpl::ToGeometryType(textIn(&layer, L"geometryType").c_str());
  if (type <= qiroGeometryNull) refuse(L"geometryType");
  const auto definition = create<IGeometryDefEdit>(CLSID_GeometryDef);
  check(definition->put_GeometryType(type));
  check(definition->putref_SpatialReference(referenceIn(layer).get()));
  check(definition->put_HasM(toVariantBool(isTrueIn(&layer, L"hasM"))));
  check(definition->put_HasZ(toVariantBool(isTrueIn(&layer, L"hasZ"))));
  return query<IGeometryDef>(definition);
}

struct Found {
  ComPtr<IField> objectId, shape;
};

// Some services call the field of the object id an integer and only tell its name.
Found findFields(IFields& fields, const std::wstring& objectIdName) {
  Found found;
  for (const ComPtr<IField>& field : elementsOf(&fields)) {
    BString name;
    qiroFieldType type = qiroFieldTypeUnknown;
    check(field->get_Name(name.out()));
    check(field->get_Type(&type));
    if (type == qiroFieldTypeGeometry) {
      found.shape = field;
    } else if (type == qiroFieldTypeOID) {
      found.objectId = field;
    } else if (!found.objectId && !objectIdName.empty() && name.CompareNoCase(objectIdName.c_str()) == 0) {
      check(query<IFieldEdit>(field)->put_Type(qiroFieldTypeOID));
      found.objectId = field;
    }
  }
  return found;
}

// Services do not list the shapes among the fields, and another field may be called so.
ComPtr<IField> newShapeField(IFields& fields) {
  const auto field = create<IFieldEdit>(CLSID_Field);
  std::wstring name = L"shape";
  std::int32_t taken = -1;
  for (int number = 1; SUCCEEDED(fields.FindField(name.c_str(), &taken)) && taken >= 0; ++number)
    name = L"shape_" + std::to_wstring(number);
  check(field->put_Name(name.c_str()));
  check(field->put_Type(qiroFieldTypeGeometry));
  check(field->put_IsNullable(VARIANT_TRUE));
  check(field->put_Editable(VARIANT_TRUE));
  const auto shape = query<IField>(field);
  check(query<IFieldsEdit>(&fields)->AddField(shape.get()));
  return shape;
}

}  // namespace

HRESULT GetFieldsFromLayerDef(IJSONObject* layerDef, IFields** fields, IField** objectIdField,
                              IField** geometryField) {
  if (!layerDef || !fields) return E_POINTER;
  return answer([&] {
    ComPtr<IFields> read;
    const HRESULT converted =
        JSONDeserializerGdbImpl::ToFields(arrayIn(layerDef, L"fields").get(), read.out());
    if (FAILED(converted) || !read) refuse(L"fields", converted);
    const wchar_t* const idMember =
        hasValue(layerDef, L"objectIdFieldName") ? L"objectIdFieldName" : L"objectIdField";
    const auto geometry = geometryIn(*layerDef);
    Found found = findFields(*read, textIn(layerDef, idMember));
    if (geometry) {
      if (!found.shape) found.shape = newShapeField(*read);
      check(query<IFieldEdit>(found.shape)->putref_GeometryDef(geometry.get()));
      if (geometryField) check(found.shape.copyTo(geometryField));
    }
    if (objectIdField && found.objectId) check(found.objectId.copyTo(objectIdField));
    return read.copyTo(fields);
  });
}

HRESULT GetRecSetSpecificPropsFromDef(IJSONObject* layerDef, IJSONObject* recordSet) {
  if (!recordSet) return E_POINTER;
  constexpr std::pair<const wchar_t*, JsonKind> members[] = {
      {L"fields", JsonKind::array},
      {L"extent", JsonKind::object},
      {L"spatialReference", JsonKind::object},
      {L"geometryType", JsonKind::text},
      {L"objectIdFieldName", JsonKind::text},
      {L"objectIdField", JsonKind::text},
      {L"name", JsonKind::text},
      {L"hasZ", JsonKind::truth},
      {L"hasM", JsonKind::truth},
  };
  for (const auto& [name, kind] : members) CopyJsonMember(layerDef, recordSet, recordSet, name, false, kind);
  return S_OK;
}

HRESULT GetFeatureCount(ITable* table, const BString& whereClause, IJSONObject* geometry,
                        std::int32_t* count) {
  if (!table || !count) return E_POINTER;
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  if (!filter) return E_OUTOFMEMORY;
  if (!whereClause.IsEmpty()) RETURN_IF_FAILED(filter->put_WhereClause(whereClause));
  if (const auto features = geometry ? query<IFeatureClass>(table) : nullptr) {
    const auto converter = create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter);
    ComPtr<IGeometry> area;
    BString field;
    RETURN_IF_FAILED(converter->ReadGeometry(geometry, area.out()));
    RETURN_IF_FAILED(features->get_ShapeFieldName(field.out()));
    RETURN_IF_FAILED(filter->put_GeometryField(field));
    RETURN_IF_FAILED(filter->putref_Geometry(area.get()));
    RETURN_IF_FAILED(filter->put_SpatialRel(qiroSpatialRelIntersects));
  }
  return table->RowCount(filter.get(), count);
}

}  // namespace qiro::HostedGPUtil
