// The service that holds the outputs: its item at the portal, and its layers on the hosting server.
#include <algorithm>
#include <memory>
#include <mutex>
#include <set>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/propertyset.h"
#include "platform/com/runningtracker.h"
#include "platform/os/utf8.h"
#include "platform/server/noreply.h"
#include "platform/server/portalhelper.h"
#include "platform/server/reply.h"
#include "platform/text/variantvalue.h"
#include "qiro/server/hostedfeatureoutput.h"
#include "src/server/hosted/errors.h"
#include "src/server/hosted/outputplace.h"

namespace qiro::HostedGPUtil {
namespace {

std::wstring tableIn(IJSONObject* layer) {
  // Servers give the table's name one level down. findLayerIds compares it with the place of an
  // output to find out whose layer it is.
  return textIn(objectIn(layer, L"adminLayerInfo").get(), L"tableName");
}

ComPtr<IJSONObject> newObject() {
  auto object = create<IJSONObject>(CLSID_JSONObject);
  // Throws instead of returning an empty pointer, so it has to be called inside answer, as the
  // methods below do.
  return object ? object : throw E_FAIL;
}

bool isRole(const std::wstring& role) {
  return String(role).CompareNoCase(L"qiroRelRoleOrigin") == 0 ||
         String(role).CompareNoCase(L"qiroRelRoleDestination") == 0;
}

// All layers and tables for the service. `ids` gets their places by the script's ids.
ComPtr<IJSONObject> definitionOf(const std::vector<LayerInfo>& infos,
                                 std::map<std::int32_t, std::size_t>& ids) {
  // Fills `ids` as a side effect: key is the script's id, value the index in `infos`. AddRelations
  // needs that map later, when the service has given ids of its own.
  if (infos.empty()) throw E_FAIL;
  auto definition = newObject();
  const auto layers = create<IJSONArray>(CLSID_JSONArray), tables = create<IJSONArray>(CLSID_JSONArray);
  std::set<std::wstring> names;
  for (std::size_t i = 0; i < infos.size(); ++i) {
    const LayerInfo& info = infos[i];
    // Names have to be unique because takeLayerIds finds an output by the name in the server's
    // reply, and ids because relationships lead to others by them. With two alike, one output
    // would get the other's layer.
    if (!names.insert(info.name.c_str()).second || !ids.emplace(info.id, i).second)
      throw Failure{E_FAIL,
                    L"Two outputs have the name '" + std::wstring(info.name.c_str()) + L"', or one id."};
    if (info.layerDefinition)
      check((info.isFeatureLayer ? layers : tables)->AddObject(info.layerDefinition.get()));
  }
  check(definition->AddArray(L"layers", layers.get()));
  check(definition->AddArray(L"tables", tables.get()));
  return definition;
}

// Scripts name related outputs by their own ids, services by theirs.
void useServiceIds(const LayerInfo& layer, const std::vector<LayerInfo>& infos,
                   const std::map<std::int32_t, std::size_t>& ids) {
  const auto refuse = [&](const wchar_t* reason) {
    throw Failure{E_FAIL, L"A relationship of the output '" + std::wstring(layer.name.c_str()) + reason};
  };
  std::int32_t count = 0;
  check(layer.relationships->get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IJSONObject> relationship;
    std::int32_t related = 0;
    VARIANT_BOOL found = VARIANT_FALSE;
    check(layer.relationships->GetObject(i, relationship.out(), nullptr));
    if (textIn(relationship.get(), L"name").empty() || !isRole(textIn(relationship.get(), L"role")))
      refuse(L"' has no name or no role.");
    check(relationship->GetLong(L"relatedTableId", &related, &found));
    // Say the script's ids 0 and 1 became 4 and 5 in the service. A relatedTableId of 1 leads to
    // index 1, whose serviceLayerId is 5, and 5 replaces the 1.
    const auto other = ids.find(related);
    if (!found || other == ids.end()) refuse(L"' leads to none of the others.");
    const std::int32_t there = infos[other->second].serviceLayerId;
    if (there == related) continue;
    // The old number goes first, so that the object does not end up with two members of one name.
    check(relationship->Remove(L"relatedTableId"));
    check(relationship->AddLong(L"relatedTableId", there));
  }
}

// Who adds to an item's data reads it before, and two at once would undo each other: in this process one
// waits for the other.
class TurnAtItem {
 public:
  explicit TurnAtItem(const std::wstring& item) : turn_(turnAt(item)), lock_(*turn_) {}

 private:
  static std::shared_ptr<std::mutex> turnAt(const std::wstring& item) {
    // Guards the map of turns, not the items. It is held just long enough to find or make an
    // item's mutex, so waiting for one item does not hold up the others.
    static std::mutex guard;
    static std::map<std::wstring, std::weak_ptr<std::mutex>> turns;
    const std::lock_guard lock(guard);
    // Entries whose last holder is gone are dropped at each visit, or the map would grow with the
    // number of items ever published to.
    std::erase_if(turns, [](const auto& each) { return each.second.expired(); });
    // The map holds weak pointers, the holders strong ones: a mutex lives as long as someone has
    // or awaits its turn, and a newcomer in that time gets the same one.
    std::shared_ptr<std::mutex> turn = turns[item].lock();
    if (!turn) turns[item] = turn = std::make_shared<std::mutex>();
    return turn;
  }

  // Has to be declared before lock_. Members are built in this order and destroyed in reverse, so
  // the mutex is there before it is locked and is unlocked before it can go.
  const std::shared_ptr<std::mutex> turn_;
  const std::lock_guard<std::mutex> lock_;
};

ComPtr<IPropertySet> inFolder(IJSONObject* itemProperties) {
  auto properties = create<IPropertySet>(CLSID_PropertySet);
  const std::wstring folder = textIn(itemProperties, L"folderId");
  // Without a folder the properties are returned empty. Creating the service and updating its item
  // both use them, so both name the same folder.
  if (!folder.empty()) check(properties->SetProperty(L"folderId", Variant(folder.c_str())));
  return properties;
}

}  // namespace

// The question is for the type "Feature Service" under this name. The answer goes into `exists`,
// which counts if the call succeeded.
HRESULT HostedGPFeatureOutput::CheckFeatureService(const wchar_t* name, bool& exists) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  if (!parameters) return E_FAIL;
  RETURN_IF_FAILED(parameters->AddText(L"name", name));
  RETURN_IF_FAILED(parameters->AddText(L"type", L"Feature Service"));
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  return PortalHelper::CheckService(parameters.get(), &exists);
}

HRESULT HostedGPFeatureOutput::CreateFeatureService(const wchar_t* name, IJSONObject* userItemProperties,
                                                    IJSONObject* scriptItemProperties, IJSONObject** reply) {
  const auto wanted = create<IJSONObject>(CLSID_JSONObject);
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  if (!wanted || !parameters) return E_OUTOFMEMORY;
  return answer([&] {
    check(wanted->AddText(L"name", name));
    check(wanted->AddText(L"capabilities", L"Query"));
    check(wanted->AddLong(L"maxRecordCount", 2000));
    check(wanted->AddBoolean(L"hasStaticData", VARIANT_TRUE));
    check(parameters->AddObject(L"createParameters", wanted.get()));
    for (const wchar_t* const text : {L"snippet", L"description", L"tags"}) {
      const std::wstring users = textIn(userItemProperties, text);
      // The user's text goes before the script's, one by one: with tags from the user and a
      // description from the script, both are sent. A text that both leave empty is left out of
      // the request.
      const std::wstring value = users.empty() ? textIn(scriptItemProperties, text) : users;
      if (!value.empty()) check(parameters->AddText(text, value.c_str()));
    }
    check(parameters->AddText(L"outputType", L"featureService"));
    check(parameters->AddText(L"f", L"json"));
    check(PortalHelper::CreateServiceItem(parameters.get(), inFolder(userItemProperties).get(), reply));
    // A success without a reply is turned into a failure, as the caller has to read the item id
    // from it.
    return *reply ? S_OK : E_FAIL;
  });
}

// `operation` is used twice: as the name of the parameter that carries the change and as the end
// of the address. With place "/5" and "updateDefinition" the request goes to the admin address
// followed by "/5/updateDefinition"; an empty place means the service itself.
HRESULT HostedGPFeatureOutput::administer(const std::wstring& place, const wchar_t* operation,
                                          IJSONObject& change, ComPtr<IJSONObject>& reply) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  if (!parameters) return E_FAIL;
  RETURN_IF_FAILED(parameters->AddObject(operation, &change));
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  const std::wstring asked = m_privateAdminUrl.c_str() + place + L"/" + operation;
  // Messages show the public address, although the request goes to the private one.
  const BString shown = String(m_adminUrl.c_str() + place + L"/" + operation);
  const HRESULT sent = PortalHelper::HostedFeatureServiceAdmin(asked.c_str(), m_connection.get(),
                                                               parameters.get(), reply.out());
  if (FAILED(sent)) return ReportUrlAccessError(sent, shown);
  // Being answered is not enough: the reply must say "success". `reply` stays filled after a
  // refusal, and AddLayers reads it for layers that were added all the same.
  return reply && isTrueIn(reply.get(), L"success") ? S_OK : refused(reply.get(), shown);
}

HRESULT HostedGPFeatureOutput::refused(IJSONObject* reply, const BString& url) {
  // Servers may repeat what they were sent, the login too.
  Variant token;
  ComPtr<IPropertySet> login;
  m_connection->get_Properties(login.out());
  if (login) login->GetProperty(L"externalToken", token.out());
  String words(errorIn(reply));
  // The login's token is blotted out before the server's words are reported, because what is
  // reported ends up in the log and with the caller. An empty token is skipped, as there is
  // nothing to look for.
  if (!token.text().IsEmpty()) words.Replace(token.text().str(), L"…");
  if (!words.IsEmpty()) reportError(E_FAIL, words.view());
  return ReportUrlAccessError(E_FAIL, url);
}

// Sends all definitions in one request, then finds out which layer each output became.
// Relationships follow in a second request, since they need those ids. If an output is left
// without a layer, the service is listed again, so that Cleanup knows what to remove.
HRESULT HostedGPFeatureOutput::AddLayers() {
  std::map<std::int32_t, std::size_t> ids;
  ComPtr<IJSONObject> definition, reply;
  TablesByIds before;
  RETURN_IF_FAILED(answer([&] { definition = definitionOf(m_layerInfos, ids); }));
  // A service made by this run had no layers before, so an empty list is right for it. For an
  // existing one the list must be taken before sending, or its old layers could not be told from
  // new ones.
  if (!m_serviceCreated) RETURN_IF_FAILED(listLayers(before));
  const HRESULT sent = administer(L"", L"addToDefinition", *definition, reply);
  const HRESULT taken = reply ? takeLayerIds(*reply, before) : E_FAIL;  // also of a reply that is a refusal
  const bool allThere =
      std::ranges::all_of(m_layerInfos, [](const LayerInfo& each) { return each.serviceLayerId >= 0; });
  if (SUCCEEDED(sent) && SUCCEEDED(taken) && allThere) return AddRelations(ids);
  // What was added although nobody says so has to go again.
  const KeptError why;
  // After a timeout or a cancelled request the server may still be at work, so a layer that is
  // missing from the list now may yet appear.
  if (!allThere) findLayerIds(before, sent == E_NO_REPLY_IN_TIME || sent == E_ABORT);
  // Also reached when the request succeeded but its reply was of no use, hence the E_FAIL.
  return FAILED(sent) ? sent : E_FAIL;
}

HRESULT HostedGPFeatureOutput::takeLayerIds(IJSONObject& reply, const TablesByIds& before) {
  for (const wchar_t* const kind : {L"layers", L"tables"}) {
    for (const auto& added : objectsIn(arrayIn(&reply, kind).get())) {
      const std::wstring name = textIn(added.get(), L"name");
      // Exact comparison by name, which definitionOf has made sure is unique among the outputs.
      const auto layer = std::ranges::find_if(
          m_layerInfos, [&](const LayerInfo& each) { return name == each.name.c_str(); });
      std::int32_t id = -1;
      RETURN_IF_FAILED(added->GetLong(L"id", &id, nullptr));
      // An id that was there before belongs to someone else's layer, and keeping it would let
      // Cleanup delete that layer. With 0 and 1 there before, a reply naming 2 is taken and one
      // naming 1 is refused. Ids taken up to then stay.
      if (layer == m_layerInfos.end() || before.contains(id)) return E_FAIL;
      layer->serviceLayerId = id;
    }
  }
  return S_OK;
}

HRESULT HostedGPFeatureOutput::listLayers(TablesByIds& layers) {
  const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
  ComPtr<IJSONObject> service;
  RETURN_IF_FAILED(parameters->AddText(L"f", L"json"));
  const HRESULT asked = PortalHelper::HostedFeatureServiceAdmin(m_privateAdminUrl, m_connection.get(),
                                                                parameters.get(), service.out());
  if (FAILED(asked)) return ReportUrlAccessError(asked, m_adminUrl);
  // A reply without "layers" is read as a refusal. Taken for an empty service, it would make old
  // layers look new later on.
  if (!arrayIn(service.get(), L"layers")) return refused(service.get(), m_adminUrl);
  // Layers and tables go into one map, keyed by id, with the name of the table behind each.
  for (const wchar_t* const kind : {L"layers", L"tables"}) {
    for (const auto& layer : objectsIn(arrayIn(service.get(), kind).get())) {
      std::int32_t id = -1;
      RETURN_IF_FAILED(layer->GetLong(L"id", &id, nullptr));
      layers[id] = tableIn(layer.get());
    }
  }
  return S_OK;
}

// A layer is this run's if it is new and shows its table. One that only may do that, and one that did it
// before, is left alone, and so is the table.
void HostedGPFeatureOutput::findLayerIds(const TablesByIds& before, bool mayFollow) {
  const RunningTracker undisturbed(nullptr);  // who cancels a run wants nothing of it to stay
  TablesByIds now;
  const bool isKnown = SUCCEEDED(listLayers(now));
  if (!isKnown) LogCOMError(false);
  for (LayerInfo& layer : m_layerInfos) {
    if (layer.serviceLayerId >= 0) continue;
    // If the list could not be had, or the server may still be adding, even an output without a
    // match may be shown, and dropTables then keeps its table.
    layer.mayBeShown = !isKnown || mayFollow;
    const OutputPlace place(layer.catalogPath);
    for (const auto& [id, table] : now) {
      const bool isNew = !before.contains(id);
      // Doubt is the starting point, so a comparison that fails counts as a possible match and not
      // as a no.
      Match match = Match::maybe;
      if (FAILED(answer([&] { match = place.isCalled(table); }))) LogCOMError(true);
      // A sure match with a new layer gives the output its id. A sure match with an old layer, or
      // a possible one with a new layer, marks it as perhaps shown. A possible match with an old
      // layer changes nothing.
      if (match == Match::yes && isNew)
        layer.serviceLayerId = id;
      else if (match == Match::yes || (match == Match::maybe && isNew))
        layer.mayBeShown = true;
    }
  }
}

// Called after AddLayers has an id for every output, because both ends of a relationship are named
// by service ids. An output with id 4 related to one with id 5 is sent as id 4 with a
// relatedTableId of 5.
HRESULT HostedGPFeatureOutput::AddRelations(const std::map<std::int32_t, std::size_t>& ids) {
  return answer([&]() -> HRESULT {
    const auto changes = create<IJSONArray>(CLSID_JSONArray);
    bool hasChanges = false;
    for (const LayerInfo& layer : m_layerInfos) {
      if (!layer.relationships) continue;
      useServiceIds(layer, m_layerInfos, ids);
      const auto change = newObject();
      check(change->AddLong(L"id", layer.serviceLayerId));
      check(change->AddArray(L"relationships", layer.relationships.get()));
      check(changes->AddObject(change.get()));
      hasChanges = true;
    }
    // Without relationships no second request is made.
    if (!hasChanges) return S_OK;
    const auto definition = newObject();
    ComPtr<IJSONObject> reply;
    check(definition->AddArray(L"layers", changes.get()));
    return administer(L"", L"addToDefinition", *definition, reply);
  });
}

HRESULT HostedGPFeatureOutput::LayersUpdate() {
  return answer([&] {
    // One request for each layer, as the layer's id is part of the address. The first that fails
    // ends the loop, and publish then undoes the run.
    for (const LayerInfo& layer : m_layerInfos) {
      if (!layer.classificationDef || !layer.drawingInfo) continue;
      const auto change = newObject();
      ComPtr<IJSONObject> reply;
      check(change->AddObject(L"drawingInfo", layer.drawingInfo.get()));
      check(administer(L"/" + std::to_wstring(layer.serviceLayerId), L"updateDefinition", *change, reply));
    }
  });
}

HRESULT HostedGPFeatureOutput::UpdateItem(IJSONObject* userItemProperties) {
  // Taken before the item's data is read and held until the update has been sent; locking later
  // would let another run's entries be overwritten.
  const TurnAtItem turn(m_itemId.c_str());
  return answer([&]() -> HRESULT {
    ComPtr<IJSONObject> data;
    ComPtr<IJSONArray> layers;
    for (const LayerInfo& layer : m_layerInfos) {
      const bool hasLabels = hasMember(layer.drawingInfo.get(), L"labelingInfo");
      if (!layer.popupInfo && !hasLabels) continue;
      if (!layers) {
        // The data is fetched once, at the first output with something to say. If there are no
        // popups and no labels, the item is neither read nor written.
        check(PortalHelper::GetItemDataAsJSON(m_itemId, data.out()));
        layers = arrayIn(data.get(), L"layers");
        if (!layers) layers = create<IJSONArray>(CLSID_JSONArray);
      }
      const auto entry = newObject();
      check(entry->AddLong(L"id", layer.serviceLayerId));
      if (layer.popupInfo) check(entry->AddObject(L"popupInfo", layer.popupInfo.get()));
      if (hasLabels) check(entry->AddBoolean(L"showLabels", VARIANT_TRUE));
      // New entries are added behind those the item already has, so what it holds for other layers
      // is kept.
      check(layers->AddObject(entry.get()));
    }
    if (!layers) return S_OK;
    if (!data) data = newObject();
    // The array is taken out and put back with its new entries; without this the data could get
    // two members of that name. The result is not checked, because the data may have had no such
    // member.
    data->Remove(L"layers");
    check(data->AddArray(L"layers", layers.get()));
    const auto parameters = create<IRESTParameters>(CLSID_RESTParameters);
    check(parameters->AddText(L"text", fromUtf8(jsonText(*data)).c_str()));
    check(parameters->AddText(L"f", L"json"));
    return PortalHelper::UpdateItem(m_itemId, parameters.get(), inFolder(userItemProperties).get());
  });
}

}  // namespace qiro::HostedGPUtil
