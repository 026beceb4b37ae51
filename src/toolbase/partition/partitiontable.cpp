/*
 * Runs the shared work on a partition class through three things: the status field of its rows,
 * claims that end with their process, and a record of the run with its count of deaths. begin or
 * join settles which run this object belongs to, then pick and finish alternate, and end removes
 * the record, which tells the others to stop. Steps that change rows take a Turn first and a
 * Transaction second. The caller's PartitionSet is a copy of the statuses that pick refreshes from
 * the table as needed, while run_ holds the counts that the keeper writes back.
 */
#include "src/toolbase/partition/partitiontable.h"

#include "platform/com/createinstance.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/process.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr const wchar_t* kStatusField = L"STATUS";
constexpr const wchar_t* kMachineField = L"MACHINE_NAME";
// A partition whose processes died so often is given up: it may be what killed them.
constexpr int kMostDeaths = 2;
// A run keeps its claim until its last process has ended.
constexpr DWORD kLongestFarewell = 30000, kPause = 20;  // milliseconds

// Claims the turn until the end of the block, however long others have it. Null where nobody needs one.
class Turn {
 public:
  // Asks again after each millisecond until the claim is granted. With null claims the loop ends
  // at once.
  Turn(IWorkspaceClaims* claims, const String& table) : claims_(claims), name_(table + L"/turn") {
    VARIANT_BOOL claimed = VARIANT_FALSE;
    while (claims_ && (check(claims_->Claim(name_, &claimed)), !claimed)) Sleep(1);
  }
  ~Turn() {
    if (claims_) claims_->EndClaim(name_);
  }
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

 private:
  IWorkspaceClaims* claims_;
  String name_;
};

// An empty field counts as 0, the value that tryToBegin writes into each selected row.
PartitionStatus statusIn(IRow* row, std::int32_t field) {
  Variant value;
  check(row->get_Value(field, value.out()));
  return static_cast<PartitionStatus>(value.isEmpty() ? 0 : value.integer());
}

// Callers pass cursor type 0 to read and 1 when visit calls UpdateRow on the cursor. The loop also
// ends on a failure, which the check after it turns into an exception.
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

// The constructor calls this before nameOf, because workspace_ is declared before name_. A class
// that is no dataset has thrown by then, so nameOf need not test for it.
ComPtr<IWorkspace> needWorkspaceOf(IFeatureClass* partitions) {
  ComPtr<IWorkspace> workspace;
  const auto dataset = query<IDataset>(partitions);
  check(dataset ? dataset->get_Workspace(workspace.out()) : E_FAIL);
  return workspace;
}

String nameOf(IFeatureClass* partitions) {
  BString name;
  check(query<IDataset>(partitions)->get_Name(name.out()));
  return name.c_str();
}

}  // namespace

PartitionTable::PartitionTable(IFeatureClass* partitions, IQueryFilter* selection)
    : partitions_(partitions),
      selection_(selection),
      workspace_(needWorkspaceOf(partitions)),
      name_(nameOf(partitions)),
      records_(workspace_.get(), name_) {
  BString idField;
  check(partitions->get_OIDFieldName(idField.out()));
  idField_ = idField.c_str();
  transactions_ = query<IWorkspaceTransaction>(workspace_);
  claims_ = query<IWorkspaceClaims>(workspace_);
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  check(workspace_->get_Type(&type));
  if (type == qiroRemoteDatabaseWorkspace) turns_ = claims_;
  check(partitions->FindField(kStatusField, &status_));
  check(partitions->FindField(kMachineField, &machine_));
  // Only the status field is required. Without a machine field machine_ stays negative, and each
  // write to it tests for that.
  if (status_ < 0) throw Failure{E_FAIL, L"The partitions '" + name_.str() + L"' have no field STATUS."};
}

// Ends the claims on the run, not one on a partition: that is left to finish.
PartitionTable::~PartitionTable() { endClaimsOfRun(); }

ComPtr<IName> PartitionTable::fullName() const {
  ComPtr<IName> name;
  check(query<IDataset>(partitions_)->get_FullName(name.out()));
  return name;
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

void PartitionTable::begin(ITrackCancel* cancel) {
  const DWORD start = GetTickCount();
  while (!tryToBegin()) {
    // The unsigned difference stays right when the tick counter wraps: from 4294967000 to 704 it
    // gives 1000 milliseconds.
    if (GetTickCount() - start > kLongestFarewell)
      throw Failure{E_ACCESSDENIED,
                    L"Another run is at work on the partitions '" + name_.str() + L"'. Wait for its end."};
    check(GPFunctionBase::CheckTrackCancel(cancel, nullptr));
    Sleep(kPause);
  }
}

bool PartitionTable::tryToBegin() {
  const auto table = query<ITable>(partitions_);
  // Has to be asked before the transaction below opens, since canBeShared answers false inside
  // one.
  const bool isShared = canBeShared();
  // Declared before the transaction and so destroyed after it: the next process gets its turn only
  // when this one's transaction is over.
  const Turn turn(turns_.get(), name_);
  Transaction transaction(workspace_.get());
  RunRecord run;
  // Collects the selected ids with no deaths yet. A row in work stops the new run only if its
  // claim is still held; without one it was left by a dead process and is reset below.
  forEachRow(table.get(), selection_.get(), 0, [&](std::int32_t id, ICursor*, IRow* row) {
    run.deaths[id] = 0;
    if (statusIn(row, status_) == PartitionStatus::beingProcessed && isClaimed(claimOf(id)))
      throw Failure{E_ACCESSDENIED, L"Another run is at work on partition " + std::to_wstring(id) + L" of '" +
                                        name_.str() + L"'. Wait for its end."};
  });
  // A run that shares a partition and is still alive makes begin wait and try again. The record of
  // a dead one is removed, so that join cannot find it.
  for (const RunRecord& other : records_.all()) {
    if (!other.meets(run)) continue;
    if (isAlive(other)) return false;
    if (isShared) records_.remove(other.id);
  }
  if (isShared) {
    run.id = newRunId();
    records_.keep(run);
  }
  // The names of the claims contain the run's id, so run_ must be set before claimRun. A run that
  // is not shared has an empty id; two of them on the same table therefore compete for the same
  // claims, and the second has to wait.
  run_ = std::move(run);
  if (!claimRun()) return false;
  // Resets finished and failed rows too: a new run does all selected partitions again.
  forEachRow(table.get(), selection_.get(), 1, [&](std::int32_t, ICursor* cursor, IRow* row) {
    check(row->put_Value(status_, Variant(0)));
    if (machine_ >= 0) check(row->put_Value(machine_, Variant(L"")));
    check(cursor->UpdateRow(row));
  });
  transaction.commit();
  return true;
}

// Somebody keeps it, or will do so after the partition at which he works.
bool PartitionTable::isAlive(const RunRecord& run) const {
  return isClaimed(claimOfBeginner(run.id)) || isClaimed(claimOfKeeper(run.id)) ||
         std::ranges::any_of(run.deaths, [&](const auto& each) { return isClaimed(claimOf(each.first)); });
}

// With a named run only the id is taken over; the deaths are fetched by readDeaths when they are
// needed. A named run without a record is no error here, but pick then returns nothing. Without a
// name, the last recorded run that shares a partition with the set is joined; if there is none,
// the id stays empty.
void PartitionTable::join(const String& run, const PartitionSet& set) {
  run_.id = run;
  if (!run.IsEmpty()) {
    // Its output may have gone with the process that began it, and an older one has the name.
    if (const auto record = records_.find(run); record && !isAlive(*record))
      throw Failure{E_ABORT, L"All processes of the run have ended."};
    return;
  }
  RunRecord wanted;
  for (const auto& [id, partition] : set) wanted.deaths[id] = 0;
  for (const RunRecord& other : records_.all()) {
    if (other.meets(wanted)) run_ = other;
  }
}

void PartitionTable::handOver() {
  // The flag is cleared along with the claim, so that a second call cannot end a claim that
  // another process has taken since. The beginner's claim stays and keeps the run alive in
  // between. A later pick by this object can make it the keeper again.
  if (std::exchange(isKeeper_, false)) endClaim(claimOfKeeper(run_.id));
}

bool PartitionTable::isTakenOver() const {
  return isClaimed(claimOfKeeper(run_.id)) || !records_.contains(run_.id);
}

void PartitionTable::end(PartitionSet& set) {
  const Turn turn(turns_.get(), name_);
  Transaction transaction(workspace_.get());
  if (hasRunEnded()) return;
  readStatuses(set);
  for (const auto& [id, partition] : set) {
    if (partition.status == PartitionStatus::beingProcessed && !isClaimed(claimOf(id)))
      write(id, PartitionStatus::notProcessed);
  }
  // The other processes notice the end by this: hasRunEnded becomes true for them and their next
  // pick returns no partition.
  if (!run_.id.IsEmpty()) records_.remove(run_.id);
  transaction.commit();
}

// A run with an empty id has no record, so it must not count as ended for lack of one.
bool PartitionTable::hasRunEnded() const { return !run_.id.IsEmpty() && !records_.contains(run_.id); }

PartitionTable::Pick PartitionTable::pick(PartitionSet& set, bool spread, IGPMessages* messages) {
  const Turn turn(turns_.get(), name_);
  Transaction transaction(workspace_.get());
  Pick pick;
  if (hasRunEnded()) return pick;
  // When the keeper has gone, the next process that picks takes its place.
  if (!isKeeper_) isKeeper_ = claim(claimOfKeeper(run_.id));
  const auto chooseAnew = [&] {
    readStatuses(set);
    if (isKeeper_) takeBackFromDead(set, messages);
    return choose(set, spread);
  };
  // Who works alone knows what he has done. Others go on meanwhile, but nobody asks about all partitions as long
  // as nothing new shows around the one that he takes.
  if (!std::exchange(knowsStatuses_, true)) {
    pick.id = chooseAnew();
  } else {
    if (isKeeper_ && !spread) takeBackFromDead(set, messages);
    pick.id = choose(set, spread);
    // The short query covers just the chosen partition and its neighbours. If one of them differs
    // from the set, or if the set shows nothing free, all statuses are read and the choice is made
    // again.
    if (spread && (!pick.id || hasChangedAround(set, *pick.id))) pick.id = chooseAnew();
  }
  // The chosen partition is not yet marked in the set, so it counts as waiting: with three waiting
  // and one of them picked, waiting is 3.
  for (const auto& [id, partition] : set) {
    pick.waiting += partition.isWaiting();
    pick.inWork += partition.isUsable() && partition.status == PartitionStatus::beingProcessed;
  }
  // Whoever gives a partition back ends its claim a moment later.
  if (pick.id && !claim(claimOf(*pick.id))) pick.id.reset();
  // The claim is already held when the row changes, because a row in work without a claim looks
  // like one left by the dead. If the write or the commit fails, the claim must go, or the
  // partition would stay blocked for as long as this process lives.
  try {
    if (pick.id) pick.shape = write(*pick.id, PartitionStatus::beingProcessed);
    transaction.commit();
  } catch (...) {
    if (pick.id) endClaim(claimOf(*pick.id));
    throw;
  }
  return pick;
}

void PartitionTable::finish(std::int32_t id, PartitionStatus status) {
  const Turn turn(turns_.get(), name_);
  Transaction transaction(workspace_.get());
  write(id, status);
  transaction.commit();
  // Only after the commit: if the claim ended first, the keeper could see a row in work without
  // one, count a death and give the partition out again.
  endClaim(claimOf(id));
}

template <class Visit>
void PartitionTable::forEachStatus(const String& clause, Visit visit) {
  // Asks for the id and the status only, so that no shapes are fetched.
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  check(filter ? filter->put_SubFields(idField_ + L"," + kStatusField) : E_FAIL);
  check(filter->put_WhereClause(clause));
  forEachRow(query<ITable>(partitions_).get(), filter.get(), 0,
             [&](std::int32_t id, ICursor*, IRow* row) { visit(id, statusIn(row, status_)); });
}

// Changes go through putStatus, which keeps the neighbours' counts right. Rows outside the set and
// unusable partitions are passed over.
void PartitionTable::readStatuses(PartitionSet& set) {
  forEachStatus(L"", [&](std::int32_t id, PartitionStatus status) {
    const auto known = set.find(id);
    if (known != set.end() && known->second.isUsable() && known->second.status != status)
      putStatus(set, id, status);
  });
}

bool PartitionTable::hasChangedAround(const PartitionSet& set, std::int32_t id) {
  // For partition 7 with neighbours 3 and 9 the clause ends in IN (7,3,9).
  String clause = String::formatted(L"\"%s\" IN (%d", idField_, id);
  for (const std::int32_t neighbour : set.at(id).neighbours) clause += String::formatted(L",%d", neighbour);
  bool hasChanged = false;
  forEachStatus(clause + L")", [&](std::int32_t each, PartitionStatus status) {
    const auto known = set.find(each);
    hasChanged |= known != set.end() && known->second.isUsable() && known->second.status != status;
  });
  return hasChanged;
}

// Other keepers may have counted some.
void PartitionTable::readDeaths() {
  // Without a record, the counts in run_ stay as they are.
  if (run_.id.IsEmpty()) return;
  if (auto record = records_.find(run_.id)) run_ = std::move(*record);
}

void PartitionTable::takeBackFromDead(PartitionSet& set, IGPMessages* messages) {
  bool hasFound = false;
  for (auto& [id, partition] : set) {
    if (!partition.isUsable() || partition.status != PartitionStatus::beingProcessed) continue;
    if (isClaimed(claimOf(id))) continue;
    // The recorded counts are read once per call, before the first one is raised; otherwise deaths
    // counted by an earlier keeper would be overwritten below.
    if (!std::exchange(hasFound, true)) readDeaths();
    // The first death raises the count from 0 to 1 and the partition waits again; the second makes
    // it 2, which is kMostDeaths, and the partition fails.
    const bool isGivenUp = ++run_.deaths[id] >= kMostDeaths;
    putStatus(set, id, isGivenUp ? PartitionStatus::failed : PartitionStatus::notProcessed);
    // partition refers to the entry in the set, so its status is already the one that putStatus
    // has just set.
    write(id, partition.status);
    if (!messages) continue;
    messages->AddWarning(String::formatted(
        isGivenUp ? L"The process at work on partition %d died, as one did before. It is not tried again."
                  : L"The process at work on partition %d died. The partition is done again.",
        id));
  }
  if (hasFound && !run_.id.IsEmpty()) records_.keep(run_);
}

std::optional<std::int32_t> PartitionTable::choose(const PartitionSet& set, bool spread) {
  if (spread) return selectPreferredPartition(set);
  // The set is ordered by id, so a process that works alone takes the lowest free one.
  for (const auto& [id, partition] : set) {
    if (partition.isFree()) return id;
  }
  return {};
}

// Only a partition that is begun gets its shape answered and its machine field written. Any other
// status returns null and leaves the name of the process that last began it. A row that is no
// longer found throws.
ComPtr<IGeometry> PartitionTable::write(std::int32_t id, PartitionStatus status) {
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  check(filter ? filter->put_WhereClause(String::formatted(L"\"%s\" = %d", idField_, id)) : E_FAIL);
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

// Takes both claims or neither: if the keeper's is refused, the beginner's is given back, so that
// a failed attempt does not look like a living run.
bool PartitionTable::claimRun() {
  isBeginner_ = claim(claimOfBeginner(run_.id));
  isKeeper_ = isBeginner_ && claim(claimOfKeeper(run_.id));
  if (!isKeeper_) endClaimsOfRun();
  return isKeeper_;
}
void PartitionTable::endClaimsOfRun() {
  if (std::exchange(isKeeper_, false)) endClaim(claimOfKeeper(run_.id));
  if (std::exchange(isBeginner_, false)) endClaim(claimOfBeginner(run_.id));
}
bool PartitionTable::claim(const String& name) {
  // Where the workspace has no claims, each one is granted here, while isClaimed answers that
  // nobody holds any.
  VARIANT_BOOL claimed = VARIANT_TRUE;
  if (claims_) check(claims_->Claim(name, &claimed));
  return claimed;
}
bool PartitionTable::isClaimed(const String& name) const {
  VARIANT_BOOL claimed = VARIANT_FALSE;
  if (claims_) check(claims_->IsClaimed(name, &claimed));
  return claimed;
}
void PartitionTable::endClaim(const String& name) {
  if (claims_) claims_->EndClaim(name);
}
// No table can be called like that.
String PartitionTable::claimOf(std::int32_t id) const {
  // The name holds no run id, so processes of different runs exclude each other at a partition
  // too.
  return String::formatted(L"%s/partition/%d", name_, id);
}
String PartitionTable::claimOfKeeper(const String& run) const {
  return String::formatted(L"%s/keeper/%s", name_, run);
}
String PartitionTable::claimOfBeginner(const String& run) const {
  return String::formatted(L"%s/beginner/%s", name_, run);
}

}  // namespace qiro
