#include "src/server/hosted/layerqueries.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/server/jsonfeatures.h"
#include "platform/server/jsongeometry.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/layerdefinitions.h"
#include "qiro/support/library.h"
#include "src/server/hosted/errors.h"

namespace qiro {
namespace {

constexpr int kUnreadableReply = 246;

std::wstring objectIdName(IJSONObject& reply) {
  return textIn(&reply, hasValue(&reply, L"objectIdFieldName") ? L"objectIdFieldName" : L"objectIdField");
}

// Collections need not say whether their shapes have z and m.
ComPtr<IFields> fieldsOf(IJSONObject& reply, IJSONArray& features) {
  ComPtr<IFields> fields;
  ComPtr<IField> shape;
  ComPtr<IGeometryDef> definition;
  check(HostedGPUtil::GetFieldsFromLayerDef(&reply, fields.out(), nullptr, shape.out()));
  if (!shape || hasValue(&reply, L"hasZ") || hasValue(&reply, L"hasM")) return fields;
  const PlaceValues values = placeValuesIn(features);
  check(shape->get_GeometryDef(definition.out()));
  const auto own = query<IGeometryDefEdit>(definition);
  check(own->put_HasZ(toVariantBool(values.z)));
  check(own->put_HasM(toVariantBool(values.m)));
  check(query<IFieldEdit>(shape)->putref_GeometryDef(definition.get()));
  return fields;
}

ComPtr<IWorkspace> scratch() {
  ComPtr<IWorkspace> workspace;
  check(create<IScratchWorkspaceFactory>(CLSID_ScratchWorkspaceFactory)
            ->CreateNewScratchWorkspace(workspace.out()));
  return workspace;
}

}  // namespace

HRESULT RequestJson(const wchar_t* url, IMessageConnection* connection, IJSONObject** reply) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  if (!parameters || !connection) return E_FAIL;
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  return connection->SendRequest(url, kDescription, parameters.get(), reply);
}

HRESULT AddQueryFilterParams(const wchar_t* where, IJSONObject* geometry, IRESTParameters* parameters) {
  if (!parameters) return E_POINTER;
  RETURN_IF_FAILED(parameters->AddText(L"where", where && *where ? where : L"1=1"));
  if (!geometry) return S_OK;
  RETURN_IF_FAILED(parameters->AddObject(L"geometry", geometry));
  RETURN_IF_FAILED(parameters->AddText(L"geometryType", L"qiroGeometryEnvelope"));
  const auto reference = objectIn(geometry, L"spatialReference");
  return reference ? parameters->AddObject(L"inSR", reference.get()) : S_OK;
}

HRESULT RunLayerQuery(const wchar_t* url, const wchar_t* where, const wchar_t* objectIds,
                      IJSONObject* geometry, VARIANT_BOOL returnZ, VARIANT_BOOL returnM,
                      IMessageConnection* connection, IJSONObject** reply) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  if (!parameters || !connection || !url) return E_FAIL;
  RETURN_IF_FAILED(AddQueryFilterParams(where, geometry, parameters.get()));
  RETURN_IF_FAILED(parameters->AddText(L"outFields", L"*"));
  if (objectIds && *objectIds) RETURN_IF_FAILED(parameters->AddText(L"objectIds", objectIds));
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  if (returnZ) RETURN_IF_FAILED(parameters->AddBoolean(L"returnZ", VARIANT_TRUE));
  if (returnM) RETURN_IF_FAILED(parameters->AddBoolean(L"returnM", VARIANT_TRUE));
  return connection->SendRequest((std::wstring(url) + L"/query").c_str(), kManyRows, parameters.get(), reply);
}

ComPtr<ISpatialReference> replyReference(IJSONObject& reply) {
  ComPtr<ISpatialReference> reference;
  VARIANT_BOOL isUnknown = VARIANT_TRUE;
  const auto json = objectIn(&reply, L"spatialReference");
  if (!json) return nullptr;
  check(create<IJSONGeometryConverter>(CLSID_JSONGeometryConverter)
            ->ReadSpatialReference(json.get(), reference.out()));
  check(reference->get_IsUnknown(&isUnknown));
  return isUnknown ? nullptr : reference;
}

HRESULT QueryResponseToTable(IJSONObject* reply, IFields* fields, IRecordSet** recordSet,
                             IPropertySet** changedFields,
                             const std::function<bool(std::int64_t id)>& wanted) {
  if (!reply || !recordSet || !changedFields) return E_POINTER;
  const HRESULT converted = answer([&] {
    const auto features = arrayIn(reply, L"features");
    if (!features) throw Failure{E_INVALIDARG, L"It has no features."};
    const ComPtr<IFields> own = fields ? ComPtr<IFields>(fields) : fieldsOf(*reply, *features);
    FeatureTable rows(*scratch(), L"rows", *own);
    rows.append(*features, wanted, replyReference(*reply).get());
    check(rows.changedFields().copyTo(changedFields));
    return recordsOf(*rows.table()).copyTo(recordSet);
  });
  if (SUCCEEDED(converted)) return converted;
  BString reason;
  String message;
  GetComErrorText(reason);
  message.FormatMessageW(kUnreadableReply, resourceModule(), reason);
  return ReportComError(converted, message);
}

HRESULT EnsureObjectIdField(IJSONObject* reply) {
  if (!reply) return E_POINTER;
  const auto fields = arrayIn(reply, L"fields");
  if (!fields) return S_OK;
  const std::wstring idName = objectIdName(*reply);
  ComPtr<IJSONObject> idField;
  std::int32_t count = 0, idPlace = -1;
  RETURN_IF_FAILED(fields->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IJSONObject> field;
    if (FAILED(fields->GetObject(i, field.out(), nullptr)) || !field) continue;
    const std::wstring name = textIn(field.get(), L"name"), type = textIn(field.get(), L"type");
    if (name.empty() || type.empty()) return E_FAIL;
    if (String(type).CompareNoCase(L"qiroFieldTypeOID") == 0) return S_OK;
    if (String(name).CompareNoCase(idName.c_str()) == 0) idField = field, idPlace = i;
  }
  if (!idField) return ReportMissingCollectionProperty(L"objectId");

  return answer([&] {
    const auto changed = create<IJSONObject>(CLSID_JSONObject);
    check(idField->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      BString name;
      Variant value;
      check(idField->GetMember(i, name.out(), value.out()));
      check(changed->AddVariant(name, name == L"type" ? Variant(L"qiroFieldTypeOID") : value));
    }
    check(fields->Remove(idPlace));
    check(fields->AddObject(changed.get()));
    check(reply->Remove(L"fields"));
    return reply->AddArray(L"fields", fields.get());
  });
}

ComPtr<IRecordSet> recordsOf(ITable& table) {
  const auto records = create<IRecordSetInit>(CLSID_RecordSet);
  if (!records) throw E_FAIL;
  check(records->SetSourceTable(&table, nullptr));
  return query<IRecordSet>(records);
}

}  // namespace qiro
