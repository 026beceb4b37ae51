/*
 * Turns layers into layer files: each is cloned, the clone is pointed at packaged data unless the
 * caller declines that, and then it is saved, with the metadata of the file that it came from. For
 * a list, the order matters: inputs are recorded, refusals are made and workspaces are packed
 * before the first layer file is written. A layer that is left out or cannot be cloned is noted in
 * the run's warnings, and the list fails only if no file at all comes of it.
 */
#include "src/consolidation/maps/layerfiles.h"

#include "platform/carto/layerkinds.h"
#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/com/runningtracker.h"
#include "platform/gp/valuetext.h"
#include "platform/text/documentplace.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/maps/documents.h"
#include "src/consolidation/maps/inputs.h"
#include "src/consolidation/maps/layercopy.h"
#include "src/consolidation/maps/layerkindtests.h"
#include "src/utilities/report.h"

namespace qiro::consolidation {
namespace {

constexpr std::int32_t kNoData = 1184, kSeveralWorkspaces = 1280;
constexpr int kLongestName = 255;  // bytes, as file systems count

// Tells of each layer that has no data, and of direct members of groups.
bool tellInvalid(const ComPtr<ILayer>& layer) {
  // Answers true after the report, so that the callers can return or assign it directly.
  const auto tell = [](ILayer* each) {
    return report(qiroGPMessageTypeError, kNoData, nameOfLayer(each)), true;
  };
  // An invalid layer is told of once, by itself; its members are not looked at then.
  if (!told(layer, &ILayer::get_Valid)) return tell(layer.get());
  const auto members = query<ICompositeLayer>(layer);
  bool isAnyInvalid = false;
  for (const ComPtr<ILayer>& member : elementsOf(members)) {
    if (member && !told(member, &ILayer::get_Valid)) isAnyInvalid = tell(member.get());
  }
  return isAnyInvalid;
}

// Compares the opened workspaces as objects, each with the first one that opened. Until one opens,
// `first` stays null and inputs are passed over; names that are no dataset names do not count.
void refuseSeveralWorkspaces(PackageRun& run) {
  ComPtr<IUnknown> first;
  for (const MapState::Input& input : run.maps.inputs) {
    ComPtr<IWorkspaceName> place;
    ComPtr<IUnknown> workspace;
    const auto name = query<IDatasetName>(input.name);
    if (!name) continue;
    name->get_WorkspaceName(place.out());
    if (const auto known = query<IName>(place)) known->Open(workspace.out());
    if (!first) {
      first = workspace;
    } else if (!isSameObject(first.get(), workspace.get())) {
      report(qiroGPMessageTypeError, kSeveralWorkspaces);
      throw E_FAIL;
    }
  }
}

// A value that was read from a layer file knows where that lies, perhaps as seen from the workspace.
String fileOf(const PackageRun& run, IUnknown* element) {
  // Stays empty for a value whose text does not end in ".lyr"; packLayerFile then looks for no
  // metadata.
  BString path;
  const String text = textOf(query<IGPValue>(element).get());
  if (text.EndsWithNoCase(L".lyr"))
    check(query<IGPUtilitiesData>(run.utilities)->QualifyPath(text, path.out()));
  return path.c_str();
}

// A layer "A/B: old" with number 3 becomes "0003A_B_ old.lyr". The number goes on before the
// trimming, so it counts towards the 243 bytes that are left for the stem.
String fileNameOf(ILayer* layer, std::int32_t number) {
  String name = nameOfLayer(layer);
  for (const wchar_t c : std::wstring_view(L"./\\><?\"|*:")) name.Replace(c, L'_');
  if (number >= 0) name = String::formatted(L"%.4d%s", number, name);
  name.TrimToByteLength(kLongestName - 12);  // room for ".lyr.xml" and a number
  return name + L".lyr";
}

}  // namespace

String packLayerFile(PackageRun& run, const ComPtr<ILayer>& layer, const LayerFile& file, IMap* map) {
  ComPtr<ILayer> held;
  // A holder is packed as the layer inside of it; one that holds nothing goes on as itself.
  if (const auto holder = query<ILayerHolder>(layer)) check(holder->get_Layer(held.out()));
  const auto& source = held ? held : layer;
  const ClonedLayer clone = cloneLayer(run, source, map);
  // The warning has the name of the outer layer, which is the one in the list. The empty path
  // tells copyLayers that nothing was written.
  if (!clone.layer) {
    run.warnings.excludedLayerNames.Add(nameOfLayer(layer.get()));
    return {};
  }
  if (file.withData) packLayer(run, source, clone.layer, map);
  RunningTracker::goOn();
  const String path = file.target.IsEmpty()
                          ? freeFile(run.folders.release(), fileNameOf(clone.layer.get(), file.number))
                          : file.target;
  const TravellingFolder package(run.folders.package());
  check(saveLayerFile(clone.layer.get(), path));
  if (!file.source.IsEmpty()) packMetadata(run, file.source, path);
  return path;
}

// The defaults of LayerFile do the rest: no number in the name, data packed along, and a free name
// in the release folder.
String copyLayerToFile(PackageRun& run, ILayer& layer, const String& sourcePath) {
  return packLayerFile(run, ComPtr<ILayer>(&layer), {.source = sourcePath});
}

namespace {

// Keeps the order of the list and skips nothing, since copyLayers finds the element of a layer by
// the same index.
std::vector<ComPtr<ILayer>> recordLayers(PackageRun& run, IArray& list) {
  std::vector<ComPtr<ILayer>> layers;
  for (const auto& element : elementsOf<IUnknown>(&list)) {
    layers.push_back(layerIn(run, element.get()));
    if (!layers.back()) throw Failure{E_FAIL, L"The list holds something that is no layer."};
    recordInputs(run, layers.back().get());
  }
  return layers;
}

void refuseInvalid(const std::vector<ComPtr<ILayer>>& layers) {
  bool isAnyInvalid = false;
  // tellInvalid stands first in the `||`: the other way round, the first invalid layer would keep
  // the later ones from being told of.
  for (const auto& layer : layers) isAnyInvalid = tellInvalid(layer) || isAnyInvalid;
  if (isAnyInvalid) throw E_FAIL;
}

// Those that no package has, or none of schemas, are named at the end of the run.
bool isLeftOut(PackageRun& run, const ComPtr<ILayer>& layer) {
  // A layer that no package takes is noted as such even in a run for schemas, so it is named in
  // one list, not in both.
  const bool isExcluded = query<INeverPackagedLayer>(layer) != nullptr;
  if (!isExcluded && !(run.options.schemaOnly && isRefusedInSchemas(layer.get()))) return false;
  (isExcluded ? run.warnings.excludedLayerNames : run.warnings.schemaOnlyPaths).Add(nameOfLayer(layer.get()));
  return true;
}

}  // namespace

// Each layer, or value that stands for one, as a file of its own: "0000Roads.lyr", "0001Lots.lyr".
void copyLayers(PackageRun& run, IArray& list) {
  // Has to come before recordLayers: it replaces elements of the list, and both the inputs and the
  // files are to be those of the plain groups.
  if (run.options.convertComplexLayers) convertNetworkAnalysis(run, &list);
  const auto layers = recordLayers(run, list);
  if (run.options.schemaOnly) refuseSeveralWorkspaces(run);
  refuseInvalid(layers);
  packWorkspacesOfInputs(run);

  const auto map = told(run.utilities, &IGPUtilitiesMap::get_Map);
  bool isAnyWritten = false;
  for (std::int32_t number = 0; const auto& layer : layers) {
    RunningTracker::goOn();
    const LayerFile file{.number = number, .source = fileOf(run, elementAt<IUnknown>(&list, number).get())};
    // Moves on for layers that are left out, too, so the number in a file's name is the index in
    // the list: if the second of three is left out, the files start with 0000 and 0002.
    ++number;
    if (!isLeftOut(run, layer) && !packLayerFile(run, layer, file, map.get()).IsEmpty()) isAnyWritten = true;
  }
  if (!isAnyWritten) throw Failure{E_FAIL, L"None of the layers could be packaged."};
}

}  // namespace qiro::consolidation
