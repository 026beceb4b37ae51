#include "src/utilities/copydata/dependencies.h"

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/losses.h"
#include "platform/geodatabase/relationship.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

ComPtr<IWorkspace> workspaceOfName(IDatasetName* dataset) {
  return query<IWorkspace>(openName(told(dataset, &IDatasetName::get_WorkspaceName).get()));
}

void keep(IDatasetName* dataset, DependencyWalk& walk) {
  if (walk.keepAll && !IsDatasetNameInList(walk.keepAll, dataset)) check(walk.keepAll->Add(dataset));
}

// A class that cannot list them stays without those that it is related to, and that is told.
std::vector<ComPtr<IRelationshipClass>> relationshipsOf(IObjectClass* objectClass, qiroRelRole role) {
  std::vector<ComPtr<IRelationshipClass>> found;
  const HRESULT listed = answer([&] {
    ComPtr<IEnumRelationshipClass> relationships;
    check(objectClass->get_RelationshipClasses(role, relationships.out()));
    for (const ComPtr<IRelationshipClass>& each : elementsOf(relationships)) found.push_back(each);
  });
  if (FAILED(listed)) {
    const String reason = takeErrorText();
    Losses::tell(L"classes related to '" + nameOfDataset(nameOfOpen(objectClass).get()).str() +
                 L"' may be missing in the copy: its relationships cannot be listed" +
                 (reason.IsEmpty() ? L"" : L": " + reason.str()));
  }
  return found;
}

void CollectRelatedClasses(IObjectClass* objectClass, qiroRelRole role, DependencyWalk& walk,
                           bool recursing) {
  for (const ComPtr<IRelationshipClass>& relationship : relationshipsOf(objectClass, role)) {
    ComPtr<IObjectClass> other;
    if (role == qiroRelRoleOrigin)
      relationship->get_DestinationClass(other.out());
    else
      relationship->get_OriginClass(other.out());
    const auto name = nameOfOpen(other.get());
    if (!name) continue;
    if (recursing && IsInNameMapping(walk.tree, name.get())) return;
    if (IsDatasetNameInList(walk.removed, name.get()))
      CollectDependentDatasets(name.get(), walk);
    else
      AddRelatedClasses(other.get(), walk, true);
    keep(name.get(), walk);
  }
}

}  // namespace

void CollectDependentDatasets(IDatasetName* dataset, DependencyWalk& walk) {
  if (!isSameObject(workspaceOfName(dataset).get(), walk.source)) return;
  if (!IsDatasetNameInList(walk.removed, dataset)) return;
  if (IsInNameMapping(childrenOf(*walk.mapping).get(), dataset)) return;
  const auto container = query<INameMappingContainer>(walk.mapping);
  if (container) check(container->AddChild(dataset, nullptr));

  const auto opened = openName(dataset);
  for (const ComPtr<IFeatureClass>& member : elementsOf(query<IFeatureClassContainer>(opened)))
    CollectDependentDatasets(nameOfOpen(member.get()).get(), walk);
  if (const auto objectClass = query<IObjectClass>(opened)) AddRelatedClasses(objectClass.get(), walk, false);
}

void AddRelatedClasses(IObjectClass* objectClass, DependencyWalk& walk, bool recursing) {
  const auto name = nameOfOpen(objectClass);
  if (!name || !walk.seen.insert(nameOfDataset(name.get())).second) return;
  if (IsDatasetNameInList(walk.keepAll, name.get())) return;
  keep(name.get(), walk);
  CollectRelatedClasses(objectClass, qiroRelRoleOrigin, walk, recursing);
  CollectRelatedClasses(objectClass, qiroRelRoleDestination, walk, recursing);
}

}  // namespace qiro
