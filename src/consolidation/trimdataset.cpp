// Datasets of packages that work offline, written anew without what the map does not use.
#include "platform/com/answer.h"
#include "platform/geodatabase/datasetcopy.h"
#include "platform/geodatabase/keptobjects.h"
#include "platform/geodatabase/relationship.h"
#include "platform/geodatabase/targetnames.h"
#include "platform/geodatabase/transaction.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "src/consolidation/offlinepackage.h"

namespace qiro::consolidation {
namespace {

// Others find its rows by their ids, or its workspace needs it as it is.
bool isNeededAsItIs(IDataset& dataset) {
  // One relationship class is enough. If the question about relationships fails, the dataset
  // counts as having none.
  ComPtr<IEnumRelationshipClass> relationships;
  ComPtr<IRelationshipClass> first;
  ComPtr<IWorkspace> workspace;
  ComPtr<IName> name;
  // Stays true when the workspace has no such question or fails to answer it, so only a clear no
  // keeps the dataset.
  VARIANT_BOOL canReplace = VARIANT_TRUE;
  const auto classes = query<IObjectClass>(&dataset);
  if (classes && SUCCEEDED(classes->get_RelationshipClasses(qiroRelRoleAny, relationships.out())) &&
      relationships && relationships->Next(first.out()) == S_OK)
    return true;
  check(dataset.get_Workspace(workspace.out()));
  check(dataset.get_FullName(name.out()));
  const auto question = query<IWorkspaceDatasetQuestion>(workspace);
  return question && SUCCEEDED(question->CanReplace(name.get(), &canReplace)) && !canReplace;
}

// Null for tables and for classes that stand alone; the copy is then made outside any feature
// dataset.
ComPtr<IFeatureDataset> holderOf(IDataset& dataset) {
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  check(dataset.get_FullName(name.out()));
  if (const auto holder = told(name, &IFeatureClassName::get_FeatureDatasetName))
    check(query<IName>(holder)->Open(opened.out()));
  return query<IFeatureDataset>(opened);
}

}  // namespace

// Leaves the dataset alone unless fields are to be deleted, some are unused and nothing else
// depends on it.
void trimDataset(PackageRun& run, IDataset& dataset, const StringArray& unusedFields) {
  const auto table = query<ITable>(&dataset);
  if (!table || !run.options.deleteFields || unusedFields.IsEmpty() || isNeededAsItIs(dataset)) return;

  BString name;
  ComPtr<IWorkspace> workspace;
  check(dataset.get_Name(name.out()));
  check(dataset.get_Workspace(workspace.out()));
  if (!query<IWorkspaceTransaction>(workspace))
    throw Failure{E_NOTIMPL, L"Only datasets of geodatabases are written anew."};
  const auto holder = holderOf(dataset);
  CopyOptions how{.dataset = holder.get()};
  // An empty name leaves the field out of the copy. Fields that the table itself needs stay, even
  // when listed as unused.
  how.nameInCopy = [&](const std::wstring& field) {
    const bool isDropped = unusedFields.FindNoCase(field) >= 0 && !needsField(*table, field);
    return isDropped ? std::wstring() : field;
  };
  inTransaction(workspace.get(), [&] {  // until its end others see the old rows
    // The old dataset still has its name, so Roads is first copied to a free name made from
    // Roads_trimmed. Kept objects move over while both exist; only after the deletion can the copy
    // take the old name.
    const std::wstring meanwhile = TargetNames(*workspace).takeFree(std::wstring(name.view()) + L"_trimmed");
    const auto copy = copyTable(*table, meanwhile, *workspace, how);
    handOverKeptObjects(*table, *copy);
    check(dataset.Delete());
    check(query<IDataset>(copy)->Rename(name));
  });
  // Only after the transaction has ended, and left to the run, which may have more datasets of
  // this workspace to trim.
  run.targets.compactLater(workspace.get());
}

}  // namespace qiro::consolidation
