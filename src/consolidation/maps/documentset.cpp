// All documents of a run: first what they use is recorded, then whole folders are copied that they need, then
// each document is written.
#include <algorithm>
#include <filesystem>

#include "platform/carto/map.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/runningtracker.h"
#include "platform/os/files.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/maps/documents.h"
#include "src/consolidation/maps/inputs.h"
#include "src/consolidation/maps/layerfiles.h"
#include "src/consolidation/maps/layerkindtests.h"
#include "src/consolidation/maps/offlinedocument.h"

namespace qiro::consolidation {
namespace {

// Of a package that works offline only what it will hold.
bool isWanted(const Options& options, IUnknown* item) {
  if (!options.isOfflinePackage()) return true;
  const auto layer = query<ILayer>(item);
  const bool isNetwork = layer && (isNetworkAnalysis(layer.get()) || isOfNetwork(layer.get()));
  return isNetwork ? options.networkOnly : options.vectorOnly && !isRequired(item);
}

void recordDocument(Session& session, const String& path) {
  const auto document = openedMapDocument(path);
  std::int32_t maps = 0;
  check(document->get_MapCount(&maps));
  for (std::int32_t i = 0; i < maps; ++i) {
    ComPtr<IMap> map;
    std::int32_t count = 0;
    check(document->get_Map(i, map.out()));
    check(map->get_LayerCount(&count));
    for (std::int32_t at = 0; at < count; ++at) {
      ComPtr<ILayer> layer;
      check(map->get_Layer(at, layer.out()));
      if (isWanted(session.options, layer.get())) recordInputs(session, layer.get());
    }
    const auto tables = query<IStandaloneTableCollection>(map);
    if (tables) check(tables->get_Count(&count));
    for (std::int32_t at = 0; tables && at < count; ++at) {
      ComPtr<IStandaloneTable> table;
      check(tables->get_Table(at, table.out()));
      if (isWanted(session.options, table.get())) recordInputs(session, table.get());
    }
  }
}

// In the order of their names.
std::vector<std::filesystem::path> entriesOf(const std::filesystem::path& folder) {
  std::vector<std::filesystem::path> entries;
  for (const auto& entry : std::filesystem::directory_iterator(folder)) entries.push_back(entry.path());
  std::ranges::sort(entries);
  return entries;
}

void packOneBelow(Session& session, const std::filesystem::path& file, const String& target) {
  const String path(fromUtf8(file.string()));
  if (path.EndsWithNoCase(L".mxd")) {
    DeleteFileW(target.view());
    packMapDocument(session, path, target);
  } else if (path.EndsWithNoCase(L".lyr")) {
    ComPtr<ILayer> layer;
    check(openLayerFile(path, layer.out()));
    VARIANT_BOOL valid = VARIANT_FALSE;
    check(layer->get_Valid(&valid));
    packLayerFile(session, layer, {.withData = valid != VARIANT_FALSE, .source = path, .target = target});
  }
}

void packBelow(Session& session, const std::filesystem::path& folder, const std::filesystem::path& target) {
  for (const auto& entry : entriesOf(folder)) {
    RunningTracker::goOn();
    const bool isHidden = entry.filename().string().starts_with('.');
    const auto copy = target / entry.filename();
    // A link may lead back to where it stands.
    if (std::filesystem::is_directory(entry) && !std::filesystem::is_symlink(entry) && !isHidden)
      packBelow(session, entry, copy);
    else if (std::filesystem::is_regular_file(entry))
      packOneBelow(session, entry, String(fromUtf8(copy.string())));
  }
}

}  // namespace

void copyMapDocuments(Session& session, const StringArray& documents, bool withToolboxes, bool withTools) {
  const WithTools tools{withToolboxes, withTools};
  for (const String& path : documents) recordDocument(session, path);
  RunningTracker::goOn();
  packWorkspacesOfInputs(session);
  for (const String& path : documents) {
    if (session.options.isOfflinePackage())
      packOfflineDocument(session, path, tools);
    else
      packMapDocument(session, path, {}, tools);
  }
}

void copyGlobeDocuments(Session& session, const StringArray& documents) {
  for (const String& path : documents) recordGlobe(session, path);
  for (const String& path : documents) packGlobeDocument(session, path);
}

void copyDocumentsBelow(Session& session, const String& folder) {
  packBelow(session, toSystemPath(folder.view()), toSystemPath(session.targetFolder.view()));
}

}  // namespace qiro::consolidation
