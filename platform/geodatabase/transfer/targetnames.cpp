/*
 * Finds names for new datasets that the target workspace accepts and that are not in use. The
 * constructor collects the names already there, takeFree corrects a wanted name and numbers it
 * until takeIfFree succeeds, and each name given out counts as taken from then on.
 */
#include "platform/geodatabase/targetnames.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/text/filesystempath.h"

namespace qiro {

std::wstring bareName(std::wstring_view name, qiroWorkspaceType workspace) {
  if (workspace == qiroFileSystemWorkspace) return FileSystemPath(name).GetBaseName().str();
  if (workspace != qiroRemoteDatabaseWorkspace) return std::wstring(name);
  return std::wstring(name.substr(name.rfind(L'.') + 1));  // npos + 1 is 0
}

TargetNames::TargetNames(IWorkspace& workspace)
    : workspace_(Place::of(&workspace)), rules_(create<IFieldChecker>(CLSID_FieldChecker)) {
  if (rules_) check(rules_->putref_ValidateWorkspace(&workspace));
  auto* const own = dynamic_cast<WorkspaceObject*>(&workspace);
  if (!own) return;
  const bool files = !own->store().isDatabase();
  for (const store::DatasetInfo& dataset : own->allDatasets())
    take(files ? bareName(dataset.name, qiroFileSystemWorkspace) : dataset.name);
}

// The set is asked first, so a name known as taken never reaches the workspace. A name refused
// there stays in the set.
bool TargetNames::takeIfFree(const std::wstring& name) {
  return taken_.insert(String(name)).second && (!workspace_ || workspace_.called(name.c_str()).takeIfFree());
}

// The number is added to the stem, not to the last try: after "roads" and "roads_1" comes
// "roads_2". Where ten characters are allowed, "longstreet" becomes "longstre_1".
std::wstring TargetNames::takeFree(const std::wstring& wanted) {
  std::wstring stem = corrected(wanted), name = stem;
  for (int number = 1; !takeIfFree(name); ++number) {
    const std::wstring ending = L"_" + std::to_wstring(number);
    // The number has to fit, too.
    while (stem.size() > 1 && corrected(stem + ending) != stem + ending) stem.pop_back();
    name = stem + ending;
  }
  return name;
}

std::wstring TargetNames::corrected(const std::wstring& name) const {
  BString fixed;
  std::int32_t error = 0;
  if (rules_) check(rules_->ValidateTableName(name.c_str(), fixed.out(), &error));
  return fixed.IsEmpty() ? name : std::wstring(fixed.view());
}

}  // namespace qiro
