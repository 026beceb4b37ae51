#include "src/utilities/copydata/keeplist.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/relationship.h"
#include "src/utilities/copydata/dependencies.h"

namespace qiro {
namespace {

void remove(IEnumNameMapping* list, INameMapping* mapping) {
  if (const auto edit = query<IEnumNameMappingEdit>(list)) check(edit->Remove(mapping));
}

bool isRelationship(INameMapping& mapping) {
  return typeOfDataset(sourceOfMapping(mapping).get()) == qiroDTRelationshipClass;
}

// Whether the dataset is of one piece with those beside it.
bool staysWhole(INameMapping& mapping, const KeepList& keep, bool& whole) {
  const auto source = sourceOfMapping(mapping);
  switch (typeOfDataset(source.get())) {
    case qiroDTTerrain:
      return whole = true;
    case qiroDTCadastralFabric:
      return whole = false, true;
    case qiroDTNetworkDataset:
      if (keep.networksMayStay && !IsNetworkDatasetListed(query<IName>(source).get(), keep.names))
        return false;
      return whole = false, true;
    case qiroDTMosaicDataset:
      if (keep.extractRasterContainers) whole = false;
      return false;
    default:
      return false;
  }
}

bool holdsOnePiece(IEnumNameMapping& mappings, const KeepList& keep, bool& whole) {
  return std::ranges::any_of(mappingsIn(&mappings), [&](const auto& mapping) {
    bool found = staysWhole(*mapping, keep, whole);
    for (const auto& child : mappingsIn(childrenOf(*mapping).get()))
      found = staysWhole(*child, keep, whole) || found;
    return found;
  });
}

// All that stays: what is listed, and the classes related to it.
ComPtr<IArray> everythingKept(IEnumNameMapping& mappings, const KeepList& keep) {
  const auto all = create<IArray>(CLSID_Array);
  for (const auto& mapping : mappingsIn(&mappings)) {
    if (isRelationship(*mapping)) continue;
    const auto inside = create<IArray>(CLSID_Array);
    const auto children = mappingsIn(childrenOf(*mapping).get());
    for (const auto& child : children) {
      if (!isRelationship(*child)) check(inside->Add(sourceOfMapping(*child).get()));
    }
    if (children.empty()) check(inside->Add(sourceOfMapping(*mapping).get()));
    for (const ComPtr<IDatasetName>& each : elementsOf<IDatasetName>(inside)) {
      const auto objectClass = query<IObjectClass>(
          IsDatasetNameInList(keep.names, each.get()) ? openName(each.get()) : ComPtr<IUnknown>());
      if (!objectClass) continue;
      // Nothing was taken out yet, so the walk only collects.
      DependencyWalk walk{.mapping = mapping.get(), .keepAll = all.get(), .source = keep.source};
      AddRelatedClasses(objectClass.get(), walk, false);
    }
  }
  return all;
}

// Takes all datasets out of a feature dataset and puts back those that stay.
void reduceContainer(INameMapping& mapping, IEnumNameMapping& tree, const KeepList& keep, IArray* all) {
  const auto children = childrenOf(mapping);
  const auto removed = create<IArray>(CLSID_Array);
  for (const auto& child : mappingsIn(children.get())) {
    if (isRelationship(*child)) continue;
    check(removed->Add(sourceOfMapping(*child).get()));
    remove(children.get(), child.get());
  }
  const auto putBack = [&](IArray* names, IArray* collected) {
    for (const ComPtr<IDatasetName>& each : elementsOf<IDatasetName>(names)) {
      DependencyWalk walk{removed.get(), &mapping, collected, &tree, keep.source};
      if (each) CollectDependentDatasets(each.get(), walk);
    }
  };
  putBack(keep.names, all);
  putBack(all, nullptr);
}

bool hasBothClasses(INameMapping& mapping, IEnumNameMapping& tree) {
  const auto relationship = query<IRelationshipClass>(openName(sourceOfMapping(mapping).get()));
  ComPtr<IObjectClass> origin, destination;
  return relationship && SUCCEEDED(relationship->get_OriginClass(origin.out())) &&
         SUCCEEDED(relationship->get_DestinationClass(destination.out())) &&
         IsInNameMapping(&tree, nameOfOpen(origin.get()).get()) &&
         IsInNameMapping(&tree, nameOfOpen(destination.get()).get());
}

void removeLooseRelationships(IEnumNameMapping* list, IEnumNameMapping& tree) {
  for (const auto& mapping : mappingsIn(list)) {
    if (isRelationship(*mapping) && !hasBothClasses(*mapping, tree))
      remove(list, mapping.get());
    else
      removeLooseRelationships(childrenOf(*mapping).get(), tree);
  }
}

}  // namespace

void reduceToKept(IEnumNameMapping& mappings, const KeepList& keep, bool& whole) {
  if (holdsOnePiece(mappings, keep, whole)) return;
  const auto all = everythingKept(mappings, keep);
  for (const auto& mapping : mappingsIn(&mappings)) {
    const auto source = sourceOfMapping(*mapping);
    if (childrenOf(*mapping))
      reduceContainer(*mapping, mappings, keep, all.get());
    else if (!isRelationship(*mapping) && !IsDatasetNameInList(keep.names, source.get()) &&
             !IsDatasetNameInList(all.get(), source.get()))
      remove(&mappings, mapping.get());
  }
  removeLooseRelationships(&mappings, mappings);
}

}  // namespace qiro
