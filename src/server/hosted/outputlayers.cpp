// What a tool's script says about its outputs, and the layers that the hosting server is told.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geometry/geometry.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "src/server/hosted/layerdefinition.h"
#include "src/server/hosted/outputplace.h"

namespace qiro::HostedGPUtil {
namespace {

// A number that must be there.
bool readNumber(IJSONObject& json, const wchar_t* name, std::int32_t& number) {
  VARIANT_BOOL found = VARIANT_FALSE;
  return SUCCEEDED(json.GetLong(name, &number, &found)) && found;
}

ComPtr<IPropertySet> aliasesIn(IJSONArray& list) {
  auto aliases = create<IPropertySet>(CLSID_PropertySet);
  std::int32_t count = 0;
  check(list.get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IJSONObject> each;
    if (FAILED(list.GetObject(i, each.out(), nullptr)) || !each) throw E_FAIL;
    check(aliases->SetProperty(textIn(each.get(), L"name").c_str(),
                               Variant(textIn(each.get(), L"alias").c_str())));
  }
  return aliases;
}

// As other clients of the database have to call the table: by its schema, too.
std::wstring tableNameFor(IWorkspace& workspace, ITable& table) {
  const auto syntax = query<ISQLSyntax>(&workspace);
  BString full, database, owner, name;
  if (!syntax || query<IWorkspaceUnqualifiedNames>(&workspace)) return {};
  check(query<IDataset>(&table)->get_Name(full.out()));
  check(syntax->ParseTableName(full, database.out(), owner.out(), name.out()));
  return (owner.IsEmpty() ? L"" : std::wstring(owner.view()) + L".") + name.c_str();
}

bool hasNoRows(ITable& table) {
  const auto data = query<IGeoDataset>(&table);
  ComPtr<IEnvelope> extent;
  VARIANT_BOOL isEmpty = VARIANT_TRUE;
  if (data && SUCCEEDED(data->get_Extent(extent.out())) && extent)
    query<IGeometry>(extent)->IsEmpty(&isEmpty);
  std::int32_t rows = 1;
  if (isEmpty && FAILED(table.RowCount(nullptr, &rows))) throw E_FAIL;
  return rows == 0;
}

}  // namespace

HRESULT HostedGPFeatureOutput::CreateLayerInfo(IJSONObject* layerMetadata, LayerInfo& layerInfo,
                                               ScriptLayerMeta& scriptLayerMeta) {
  const auto refuse = [](const wchar_t* words) { return reportError(E_FAIL, words); };
  layerInfo.serviceLayerId = -1;
  scriptLayerMeta.isEmpty = false;
  readNumber(*layerMetadata, L"id", layerInfo.id);
  layerInfo.catalogPath = String(textIn(layerMetadata, L"catalogPath"));
  if (layerInfo.catalogPath.IsEmpty()) return refuse(L"catalogPath property missing in script metadata.");
  if (!readNumber(*layerMetadata, L"position", scriptLayerMeta.position))
    return refuse(L"output parameter position missing in script metadata.");
  layerInfo.name = String(textIn(layerMetadata, L"name"));

  const auto properties = objectIn(layerMetadata, L"properties");
  if (!properties) return S_OK;
  layerInfo.popupInfo = objectIn(properties.get(), L"popupInfo");
  layerInfo.fieldAliases = arrayIn(properties.get(), L"alias");
  layerInfo.relationships = arrayIn(properties.get(), L"relationships");
  if (scriptLayerMeta.position < 0 && layerInfo.relationships)
    return refuse(L"Cannot create relationship if layer is not returned as parameter");
  if (!hasMember(properties.get(), L"classificationDef")) {
    layerInfo.drawingInfo = objectIn(properties.get(), L"drawingInfo");
    return S_OK;
  }
  layerInfo.classificationDef = objectIn(properties.get(), L"classificationDef");
  return layerInfo.classificationDef ? S_OK
                                     : refuse(L"Failed to get classification def from script metadata.");
}

HRESULT HostedGPFeatureOutput::CreateLayerDef(const wchar_t* serviceName, LayerInfo& layerInfo,
                                              ScriptLayerMeta& scriptLayerMeta,
                                              IJSONObject* layerProperties) {
  const OutputPlace place(layerInfo.catalogPath);
  if (!place) return reportError(E_FAIL, L"Output catalogPath workspace is not supported.");
  ComPtr<IWorkspace> workspace;
  if (const HRESULT opened = answer([&] { workspace = place.openWorkspace(); }); FAILED(opened))
    return LogErrorMessage(L"Failed to open output workspace", false), opened;
  ComPtr<ITable> table;
  if (const HRESULT opened = answer([&] { table = place.openTable(); }); FAILED(opened))
    return LogErrorMessage(L"Failed to open output layer table.", false), opened;

  return answer([&] {
    ComPtr<IJSONObject> definition;
    BString objectId;
    check(WriteLayerDefinitionJson(table.get(), definition.out()));
    check(table->get_OIDFieldName(objectId.out()));
    check(definition->AddText(L"objectIdField", objectId));

    const auto aliases = layerInfo.fieldAliases ? aliasesIn(*layerInfo.fieldAliases) : nullptr;
    ComPtr<IJSONArray> fields;
    layerInfo.fieldAliases.reset();
    check(WriteFieldsJson(table.get(), aliases.get(), fields.out()));
    check(definition->AddArray(L"fields", fields.get()));

    const auto featureClass = query<IFeatureClass>(table);
    layerInfo.isFeatureLayer = featureClass != nullptr;
    if (featureClass) {
      ComPtr<IJSONObject> drawing = layerInfo.drawingInfo;
      if (!drawing && FAILED(WriteDefaultDrawingInfo(kindOfLayer(*featureClass), drawing.out())))
        throw E_FAIL;
      check(definition->AddObject(L"drawingInfo", drawing.get()));
    }

    const std::wstring users = textIn(layerProperties, L"name"), own = layerInfo.name.c_str();
    if (layerInfo.id != 0 && own.empty()) throw E_FAIL;
    layerInfo.name = String(layerInfo.id == 0 ? (users.empty() ? serviceName : users)
                            : users.empty()   ? own
                                              : users + L"_" + own);
    definition->Remove(L"name");
    check(definition->AddText(L"name", layerInfo.name));

    const std::wstring tableName = tableNameFor(*workspace, *table);
    if (const auto storage = objectIn(definition.get(), L"adminLayerInfo"); storage && !tableName.empty())
      check(storage->AddText(L"tableName", tableName.c_str()));
    scriptLayerMeta.isEmpty = hasNoRows(*table);
    layerInfo.layerDefinition = definition;
  });
}

}  // namespace qiro::HostedGPUtil
