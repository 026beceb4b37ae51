// Workspaces: edit sessions, transactions, domains.
#include "platform/geodatabase/store/schemalock.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/workingthread.h"

namespace qiro {

// In a file or in memory there is one transaction, whoever works in it, and one edit session; on a server one for each
// thread.
ThreadNumber WorkspaceObject::transactingThread() const {
  // The default number is one key for all threads, so outside a server each of them finds the same
  // transaction and the same edits.
  return store_->server() ? workingThread() : ThreadNumber();
}

// The store begins first, so its depth already counts the new transaction, and the entry is listed
// under that depth. If the store throws, nothing is listed.
std::shared_ptr<OpenTransaction> WorkspaceObject::begin(bool isOwned) {
  store_->begin();
  auto begun = transactions_.begin(transactingThread(), store_->depth(), isOwned);
  if (part_) part_->transactionBegan();
  return begun;
}
// For those who began without owning: the innermost transaction is ended only if nobody owns it.
// endOwned goes to endInnermost directly and so gets past that refusal.
void WorkspaceObject::commit() {
  refuseOwned();
  endInnermost(true);
}
void WorkspaceObject::rollback() {
  refuseOwned();
  endInnermost(false);
}

// Looks at the innermost transaction alone. An owned one further out does not hinder ending one
// that was begun inside it.
void WorkspaceObject::refuseOwned() {
  const auto open = transactions_.at(transactingThread(), store_->depth());
  if (open && open->isOwned)
    throw Failure{E_UNEXPECTED,
                  L"The transaction that is open in '" + store_->path() + L"' belongs to somebody else."};
}

// Null when no transaction is open for this thread's key, so callers have to test it.
std::shared_ptr<Changes> WorkspaceObject::openChanges() {
  const auto open = transactions_.at(transactingThread(), store_->depth());
  return open ? open->changes : nullptr;
}

void WorkspaceObject::endInnermost(bool keep) {
  // Noted before: as soon as it has ended, another thread may begin.
  const auto ended = transactions_.end(transactingThread(), store_->depth(),
                                       keep ? OpenTransaction::End::kept : OpenTransaction::End::undone);
  keep ? store_->commit() : store_->rollback();
  // A session or an operation may end with a transaction around it and not through its own method.
  // Clearing it here keeps edits from pointing to something that is over.
  for (const auto& transaction : ended) {
    transaction->changes->end(keep);
    if (transaction == edits().session) edits().session = nullptr;
    if (transaction == edits().operation) edits().operation = nullptr;
  }
  if (part_) part_->transactionEnded(keep);
}

std::shared_ptr<OpenTransaction> WorkspaceObject::beginOwned() {
  auto begun = begin(true);
  store_->endsWithRun();
  return begun;
}

// What others have begun in it and not ended shares its end.
void WorkspaceObject::endOwned(OpenTransaction& owned, bool keep) {
  // Ends from the inside out. With owned.depth 2 and the store at 3, it ends 3, then 2, and leaves
  // 1 open. If the owned one has ended already, depth starts at 0 and the loop does not run.
  int depth = owned.end == OpenTransaction::End::open ? store_->depth() : 0;
  try {
    for (; depth >= owned.depth; --depth) endInnermost(keep);
  } catch (...) {
    // Nobody comes back to one that could not be kept.
    for (; keep && depth >= owned.depth && store_->depth() >= depth; --depth) endInnermost(false);
    // The first failure is the one told, after the levels that were still open have been undone.
    throw;
  }
  // Reached without a failure also when somebody undid an outer transaction before. Whoever wanted
  // to keep the changes has to learn that; whoever wanted them undone has what he asked for.
  if (keep && owned.end != OpenTransaction::End::kept)
    throw Failure{E_UNEXPECTED,
                  L"What was written to '" + store_->path() + L"' was undone with all that it belonged to."};
}

HRESULT WorkspaceObject::StartEditing(VARIANT_BOOL) {
  if (edits().session) return reportError(E_UNEXPECTED, L"The workspace is being edited already.");
  return answer([&] {
    // A session is a transaction that stays open until StopEditing, and operations are begun
    // inside it.
    edits().session = begin();
    edits().areKept = false;
  });
}

HRESULT WorkspaceObject::StopEditing(VARIANT_BOOL saveEdits) {
  if (!edits().session) return reportError(E_UNEXPECTED, L"The workspace is not being edited.");
  // The operation lies inside the session and has to end first, or the commit below would end it
  // in place of the session. If that fails, the session stays open.
  if (edits().operation) RETURN_IF_FAILED(saveEdits ? StopEditOperation() : AbortEditOperation());
  // Before its end, when another thread may begin one.
  const auto session = std::exchange(edits().session, nullptr);
  // Without saving, operations that were stopped and kept are undone too, because they lie within
  // the session's transaction.
  const HRESULT ended = answer([&] { saveEdits ? commit() : rollback(); });
  if (FAILED(ended)) edits().session = session;  // it can be tried again
  return ended;
}

HRESULT WorkspaceObject::StartEditOperation() {
  if (!edits().session) return reportError(E_UNEXPECTED, L"The workspace is not being edited.");
  if (edits().operation) return reportError(E_UNEXPECTED, L"An edit operation is running already.");
  // Begun inside the session: with nothing else open the session is at depth 1 and the operation
  // at 2, so it can be undone alone.
  return answer([&] { edits().operation = begin(); });
}

HRESULT WorkspaceObject::StopEditOperation() {
  if (!edits().operation) return reportError(E_UNEXPECTED, L"No edit operation is running.");
  return answer([&] {
    commit();
    edits().operation = nullptr;
    // Reached only if the commit did not throw, so an operation that failed does not count as
    // kept.
    edits().areKept = true;
  });
}

HRESULT WorkspaceObject::AbortEditOperation() {
  if (!edits().operation) return reportError(E_UNEXPECTED, L"No edit operation is running.");
  return answer([&] {
    refuseOwned();  // the operation goes on
    // Let go before the rollback, so that even if that fails no operation counts as running.
    edits().operation = nullptr;
    rollback();
  });
}

HRESULT WorkspaceObject::StartTransaction() {
  return answer([&] { begin(); });
}
// Nobody comes back to a transaction that could not be kept: it is undone.
HRESULT WorkspaceObject::CommitTransaction() {
  return answer([&] {
    // Stands outside the try: a refusal must not lead to the catch, which would undo the
    // transaction of somebody else.
    refuseOwned();
    try {
      endInnermost(true);
    } catch (...) {
      // At depth 0 the store has nothing open any more, and there is nothing left to undo.
      if (store_->depth() > 0) endInnermost(false);
      throw;
    }
  });
}
HRESULT WorkspaceObject::AbortTransaction() {
  return answer([&] { rollback(); });
}
// A transaction here has no log that would run full: it is kept or undone as a whole whatever the
// interval says.
HRESULT WorkspaceObject::put_AutoCommitInterval(std::int32_t rows) {
  autoCommit_ = rows;
  return S_OK;
}

HRESULT WorkspaceObject::get_Domains(IEnumDomain** domains) {
  if (!domains) return E_POINTER;
  *domains = nullptr;
  return answer([&] { return enumerate<IEnumDomain>(store_->domains(L"")).copyTo(domains); });
}

HRESULT WorkspaceObject::get_DomainByName(const wchar_t* name, IDomain** domain) {
  if (!name || !domain) return E_POINTER;
  *domain = nullptr;
  return answer([&] {
    // An empty name is not passed to the store and counts as not found.
    const auto found = *name ? store_->domains(name) : std::vector<ComPtr<IDomain>>();
    // Not finding a domain is no failure: the answer is S_OK and the domain is null, so callers
    // have to test the pointer.
    return found.empty() ? S_OK : found.front().copyTo(domain);
  });
}

HRESULT WorkspaceObject::AddDomain(IDomain* domain, std::int32_t* id) {
  if (!domain) return E_POINTER;
  return answer([&] {
    // The flag is what sets this apart from AlterDomain, which passes true. The id is written only
    // after the store has succeeded, and callers may pass null for it.
    const std::int32_t given = store_->putDomain(domain, false);
    if (id) *id = given;
  });
}
HRESULT WorkspaceObject::AlterDomain(IDomain* domain) {
  if (!domain) return E_POINTER;
  return answer([&] { store_->putDomain(domain, true); });
}
HRESULT WorkspaceObject::DeleteDomain(const wchar_t* name) {
  if (!name) return E_POINTER;
  return answer([&] { store_->deleteDomain(name); });
}

HRESULT WorkspaceObject::ChangeSchemaLock(qiroSchemaLock lock) {
  return changeSchemaLock(*store_, L"", lock);
}
HRESULT WorkspaceObject::GetCurrentSchemaLocks(IEnumSchemaLockInfo** locks) {
  return currentSchemaLocks(*store_, L"", locks);
}

HRESULT WorkspaceObject::Claim(const wchar_t* name, VARIANT_BOOL* claimed) {
  if (!name || !claimed) return E_POINTER;
  // A claim that is not granted is told by the flag, not by a failed HRESULT.
  return answer([&] { *claimed = toVariantBool(store_->claim(name)); });
}
HRESULT WorkspaceObject::EndClaim(const wchar_t* name) {
  if (!name) return E_POINTER;
  return answer([&] { store_->releaseClaim(name); });
}
HRESULT WorkspaceObject::IsClaimed(const wchar_t* name, VARIANT_BOOL* claimed) {
  if (!name || !claimed) return E_POINTER;
  return answer([&] { *claimed = toVariantBool(store_->isClaimed(name)); });
}

HRESULT WorkspaceObject::Compact() {
  return answer([&] {
    // part_ may be missing, and the store is compacted either way. If compacting part_ throws, the
    // store is not reached.
    if (part_) part_->compact();
    store_->compact();
  });
}

}  // namespace qiro
