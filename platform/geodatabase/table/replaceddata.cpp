#include "platform/geodatabase/replaceddata.h"

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
bool isReplaced(IUnknown* data) {
  const auto held = query<ITable>(data);
  auto* const table = dynamic_cast<TableObject*>(held.get());
  if (!table) return false;
  try {
    if (!table->store().isInPlace() || Replacement::isAside(table->info()->name)) return true;
    const store::WorkspaceStore& workspace = table->workspace().store();
    return !workspace.server() && !workspace.isInPlace();
  } catch (const Failure& failure) {
    return failure.code == STG_E_FILENOTFOUND;  // whoever uses a table that cannot be reached hears why
  }
}

ComPtr<ITable> replacedTableOf(IFIDSet* rows) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  return own && isReplaced(own->selectedIn().get()) ? query<ITable>(own->selectedIn()) : nullptr;
}

void refuseReplaced(IUnknown* selectedIn) {
  if (!isReplaced(selectedIn)) return;
  BString name;
  const KeptError quiet;
  if (const auto dataset = query<IDataset>(selectedIn)) dataset->get_Name(name.out());
  throw Failure{E_FAIL, L"The data of '" + std::wstring(name.view()) +
                            L"' was written anew since rows of it were selected. Select them again."};
}
void refuseReplaced(IFIDSet* rows) { refuseReplaced(query<IUnknown>(replacedTableOf(rows)).get()); }

}  // namespace qiro
