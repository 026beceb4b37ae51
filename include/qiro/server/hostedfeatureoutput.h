// The outputs of a tool as layers that others open by their addresses.
//
//   HostedGPUtil::HostedGPFeatureOutput output;
//   ComPtr<IJSONObject> layers;                       // {"layers": [{"position": 2, "output": {"url": …}}],
//   …} if (FAILED(output.GetFeatureOutputJson(outputName, scriptMetadata, L"", layers.out())))
//     output.GetPortalError(message.out());
//
// `outputName` is what the service's user asks for. With "serviceProperties" ({"name": …}) the outputs become
// layers and tables of a hosted feature service: a new one, or that of "itemProperties" ({"itemId": …}).
// Without, their rows come back inside the answer, at most 10,000 of each. `scriptMetadata` is what the tool
// says: {"layers": [{"id": 0, "catalogPath": "/data/managed.pld/roads", "position": 2, "name": …,
// "properties": {"alias", "relationships", "popupInfo", "classificationDef", "drawingInfo"}}]}.
//
// A run that fails leaves the portal as it was and drops the tables that its request has made
// (platform/geodatabase/madetables.h). What it cannot prove to be its own stays, and the log names it. Only
// pop-ups may be missing afterwards, with a warning in the log. A process that is killed before its layers are
// added undoes nothing: its tables stay, and the empty service, whose name is taken until somebody deletes its
// item. The answer may have a token in it: it is for the caller alone.
#pragma once

#include <map>
#include <vector>

#include "platform/json/json.h"
#include "platform/server/messageconnection.h"
#include "platform/server/serverlogger.h"
#include "platform/text/bstring.h"

namespace qiro::HostedGPUtil {

// One output, as the tool's script describes it, and what is built for it.
struct LayerInfo {
  std::int32_t id = 0;               // in the script's metadata
  std::int32_t serviceLayerId = -1;  // in the service, once it is there
  bool mayBeShown = false;           // by a layer that is not known to be this one's: its table stays
  bool isForeign = false;            // the table was there before the run
  BString name;
  BString catalogPath;
  ComPtr<IJSONObject> featureCollectionLayer;
  ComPtr<IJSONObject> layerDefinition;
  ComPtr<IJSONObject> classificationDef;
  ComPtr<IJSONObject> drawingInfo;
  ComPtr<IJSONArray> relationships;
  ComPtr<IJSONArray> fieldAliases;  // {"name", "alias"}
  bool isFeatureLayer = false;      // else it is a table
  ComPtr<IJSONObject> popupInfo;
};

struct ScriptLayerMeta {
  std::int32_t position = 0;  // of the tool's output parameter; negative for a layer that none returns
  bool isEmpty = false;
};

class HostedGPFeatureOutput {
 public:
  HostedGPFeatureOutput();

  // `outputSpatialReference` is JSON; feature collections come in it. It may be empty.
  HRESULT GetFeatureOutputJson(IJSONObject* outputName, IJSONObject* scriptMetadata,
                               const wchar_t* outputSpatialReference, IJSONObject** output);
  // JSON for the portal's users; nothing is written when there was no failure that concerns them.
  void GetPortalError(BSTR* message) const;

 protected:
  void Cleanup();
  void LogErrorMessage(const BString& text, bool isWarning) const;
  void LogCOMError(bool isWarning) const;

  HRESULT CreateLayerInfo(IJSONObject* layerMetadata, LayerInfo& layerInfo, ScriptLayerMeta& scriptLayerMeta);
  HRESULT CreateLayerDef(const wchar_t* serviceName, LayerInfo& layerInfo, ScriptLayerMeta& scriptLayerMeta,
                         IJSONObject* layerProperties);

  HRESULT BuildFeatureCollection(LayerInfo& layerInfo, ScriptLayerMeta& scriptLayerMeta,
                                 IJSONObject* layerProperties, const wchar_t* outputSpatialReference);
  HRESULT BuildFeatureCollectionOutputs(IJSONObject** output);

  HRESULT CheckFeatureService(const wchar_t* name, bool& exists);
  HRESULT CreateFeatureService(const wchar_t* name, IJSONObject* userItemProperties,
                               IJSONObject* scriptItemProperties, IJSONObject** reply);
  HRESULT AddLayers();
  HRESULT AddRelations(const std::map<std::int32_t, std::size_t>& ids);  // places of the layers by their ids
  HRESULT LayersUpdate();
  HRESULT UpdateItem(IJSONObject* userItemProperties);

  HRESULT BuildClassificationDef();
  HRESULT BuildUrlOutputs(IJSONObject** output);

 private:
  void startAfresh();
  bool findForeignTables();
  void removeLayers();
  void dropTables();
  HRESULT readLayers(IJSONObject& scriptMetadata);
  HRESULT collect(const wchar_t* outputSpatialReference, IJSONObject** output);
  HRESULT publish(IJSONObject& outputName, IJSONObject& serviceProperties, IJSONObject& scriptMetadata,
                  IJSONObject** output);
  HRESULT requireIds() const;
  HRESULT describeLayers(const BString& serviceName, IJSONObject* layerProperties);
  HRESULT findService(const BString& name, IJSONObject* userItemProperties,
                      IJSONObject* scriptItemProperties);
  HRESULT createService(const BString& name, IJSONObject* userItemProperties,
                        IJSONObject* scriptItemProperties);
  HRESULT resolveAddresses();
  HRESULT privateAddress(const BString& url, BString& found);
  // Asks the service's administration. A reply without "success" is a failure.
  HRESULT administer(const std::wstring& place, const wchar_t* operation, IJSONObject& change,
                     ComPtr<IJSONObject>& reply);
  HRESULT refused(IJSONObject* reply, const BString& url);   // in the words of the reply
  using TablesByIds = std::map<std::int32_t, std::wstring>;  // of the service's layers
  HRESULT listLayers(TablesByIds& layers);
  HRESULT takeLayerIds(IJSONObject& reply, const TablesByIds& before);
  // When the reply that names them was lost. `mayFollow`: the server may still be adding them.
  void findLayerIds(const TablesByIds& before, bool mayFollow);

  std::int32_t m_layerCount = 0;
  BString m_privateServiceUrl;  // that requests go to
  BString m_serviceUrl;         // that others get
  BString m_adminUrl;           // that messages name
  BString m_privateAdminUrl;    // that requests go to
  BString m_itemId;
  String m_portalError;
  bool m_serviceCreated = false;
  ServerLogger m_logger;
  ComPtr<IMessageConnection> m_connection;
  std::vector<ScriptLayerMeta> m_scriptLayerMetas;
  std::vector<LayerInfo> m_layerInfos;
};

}  // namespace qiro::HostedGPUtil
