/*
 * Packs each map of a document in two rounds. In the first, layers that must wait are set aside,
 * the others are packed or taken out of the map, and then the map's tables are packed or removed.
 * The second round begins when every map has had its first, and copies what was set aside with
 * simple copying forced. The document is finished last, when no map is to be changed any more.
 */
#include "src/consolidation/maps/offlinedocument.h"

#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/layerkindtests.h"

namespace qiro::consolidation {
namespace {

// Simple copies for as long as it lives.
class RowByRow {
 public:
  // The former value is kept, so that a run that copied simply before still does so afterwards.
  // The destructor gives it back after a failure, too.
  explicit RowByRow(Options& options) : options_(options), before_(options.forceSimpleCopy) {
    options_.forceSimpleCopy = true;
  }
  ~RowByRow() { options_.forceSimpleCopy = before_; }
  RowByRow(const RowByRow&) = delete;
  RowByRow& operator=(const RowByRow&) = delete;

 private:
  Options& options_;
  const bool before_;
};

class OfflineMap {
 public:
  OfflineMap(PackageRun& run, ComPtr<IMap> map) : run_(run), map_(std::move(map)) {}

  void packLayers() {
    const DocumentLayers all = layersOf(map_);
    for (auto layer : all.layers) {
      RunningTracker::goOn();
      ComPtr<ILayer> instead;
      if (query<INeverPackagedLayer>(layer)) {
        leaveOut(layer);
      } else if (isRestrictedOffline(run_.options, layer, instead, &run_.warnings.excludedLayerNames)) {
        if (!instead) all.leaveOut(layer.get());
        if (!instead) continue;
        all.replace(layer.get(), instead.get());
        layer = instead;
      }
      // This also ends the turn of a layer that was just left out: it is no longer in the map, and
      // must be neither packed nor set aside.
      if (query<INeverPackagedLayer>(layer)) continue;
      isDeferred(layer) ? deferred_.push_back(layer) : packChosen(layer);
    }
  }
  void packDeferred() {
    const RowByRow simple(run_.options);
    for (const auto& layer : deferred_) packChosen(layer);
  }
  void packTables() {
    const auto tables = query<IStandaloneTableCollection>(map_);
    std::int32_t count = 0;
    if (tables) check(tables->get_Count(&count));
    // Counts down, since a removal shifts only the tables behind it, which have had their turn: of
    // three, taking out index 1 moves index 2, and index 0 is still to come.
    while (count-- > 0) {
      ComPtr<IStandaloneTable> table;
      check(tables->get_Table(count, table.out()));
      if (run_.options.vectorOnly || isRequired(table.get())) {
        packTableInPlace(run_, table);
      } else {
        run_.warnings.offlineWarnings.Add(nameOfLayer(table.get()));
        check(tables->Remove(table.get()));
      }
    }
  }

 private:
  bool isOfAnyNetwork(const ComPtr<ILayer>& layer) const {
    return isOfNetwork(layer.get()) || isNetworkAnalysis(layer.get());
  }
  bool isDeferred(const ComPtr<ILayer>& layer) const {
    const bool isForced = run_.options.networkLayers && !isOfAnyNetwork(layer) && isRequired(layer.get());
    return isForced || isNotSimple(layer.get());
  }
  void packChosen(const ComPtr<ILayer>& layer) {
    const Options& options = run_.options;
    if (isOfAnyNetwork(layer) ? !options.networkOnly : !options.vectorOnly) return leaveOut(layer);
    // Asked anew for each layer, since earlier turns may have replaced or deleted others in the
    // map.
    DocumentLayers one = layersOf(map_);
    one.layers = {layer};
    consolidation::packLayers(run_, one, map_.get());
  }
  void leaveOut(const ComPtr<ILayer>& layer) {
    run_.warnings.excludedLayerNames.Add(nameOfLayer(layer.get()));
    check(map_->DeleteLayer(layer.get()));
  }

  PackageRun& run_;
  const ComPtr<IMap> map_;
  std::vector<ComPtr<ILayer>> deferred_;
};

}  // namespace

void packOfflineDocument(PackageRun& run, const String& path, const WithTools& tools) {
  const auto document = openedMapDocument(path);
  std::vector<OfflineMap> maps;
  for (const ComPtr<IMap>& map : elementsOf(document)) {
    maps.emplace_back(run, map).packLayers();
    maps.back().packTables();
  }
  for (OfflineMap& map : maps) map.packDeferred();
  finishMapDocument(run, *document, path, {}, tools);
}

}  // namespace qiro::consolidation
