/*
 * Opens a map document and shows the data connections of its layers and tables as parallel lists
 * of texts, which can be written back. Items are addressed by text ids that the listing methods
 * build and itemIn takes apart again. For a call that reads or changes connections, a Connections
 * object is made afresh from the item found; it picks where the names come from by the kind of
 * list asked for. The methods share one document, so Open or putref_Document has to come before
 * those that read, change or save it. Failures are thrown inside and become an HRESULT in answer.
 */
#include "platform/carto/servicedefinition.h"

#include "platform/carto/dataconnection.h"
#include "platform/carto/datalinks.h"
#include "platform/carto/map.h"
#include "platform/carto/repointing.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/text/bstring.h"
#include "platform/text/stringarray.h"

namespace qiro {
namespace {

// A layer is told by the places on the way to it, "2/0"; a table by "table 0".
constexpr const wchar_t* kTable = L"table ";

String idOf(std::int32_t place) { return std::to_wstring(place); }

// Goes depth first, a group before its members. The caller has already listed the group itself
// under `before`, so only what lies in it is added: for `before` "2" and two members, the first a
// group with one layer, that is "2/0", "2/0/0" and "2/1".
void addLayers(ICompositeLayer& group, const String& before, StringArray& ids) {
  std::int32_t count = 0;
  check(group.get_Count(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<ILayer> layer;
    check(group.get_Layer(i, layer.out()));
    ids.Add(before + L"/" + idOf(i));
    if (const auto members = query<ICompositeLayer>(layer)) addLayers(*members, before + L"/" + idOf(i), ids);
  }
}

// The reverse of the ids: "2/0" takes layer 2 of the map, then member 0 of that layer.
ComPtr<IUnknown> itemIn(IMap& map, const String& id) {
  ComPtr<ILayer> layer;
  ComPtr<IStandaloneTable> table;
  // The prefix is matched in any case. Mid(6) skips its six characters, the space included, so
  // "table 3" gives 3; the number has to follow the length of kTable.
  if (id.StartsWithNoCase(kTable)) {
    check(query<IStandaloneTableCollection>(&map)->get_Table(id.Mid(6).AsLong(), table.out()));
    return query<IUnknown>(table);
  }
  for (const String& place : DelimitedList(id.view(), L'/')) {
    // Null in the first round, when no layer has been taken yet; the place then counts in the map
    // itself.
    const auto group = query<ICompositeLayer>(layer);
    // Another place follows although the layer reached is not a group.
    if (layer && !group) throw E_INVALIDARG;
    // `layer` is overwritten with its own member here. `group` holds a reference of its own to the
    // parent for the length of the call.
    check(layer ? group->get_Layer(place.AsLong(), layer.out()) : map.get_Layer(place.AsLong(), layer.out()));
  }
  // Also catches an id from which the loop took no place.
  if (!layer) throw E_INVALIDARG;
  return query<IUnknown>(layer);
}

// One list of an item.
class Connections {
 public:
  // Joins and relates come from the links of the item, shown data from its data source name. That
  // name may itself be an array of several names; a single one is wrapped in an array, so that
  // all() can treat both alike. An item without the interface needed leaves names_ null.
  Connections(ComPtr<IUnknown> item, qiroConnectionList list)
      : item_(std::move(item)),
        link_(list == qiroConnectionsOfJoins ? qiroDataLinkJoin : qiroDataLinkRelate),
        links_(list == qiroConnectionsToData ? nullptr : query<IDataLinks>(item_)) {
    const auto data = list == qiroConnectionsToData ? query<IDataLayer>(item_) : nullptr;
    ComPtr<IName> name;
    if (links_) check(links_->get_LinkedNames(link_, names_.out()));
    if (data) check(data->get_DataSourceName(name.out()));
    if (name) names_ = query<IArray>(name);
    // Done for joins and relates, for an item without a data source name, and for a name that is
    // an array already.
    if (!name || names_) return;
    names_ = create<IArray>(CLSID_Array);
    check(names_->Add(name.get()));
    isOne_ = true;
  }

  // Keeps the order of names_, so a position in the result is the index that replace takes.
  std::vector<DataConnection> all() const {
    std::vector<DataConnection> connections;
    for (const auto& name : elementsOf<IName>(names_)) connections.push_back(connectionTo(name.get()));
    return connections;
  }
  // Goes back the way the names came: through the links, by repointing the layer, or into the
  // array of names. A layer with a single name needs no index, as it can only be 0.
  void replace(std::int32_t index, IName* name) {
    if (links_) return check(links_->ReplaceLinkedName(link_, index, name));
    if (isOne_) return check(repointLayer(item_.get(), name));
    const auto several = query<IArrayEdit>(names_);
    check(several ? several->Replace(index, name) : E_NOTIMPL);
  }

 private:
  // Has to stay before links_, whose initialiser queries it: members are initialised in the order
  // of their declaration.
  const ComPtr<IUnknown> item_;
  const qiroDataLink link_;
  const ComPtr<IDataLinks> links_;
  ComPtr<IArray> names_;  // null for none
  // Set when names_ is an array made in the constructor; a change to that array would not reach
  // the layer.
  bool isOne_ = false;
};

class MapServiceDefinition final : public Object<IMapServiceDefinition, IMapServiceDefinitionEdit> {
 public:
  HRESULT Open(const wchar_t* path) override {
    return answer([&] {
      const auto document = create<IMapDocument>(CLSID_MapDocument);
      check(document->Open(path, L""));
      // Only a document that has opened gets here, so a failed Open leaves the one before in
      // place.
      document_ = document;
    });
  }
  HRESULT putref_Document(IMapDocument* document) override { return document_ = document, S_OK; }
  HRESULT Save(VARIANT_BOOL relativePaths) override {
    // document() throws when nothing is open, so it is called inside answer.
    return answer([&] { check(document().Save(relativePaths, VARIANT_FALSE)); });
  }
  HRESULT SaveAs(const wchar_t* path, VARIANT_BOOL relativePaths) override {
    return answer([&] { check(document().SaveAs(path, relativePaths, VARIANT_FALSE)); });
  }
  // Only lets go of the document; nothing is saved here.
  HRESULT Close() override { return document_.reset(), S_OK; }

  HRESULT get_MapNames(IStringArray** names) override {
    return list(names, [&](StringArray& all) {
      std::int32_t count = 0;
      check(document().get_MapCount(&count));
      for (std::int32_t i = 0; i < count; ++i) {
        BString name;
        check(map(i)->get_Name(name.out()));
        all.Add(name.c_str());
      }
    });
  }
  HRESULT get_LayerIds(std::int32_t index, IStringArray** items) override {
    return list(items, [&](StringArray& all) {
      const auto shown = map(index);
      std::int32_t count = 0;
      check(shown->get_LayerCount(&count));
      for (std::int32_t i = 0; i < count; ++i) {
        ComPtr<ILayer> layer;
        check(shown->get_Layer(i, layer.out()));
        all.Add(idOf(i));
        // A map counts its layers by another method than a group does, so the outermost ones are
        // listed here and addLayers does the rest.
        if (const auto members = query<ICompositeLayer>(layer)) addLayers(*members, idOf(i), all);
      }
    });
  }
  HRESULT get_TableIds(std::int32_t index, IStringArray** items) override {
    return list(items, [&](StringArray& all) {
      const auto tables = query<IStandaloneTableCollection>(map(index));
      std::int32_t count = 0;
      // A map that has no table collection keeps the count of 0 and answers an empty list.
      if (tables) check(tables->get_Count(&count));
      for (std::int32_t i = 0; i < count; ++i) all.Add(kTable + idOf(i));
    });
  }
  HRESULT get_Connections(std::int32_t index, const wchar_t* item, qiroConnectionList list,
                          IStringArray** workspaces, IStringArray** datasets, IStringArray** kinds) override {
    if (!workspaces || !datasets || !kinds) return E_POINTER;
    *workspaces = *datasets = *kinds = nullptr;
    return answer([&] {
      StringArray places, names, types;
      for (const DataConnection& one : Connections(itemIn(*map(index), item), list).all())
        places.Add(one.workspace), names.Add(one.dataset), types.Add(one.kind);
      check(places.copyTo(workspaces));
      check(names.copyTo(datasets));
      check(types.copyTo(kinds));
    });
  }
  // Works in two passes: the first finds a name for each connection that differs, the second
  // replaces. A text that leads to no name throws in the first pass, before anything has been
  // changed.
  HRESULT put_Connections(std::int32_t index, const wchar_t* item, qiroConnectionList list,
                          IStringArray* workspaces, IStringArray* datasets, IStringArray* kinds) override {
    return answer([&] {
      const StringArray places(workspaces), names(datasets), types(kinds);
      Connections connections(itemIn(*map(index), item), list);
      const std::vector<DataConnection> before = connections.all();
      const auto count = static_cast<int>(before.size());
      if (places.GetCount() != count || names.GetCount() != count || types.GetCount() != count)
        throw Failure{E_INVALIDARG, L"A connection can be changed, not added or removed."};
      std::vector<ComPtr<IName>> changed(before.size());
      for (int i = 0; i < count; ++i) {
        const DataConnection& old = before[static_cast<std::size_t>(i)];
        const DataConnection wanted{places[i], names[i], types[i]};
        // Only the three texts that callers see are compared. An unchanged connection keeps a null
        // in `changed` and is passed over below, so its data is not looked for.
        if (wanted == DataConnection{old.workspace, old.dataset, old.kind}) continue;
        const HRESULT found = nameOfConnection(wanted, changed[static_cast<std::size_t>(i)].out());
        // S_FALSE is a success code in COM, so it is told apart before check.
        if (found == S_FALSE)
          throw Failure{E_INVALIDARG, L"'" + wanted.kind.str() + L"' is no kind of workspace."};
        check(found);
      }
      for (int i = 0; i < count; ++i)
        if (const auto& name = changed[static_cast<std::size_t>(i)]) connections.replace(i, name.get());
    });
  }

 private:
  // The frame of the methods that answer one list. The texts are copied out only after `fill` has
  // ended, so a failure halfway leaves the caller with null, not with half a list.
  template <class Fill>
  static HRESULT list(IStringArray** texts, Fill fill) {
    if (!texts) return E_POINTER;
    *texts = nullptr;
    return answer([&] {
      StringArray all;
      fill(all);
      return all.copyTo(texts);
    });
  }
  IMapDocument& document() const {
    if (!document_) throw Failure{E_FAIL, L"No definition of a map service is open."};
    return *document_;
  }
  ComPtr<IMap> map(std::int32_t index) const {
    ComPtr<IMap> found;
    check(document().get_Map(index, found.out()));
    return found;
  }

  ComPtr<IMapDocument> document_;
};

const ClassRegistration registration =
    registerClass<MapServiceDefinition>(CLSID_MapServiceDefinition, L"qiro.MapServiceDefinition");

}  // namespace
}  // namespace qiro
