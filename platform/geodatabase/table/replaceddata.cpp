/*
 * Keeps ids of rows from being used on another table than the one they were selected in. A set
 * refers to a SelectedTable, which hands out the table while it is open; after letGoOfSets it
 * opens it again by name and has a test decide whether it is the same one. If it is not, a
 * LostTable that knows just the name takes its place, and isReplaced and refuseReplaced go by
 * that. One mutex guards the register of open tables and what letGo changes in its entries.
 */
#include "platform/geodatabase/replaceddata.h"

#include <map>
#include <mutex>

#include "platform/com/errorinfo.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/store/growingtable.h"
#include "platform/geodatabase/store/recognisedtable.h"
#include "platform/geodatabase/store/replacedtable.h"
#include "platform/geodatabase/store/tablestates.h"
#include "platform/geodatabase/table/owndeletions.h"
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
ComPtr<IUnknown> lostTable(IUnknown* table) {
  BString name;
  if (const auto dataset = query<IDataset>(table)) dataset->get_Name(name.out());
  return query<IUnknown>(make<LostTable>(std::wstring(name.view())));
}

// Stands for a table in the sets that have ids of its rows: a script keeps them for days. It is open until its layers let
// go of it, and found again whenever somebody asks.
struct ISelectedTable : IUnknown {
  static constexpr GUID iid = "{8E2D6A14-7B3F-4C59-A0E1-5D9C2F7B6038}"_guid;
  virtual ComPtr<IUnknown> now() = 0;  // null where it cannot be opened
};
class SelectedTable final : public Object<ISelectedTable> {
 public:
  explicit SelectedTable(ComPtr<IUnknown> table) : table_(std::move(table)) {
    const std::lock_guard lock(mutex());
    // Several sets may refer to one table, hence a multimap. The key is a bare pointer, which
    // stays good because table_ holds on to the table as long as the entry is there.
    place_ = open().emplace(table_.get(), this);
  }
  ~SelectedTable() override {
    const std::lock_guard lock(mutex());
    // After letGo the entry is gone already, and place_ is the end.
    if (place_ != open().end()) open().erase(place_);
  }

  static void letGo(IUnknown* table, IName* name, const RecognisesTable& recognises) {
    // Without a test the table could not be recognised later, so its sets lose it at once. The
    // name is asked for before the lock, to call no table while holding it.
    const auto lost = recognises ? nullptr : lostTable(table);
    const std::lock_guard lock(mutex());
    const auto [first, last] = open().equal_range(table);
    // Erasing gives the next entry, so the loop goes on although the current one is removed.
    for (auto each = first; each != last; each = open().erase(each)) {
      SelectedTable& own = *each->second;
      own.place_ = open().end();
      own.name_ = name, own.recognises_ = recognises;
      // Null if there is a test, which sends now() to the name. The set's hold on the table ends
      // here; the caller's must last through the loop, whose range was found by that table.
      own.table_ = lost;
    }
  }

  ComPtr<IUnknown> now() override {
    {
      const std::lock_guard lock(mutex());
      if (table_) return table_;
    }
    // Opened without the lock, and not kept in table_ when it is the right one: a set that is
    // merely lying around does not hold the table open.
    ComPtr<IUnknown> found;
    const KeptError quiet;
    const HRESULT opened = name_->Open(found.out());
    if (opened == E_LOCKED_BY_OTHERS) throw opened;  // nobody can tell whether it is the same
    const auto table = SUCCEEDED(opened) ? query<ITable>(found) : nullptr;
    // What opens but is no table, or is not recognised, goes on to be lost.
    if (!found || (table && recognises_(*table))) return found;
    // Also where it has another name by now: who asks may be about to use the one that lies here.
    const auto lost = lostTable(found.get());
    const std::lock_guard lock(mutex());
    // Kept for good: later calls return the lost one without opening anything.
    return table_ = lost;
  }

 private:
  using Open = std::multimap<IUnknown*, SelectedTable*>;
  static Open& open() {
    static auto& all = *new Open;  // sets may go after everything else
    return all;
  }
  static std::mutex& mutex() {
    static auto& only = *new std::mutex;
    return only;
  }

  ComPtr<IUnknown> table_;
  Open::iterator place_;
  ComPtr<IName> name_;  // from here on once it is closed
  RecognisesTable recognises_;
};

ComPtr<IUnknown> tableOf(const FIDSet* rows) {
  if (!rows) return nullptr;
  const auto selected = query<ISelectedTable>(rows->selectedIn());
  return selected ? selected->now() : rows->selectedIn();
}

}  // namespace

ComPtr<IUnknown> tableForSets(const ComPtr<IUnknown>& table) {
  return query<ITable>(table) ? query<IUnknown>(make<SelectedTable>(table)) : table;
}
void letGoOfSets(ITable* table, IName* name, const RecognisesTable& recognises) {
  // The register is searched by pointer, so the table is asked for its IUnknown, which COM gives
  // as the same one each time.
  SelectedTable::letGo(query<IUnknown>(table).get(), name, recognises);
}

bool isReplaced(IUnknown* data, bool byNow) {
  if (query<ILostTable>(data)) return true;
  const auto held = query<ITable>(data);
  auto* const table = dynamic_cast<TableObject*>(held.get());
  if (!table) return false;
  try {
    // The number is not used here, but a failure while asking for it is judged below like the
    // others.
    if (byNow) fillingNowOf(*table);
    if (!table->store().isInPlace() || Replacement::isAside(table->info()->name)) return true;
    const store::WorkspaceStore& workspace = table->workspace().store();
    // A workspace on a server is not asked whether it is in its place.
    return !workspace.server() && !workspace.isInPlace();
  } catch (const Failure& failure) {
    // A file that is not found counts as replaced; other failures answer no.
    return failure.code == STG_E_FILENOTFOUND;  // whoever uses a table that cannot be reached hears why
  }
}

RecognisesTable recognitionOf(ITable* table) {
  auto* const own = dynamic_cast<TableObject*>(table);
  auto* const store = own ? dynamic_cast<store::RecognisedTable*>(&own->store()) : nullptr;
  // A table that is replaced by now gives no test, and letGo then makes its sets lose it.
  const auto test = store && !isReplaced(query<IUnknown>(table).get()) ? store->recognise() : nullptr;
  if (!test) return nullptr;
  // Holds the test and not the table, so it can outlive the closing.
  return [test](ITable& now) {
    auto* const opened = dynamic_cast<TableObject*>(&now);
    return opened && test(opened->store());
  };
}

// Searches the workspace of the old name for a table that passes the test, opening its datasets of
// the same type one after the other. The first that passes is returned; null if none does or the
// workspace cannot be listed.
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
    // One dataset that cannot be opened does not end the search.
    if (FAILED(query<IName>(name)->Open(opened.out()))) continue;
    if (auto table = query<ITable>(opened); table && recognises(*table)) return table;
  }
  return nullptr;
}

// The ids stay readable, but the set now points to a lost table, so refuseReplaced stops its use.
ComPtr<IFIDSet> lostRows(IFIDSet* rows, ITable& now) {
  return ComPtr<IFIDSet>(make<FIDSet>(idsOf(rows), lostTable(query<IUnknown>(&now).get())));
}
ComPtr<IFIDSet> lostStoredRows(IFIDSet* rows, const std::wstring& nameOfTable) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  if (!rows || (own && own->selectedIn())) return nullptr;
  return ComPtr<IFIDSet>(make<FIDSet>(idsOf(rows), query<IUnknown>(make<LostTable>(nameOfTable))));
}

ComPtr<ISelectionSet> lostSelection(IFIDSet* rows, ITable& now) {
  auto* const own = dynamic_cast<TableObject*>(&now);
  const auto* const lost = dynamic_cast<FIDSet*>(rows);
  if (!own || !lost) return nullptr;
  return ComPtr<ISelectionSet>(make<SelectionSet>(ComPtr<TableObject>(own), lost->ids(), tableOf(lost)));
}

// Other programs also write a table anew row by row.
static bool areReplaced(const FIDSet* rows, IUnknown* selectedIn) {
  if (isReplaced(selectedIn)) return true;
  const auto table = query<ITable>(selectedIn);
  auto* const open = dynamic_cast<TableObject*>(table.get());
  // If rows is null, its table was null too, and open with it, so the ids are not reached.
  return open && areRenewed(*open, rows->ids());
}
bool areReplaced(IFIDSet* rows) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  return areReplaced(own, tableOf(own).get());
}

std::wstring toldOfReplaced(IFIDSet* rows) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  const auto table = query<ITable>(tableOf(own));
  auto* const open = dynamic_cast<TableObject*>(table.get());
  const std::size_t gone = open ? renewedOf(*open, own->ids()) : 0;
  // For 3 missing of 10 selected rows the text names both numbers; an empty text means that there
  // is nothing to tell.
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
  // The last row is added so that new rows change the state as well: "a7" with 12 as the last row
  // becomes "a7/12". An unknown state stays empty, which must not look like a known one.
  return state.empty() || !growing ? state : state + "/" + std::to_string(growing->lastRow().value_or(0));
}

ComPtr<ITable> replacedTableOf(IFIDSet* rows) {
  const auto selectedIn = tableOf(dynamic_cast<FIDSet*>(rows));
  return isReplaced(selectedIn.get()) ? query<ITable>(selectedIn) : nullptr;
}

[[noreturn]] static void refuse(IUnknown* selectedIn) {
  BString name;
  const KeptError quiet;
  if (const auto dataset = query<IDataset>(selectedIn)) dataset->get_Name(name.out());
  // A lost table is no dataset and tells its name through its own interface.
  if (const auto lost = query<ILostTable>(selectedIn)) lost->get_Name(name.out());
  store::refuseReplacedRows(name.view());
}
void refuseReplaced(IUnknown* selectedIn) {
  if (isReplaced(selectedIn)) refuse(selectedIn);
}
void refuseReplaced(IFIDSet* rows) {
  const auto* const own = dynamic_cast<FIDSet*>(rows);
  // Asked for once and passed on: each call of tableOf may open the table anew.
  const auto selectedIn = tableOf(own);
  if (areReplaced(own, selectedIn.get())) refuse(selectedIn.get());
}

}  // namespace qiro
