/*
 * Takes the schema off a name in a database file, as "main.roads" becomes "roads", unless a
 * dataset or a replaced name there is called so in whole; names on servers and in other workspaces
 * stay as they are.
 */
#include "platform/geodatabase/nameinfile.h"

#include "platform/geodatabase/store/replacednames.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

String nameInFile(IWorkspace* workspace, const String& name) {
  constexpr std::wstring_view schema = L"main.";
  if (!name.StartsWithNoCase(schema.data())) return name;
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (!own || !own->store().isDatabase() || own->store().server()) return name;
  const bool isWhole =
      !own->datasetsNamed(name.view()).empty() || store::isReplaced(own->store(), name.view());
  return isWhole ? name : name.Mid(schema.size());
}

}  // namespace qiro
