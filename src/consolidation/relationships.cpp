/*
 * Rebuilds relationship classes between the packaged copies of their tables. For a target, copyAll
 * goes through the relationships that its source lists, and copyOne makes one anew when both sides
 * have a recorded copy. The run keeps the places of those already made, so a second pass adds only
 * what was lacking. The tables have to be copied first, since the run's record of copies decides
 * which sides exist.
 */
#include "src/consolidation/relationships.h"

#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/relationship.h"
#include "platform/text/bstring.h"
#include "src/consolidation/source.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// One side of a relationship in the package.
struct Side {
  ComPtr<IObjectClass> copy;  // null when it was not packaged
  String key;
};
// Opens the recorded copy; without a record `copy` stays null and copyOne gives the relationship
// up. The key keeps its name unless the copy's field names list another: if PARCEL is recorded as
// PARCEL_1, the side's key is PARCEL_1.
Side copyOf(const PackageRun& run, const ComPtr<IObjectClass>& side, const String& key) {
  ComPtr<IName> name;
  ComPtr<IUnknown> copy;
  if (const auto dataset = query<IDataset>(side)) check(dataset->get_FullName(name.out()));
  const auto recorded = name ? run.copies.copyOf(name.get()) : nullptr;
  if (recorded) check(recorded->Open(copy.out()));
  const NamesInCopy* const names = run.copies.fieldsOf(name.get());
  const std::wstring* const now = names ? names->find(key.view()) : nullptr;
  return {query<IObjectClass>(copy), now ? String(*now) : key};
}

bool isOf(Target& target, IObjectClass& side) {
  ComPtr<IWorkspace> workspace;
  check(query<IDataset>(&side)->get_Workspace(workspace.out()));
  return isSameObject(workspace.get(), &target.workspace());
}

// Whether there is a copy now.
bool copyOne(const PackageRun& run, Target& target, const String& name, IRelationshipClass& source) {
  VARIANT_BOOL ofAttachments = VARIANT_FALSE;
  ComPtr<IObjectClass> origin, destination;
  check(source.get_IsAttachmentRelationship(&ofAttachments));
  if (ofAttachments) return false;  // they came with their table
  check(source.get_OriginClass(origin.out()));
  check(source.get_DestinationClass(destination.out()));
  BString forward, backward, primary, foreign;
  check(source.get_OriginPrimaryKey(primary.out()));
  check(source.get_OriginForeignKey(foreign.out()));
  // The origin's foreign key is a field of the destination table, so its new name is looked up on
  // that side.
  const Side from = copyOf(run, origin, primary.c_str()), to = copyOf(run, destination, foreign.c_str());
  // The two copies may lie in different geodatabases, but one has to be in this target, where the
  // relationship is made.
  if (!from.copy || !to.copy || !(isOf(target, *from.copy) || isOf(target, *to.copy))) return false;
  auto cardinality = qiroRelCardinalityOneToMany;
  ComPtr<IRelationshipClass> copy;
  check(source.get_ForwardPathLabel(forward.out()));
  check(source.get_BackwardPathLabel(backward.out()));
  check(source.get_Cardinality(&cardinality));
  check(query<IFeatureWorkspace>(&target.workspace())
            ->CreateRelationshipClass(target.freeName(name), from.copy.get(), to.copy.get(), forward,
                                      backward, cardinality, from.key, to.key, copy.out()));
  return true;
}

void copyAll(PackageRun& run, Target& target) {
  ComPtr<IEnumDatasetName> names;
  if (FAILED(target.source()->get_DatasetNames(qiroDTRelationshipClass, names.out())) || !names) return;
  for (const ComPtr<IDatasetName>& name : elementsOf(names)) {
    BString text;
    const std::wstring place = Place::of(name.get()).identity();
    if (run.relationships.contains(place)) continue;  // others came later
    check(name->get_Name(text.out()));
    // A failure in here costs only this one relationship: it is warned of and the loop goes on.
    try {
      ComPtr<IUnknown> opened;
      check(query<IName>(name)->Open(opened.out()));
      const auto relationship = query<IRelationshipClass>(opened);
      // Where copyOne declines, the place is not noted, so a later pass tries again once the
      // missing table has come.
      if (relationship && copyOne(run, target, ownName(*target.source(), text.c_str()), *relationship))
        run.relationships.insert(place);
    } catch (...) {
      warnOfLoss(L"The relationship '" + String(text.c_str()) + L"'", answerException());
    }
  }
}

}  // namespace

void copyRelationships(PackageRun& run) {
  for (Target& target : run.targets)
    if (target.hasWorkspace() && !target.isCopiedWhole) copyAll(run, target);
}

}  // namespace qiro::consolidation
