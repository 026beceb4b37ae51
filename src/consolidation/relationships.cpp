#include "src/consolidation/relationships.h"

#include "platform/com/answer.h"
#include "platform/geodatabase/relationship.h"
#include "platform/text/bstring.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {
namespace {

// The copy of one side of a relationship; null when that was not packaged.
ComPtr<IObjectClass> copyOf(const Session& session, const ComPtr<IObjectClass>& side) {
  ComPtr<IName> name;
  ComPtr<IUnknown> copy;
  if (const auto dataset = query<IDataset>(side)) check(dataset->get_FullName(name.out()));
  const auto recorded = name ? session.copies.copyOf(name.get()) : nullptr;
  if (recorded) check(recorded->Open(copy.out()));
  return query<IObjectClass>(copy);
}

bool liesIn(Target& target, IObjectClass& side) {
  ComPtr<IWorkspace> workspace;
  check(query<IDataset>(&side)->get_Workspace(workspace.out()));
  return isSameObject(workspace.get(), &target.workspace());
}

void copyOne(const Session& session, Target& target, const String& name, IRelationshipClass& source) {
  VARIANT_BOOL ofAttachments = VARIANT_FALSE;
  ComPtr<IObjectClass> origin, destination;
  check(source.get_IsAttachmentRelationship(&ofAttachments));
  if (ofAttachments) return;  // they came with their table
  check(source.get_OriginClass(origin.out()));
  check(source.get_DestinationClass(destination.out()));
  const auto from = copyOf(session, origin), to = copyOf(session, destination);
  if (!from || !to || !(liesIn(target, *from) || liesIn(target, *to))) return;
  BString forward, backward, primary, foreign;
  auto cardinality = qiroRelCardinalityOneToMany;
  ComPtr<IRelationshipClass> copy;
  check(source.get_ForwardPathLabel(forward.out()));
  check(source.get_BackwardPathLabel(backward.out()));
  check(source.get_OriginPrimaryKey(primary.out()));
  check(source.get_OriginForeignKey(foreign.out()));
  check(source.get_Cardinality(&cardinality));
  check(query<IFeatureWorkspace>(&target.workspace())
            ->CreateRelationshipClass(target.freeName(name), from.get(), to.get(), forward, backward,
                                      cardinality, primary, foreign, copy.out()));
}

void copyAll(const Session& session, Target& target) {
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> name;
  if (FAILED(target.source()->get_DatasetNames(qiroDTRelationshipClass, names.out())) || !names) return;
  while (names->Next(name.out()) == S_OK) {
    BString text;
    check(name->get_Name(text.out()));
    try {
      ComPtr<IUnknown> opened;
      check(query<IName>(name)->Open(opened.out()));
      if (const auto relationship = query<IRelationshipClass>(opened))
        copyOne(session, target, text.c_str(), *relationship);
    } catch (...) {
      warnOfLoss(L"The relationship '" + String(text.c_str()) + L"'", answerException());
    }
  }
}

}  // namespace

void copyRelationships(Session& session) {
  for (Target& target : session.targets)
    if (target.hasWorkspace() && !target.isCopiedWhole) copyAll(session, target);
}

}  // namespace qiro::consolidation
