#include "qiro/copying/transactions.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <vector>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/workspace.h"
#include "platform/os/forks.h"
#include "platform/os/workingthread.h"
#include "platform/text/errortext.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// A script's cursor that writes. Those of a thread share a transaction of their workspace: it ends when one of them
// does, and before a tool runs. The next row begins another.
struct WritingCursor {
  ComPtr<IWorkspaceTransaction> workspace;
  ThreadNumber thread;
  ComPtr<ICursor> rows;
  bool isOpen = false;      // its transaction
  Failure lost{S_OK, L""};  // why something that it has written is not there

  bool isWith(const WritingCursor& other) const {
    return workspace == other.workspace && thread == other.thread;
  }
};
using WritingCursors = std::vector<std::shared_ptr<WritingCursor>>;

class OpenTransactions {
 public:
  // Whether others have begun it.
  static bool join(const std::shared_ptr<WritingCursor>& cursor) {
    const std::lock_guard lock(mutex);
    const bool isBegun = holdsOneWith(*cursor);
    all->push_back(cursor);
    cursor->isOpen = true;
    return isBegun;
  }
  // Whether nobody else is in it.
  static bool leave(const std::shared_ptr<WritingCursor>& cursor) {
    const std::lock_guard lock(mutex);
    std::erase(*all, cursor);
    cursor->isOpen = false;
    return !holdsOneWith(*cursor);
  }
  // All that are in the transaction of one that is meant: who takes them ends it. Empty for none.
  template <class Condition>
  static WritingCursors take(Condition isMeant) {
    const std::lock_guard lock(mutex);
    const auto meant = std::ranges::find_if(*all, isMeant);
    if (meant == all->end()) return {};
    WritingCursors together;
    std::ranges::copy_if(*all, std::back_inserter(together),
                         [&](const auto& cursor) { return cursor->isWith(**meant); });
    for (const auto& cursor : together) std::erase(*all, cursor), cursor->isOpen = false;
    return together;
  }

 private:
  static bool holdsOneWith(const WritingCursor& cursor) {
    return std::ranges::any_of(*all, [&](const auto& other) { return other->isWith(cursor); });
  }

  // A child works beside its parent as a tool does: it sees what cursors have written, and need not wait for them.
  static void keepBeforeFork(bool hasTurn) {
    const KeptError quiet;  // each cursor tells what it has lost
    if (hasTurn) keepRowsOfCursors();
  }
  // Those of other threads stay their parent's, and are neither written nor ended here.
  static void leaveToParent() {
    new (&mutex) std::mutex;
    ofParents->push_back(std::exchange(all, new WritingCursors));
  }

  static inline std::mutex mutex;
  static inline WritingCursors* all = new WritingCursors;  // stays: scripts may end with the process
  static inline auto* const ofParents = new std::vector<WritingCursors*>;
  static inline const bool isPrepared =
      atFork(AtFork::writtenRows, {.before = keepBeforeFork, .inChild = leaveToParent});
};

// Each cursor tells at its end what it has lost. A row that is refused does not take the others with it, and Ctrl+C takes none.
Failure keepTogether(const WritingCursors& cursors) {
  const RunningTracker undisturbed(nullptr);
  Failure first{S_OK, L""};
  const auto note = [&](HRESULT hr, const WritingCursors& losing) {
    if (SUCCEEDED(hr)) return;
    const Failure failure{hr, takeErrorText().str()};
    for (const auto& cursor : losing)
      if (SUCCEEDED(cursor->lost.code)) cursor->lost = failure;
    if (SUCCEEDED(first.code)) first = failure;
  };
  for (const auto& cursor : cursors) note(cursor->rows ? cursor->rows->Flush() : S_OK, {cursor});
  note(cursors.front()->workspace->CommitTransaction(), cursors);
  return first;
}

class CursorTransaction final : public Implements<Unknown, ITransactionsObject> {
 public:
  explicit CursorTransaction(ComPtr<IWorkspaceTransaction> workspace) {
    own_->workspace = std::move(workspace);
  }

  const wchar_t* GetClassNameW() override { return L"CursorTransaction"; }
  // What cannot be written at all may still be read: only those who must wait for others are refused the row,
  // which would not be theirs.
  HRESULT begin(ICursor* rows) {
    constexpr HRESULT isInUse = HRESULT_FROM_WIN32(33);
    if (own_->rows.get() != rows) own_->rows = rows;
    if (!own_->workspace || own_->isOpen) return S_OK;
    own_->thread = workingThread();
    leaveLost();
    const HRESULT hr = OpenTransactions::join(own_) ? S_OK : own_->workspace->StartTransaction();
    if (SUCCEEDED(hr)) return S_OK;
    OpenTransactions::leave(own_);
    if (hr == isInUse || hr == E_ABORT) return hr;
    return own_->workspace.reset(), S_OK;
  }
  HRESULT Commit() override {
    const auto together = OpenTransactions::take([&](const auto& cursor) { return cursor == own_; });
    if (!together.empty()) keepTogether(together);
    own_->workspace.reset();
    const Failure lost = std::exchange(own_->lost, {S_OK, L""});
    return FAILED(lost.code) ? reportError(lost.code, lost.words) : S_OK;
  }

 private:
  // What others have written to a file that was replaced is not to take these rows with it.
  void leaveLost() {
    VARIANT_BOOL isWhole = VARIANT_FALSE;
    if (FAILED(own_->workspace->get_InTransaction(&isWhole)) || isWhole) return;
    const KeptError quiet;  // each cursor tells what it has lost
    const auto lost = OpenTransactions::take([&](const auto& cursor) { return cursor->isWith(*own_); });
    if (!lost.empty()) keepTogether(lost);
  }

  ~CursorTransaction() override {
    const KeptError why;
    const bool isLast = own_->isOpen && OpenTransactions::leave(own_);
    own_->rows.reset();
    if (isLast) own_->workspace->AbortTransaction();
  }

  const std::shared_ptr<WritingCursor> own_ = std::make_shared<WritingCursor>();
};

// A server locks the rows that a cursor chooses. Others may write all else.
bool locksRows(IWorkspace* workspace) {
  qiroWorkspaceType type = qiroLocalDatabaseWorkspace;
  return SUCCEEDED(workspace->get_Type(&type)) && type == qiroRemoteDatabaseWorkspace;
}

}  // namespace

TransactionsObject::TransactionsObject(IDataset* dataset, std::int32_t interval) {
  ComPtr<IWorkspace> workspace;
  if (!dataset || FAILED(dataset->get_Workspace(workspace.out()))) return;
  autoCommitOptions_ = query<IWorkspaceTransactionOptions>(workspace);
  answer([&] { transaction_ = Transaction(workspace.get()); });  // else rows are written without one
  if (autoCommitOptions_) autoCommitOptions_->put_AutoCommitInterval(interval);
}

TransactionsObject::TransactionsObject(IDataset* dataset, IGPEnvironmentManager* environments)
    : TransactionsObject(dataset, GPFunctionBase::GetLongEnv(environments, GPEnvConstants::c_autoCommit)) {}

TransactionsObject::~TransactionsObject() {
  const KeptError why;
  if (autoCommitOptions_) autoCommitOptions_->put_AutoCommitInterval(0);
}

HRESULT TransactionsObject::Commit() {
  if (const auto options = std::exchange(autoCommitOptions_, nullptr)) options->put_AutoCommitInterval(0);
  return answer([&] {
    Transaction ending = std::move(transaction_);  // undone when the tool was cancelled
    if (!ending.isOpen()) return;
    RunningTracker::goOn();
    ending.commit();
  });
}

ComPtr<ITransactionsObject> startTransaction(IDataset* dataset, IGPEnvironmentManager* environments) {
  return ComPtr<ITransactionsObject>::attach(new TransactionsObject(dataset, environments));
}

ComPtr<ITransactionsObject> startCursorTransaction(IDataset* dataset) {
  ComPtr<IWorkspace> workspace;
  if (!dataset || FAILED(dataset->get_Workspace(workspace.out()))) return nullptr;
  auto transaction = query<IWorkspaceTransaction>(workspace);
  if (!transaction) return nullptr;
  const auto made = ComPtr<CursorTransaction>::attach(new CursorTransaction(std::move(transaction)));
  if (locksRows(workspace.get())) made->begin(nullptr);
  return made;
}

HRESULT beginWithRow(ITransactionsObject* transaction, ICursor* rows) {
  auto* const own = dynamic_cast<CursorTransaction*>(transaction);
  return own ? own->begin(rows) : S_OK;
}

static thread_local std::uint32_t toolCount = 0;
std::uint32_t toolsBegun() { return toolCount; }

HRESULT keepRowsOfCursors() {
  ++toolCount;
  Failure lost{S_OK, L""};
  const auto isOfThisThread = [](const auto& cursor) { return cursor->thread == workingThread(); };
  for (WritingCursors open; !(open = OpenTransactions::take(isOfThisThread)).empty();)
    if (const Failure failure = keepTogether(open); SUCCEEDED(lost.code)) lost = failure;
  if (SUCCEEDED(lost.code)) return S_OK;
  return reportError(lost.code, L"What cursors have written cannot be kept: " + lost.words);
}

}  // namespace qiro
