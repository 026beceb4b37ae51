/*
 * Finds the kept objects that belong to a table, by comparing table names without regard to case,
 * to tell whether one of them names a given field or to pass them on to a copy. Tables that are no
 * TableObject have none here, and nothing is passed on.
 */
#include "platform/geodatabase/keptobjects.h"

#include <algorithm>

#include "platform/base/characters.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/keptproperties.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

std::vector<store::KeptObject> objectsOf(TableObject& table) {
  std::vector<store::KeptObject> objects = table.workspace().store().keptObjects(L"");
  std::erase_if(objects, [&](const auto& each) { return !equalNoCase(each.table, table.info()->name); });
  return objects;
}

}  // namespace

bool needsField(ITable& table, std::wstring_view field) {
  auto* const own = dynamic_cast<TableObject*>(&table);
  return own && std::ranges::any_of(objectsOf(*own), [&](const store::KeptObject& object) {
           const auto fields = fieldsNamedIn(propertiesIfKnown(object.bytes).get());
           return std::ranges::any_of(fields,
                                      [&](const auto& each) { return equalNoCase(each.second, field); });
         });
}

void handOverKeptObjects(ITable& source, ITable& copy) {
  auto *const from = dynamic_cast<TableObject*>(&source), *const to = dynamic_cast<TableObject*>(&copy);
  if (!from || !to) return;
  store::WorkspaceStore& store = to->workspace().store();
  // The copy's own objects are blanked first. Done after the loop below, this would also blank
  // what was just handed over, since that bears the copy's name by then.
  for (const store::KeptObject& object : objectsOf(*to))
    store.keepObject(object.kind, {object.name, L"", ""});
  for (store::KeptObject& object : objectsOf(*from)) {
    object.table = to->info()->name;
    store.keepObject(object.kind, object);
  }
}

}  // namespace qiro
