/*
 * Walks through a layer, table or name and appends the names of the data behind it to
 * run.maps.inputs, each with the item that uses it. Groups lead back into recordInputs for each
 * member, unless they count as one whole. For an item with one source, the source itself comes
 * first, then its network, then what relates and joins bring in. packWorkspacesOfInputs reads the
 * finished list, so it has to run after the recording.
 */
#include "src/consolidation/maps/inputs.h"

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/transfer.h"
#include "platform/text/told.h"
#include "qiro/utilities/datasetnames.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/layerkindtests.h"
#include "src/consolidation/maps/needs.h"

namespace qiro::consolidation {
namespace {

class Recorder {
 public:
  Recorder(PackageRun& run, IUnknown* user)
      : run_(run), user_(user), layer_(unwrapped(query<ILayer>(user))) {}

  void record() {
    // isRestricted also fills restricted_ when a part of the group can go offline, so it has to
    // run before the members are chosen below. Only a layer of which nothing remains is passed
    // over.
    if (run_.options.isOfflinePackage() && isRestricted()) return;
    // This stands before the members, because a group returns there and would never get to its
    // networks.
    recordNetworks();
    const auto members = query<ICompositeLayer>(restricted_ ? restricted_.get() : user_.get());
    if (members && !isOneWhole()) return recordMembers(*members);
    const auto data = query<IDataLayer>(user_);
    // A layer with data names its source, other items their dataset; what has neither may itself
    // be the name. A data layer without a readable source still goes on, as its joined tables may
    // be known.
    auto source = data ? told(data, &IDataLayer::get_DataSourceName) : told(user_, &IDataset::get_FullName);
    if (!data && !source) source = query<IName>(user_);
    if (!data && !source) return;
    if (const auto names = query<IArray>(source)) {
      // Several names in one source are recorded one by one, without a search for networks or
      // links.
      for (const auto& name : elementsOf<IName>(names.get())) add(name);
      return;
    }
    add(source);
    recordNetworkOf(source);
    recordLinks(source);
  }

 private:
  void add(const ComPtr<IName>& name) {
    // Callers hand over what they got, also null. The same name may come in more than once: the
    // list is not cleared of duplicates.
    if (name) run_.maps.inputs.push_back({user_, name});
  }
  bool isRestricted() {
    const auto layer = query<ILayer>(user_);
    // True only if the layer is restricted and no reduced group was handed back.
    return layer && isRestrictedOffline(run_.options, layer, restricted_, nullptr) && !restricted_;
  }
  bool isOneWhole() const {
    const auto held = told(user_, &ILayerHolder::get_Layer);
    IUnknown* const inner = layer_ ? layer_.get() : user_.get();
    return query<IRecordedWholeMarker>(inner) || query<IRestrictedLayerA>(inner) ||
           query<IUnwalkedComposite>(held ? held.get() : user_.get());
  }
  void recordMembers(ICompositeLayer& members) {
    for (const ComPtr<ILayer>& member : elementsOf(&members))
      if (member) recordInputs(run_, member.get());
  }

  // All networks that lie beside the data of an analysis.
  void recordNetworks() {
    const auto layer = query<ILayer>(user_);
    const auto data = query<IDataLayer>(user_);
    ComPtr<IName> source;
    ComPtr<IDatasetName> container;
    ComPtr<IEnumDatasetName> networks;
    if (!run_.options.isOfflinePackage() || !run_.options.networkOnly || !data ||
        !isNetworkAnalysis(layer.get()) || FAILED(data->get_DataSourceName(source.out())))
      return;
    // The networks are sought in the feature dataset that holds the source; a source outside of
    // one has no container to ask.
    GeoprocessingUtil::GetFeatureDatasetName(source.get(), container.out());
    const auto datasets = query<IDatasetContainer>(container);
    if (datasets) datasets->get_DatasetNames(qiroDTNetworkDataset, networks.out());
    for (const ComPtr<IDatasetName>& name : elementsOf(networks)) add(query<IName>(name));
  }
  void recordNetworkOf(const ComPtr<IName>& source) {
    auto type = qiroFTSimple;
    ComPtr<IUnknown> opened;
    const auto name = query<IFeatureClassName>(source);
    // Junctions and edges, simple or complex, lie in this range of types. Others return before the
    // source is opened.
    if (!name || FAILED(name->get_FeatureType(&type)) || type < qiroFTSimpleJunction ||
        type > qiroFTComplexEdge)
      return;
    source->Open(opened.out());
    add(told(told(opened, &INetworkClass::get_Network), &IDataset::get_FullName));
  }

  // Relates of the layer's own data, and of what is joined to it; then the joined tables.
  void recordLinks(const ComPtr<IName>& source) {
    const KeptError quiet;
    IUnknown* const item = layer_ ? layer_.get() : user_.get();
    const auto shown = told(item, &IDisplayTable::get_DisplayTable);
    const auto relates = told(item, &IRelateCollection::get_RelationshipClasses);
    for (const ComPtr<IRelationshipClass>& relate : elementsOf(relates)) {
      ComPtr<IObjectClass> origin, destination;
      relate->get_OriginClass(origin.out());
      relate->get_DestinationClass(destination.out());
      const auto start = told(origin, &IDataset::get_FullName);
      // A relate counts if it starts at the layer's own data, compared by place since the objects
      // may differ, or at a joined table. For the latter only the destination is added here: the
      // tables of the join follow below.
      const bool isOwn = start && source && Place::of(start.get()) == Place::of(source.get());
      const bool isJoined = query<IRelQueryTable>(origin) != nullptr;
      if (!isOwn && !isJoined) continue;
      if (isOwn) add(start);
      add(told(destination, &IDataset::get_FullName));
    }
    if (query<IRelQueryTable>(shown))
      for (const auto& table : tablesIn(shown)) add(told(table, &IDataset::get_FullName));
  }

  PackageRun& run_;
  const ComPtr<IUnknown> user_;
  const ComPtr<ILayer> layer_;  // of a layer; the inner one of a wrapper
  ComPtr<ILayer> restricted_;   // the group without what cannot go offline
};

}  // namespace

void recordInputs(PackageRun& run, IUnknown* item) {
  // Members of groups come through here too, so that recordNeeds sees each of them and not just
  // the group.
  if (!item) return;
  recordNeeds(run, item);
  Recorder(run, item).record();
}

// Data that is named as a plain file comes with the folder that it lies in.
void packWorkspacesOfInputs(PackageRun& run) {
  for (const MapState::Input& input : run.maps.inputs) {
    ComPtr<IDataElement> element;
    // Names of other kinds need no folder of their own and are skipped before an element is made
    // for them.
    if (!query<IFileName>(input.name)) continue;
    check(run.utilities->MakeDataElementFromName(input.name.get(), element.out()));
    if (element) copyWorkspace(run, *element);
  }
}

}  // namespace qiro::consolidation
