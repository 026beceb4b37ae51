#include "src/toolbase/partition/partitiontable.h"

#include "platform/com/createinstance.h"
#include "platform/os/process.h"

namespace qiro {
namespace {

constexpr const wchar_t* kStatusField = L"STATUS";
constexpr const wchar_t* kMachineField = L"MACHINE_NAME";
// A partition whose processes died so often is given up: it may be what killed them.
constexpr int kMostDeaths = 2;
// A run keeps its claim until its last process has ended.
constexpr DWORD kLongestFarewell = 5000, kPause = 20;  // milliseconds

// Undone unless committed. Stores without transactions have one process at work, and need none.
class Transaction {
 public:
  explicit Transaction(IWorkspaceTransaction* transactions) : transactions_(transactions) {
    if (transactions) check(transactions->StartTransaction());
  }
  ~Transaction() {
    if (transactions_) transactions_->AbortTransaction();
  }
  Transaction(const Transaction&) = delete;
  Transaction& operator=(const Transaction&) = delete;
  void commit() {
    if (auto* const open = std::exchange(transactions_, nullptr)) check(open->CommitTransaction());
  }

 private:
  IWorkspaceTransaction* transactions_;
};

PartitionStatus statusIn(IRow* row, std::int32_t field) {
  Variant value;
  check(row->get_Value(field, value.out()));
  return static_cast<PartitionStatus>(value.isEmpty() ? 0 : value.integer());
}

template <class Visit>
void forEachRow(ITable* table, IQueryFilter* filter, std::int32_t cursorType, Visit visit) {
  ComPtr<ICursor> cursor;
  ComPtr<IRow> row;
  check(BuildCursor(table, filter, cursorType, nullptr, nullptr, cursor.out()));
  HRESULT result = S_OK;
  while ((result = cursor->NextRow(row.out())) == S_OK) {
    std::int32_t id = 0;
    check(row->get_OID(&id));
    visit(id, cursor.get(), row.get());
  }
  check(result);
}

}  // namespace

PartitionTable::PartitionTable(IFeatureClass* partitions, IQueryFilter* selection)
    : partitions_(partitions), selection_(selection) {
  BString name, idField;
  const auto dataset = query<IDataset>(partitions);
  check(dataset ? dataset->get_Workspace(workspace_.out()) : E_FAIL);
  check(dataset->get_Name(name.out()));
  check(partitions->get_OIDFieldName(idField.out()));
  name_ = name.c_str(), idField_ = idField.c_str();
  transactions_ = query<IWorkspaceTransaction>(workspace_);
  claims_ = query<IWorkspaceClaims>(workspace_);
  check(partitions->FindField(kStatusField, &status_));
  check(partitions->FindField(kMachineField, &machine_));
  if (status_ < 0) throw Failure{E_FAIL, L"The partitions '" + name_.str() + L"' have no field STATUS."};
}

PartitionTable::~PartitionTable() {
  if (isKeeper_) endClaim(runClaim_);
}

bool PartitionTable::canBeShared() const {
  VARIANT_BOOL editing = VARIANT_FALSE, inside = VARIANT_FALSE;
  BString path;
  if (!transactions_ || !claims_) return false;
  if (const auto edit = query<IWorkspaceEdit>(workspace_)) edit->IsBeingEdited(&editing);
  transactions_->get_InTransaction(&inside);
  workspace_->get_PathName(path.out());
  return !editing && !inside && path.CompareNoCase(L"in_memory") != 0;
}

void PartitionTable::reset() {
  const DWORD begin = GetTickCount();
  while (!tryReset()) {
    if (GetTickCount() - begin > kLongestFarewell)
      throw Failure{E_ACCESSDENIED,
                    L"Another run is at work on the partitions '" + name_.str() + L"'. Wait for its end."};
    Sleep(kPause);
  }
}

bool PartitionTable::tryReset() {
  const auto table = query<ITable>(partitions_);
  Transaction transaction(transactions_.get());
  std::int32_t first = -1;
  forEachRow(table.get(), selection_.get(), 0, [&](std::int32_t id, ICursor*, IRow* row) {
    if (first < 0 || id < first) first = id;
    if (statusIn(row, status_) == PartitionStatus::beingProcessed && isClaimed(claimOf(id)))
      throw Failure{E_ACCESSDENIED, L"Another run is at work on partition " + std::to_wstring(id) + L" of '" +
                                        name_.str() + L"'. Wait for its end."};
  });
  runClaim_ = claimOfRun(first);
  isKeeper_ = claim(runClaim_);
  if (!isKeeper_) return false;
  forEachRow(table.get(), selection_.get(), 1, [&](std::int32_t, ICursor* cursor, IRow* row) {
    check(row->put_Value(status_, Variant(0)));
    if (machine_ >= 0) check(row->put_Value(machine_, Variant(L"")));
    check(cursor->UpdateRow(row));
  });
  transaction.commit();
  return true;
}

void PartitionTable::becomeKeeper(const PartitionSet& set) {
  if (isKeeper_ || set.empty()) return;
  runClaim_ = claimOfRun(set.begin()->first);
  isKeeper_ = claim(runClaim_);
}

PartitionTable::Pick PartitionTable::pick(PartitionSet& set, bool spread, IGPMessages* messages) {
  Transaction transaction(transactions_.get());
  readStatuses(set);
  if (isKeeper_) takeBackFromDead(set, messages);
  Pick pick;
  for (const auto& [id, partition] : set) {
    pick.waiting += partition.isWaiting();
    pick.inWork += partition.isUsable() && partition.status == PartitionStatus::beingProcessed;
  }
  pick.id = choose(set, spread);
  // Whoever gives a partition back ends its claim a moment later.
  if (pick.id >= 0 && !claim(claimOf(pick.id))) pick.id = -1;
  try {
    if (pick.id >= 0) pick.shape = write(pick.id, PartitionStatus::beingProcessed);
    transaction.commit();
  } catch (...) {
    if (pick.id >= 0) endClaim(claimOf(pick.id));
    throw;
  }
  return pick;
}

void PartitionTable::finish(std::int32_t id, PartitionStatus status) {
  Transaction transaction(transactions_.get());
  write(id, status);
  transaction.commit();
  endClaim(claimOf(id));
}

void PartitionTable::readStatuses(PartitionSet& set) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  check(filter ? filter->put_SubFields(idField_ + L"," + kStatusField) : E_FAIL);
  forEachRow(query<ITable>(partitions_).get(), filter.get(), 0, [&](std::int32_t id, ICursor*, IRow* row) {
    const auto known = set.find(id);
    if (known != set.end() && known->second.isUsable()) known->second.status = statusIn(row, status_);
  });
}

void PartitionTable::takeBackFromDead(PartitionSet& set, IGPMessages* messages) {
  for (auto& [id, partition] : set) {
    if (!partition.isUsable() || partition.status != PartitionStatus::beingProcessed) continue;
    if (isClaimed(claimOf(id))) continue;
    const bool isGivenUp = ++deaths_[id] >= kMostDeaths;
    partition.status = isGivenUp ? PartitionStatus::failed : PartitionStatus::notProcessed;
    write(id, partition.status);
    if (!messages) continue;
    messages->AddWarning(String::formatted(
        isGivenUp ? L"The process at work on partition %d died, as one did before. It is not tried again."
                  : L"The process at work on partition %d died. The partition is done again.",
        id));
  }
}

std::int32_t PartitionTable::choose(const PartitionSet& set, bool spread) {
  if (spread) return selectPreferredPartition(set);
  for (const auto& [id, partition] : set) {
    if (partition.isWaiting() && !hasNeighbourInProcess(set, partition)) return id;
  }
  return -1;
}

ComPtr<IGeometry> PartitionTable::write(std::int32_t id, PartitionStatus status) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  check(filter ? filter->put_WhereClause(String::formatted(L"%s = %d", idField_, id)) : E_FAIL);
  ComPtr<IGeometry> shape;
  bool isThere = false;
  forEachRow(
      query<ITable>(partitions_).get(), filter.get(), 1, [&](std::int32_t, ICursor* cursor, IRow* row) {
        const bool isBegun = status == PartitionStatus::beingProcessed;
        check(row->put_Value(status_, Variant(static_cast<std::int32_t>(status))));
        if (isBegun && machine_ >= 0) {
          const String process = String::formatted(L"%s_%d", GetComputerNameW(), GetCurrentProcessId());
          check(row->put_Value(machine_, Variant(process)));
        }
        check(cursor->UpdateRow(row));
        if (isBegun) check(query<IFeature>(row)->get_ShapeCopy(shape.out()));
        isThere = true;
      });
  if (!isThere)
    throw Failure{GDB_E_ROW_NOT_FOUND,
                  L"Partition " + std::to_wstring(id) + L" was deleted while it was worked on."};
  return shape;
}

bool PartitionTable::claim(const String& name) {
  VARIANT_BOOL claimed = VARIANT_TRUE;
  if (claims_) check(claims_->Claim(name, &claimed));
  return claimed;
}
bool PartitionTable::isClaimed(const String& name) {
  VARIANT_BOOL claimed = VARIANT_FALSE;
  if (claims_) check(claims_->IsClaimed(name, &claimed));
  return claimed;
}
void PartitionTable::endClaim(const String& name) {
  if (claims_) claims_->EndClaim(name);
}
// No table can be called like that.
String PartitionTable::claimOf(std::int32_t id) const {
  return String::formatted(L"%s/partition/%d", name_, id);
}
String PartitionTable::claimOfRun(std::int32_t firstId) const {
  return String::formatted(L"%s/run/%d", name_, firstId);
}

}  // namespace qiro
