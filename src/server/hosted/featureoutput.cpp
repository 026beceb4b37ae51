// One run of publishing, step by step, and how it is undone.
#include <algorithm>
#include <optional>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/server/portalhelper.h"
#include "platform/text/errortext.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "qiro/server/serviceaddresses.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/hostingserver.h"
#include "src/server/hosted/outputplace.h"

namespace qiro::HostedGPUtil {
namespace {

constexpr std::int32_t kLogCode = 500000;
constexpr std::int32_t kSeconds = 300;
// Lifetime asked for the token. SetRequestToken sends it to the portal as the expiration when it
// runs in a server, and has no use for it elsewhere.
constexpr std::int32_t kMinutes = 60;

// What has gone wrong is logged, and stays for the caller.
HRESULT kept(HRESULT code, const ServerLogger& logger) {
  const String words = takeErrorText();
  // Without words there is nothing to log or to report again, so the bare code goes back.
  if (words.IsEmpty()) return code;
  logger.LogMessage(ServerLogger::error, kLogCode, words);
  return reportError(code, words.view());
}

// A part of the user's wishes that may be missing, but not be something else.
HRESULT readObject(IJSONObject& json, const wchar_t* name, ComPtr<IJSONObject>& object) {
  // Callers read two signs: a failed result refuses the wish, while success with an empty object
  // means that it was left out.
  return json.GetObject(name, object.out(), nullptr);
}

// Part of an address, "../services/Roads" would lead to another service.
bool leadsElsewhere(std::wstring_view name) {
  // Whole parts between slashes are compared, so "a..b" passes. For "../services/Roads" the first
  // separator is at 2, the part is ".." and the answer is true. The loop also runs at begin ==
  // size, which gives an empty last part for a name that ends in a slash.
  for (std::size_t begin = 0; begin <= name.size();) {
    const std::size_t end = std::min(name.find_first_of(L"/\\", begin), name.size());
    const std::wstring_view part = name.substr(begin, end - begin);
    if (part == L"." || part == L"..") return true;
    begin = end + 1;
  }
  return false;
}

}  // namespace

// A constructor has no result to fail with, so a connection that could not be created shows up as
// an empty pointer, which GetFeatureOutputJson refuses.
HostedGPFeatureOutput::HostedGPFeatureOutput()
    : m_connection(create<IMessageConnection>(CLSID_MessageConnection)) {}

// Reads the script's layers, then lets the presence of "serviceProperties" decide: with it the
// outputs are published to a service, without it they are returned as feature collections. A
// failure in either way leads to Cleanup.
HRESULT HostedGPFeatureOutput::GetFeatureOutputJson(IJSONObject* outputName, IJSONObject* scriptMetadata,
                                                    const wchar_t* outputSpatialReference,
                                                    IJSONObject** output) {
  if (!m_connection || !outputName || !scriptMetadata || !output) return E_FAIL;
  *output = nullptr;
  RETURN_IF_FAILED(m_connection->put_Timeout(kSeconds));
  // Has to come before the first step that can end in Cleanup, because Cleanup goes by the layers,
  // the item id and m_serviceCreated found in the members.
  startAfresh();
  takeErrorText();  // what others have left is no reason for anything here
  const HRESULT done = answer([&]() -> HRESULT {
    RETURN_IF_FAILED(readLayers(*scriptMetadata));
    ComPtr<IJSONObject> service;
    const HRESULT read = readObject(*outputName, L"serviceProperties", service);
    // The comma sets the message for the portal and still returns the code of the failed read.
    if (FAILED(read)) return m_portalError = portalError(3, L"OutputName", L"serviceProperties"), read;
    return service ? publish(*outputName, *service, *scriptMetadata, output)
                   : collect(outputSpatialReference, output);
  });
  if (SUCCEEDED(done)) return done;
  const HRESULT told = kept(done, m_logger);
  // Cleanup logs and takes error texts of its own, so the reason of the failure is held here until
  // the caller has it.
  const KeptError why;
  Cleanup();
  return told;
}

// What an earlier run has made is not this one's to undo.
void HostedGPFeatureOutput::startAfresh() {
  m_layerInfos.clear(), m_scriptLayerMetas.clear();
  m_layerCount = 0;
  // Left at true, a failure in this run would make Cleanup delete the item of an earlier one. The
  // item id is emptied for a like reason: findService takes a filled one for the user's choice.
  m_serviceCreated = false;
  m_itemId = m_serviceUrl = m_privateServiceUrl = m_adminUrl = m_privateAdminUrl = BString();
  m_portalError = String();
}

// Fills two lists that run in parallel: entry i of m_layerInfos and entry i of m_scriptLayerMetas
// belong to the same output, and later steps index both with one number.
HRESULT HostedGPFeatureOutput::readLayers(IJSONObject& scriptMetadata) {
  const auto refuse = [](const String& words) { return reportError(E_FAIL, words.view()); };
  const auto layers = arrayIn(&scriptMetadata, L"layers");
  if (!layers) return refuse(L"Missing layers array in script meta data.");
  RETURN_IF_FAILED(layers->get_Count(&m_layerCount));
  if (m_layerCount == 0) return refuse(L"No layers found in script meta data.");
  m_layerInfos.assign(static_cast<std::size_t>(m_layerCount), {});
  m_scriptLayerMetas.assign(static_cast<std::size_t>(m_layerCount), {});
  // All are read, also behind one that is wrong: their tables have to go then.
  HRESULT all = S_OK;
  // Later failures bring texts of their own. If layers 1 and 3 of four fail, the loop still reads
  // to the end, but code and words are those of layer 1.
  std::optional<KeptError> why;  // of the first
  for (std::int32_t i = 0; i < m_layerCount; ++i) {
    ComPtr<IJSONObject> layer;
    const auto at = static_cast<std::size_t>(i);
    // The result is not looked at: an object that stays empty is the sign of failure, and is
    // refused below with its index.
    layers->GetObject(i, layer.out(), nullptr);
    const HRESULT read = layer ? CreateLayerInfo(layer.get(), m_layerInfos[at], m_scriptLayerMetas[at])
                               : refuse(String::formatted(L"Failed to get layer %d in script meta data", i));
    if (SUCCEEDED(all) && FAILED(read)) all = read, why.emplace();
  }
  return all;
}

// No service takes part here. After a failure Cleanup therefore finds no service layer ids,
// removeLayers sends nothing, and dropTables deals with the tables alone.
HRESULT HostedGPFeatureOutput::collect(const wchar_t* outputSpatialReference, IJSONObject** output) {
  for (std::size_t i = 0; i < m_layerInfos.size(); ++i)
    RETURN_IF_FAILED(
        BuildFeatureCollection(m_layerInfos[i], m_scriptLayerMetas[i], nullptr, outputSpatialReference));
  return BuildFeatureCollectionOutputs(output);
}

// The order matters: what can be refused without a trace comes first, then the service, its
// addresses, the layer definitions, the token, and last the layers. A step that returns early
// leaves the undoing to GetFeatureOutputJson.
HRESULT HostedGPFeatureOutput::publish(IJSONObject& outputName, IJSONObject& serviceProperties,
                                       IJSONObject& scriptMetadata, IJSONObject** output) {
  const auto read = [&](const wchar_t* name, ComPtr<IJSONObject>& object, const wchar_t* failure) {
    const HRESULT result = readObject(outputName, name, object);
    if (FAILED(result)) LogErrorMessage(failure, false);
    return result;
  };
  ComPtr<IJSONObject> layerProperties, userItem;
  const BString name = String(textIn(&serviceProperties, L"name"));
  if (name.IsEmpty()) {
    m_portalError = portalError(3, L"OutputName", L"Service Name");
    return reportError(E_FAIL, L"The service that the outputs are for has no name.");
  }
  // An address given by the user is kept by findService. If it is empty, the address comes from
  // the reply to the creation or from the portal's item.
  m_serviceUrl = String(textIn(&serviceProperties, L"serviceUrl"));
  RETURN_IF_FAILED(
      read(L"layerProperties", layerProperties, L"Failed to get user specified layer properties."));
  RETURN_IF_FAILED(read(L"itemProperties", userItem, L"Failed to get user specified item properties"));
  // This decides in findService between an existing service and a new one: an empty id means that
  // one is created.
  m_itemId = String(textIn(userItem.get(), L"itemId"));

  // Most outputs lie in one database, which is opened once.
  ComPtr<IWorkspace> open;
  // The first entry exists, since readLayers refuses an empty list.
  const OutputPlace first(m_layerInfos.front().catalogPath);
  // Failing to open the database early is no failure of the run. The text is taken away so that it
  // does not turn up with a later error.
  if (first && FAILED(answer([&] { open = first.openWorkspace(); }))) takeErrorText();
  RETURN_IF_FAILED(requireIds());
  RETURN_IF_FAILED(findService(name, userItem.get(), objectIn(&scriptMetadata, L"itemProperties").get()));
  RETURN_IF_FAILED(resolveAddresses());
  RETURN_IF_FAILED(describeLayers(name, layerProperties.get()));
  // AddLayers and LayersUpdate send their requests through m_connection, so the login has to be on
  // it before them, and it has to be for the private admin address that they use.
  RETURN_IF_FAILED(SetRequestToken(m_privateAdminUrl, kMinutes, m_connection.get()));
  RETURN_IF_FAILED(AddLayers());
  RETURN_IF_FAILED(BuildClassificationDef());
  RETURN_IF_FAILED(LayersUpdate());
  // The layers are in place by now. Trouble with the item's data or its refresh is logged as a
  // warning and does not undo them.
  if (FAILED(UpdateItem(userItem.get()))) LogCOMError(true);
  if (FAILED(PortalHelper::RefreshItem(m_itemId))) LogCOMError(true);
  // Last step that can still send the run into Cleanup. The tables are left to the service after
  // it, when nothing will be undone any more.
  RETURN_IF_FAILED(BuildUrlOutputs(output));
  // A later run of the same request may name the same tables, and fail.
  for (const LayerInfo& layer : m_layerInfos)
    if (FAILED(answer([&] { OutputPlace(layer.catalogPath).leaveToService(); }))) LogCOMError(true);
  return S_OK;
}

// Services name rows by their ids: a table that has none of its own is refused before anything is made.
HRESULT HostedGPFeatureOutput::requireIds() const {
  for (const LayerInfo& layer : m_layerInfos) {
    const OutputPlace place(layer.catalogPath);
    // Stays false for a place that is not valid or a table that does not open, so these pass here
    // and fail later with a better reason.
    bool hasNone = false;
    if (place && FAILED(answer([&] { hasNone = hasPassingIds(*place.openTable()); })))
      takeErrorText();  // why a table cannot be opened is told with its layer
    if (!hasNone) continue;
    // The bound is 2 to the power of 31, so the largest id that fits is 2,147,483,647, the top of
    // a signed 32-bit number.
    return reportError(E_INVALIDARG, L"'" + std::wstring(layer.catalogPath.view()) +
                                         L"' can be no layer of a service: it needs a key of one whole "
                                         L"number below 2,147,483,648.");
  }
  return S_OK;
}

HRESULT HostedGPFeatureOutput::describeLayers(const BString& serviceName, IJSONObject* layerProperties) {
  // Runs before AddLayers, so a definition that fails leaves no layers to take out of the service.
  for (std::size_t i = 0; i < m_layerInfos.size(); ++i) {
    RETURN_IF_FAILED(CreateLayerDef(serviceName, m_layerInfos[i], m_scriptLayerMetas[i], layerProperties));
  }
  return S_OK;
}

// Ends with both m_itemId and m_serviceUrl filled, or fails. Without an item id a service is
// created; with an id but no address, the item is fetched for its address and its title is
// compared with the service name.
HRESULT HostedGPFeatureOutput::findService(const BString& name, IJSONObject* userItemProperties,
                                           IJSONObject* scriptItemProperties) {
  if (m_itemId.IsEmpty()) RETURN_IF_FAILED(createService(name, userItemProperties, scriptItemProperties));
  if (!m_serviceUrl.IsEmpty()) return S_OK;
  const auto refuse = [&](const String& words) { return reportError(E_FAIL, words.view()); };
  ComPtr<IJSONObject> item;
  RETURN_IF_FAILED(PortalHelper::GetItem(m_itemId, item.out()));
  m_serviceUrl = String(textIn(item.get(), L"url"));
  if (m_serviceUrl.IsEmpty())
    return refuse(String::formatted(L"url property missing from item %s", m_itemId));
  // Reached by a new service whose creation reply held no address. It was made under this very
  // name, so its title needs no comparison.
  if (m_serviceCreated) return S_OK;
  const String title(textIn(item.get(), L"title"));
  if (title.IsEmpty()) return refuse(String::formatted(L"Missing title in item %s", m_itemId));
  // Case does not count: an item titled "Roads" fits the service name "roads", while "Roads 2" is
  // refused.
  if (title.CompareNoCase(name) != 0)
    return refuse(String::formatted(L"Item title %s does not match service name %s", title, name));
  return S_OK;
}

HRESULT HostedGPFeatureOutput::createService(const BString& name, IJSONObject* userItemProperties,
                                             IJSONObject* scriptItemProperties) {
  bool exists = false;
  if (leadsElsewhere(name.view())) {
    m_portalError = portalError(8, name);
    return reportError(E_FAIL, L"No service can be called '" + std::wstring(name.c_str()) + L"'.");
  }
  // Asked before creating, so that a name in use gets its own message instead of the general one
  // for a failed creation.
  RETURN_IF_FAILED(CheckFeatureService(name, exists));
  if (exists) {
    m_portalError = portalError(17, name);
    return reportError(E_FAIL, L"There is a service '" + std::wstring(name.c_str()) + L"' already.");
  }
  ComPtr<IJSONObject> reply;
  const HRESULT created = CreateFeatureService(name, userItemProperties, scriptItemProperties, reply.out());
  m_itemId = String(textIn(reply.get(), L"itemId"));
  if (FAILED(created) || m_itemId.IsEmpty()) {
    // Whether the portal has acted cannot be known, and without its id no item can be deleted.
    m_portalError = portalError(8, name);
    return reportError(FAILED(created) ? created : E_FAIL,
                       L"The service '" + std::wstring(name.c_str()) +
                           L"' was not created, or is left behind without layers: " + takeErrorText().str());
  }
  // Set once an item id is known, because Cleanup deletes the service by that id.
  m_serviceCreated = true;
  // Replies are read with either spelling of the member. If both are missing the address stays
  // empty, and findService asks the item for it.
  const std::wstring url = textIn(reply.get(), L"serviceurl");
  m_serviceUrl = String(url.empty() ? textIn(reply.get(), L"serviceUrl") : url);
  return S_OK;
}

// Derives four addresses from one. The public pair serves outputs and messages, the private pair
// is for requests. A service address is first turned into its admin form and then back, so
// ".../rest/admin/services/Roads/FeatureServer" gives ".../rest/services/Roads/FeatureServer".
HRESULT HostedGPFeatureOutput::resolveAddresses() {
  RETURN_IF_FAILED(HostedServiceAdminUrlFromRest(m_serviceUrl, m_adminUrl.out()));
  // What stood behind the service's address, a slash or one of its layers, would stand in those of the outputs.
  String service(m_adminUrl);
  service.Replace(L"/rest/admin/services/", L"/rest/services/");
  m_serviceUrl = service;
  RETURN_IF_FAILED(privateAddress(m_serviceUrl, m_privateServiceUrl));
  return privateAddress(m_adminUrl, m_privateAdminUrl);
}

HRESULT HostedGPFeatureOutput::privateAddress(const BString& url, BString& found) {
  BString inner, rewritten;
  RETURN_IF_FAILED(PortalHelper::GetPrivateServiceUrl(url, inner.out()));
  // Both rewritings are optional: where the portal knows no private address the given one is used,
  // and an empty answer from the connection leaves the address as it was.
  found = inner.IsEmpty() ? url : inner;
  RETURN_IF_FAILED(m_connection->RewriteUrl(found, rewritten.out()));
  if (!rewritten.IsEmpty()) found = rewritten;
  return S_OK;
}

// Layers go before their tables: no service may show a table that is not there. Servers delete the table of a
// layer that goes: one that the run has not made stays with its layer.
void HostedGPFeatureOutput::Cleanup() {
  // Undoing has to go on after a cancelled run too, so it is kept apart from the tracker that was
  // cancelled.
  const RunningTracker undisturbed(nullptr);
  // Has to run first: it sets isForeign, by which removeLayers and dropTables decide what to leave
  // alone.
  const bool hasForeign = findForeignTables();
  // Deleting the service would take its tables along, among them one that this run has not made,
  // so the whole service is kept.
  if (m_serviceCreated && hasForeign) {
    LogErrorMessage(L"The service '" + String(m_serviceUrl) + L"' stays with its tables.", true);
  } else if (m_serviceCreated) {
    const auto properties = create<IPropertySet>(CLSID_PropertySet);
    if (FAILED(PortalHelper::DeleteItem(m_itemId, properties.get()))) LogCOMError(false);
  } else {
    removeLayers();
  }
  dropTables();
}

// Answers whether a service shows one, or may show it.
bool HostedGPFeatureOutput::findForeignTables() {
  bool isShown = false;
  for (LayerInfo& layer : m_layerInfos) {
    const OutputPlace place(layer.catalogPath);
    if (!place) continue;
    // False until proven. If the question fails, the table counts as foreign and is kept, since a
    // wrong yes would delete somebody's data.
    bool isOwn = false;
    if (FAILED(answer([&] { isOwn = place.isOfRequest(); }))) LogCOMError(true);
    layer.isForeign = !isOwn;
    if (isOwn) continue;
    LogErrorMessage(L"'" + String(layer.catalogPath) + L"' stays: this run has not made it.", true);
    // A foreign table whose layer has no service id and cannot be shown does not count: the table
    // stays, but a service created by this run may still be deleted.
    isShown = isShown || layer.serviceLayerId >= 0 || layer.mayBeShown;
  }
  return isShown;
}

void HostedGPFeatureOutput::removeLayers() {
  const auto ids = create<IJSONArray>(CLSID_JSONArray);
  std::int32_t added = 0;
  for (const LayerInfo& layer : m_layerInfos) {
    ComPtr<IJSONObject> each;
    // With service ids 4, 5 and -1 and no foreign table, the request names 4 and 5. The third
    // output never got a layer that is known.
    if (layer.serviceLayerId < 0 || layer.isForeign) continue;
    ids->AddNewObject(each.out());
    each->AddLong(L"id", layer.serviceLayerId);
    ++added;
  }
  // An empty list is not sent, and a run that failed before resolveAddresses has no address to
  // send it to.
  if (added == 0 || m_adminUrl.IsEmpty()) return;
  const auto change = create<IJSONObject>(CLSID_JSONObject);
  ComPtr<IJSONObject> reply;
  change->AddArray(L"layers", ids.get());
  if (FAILED(administer(L"", L"deleteFromDefinition", *change, reply))) LogCOMError(false);
}

void HostedGPFeatureOutput::dropTables() {
  for (const LayerInfo& layer : m_layerInfos) {
    const OutputPlace place(layer.catalogPath);
    // An output with a service layer id is passed over, because its table goes with the layer.
    // This leaves tables that belong to the run but reached no known layer.
    if (layer.serviceLayerId >= 0 || layer.isForeign || !place) continue;
    if (layer.mayBeShown) {
      LogErrorMessage(L"'" + String(layer.catalogPath) + L"' stays: a service may show it.", true);
      continue;
    }
    // A table that cannot be deleted is logged, and the loop goes on to the next.
    if (FAILED(answer([&] { return query<IDataset>(place.openTable())->Delete(); }))) LogCOMError(true);
  }
}

void HostedGPFeatureOutput::GetPortalError(BSTR* message) const {
  // The message is left untouched if the run has noted nothing for the portal, so callers should
  // set it to null before.
  if (message && !m_portalError.IsEmpty()) answerText(m_portalError.view(), message);
}

void HostedGPFeatureOutput::LogErrorMessage(const BString& text, bool isWarning) const {
  m_logger.LogMessage(isWarning ? ServerLogger::warning : ServerLogger::error, kLogCode, text);
}
void HostedGPFeatureOutput::LogCOMError(bool isWarning) const {
  BString text;
  if (GetComErrorText(text)) LogErrorMessage(text, isWarning);
}

}  // namespace qiro::HostedGPUtil
