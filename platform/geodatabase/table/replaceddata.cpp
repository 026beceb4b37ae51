#include "platform/geodatabase/replaceddata.h"

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/recognisedtable.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/store/tablestates.h"
#include "platform/geodatabase/table/selectionobject.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Stands for a table that was replaced while nobody had it open.
struct ILostTable : IUnknown {
  static constexpr GUID iid = "{3C1B7E52-90A4-4D0E-8B77-6A1E5D2F9C41}"_guid;
  virtual HRESULT get_Name(BSTR* name) = 0;
};
class LostTable final : public Object<ILostTable> {
 public:
  explicit LostTable(std::wstring name) : name_(std::move(name)) {}
  HRESULT get_Name(BSTR* name) override { return answerText(name_, name); }

 private:
  std::wstring name_;
};

}  // namespace

bool isReplaced(IUnknown* data) {
  if (query<ILostTable>(data)) return true;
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

RecognisesTable recognitionOf(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  auto* const store = own ? dynamic_cast<store::RecognisedTable*>(&own->store()) : nullptr;
  const auto test = store && !isReplaced(query<IUnknown>(table).get()) ? store->recognise() : nullptr;
  if (!test) return nullptr;
  return [test](ITable& now) {
    auto* const opened = dynamic_cast<TableObject*>(&now);
    return opened && test(opened->store());
  };
}

ComPtr<ITable> renamedTable(IName* oldName, const RecognisesTable& recognises) {
  const KeptError quiet;
  const auto own = query<IDatasetName>(oldName);
  auto type = qiroDTAny;
  ComPtr<IWorkspaceName> place;
  ComPtr<IUnknown> opened;
  ComPtr<IEnumDatasetName> names;
  if (!own || FAILED(own->get_Type(&type)) || FAILED(own->get_WorkspaceName(place.out())) || !place ||
      FAILED(query<IName>(place)->Open(opened.out())))
    return nullptr;
  const auto workspace = query<IWorkspace>(opened);
  if (!workspace || FAILED(workspace->get_DatasetNames(type, names.out()))) return nullptr;
  for (ComPtr<IDatasetName> name; names->Next(name.out()) == S_OK;) {
    if (FAILED(query<IName>(name)->Open(opened.out()))) continue;
    if (auto table = query<ITable>(opened); table && recognises(*table)) return table;
  }
  return nullptr;
}

static ComPtr<IFIDSet> lostRowsOf(const std::wstring& nameOfTable, IFIDSet* rows) {
  return ComPtr<IFIDSet>(make<FIDSet>(idsOf(rows), query<IUnknown>(make<LostTable>(nameOfTable))));
}
ComPtr<IFIDSet> lostRows(IFIDSet* rows, ITable& now) {
  BString name;
  if (const auto dataset = query<IDataset>(&now)) dataset->get_Name(name.out());
  return lostRowsOf(std::wstring(name.view()), rows);
}
ComPtr<IFIDSet> lostStoredRows(IFIDSet* rows, const std::wstring& nameOfTable) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  return !rows || (own && own->selectedIn()) ? nullptr : lostRowsOf(nameOfTable, rows);
}

ComPtr<ISelectionSet> lostSelection(IFIDSet* rows, ITable& now) {
  auto* const own = dynamic_cast<TableObject*>(&now);
  const auto* const lost = dynamic_cast<FIDSet*>(rows);
  if (!own || !lost) return nullptr;
  return ComPtr<ISelectionSet>(make<SelectionSet>(ComPtr<TableObject>(own), lost->ids(), lost->selectedIn()));
}

// Other programs also write a table anew row by row.
bool areReplaced(IFIDSet* rows) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  if (!own) return false;
  if (isReplaced(own->selectedIn().get())) return true;
  const auto table = query<ITable>(own->selectedIn());
  auto* const open = dynamic_cast<TableObject*>(table.get());
  return open && areRenewed(*open, own->ids());
}

std::wstring toldOfReplaced(IFIDSet* rows) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  const auto table = own ? query<ITable>(own->selectedIn()) : nullptr;
  auto* const open = dynamic_cast<TableObject*>(table.get());
  const std::size_t gone = open ? renewedOf(*open, own->ids()) : 0;
  if (gone == 0) return {};
  return L"Others have deleted " + std::to_wstring(gone) + L" of the " +
         std::to_wstring(own->ids().list().size()) + L" rows that were selected in '" + open->info()->name +
         L"', and have written new ones. Select them again if they are meant.";
}

std::uint32_t ownDeletionsIn(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  return own ? deletionsOf(*own) : 0;
}

std::optional<std::int64_t> writesOfOthersNear(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  return own ? own->store().changesOfOthers() : std::nullopt;
}

std::string stateOfTable(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  auto* const states = own ? dynamic_cast<store::TableStates*>(&own->workspace().store()) : nullptr;
  const std::string state = states ? states->stateOf(own->info()->name) : std::string();
  auto* const growing = own ? dynamic_cast<store::GrowingTable*>(&own->store()) : nullptr;
  return state.empty() || !growing ? state : state + "/" + std::to_string(growing->lastRow().value_or(0));
}

ComPtr<ITable> replacedTableOf(IFIDSet* rows) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  return own && isReplaced(own->selectedIn().get()) ? query<ITable>(own->selectedIn()) : nullptr;
}

[[noreturn]] static void refuse(IUnknown* selectedIn) {
  BString name;
  const KeptError quiet;
  if (const auto dataset = query<IDataset>(selectedIn)) dataset->get_Name(name.out());
  if (const auto lost = query<ILostTable>(selectedIn)) lost->get_Name(name.out());
  store::refuseReplacedRows(name.view());
}
void refuseReplaced(IUnknown* selectedIn) {
  if (isReplaced(selectedIn)) refuse(selectedIn);
}
void refuseReplaced(IFIDSet* rows) {
  if (areReplaced(rows)) refuse(dynamic_cast<FIDSet*>(rows)->selectedIn().get());
}

}  // namespace qiro
