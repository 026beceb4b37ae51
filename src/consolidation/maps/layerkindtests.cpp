/*
 * Sorts layers by the interfaces that they answer to, their class ids and the names and
 * relationships of their data, and makes plain or reduced groups where a layer cannot go as it is.
 * The tests reach the members through membersOf and the data through sourceOf, and most of them
 * call themselves for each member. Data is opened only to ask for relationships and whether it can
 * stay behind; the other answers come from names. Groups are rebuilt around the same member
 * objects, not around copies of them.
 */
#include "src/consolidation/maps/layerkindtests.h"

#include <algorithm>

#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/relationship.h"
#include "platform/text/told.h"

namespace qiro::consolidation {
namespace {

// The direct members, without null ones. What is no composite gives an empty list, which is where
// the recursive tests end.
std::vector<ComPtr<ILayer>> membersOf(IUnknown* layer) {
  std::vector<ComPtr<ILayer>> members;
  for (const ComPtr<ILayer>& member : elementsOf(query<ICompositeLayer>(layer)))
    if (member) members.push_back(member);
  return members;
}

// A layer is asked for the source of its data before it is tried as a dataset, and an item that is
// neither may be a name already. Null if there is none or the call fails.
ComPtr<IName> sourceOf(IUnknown* item) {
  ComPtr<IName> name;
  if (const auto data = query<IDataLayer>(item)) {
    data->get_DataSourceName(name.out());
  } else if (const auto dataset = query<IDataset>(item)) {
    dataset->get_FullName(name.out());
  } else {
    name = query<IName>(item);
  }
  return name;
}

// Whatever is no name of a feature class counts as simple, a plain table or null included.
qiroFeatureType featureTypeOf(IUnknown* name) {
  auto type = qiroFTSimple;
  if (const auto features = query<IFeatureClassName>(name)) features->get_FeatureType(&type);
  return type;
}

bool isOfRestrictedKind(IUnknown* layer) {
  return query<IRasterLayer>(layer) || query<IRasterCatalogLayer>(layer) || query<IRestrictedLayerB>(layer) ||
         query<IUnwalkedComposite>(layer) || query<ILayerHolder>(layer) ||
         query<IRuntimeRestrictedLayer>(layer) || query<IRestrictedLayerA>(layer);
}

bool isOfRestrictedType(IDatasetName& name) {
  constexpr qiroDatasetType kTypes[] = {qiroDTPlanarGraph,     qiroDTGeometricNetwork, qiroDTTopology,
                                        qiroDTRasterDataset,   qiroDTRasterBand,       qiroDTTin,
                                        qiroDTCadDrawing,      qiroDTRasterCatalog,    qiroDTTerrain,
                                        qiroDTCadastralFabric, qiroDTSchematicDataset, qiroDTLocator,
                                        qiroDTMosaicDataset,   qiroDTLasDataset};
  auto type = qiroDTAny;
  // A name that does not tell its type is not held to be restricted.
  return SUCCEEDED(name.get_Type(&type)) && std::ranges::find(kTypes, type) != std::end(kTypes);
}

bool liesInFolder(IDatasetName& name) {
  ComPtr<IWorkspaceName> workspace;
  auto type = qiroLocalDatabaseWorkspace;
  return SUCCEEDED(name.get_WorkspaceName(workspace.out())) && workspace &&
         SUCCEEDED(workspace->get_Type(&type)) && type == qiroFileSystemWorkspace;
}

// Annotation that follows features, and the like, would be left without what it follows.
bool isRelatedToOtherKinds(IName& name) {
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  ComPtr<IEnumRelationshipClass> relationships;
  name.Open(opened.out());
  // Data that does not open, or opens as something without relationships, counts as unrelated.
  const auto objects = query<IObjectClass>(opened);
  if (!objects || FAILED(objects->get_RelationshipClasses(qiroRelRoleAny, relationships.out()))) return false;
  for (const ComPtr<IRelationshipClass>& relationship : elementsOf(relationships)) {
    ComPtr<IObjectClass> origin, destination;
    relationship->get_OriginClass(origin.out());
    relationship->get_DestinationClass(destination.out());
    // The class that was asked may be on either side, so both are looked at. It counts itself,
    // too: if it is not simple, one relationship is enough for a yes.
    for (const auto& side : {origin, destination}) {
      auto type = qiroFTSimple;
      const auto features = query<IFeatureClass>(side);
      if (features && SUCCEEDED(features->get_FeatureType(&type)) && type != qiroFTSimple) return true;
    }
  }
  return false;
}

bool hasRestrictedData(const Options& options, IUnknown* layer) {
  const auto source = query<IDataLayer>(layer) ? sourceOf(layer) : nullptr;
  const auto name = query<IDatasetName>(source);
  if (!name) return false;
  const auto type = featureTypeOf(name.get());
  const bool isAnnotation =
      type == qiroFTAnnotation || type == qiroFTCoverageAnnotation || type == qiroFTDimension;
  // The question about relationships comes last because it has to open the data; the others need
  // just the name. Data in a folder is refused only while the package is to be edited.
  return isOfRestrictedType(*name) || (!options.readOnly && liesInFolder(*name)) || isAnnotation ||
         isRelatedToOtherKinds(*source);
}

}  // namespace

bool isNetworkAnalysis(ILayer* layer) {
  CLSID classId = CLSID_NULL;
  const auto stored = query<IPersistStream>(layer);
  if (stored && SUCCEEDED(stored->GetClassID(&classId)) && classId == CLSID_NetworkAnalysisLayer) return true;
  return std::ranges::any_of(membersOf(layer),
                             [](const auto& member) { return isNetworkAnalysis(member.get()); });
}

// Looks one level down and no further: a network layer in a group inside of `layer` is not found,
// unlike with isNetworkAnalysis.
bool isOfNetwork(ILayer* layer) {
  return query<INetworkLayer>(layer) || std::ranges::any_of(membersOf(layer), [](const auto& member) {
           return static_cast<bool>(query<INetworkLayer>(member));
         });
}

// A group is not simple as soon as one member at any depth is not.
bool isNotSimple(IUnknown* layer) {
  return std::ranges::any_of(membersOf(layer),
                             [](const auto& member) { return isNotSimple(member.get()); }) ||
         featureTypeOf(sourceOf(layer).get()) != qiroFTSimple;
}

bool isRequired(IUnknown* layer) {
  if (std::ranges::any_of(membersOf(layer), [](const auto& member) { return isRequired(member.get()); }))
    return true;
  const KeptError quiet;
  ComPtr<IUnknown> opened;
  const auto source = sourceOf(layer);
  if (const auto name = query<IName>(told(source, &IDatasetName::get_WorkspaceName)))
    name->Open(opened.out());
  // Starts as true, so data is required only if its workspace opens, knows the question and says
  // no.
  VARIANT_BOOL canStay = VARIANT_TRUE;
  const auto question = query<ILeavableData>(opened);
  if (question) question->get_CanStayBehind(source.get(), &canStay);
  return !canStay;
}

ComPtr<ILayer> plainGroupOf(ILayer& layer) {
  if (!query<ICompositeLayer>(&layer))
    throw Failure{E_FAIL,
                  L"The layer '" + nameOfLayer(&layer).str() + L"' has no members to make a group of."};
  const auto group = create<IGroupLayer>(CLSID_GroupLayer);
  if (!group) throw E_FAIL;
  // The name is all that the group takes over from the layer, apart from the members, which both
  // of them hold from here on.
  check(query<ILayer>(group)->put_Name(nameOfLayer(&layer)));
  for (const auto& member : membersOf(&layer)) check(group->Add(member.get()));
  return query<ILayer>(group);
}

ComPtr<ILayer> layerIn(PackageRun& run, IUnknown* element) {
  if (const auto layer = query<ILayer>(element)) return layer;
  ComPtr<ILayer> layer;
  if (const auto value = query<IGPValue>(element)) run.utilities->DecodeLayer(value.get(), layer.out());
  return layer;
}

void convertNetworkAnalysis(PackageRun& run, IArray* layers) {
  const auto edit = query<IArrayEdit>(layers);
  if (!edit) throw Failure{E_FAIL, L"The list of layers cannot be changed."};
  // Replacing in place leaves the count and the other indices alone, so the loop can go on over
  // the list that it changes.
  for (std::int32_t i = 0; i < countOf(layers); ++i) {
    const auto layer = layerIn(run, elementAt<IUnknown>(layers, i).get());
    if (isNetworkAnalysis(layer.get())) check(edit->Replace(i, plainGroupOf(*layer).get()));
  }
}

// There are three outcomes: false, and the layer goes as it is; true with `instead`, and that goes
// in its place; true with null in `instead`, and nothing of it goes.
bool isRestrictedOffline(const Options& options, const ComPtr<ILayer>& layer, ComPtr<ILayer>& instead,
                         StringArray* names) {
  instead.reset();
  // A layer that is refused for itself is noted by its own name alone, without a look at its
  // members.
  if (isOfRestrictedKind(layer.get()) || hasRestrictedData(options, layer.get())) {
    if (names) names->Add(nameOfLayer(layer.get()));
    return true;
  }
  if (!query<ICompositeLayer>(layer)) return false;
  // The group stays what it is, with the members that are left.
  const bool isGroup = query<IGroupLayer>(layer) != nullptr;
  std::vector<ComPtr<ILayer>> left;
  bool found = false;
  // For a group of Roads and a raster layer, the raster comes back true without a substitute, so
  // `left` is Roads and `found` is true. A member group that was reduced is in `left` as its
  // substitute.
  for (const auto& member : membersOf(layer.get())) {
    ComPtr<ILayer> other;
    const bool isRestricted = isRestrictedOffline(options, member, other, names);
    found = found || isRestricted;
    if (other || !isRestricted) left.push_back(other ? other : member);
  }
  if (!found) return false;
  // Members cannot be taken out of a composite that is no group, so those that could have stayed
  // are noted as well; the refused ones were noted by the calls above.
  if (!isGroup && names)  // it goes as a whole
    for (const auto& member : left) names->Add(nameOfLayer(member.get()));
  // A group that has lost all of its members gets no substitute, so no empty group is left in the
  // package.
  if (!isGroup || left.empty()) return true;
  // Emptied and filled again as a clone, so that the group in the document keeps its members.
  instead = cloneOf(layer);
  const auto group = query<IGroupLayer>(instead);
  if (!group) throw E_FAIL;
  check(group->Clear());
  for (const auto& member : left) check(group->Add(member.get()));
  return true;
}

}  // namespace qiro::consolidation
