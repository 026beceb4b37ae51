#include "src/consolidation/maps/inputs.h"

#include "platform/carto/joins.h"
#include "platform/carto/layerkinds.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/transfer.h"
#include "platform/text/bstring.h"
#include "qiro/utilities/datasetnames.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/layerkindtests.h"
#include "src/consolidation/maps/needs.h"

namespace qiro::consolidation {
namespace {

ComPtr<IName> fullNameOf(IUnknown* dataset) {
  ComPtr<IName> name;
  if (const auto known = query<IDataset>(dataset)) known->get_FullName(name.out());
  return name;
}

class Recorder {
 public:
  Recorder(PackageRun& run, IUnknown* user)
      : run_(run), user_(user), layer_(unwrapped(query<ILayer>(user))) {}

  void record() {
    if (run_.options.isOfflinePackage() && isRestricted()) return;
    recordNetworks();
    const auto members = query<ICompositeLayer>(restricted_ ? restricted_.get() : user_.get());
    if (members && !isOneWhole()) return recordMembers(*members);
    const auto data = query<IDataLayer>(user_);
    ComPtr<IName> source = data ? nullptr : fullNameOf(user_.get());
    if (data) data->get_DataSourceName(source.out());
    if (!data && !source) source = query<IName>(user_);
    if (!data && !source) return;
    if (const auto names = query<IArray>(source)) {
      for (const auto& name : elementsOf<IName>(names.get())) add(name);
      return;
    }
    add(source);
    recordNetworkOf(source);
    recordLinks(source);
  }

 private:
  void add(const ComPtr<IName>& name) {
    if (name) run_.maps.inputs.push_back({user_, name});
  }
  bool isRestricted() {
    const auto layer = query<ILayer>(user_);
    return layer && isRestrictedOffline(run_.options, layer, restricted_, nullptr) && !restricted_;
  }
  bool isOneWhole() const {
    ComPtr<ILayer> held;
    if (const auto holder = query<ILayerHolder>(user_)) holder->get_Layer(held.out());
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
    GeoprocessingUtil::GetFeatureDatasetName(source.get(), container.out());
    const auto datasets = query<IDatasetContainer>(container);
    if (datasets) datasets->get_DatasetNames(qiroDTNetworkDataset, networks.out());
    for (const ComPtr<IDatasetName>& name : elementsOf(networks)) add(query<IName>(name));
  }
  void recordNetworkOf(const ComPtr<IName>& source) {
    auto type = qiroFTSimple;
    ComPtr<IUnknown> opened, network;
    const auto name = query<IFeatureClassName>(source);
    if (!name || FAILED(name->get_FeatureType(&type)) || type < qiroFTSimpleJunction ||
        type > qiroFTComplexEdge)
      return;
    source->Open(opened.out());
    if (const auto part = query<INetworkClass>(opened)) part->get_Network(network.out());
    add(fullNameOf(network.get()));
  }

  // Relates of the layer's own data, and of what is joined to it; then the joined tables.
  void recordLinks(const ComPtr<IName>& source) {
    const KeptError quiet;
    IUnknown* const item = layer_ ? layer_.get() : user_.get();
    ComPtr<ITable> shown;
    ComPtr<IEnumRelationshipClass> relates;
    if (const auto display = query<IDisplayTable>(item)) display->get_DisplayTable(shown.out());
    const auto tables = tablesIn(shown);
    const auto collection = query<IRelateCollection>(item);
    if (collection) collection->get_RelationshipClasses(relates.out());
    for (const ComPtr<IRelationshipClass>& relate : elementsOf(relates)) {
      ComPtr<IObjectClass> origin, destination;
      relate->get_OriginClass(origin.out());
      relate->get_DestinationClass(destination.out());
      const auto start = fullNameOf(origin.get());
      const bool isOwn = start && source && Place::of(start.get()) == Place::of(source.get());
      const bool isJoined = query<IRelQueryTable>(origin) != nullptr;
      if (!isOwn && !isJoined) continue;
      if (isOwn) add(start);
      add(fullNameOf(destination.get()));
    }
    if (query<IRelQueryTable>(shown))
      for (const auto& table : tables) add(fullNameOf(table.get()));
  }

  PackageRun& run_;
  const ComPtr<IUnknown> user_;
  const ComPtr<ILayer> layer_;  // of a layer; the inner one of a wrapper
  ComPtr<ILayer> restricted_;   // the group without what cannot go offline
};

}  // namespace

void recordInputs(PackageRun& run, IUnknown* item) {
  if (!item) return;
  recordNeeds(run, item);
  Recorder(run, item).record();
}

// Data that is named as a plain file comes with the folder that it lies in.
void packWorkspacesOfInputs(PackageRun& run) {
  for (const MapState::Input& input : run.maps.inputs) {
    ComPtr<IDataElement> element;
    if (!query<IFileName>(input.name)) continue;
    check(run.utilities->MakeDataElementFromName(input.name.get(), element.out()));
    if (element) copyWorkspace(run, *element);
  }
}

}  // namespace qiro::consolidation
