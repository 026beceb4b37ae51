#include "platform/geodatabase/replacement.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <optional>
#include <random>
#include <ranges>
#include <thread>

#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/com/shownnames.h"
#include "platform/geodatabase/files/tablelock.h"
#include "platform/geodatabase/heldplace.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/store/replacednames.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geodatabase/workspace/asiderows.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/os/asidefiles.h"
#include "platform/os/chosennames.h"
#include "platform/os/files.h"
#include "platform/os/hiddenfolder.h"
#include "platform/os/unfinished.h"
#include "platform/os/workingthread.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

constexpr std::wstring_view kPrefix = L"aside_";
constexpr std::size_t kDigits = 16;

thread_local ReplacingRun* currentRun = nullptr;

// The places that runs of this process replace, or hold for their later steps, each by one thread at a time. Other
// processes see a claim. Folders know none: there they see the files that step aside, and the name of what is held.
class Places {
 public:
  enum Use { replacing, holding };

  static Places& all() {
    static Places places;
    return places;
  }

  void take(store::WorkspaceStore& store, const std::wstring& name) {
    waitFor(name, [&] { return tryToTake(store, name); });
  }
  // Asks until somebody has left the place of the name: so often that who has left it, and wants it again, does not come
  // before those who wait.
  template <class Question>
  static void waitFor(const std::wstring& name, Question isTaken) {
    constexpr auto kPatience = std::chrono::seconds(20);
    const auto end = std::chrono::steady_clock::now() + kPatience;
    while (!isTaken()) {
      if (std::chrono::steady_clock::now() > end) refuse(name);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  }
  [[noreturn]] static void refuse(const std::wstring& name) {
    throw Failure{HRESULT_FROM_WIN32(33), L"'" + name + L"' is just being replaced by another program."};
  }
  bool tryToTake(store::WorkspaceStore& store, const std::wstring& name, Use use = replacing) {
    const std::lock_guard lock(mutex_);
    auto own = own_.find(keyOf(store, name));
    if (own == own_.end()) {
      Owner owner{workingThread()};
      if (store.hasTransactions() ? !store.claim(claimOf(name))
                                  : use == holding && !(owner.name = holdName(name)))
        return false;
      own = own_.emplace(keyOf(store, name), std::move(owner)).first;
    }
    return own->second.thread == workingThread() && ++own->second.times[use];
  }
  void giveBack(store::WorkspaceStore& store, const std::wstring& name, Use use = replacing) {
    const std::lock_guard lock(mutex_);
    const auto own = own_.find(keyOf(store, name));
    if (own == own_.end() || --own->second.times[use] > 0 || own->second.times[1 - use] > 0) return;
    own_.erase(own);
    if (store.hasTransactions()) store.releaseClaim(claimOf(name));
  }
  bool isOfThisThread(store::WorkspaceStore& store, const std::wstring& name) {
    const std::lock_guard lock(mutex_);
    const auto own = own_.find(keyOf(store, name));
    return own != own_.end() && own->second.times[replacing] > 0 && own->second.thread == workingThread();
  }
  bool isOfOthers(store::WorkspaceStore& store, const std::wstring& name) {
    const std::lock_guard lock(mutex_);
    const auto own = own_.find(keyOf(store, name));
    return own != own_.end() ? own->second.thread != workingThread() : store.isClaimed(claimOf(name));
  }
  // This thread has just taken it, and its run did not have it before.
  bool isNew(store::WorkspaceStore& store, const std::wstring& name) {
    const std::lock_guard lock(mutex_);
    const auto own = own_.find(keyOf(store, name));
    return own != own_.end() && own->second.times[replacing] == 1;
  }
  // By who replaces it: what a dead run has left in a place that is only held may go.
  bool isTaken(store::WorkspaceStore& store, const std::wstring& name) {
    const std::lock_guard lock(mutex_);
    const auto own = own_.find(keyOf(store, name));
    return own != own_.end() ? own->second.times[replacing] > 0 : store.isClaimed(claimOf(name));
  }

 private:
  struct Owner {
    std::thread::id thread;
    int times[2] = {};                      // by use
    std::shared_ptr<const void> name = {};  // of what is held in a folder
  };
  using Key = std::pair<store::WorkspaceStore*, String>;
  struct Less {
    bool operator()(const Key& a, const Key& b) const {
      return a.first != b.first ? a.first < b.first : LessNoCase{}(a.second, b.second);
    }
  };
  // Each thread may have opened a folder for itself.
  static Key keyOf(store::WorkspaceStore& store, const std::wstring& name) {
    if (store.hasTransactions()) return {&store, String(name)};
    return {nullptr, String(store.identity() + L"/" + name)};
  }
  static std::wstring claimOf(const std::wstring& name) { return L"output " + name; }

  std::mutex mutex_;
  std::map<Key, Owner, Less> own_;
};

// Who works on a place keeps it by a lock, which may be lost with a connection. The record tells for sure.
void refuseEnded(store::WorkspaceStore& store, const AsideRow& row) {
  if (!hasAsideRow(store, row))
    throw Failure{E_FAIL, L"'" + row.name +
                              L"' cannot be kept: another program took this run for dead and "
                              L"has ended it."};
}

// A run may have decided, and left the rest to others, since the row was read.
void endAbandoned(WorkspaceObject& workspace, const AsideRow& row) {
  for (const AsideRow& now : asideRows(workspace.store()))
    if (now.hidden == row.hidden) now.isDecided ? deleteOld(workspace, now) : comeBack(workspace, now);
}

// Who has just got a place finds there what a dead run has left. Its old data would come back later, in place
// of what is made now.
void endAbandonedAt(WorkspaceObject& workspace, const std::wstring& place) {
  store::WorkspaceStore& store = workspace.store();
  if (!Places::all().isNew(store, place)) return;
  for (const AsideRow& row : asideRows(store)) {
    if (!equalNoCase(row.name, place)) continue;
    if (!row.isDraft) {
      endAbandoned(workspace, row);
      continue;
    }
    const KeptError quiet;
    answer([&] { endAbandoned(workspace, row); });  // in nobody's way where it is its maker's to drop
  }
}

// What lies in a folder under the name, whatever its letter case. Empty for nothing.
std::wstring nameLying(WorkspaceObject& workspace, const std::wstring& name) {
  const auto lying = workspace.datasetsNamed(name);
  return lying.empty() ? std::wstring() : lying.front().name;
}

// Beside the old data: on a server in the same schema.
std::wstring hiddenNameFor(store::WorkspaceStore& store, const std::wstring& name) {
  const std::wstring full = store.server() ? fullNameOf(store, name) : L"";
  return full.substr(0, full.size() - (full.empty() ? 0 : partsOf(store, name).name.size())) +
         Replacement::newName(kPrefix);
}

}  // namespace

class Replacement::Old {
 public:
  virtual ~Old() = default;
  // Three steps to the end: the geodatabase notes that the new data counts, which is true once that is kept;
  // what knows no transactions is decided; and the old data goes, which may fail.
  virtual void note() {}
  virtual void decide() {}
  virtual bool clear() { return true; }
  virtual WorkspaceObject* workspace() const = 0;  // null for none
  virtual AsideFiles* files() { return nullptr; }  // of a folder
  virtual void bringBack() = 0;
  virtual void giveUp() { bringBack(); }
  virtual bool isNewAt(const Place&) const { return false; }
};

class Replacement::InDatabase final : public Old {
 public:
  InDatabase(ComPtr<WorkspaceObject> workspace, IDataset& old, const std::wstring& name,
             const std::wstring& draft)
      : workspace_(std::move(workspace)), row_{hiddenNameFor(workspace_->store(), name), name, qiroDTTable} {
    store::WorkspaceStore& store = workspace_->store();
    if (query<ITable>(&old) == nullptr) row_.type = qiroDTRasterDataset;
    Places::all().take(store, name);
    try {
      inTransaction(workspace_.get(), [&] {
        row_.isOfRun = isMade(*workspace_, name);
        if (draft.empty())
          check(old.Rename(row_.hidden.c_str()));
        else
          workspace_->takePlace(draft, name, row_.hidden);
        if (!draft.empty()) noteMade(*workspace_, name);
        keepAsideRow(store, row_);
      });
    } catch (...) {
      Places::all().giveBack(store, name);
      throw;
    }
  }
  ~InDatabase() override { Places::all().giveBack(workspace_->store(), row_.name); }

  // Takes next to no room: on a full disk the old data may have to wait to be deleted.
  void note() override {
    refuseEnded(workspace_->store(), row_);
    AsideRow decided = row_;
    decided.isDecided = true;
    keepAsideRow(workspace_->store(), decided);
    forgetMade(workspace_->store(), row_);
  }
  bool clear() override {
    const KeptError quiet;
    return SUCCEEDED(answer([&] { deleteOld(*workspace_, row_); }));
  }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  void bringBack() override { comeBack(*workspace_, row_); }

 private:
  ComPtr<WorkspaceObject> workspace_;
  AsideRow row_;
};

class Replacement::InFolder final : public Old {
 public:
  InFolder(ComPtr<WorkspaceObject> workspace, IDataset& old, const std::wstring& name)
      : workspace_(std::move(workspace)), name_(name) {
    qiroDatasetType type = qiroDTTable;
    check(old.get_Type(&type));
    Places::all().take(workspace_->store(), name_);
    try {
      old_ = workspace_->setAside({name_, type, L""});
      if (type != qiroDTRasterDataset) table_ = workspace_->letGoOfTable(name_);
      namesake_ = nameLying(*workspace_, name_);
    } catch (...) {
      Places::all().giveBack(workspace_->store(), name_);
      throw;
    }
  }
  ~InFolder() override { Places::all().giveBack(workspace_->store(), name_); }

  void decide() override { old_->drop(); }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  AsideFiles* files() override { return &old_->files(); }
  void bringBack() override {
    if (!old_->files().isTakenByOthers() && nameLying(*workspace_, name_) != namesake_)
      if (const auto made = openIn(*workspace_, name_)) check(made->Delete());
    old_->bringBack();
    if (table_) workspace_->tableRenamed(table_.get());
  }

 private:
  ComPtr<WorkspaceObject> workspace_;
  std::wstring name_;
  std::wstring namesake_;  // somebody else's, called so in other letters
  std::unique_ptr<store::AsideDataset> old_;
  ComPtr<TableObject> table_;  // somebody has it open and goes on reading the old rows
};

class Replacement::InTransaction final : public Old {
 public:
  explicit InTransaction(IWorkspace& workspace)
      : workspace_(dynamic_cast<WorkspaceObject*>(&workspace)), transaction_(&workspace) {}
  ~InTransaction() override {
    transaction_ = {};  // before others get the name
    if (!claimed_.empty()) Places::all().giveBack(workspace_->store(), claimed_);
  }
  void claim(const std::wstring& name) {
    const std::wstring full = fullNameOf(workspace_->store(), name);
    Places::all().take(workspace_->store(), full);
    claimed_ = full;
    endAbandonedAt(*workspace_, full);
  }
  bool tryToClaim(const std::wstring& name) {
    if (!Places::all().tryToTake(workspace_->store(), name)) return false;
    claimed_ = name;
    endAbandonedAt(*workspace_, name);
    return true;
  }
  void decide() override { transaction_.commit(); }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  void bringBack() override { transaction_.undo(); }

 private:
  ComPtr<WorkspaceObject> workspace_;
  Transaction transaction_;
  std::wstring claimed_;
};

// Nothing lies there. The place is the run's all the same, and what it makes there goes when it fails or
// dies.
class Replacement::Nothing final : public Old {
 public:
  Nothing(const Place& place, bool isMade)
      : place_(place), workspace_(dynamic_cast<WorkspaceObject*>(place.workspace().get())), isMade_(isMade) {
    if (!workspace_) return;
    store::WorkspaceStore& store = workspace_->store();
    if (store.hasTransactions()) {
      row_ = {newName(kPrefix), fullNameOf(store, place.name().str())};
      Places::all().take(store, row_.name);
      hasRow_ = keepRow();
    } else if (store.canWrite()) {
      files_ = workspace_->awaitNew(place.name().str());
      namesake_ = nameLying(*workspace_, place.name().str());
    }
    all().push_back(this);
  }
  ~Nothing() override {
    std::erase(all(), this);
    if (!row_.name.empty()) Places::all().giveBack(workspace_->store(), row_.name);
  }
  void note() override {
    if (!hasRow_) return;
    refuseEnded(workspace_->store(), row_);
    forgetAsideRow(workspace_->store(), row_);
    forgetMade(workspace_->store(), row_);
  }
  void decide() override {
    if (files_) files_->drop();
  }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  AsideFiles* files() override { return files_ ? &files_->files() : nullptr; }
  void bringBack() override {
    if (hasRow_) return comeBack(*workspace_, row_);
    const bool isOfOthers =
        files_ && (files_->files().isTakenByOthers() ||
                   (!namesake_.empty() && nameLying(*workspace_, place_.name().str()) == namesake_));
    if (isMade_ && !isOfOthers && place_.existing()) check(query<IDataset>(place_.open())->Delete());
    if (files_) files_->bringBack();
  }
  void giveUp() override {
    const KeptError quiet;
    answer([&] { note(); });
    decide();
  }
  bool isNewAt(const Place& place) const override { return place == place_; }
  static void arrived(IUnknown* table) {
    for (Nothing* const awaited : all())
      if (!awaited->isMade_) awaited->isMade_ = awaited->place_ == Place::of(table);
  }

 private:
  // Where a server keeps no notes, what a dead process has begun stays.
  bool keepRow() {
    const KeptError quiet;
    store::WorkspaceStore& store = workspace_->store();
    const auto keep = [&] { inTransaction(workspace_.get(), [&] { keepAsideRow(store, row_); }); };
    return SUCCEEDED(answer(keep)) && hasAsideRow(store, row_);
  }
  static std::vector<Nothing*>& all() {  // of this thread, as its runs are
    thread_local std::vector<Nothing*> awaited;
    return awaited;
  }

  Place place_;
  ComPtr<WorkspaceObject> workspace_;
  AsideRow row_;  // of a geodatabase
  bool hasRow_ = false;
  std::unique_ptr<store::AsideDataset> files_;  // of a folder
  std::wstring namesake_;                       // there, somebody else's in other letters
  bool isMade_;
};

namespace {

// As long as the answer lives. What is open under the name is then something else.
std::shared_ptr<void> standIn(WorkspaceObject& workspace, const std::wstring& draft,
                              const std::wstring& name) {
  auto begun = dynamic_cast<store::SharedTables&>(workspace.store()).nameDraft(draft, name);
  workspace.letGoOfTable(name);
  void* const standing = begun.get();
  return {standing, [begun, workspace = ComPtr<WorkspaceObject>(&workspace), name](void*) mutable {
            begun.reset();
            workspace->letGoOfTable(name);
          }};
}

}  // namespace

// On a server the old table stays where others use it, and the name steps aside: it means a draft until the run
// ends. A second one of the same run takes the place of the first.
class Replacement::Draft final : public Old {
 public:
  Draft(const Place& place, bool mayReplace)
      : place_(place),
        workspace_(dynamic_cast<WorkspaceObject*>(place.workspace().get())),
        mayReplace_(mayReplace) {
    store::WorkspaceStore& store = workspace_->store();
    const auto lying = workspace_->datasetsNamed(place.name().view());
    const std::wstring name = lying.empty() ? fullNameOf(store, place.name().view()) : lying.front().name;
    row_ = {hiddenNameFor(store, name), name, qiroDTTable, false, true, true};
    Places::all().take(store, name);
    try {
      endAbandonedAt(*workspace_, name);
      isNew_ = !isTaken();
      if (!isNew_) dynamic_cast<store::SharedTables&>(store).testReplacing(name, row_.hidden);
      meant_ = standIn(*workspace_, row_.hidden, name);
      shown_.emplace(partsOf(store, row_.hidden).name, partsOf(store, name).name);
    } catch (...) {
      Places::all().giveBack(store, name);
      throw;
    }
    const std::lock_guard lock(mutex());
    all().push_back(this);
  }
  ~Draft() override {
    {
      const std::lock_guard lock(mutex());
      std::erase(all(), this);
    }
    meant_.reset();
    for (const std::wstring& name : claimed_) Places::all().giveBack(workspace_->store(), name);
    Places::all().giveBack(workspace_->store(), row_.name);
  }
  void note() override {
    if (isMade_) refuseEnded(workspace_->store(), row_);
    meant_.reset();
    const bool isThere = isTaken();
    if (isMade_)
      putInPlace(*workspace_, row_), made(*workspace_, row_.name);
    else if (isThere && !isNew_)
      check(openIn(*workspace_, row_.name)->Delete());  // nothing comes in its place
  }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  void bringBack() override {
    meant_.reset();
    before_.empty() ? deleteOld(*workspace_, row_) : comeBack(*workspace_, recordOf(before_));
  }
  bool isNewAt(const Place& place) const override { return isNew_ && place == place_; }

  // Whatever thread has made it. One that had another name `before` gets that again when the run fails or dies: it
  // may be the user's. The record comes with the table, as some servers have a place for it there alone.
  static void made(WorkspaceObject& workspace, const std::wstring& name, const std::wstring& before = {}) {
    Draft* const draft = latest(workspace, name);
    if (!draft) return;
    draft->isMade_ = true;
    draft->before_ = latest(workspace, before) ? L"" : before;
    if (!draft->before_.empty()) {
      Places::all().take(draft->workspace_->store(), before);
      draft->claimed_.push_back(before);
    }
    keepAsideRow(workspace.store(), draft->recordOf(draft->before_));
  }
  // Deleted by the run itself, or called otherwise.
  static void gone(WorkspaceObject& workspace, const std::wstring& name) {
    Draft* const draft = latest(workspace, name);
    if (draft && draft->isMade_.exchange(false)) forgetAsideRow(workspace.store(), draft->row_);
  }
  static bool isOverOld(WorkspaceObject& workspace, const std::wstring& name) {
    const Draft* const draft = latest(workspace, name);
    return draft && !draft->isNew_;
  }

 private:
  static std::mutex& mutex() {
    static std::mutex of;
    return of;
  }
  static std::vector<Draft*>& all() {
    static std::vector<Draft*> drafts;
    return drafts;
  }
  // That the name means; null for none. It lives as long as the run whose threads ask.
  static Draft* latest(WorkspaceObject& workspace, const std::wstring& name) {
    const std::lock_guard lock(mutex());
    for (Draft* const each : all() | std::views::reverse)
      if (each->meant_ && equalNoCase(each->row_.name, name) &&
          each->workspace_->store().identity() == workspace.store().identity())
        return each;
    return nullptr;
  }
  AsideRow recordOf(const std::wstring& before) const {
    return before.empty() ? row_ : AsideRow{row_.hidden, before, row_.type};
  }
  // Throws where others have made something that this run may not replace.
  bool isTaken() const {
    const bool isThere = !workspace_->datasetsNamed(row_.name).empty();
    if (isThere && (!mayReplace_ || workspace_->store().isView(row_.name)))
      throw Failure{HRESULT_FROM_WIN32(80), L"'" + row_.name + L"' was made by another program meanwhile."};
    return isThere;
  }

  Place place_;
  ComPtr<WorkspaceObject> workspace_;
  AsideRow row_;
  const bool mayReplace_;
  bool isNew_ = false;  // nothing lay there
  std::atomic<bool> isMade_ = false;
  std::shared_ptr<void> meant_;  // the draft, by the name
  std::wstring before_;          // what the draft was called; empty when it was made for the run
  std::vector<std::wstring> claimed_;
  std::optional<ShownName> shown_;
};

// By the name that what lies there has: it may have been said in another way. In a folder by the whole path, so that no
// file is taken for one that is being replaced there.
std::shared_ptr<const void> holdPlace(const Place& place) {
  const ComPtr<WorkspaceObject> own(dynamic_cast<WorkspaceObject*>(place.workspace().get()));
  if (!own || place.name().IsEmpty() || !own->store().canWrite())
    return nullptr;  // who writes there will say why
  store::WorkspaceStore& store = own->store();
  BString lying;
  if (const auto there = query<IDatasetName>(place.existing())) there->get_Name(lying.out());
  const std::wstring name = !store.hasTransactions() ? L"held " + place.identity()
                            : lying.IsEmpty()        ? fullNameOf(store, place.name().view())
                                                     : std::wstring(lying.view());
  Places::waitFor(place.name().str(), [&] { return Places::all().tryToTake(store, name, Places::holding); });
  const auto letGo = [own, name](const void*) {
    Places::all().giveBack(own->store(), name, Places::holding);
  };
  return {own.get(), letGo};
}

ReplacingRun* ReplacingRun::current() { return currentRun; }
void ReplacingRun::setCurrent(ReplacingRun* run) { currentRun = run; }

HRESULT ReplacingRun::setAside(IDataset* old) {
  Replacement replacement;
  RETURN_IF_FAILED(replacement.begin(old));
  add(std::move(replacement));
  return S_OK;
}

Replacement::Replacement() = default;
Replacement::Replacement(Replacement&&) noexcept = default;
Replacement& Replacement::operator=(Replacement&&) noexcept = default;
Replacement::~Replacement() = default;

HRESULT Replacement::begin(IDataset* old, const String& draft) {
  if (!old) return E_POINTER;
  return answer([&] {
    BString name;
    ComPtr<IWorkspace> workspace;
    check(old->get_Name(name.out()));
    check(old->get_Workspace(workspace.out()));
    const ComPtr<WorkspaceObject> own(dynamic_cast<WorkspaceObject*>(workspace.get()));
    if (!own) throw Failure{E_FAIL, L"'" + std::wstring(name.view()) + L"' lies in no workspace."};
    name_ = name.c_str();
    if (own->store().hasTransactions())
      old_ = std::make_unique<InDatabase>(own, *old, name_.str(), draft.str());
    else
      old_ = std::make_unique<InFolder>(own, *old, name_.str());
  });
}

bool Replacement::isDraftOverOld(const Place& place) {
  auto* const own = dynamic_cast<WorkspaceObject*>(place.workspace().get());
  if (!own) return false;
  return own->store().server() ? Draft::isOverOld(*own, fullNameOf(own->store(), place.name().view()))
                               : store::isReplaced(own->store(), place.name().view());
}

bool Replacement::isNamesake(const Place& place) {
  auto* const own = dynamic_cast<WorkspaceObject*>(place.workspace().get());
  const std::wstring name = place.name().str();
  return own && !own->store().hasTransactions() && Places::all().isOfThisThread(own->store(), name) &&
         nameLying(*own, name) != name;
}

void Replacement::awaitFiles(const std::vector<std::string>& files) {
  if (old_ && old_->files()) old_->files()->await(files);
}

void Replacement::beginEmpty(const Place& place) {
  name_ = place.name();
  old_ = std::make_unique<Nothing>(place, true);
}

void Replacement::beginDraft(const Place& place, bool mayReplace) {
  name_ = place.name();
  old_ = std::make_unique<Draft>(place, mayReplace);
}

void Replacement::beginAwaited(const Place& place) {
  name_ = place.name();
  if (!place.isInFolder()) {
    old_ = std::make_unique<Nothing>(place, false);
    return;
  }
  const std::filesystem::path folder = toSystemPath(place.workspacePath().view());
  FileSystemPath file(place.name());
  const String ending = file.GetExtension();
  if (ending.IsEmpty() || ending.CompareNoCase(L"shp") == 0) file.SetExtension(L"dbf");
  HiddenFolder presence(folder);  // without one there are no turns
  const HiddenFolder::Turn turn = AsideFiles::turnFor(folder, toUtf8(file.view()));
  old_ = std::make_unique<Nothing>(place, false);
  presence.remove();
}

HRESULT Replacement::beginAll(IWorkspace* workspace, const String& name) {
  if (!workspace) return E_POINTER;
  name_ = name;
  return answer([&] { old_ = std::make_unique<InTransaction>(*workspace); });
}

// Who has the place may need the file to leave it: nobody waits for him in a transaction.
HRESULT Replacement::beginAllAt(const Place& place) {
  BString there;  // its path may say it in another way
  if (const auto old = query<IDatasetName>(place.existing())) old->get_Name(there.out());
  name_ = there.IsEmpty() ? place.name() : String(there.c_str());
  const auto workspace = place.workspace();
  if (!workspace) return E_POINTER;
  return answer([&] {
    auto* const own = dynamic_cast<WorkspaceObject*>(workspace.get());
    Places::waitFor(name_.str(), [&] {
      if (own && own->store().depth() == 0 && Places::all().isOfOthers(own->store(), name_.str()))
        return false;
      auto all = std::make_unique<InTransaction>(*workspace);
      const bool isTaken = all->tryToClaim(name_.str());
      if (!isTaken && all->workspace()->store().depth() > 1) Places::refuse(name_.str());
      if (isTaken) old_ = std::move(all);
      return isTaken;
    });
  });
}

HRESULT Replacement::claimName() {
  auto* const all = dynamic_cast<InTransaction*>(old_.get());
  return all ? answer([&] { all->claim(name_.str()); }) : E_UNEXPECTED;
}

HRESULT Replacement::keepNew() {
  if (!old_) return S_OK;
  RETURN_IF_FAILED(answer([&] { decide({old_.get()}); }));
  std::exchange(old_, nullptr)->clear();
  return S_OK;
}

// All lie in one geodatabase or folder. The latest first: it may lie in the transaction of an earlier one.
void Replacement::decide(const std::vector<Old*>& together) {
  std::optional<InTransaction> own;
  std::vector<AsideFiles*> files;
  WorkspaceObject* const workspace = together.front()->workspace();
  if (workspace && workspace->store().hasTransactions() && workspace->store().depth() == 0)
    own.emplace(*workspace);
  for (Old* const old : together | std::views::reverse) old->note();
  for (Old* const old : together)
    if (old->files()) files.push_back(old->files());
  AsideFiles::decide(files);
  for (Old* const old : together | std::views::reverse) old->decide();
  if (own) own->decide();
}

HRESULT Replacement::keepAll(std::vector<Replacement>& all, const std::function<void(const String&)>& stays) {
  std::erase_if(all, [](const Replacement& one) { return !one.old_; });
  const auto storeOf = [](const Replacement& one) {
    WorkspaceObject* const workspace = one.old_->workspace();
    return workspace ? workspace->store().identity() : L"";
  };
  std::vector<Replacement> decided;
  const HRESULT kept = answer([&] {
    while (!all.empty()) {
      const std::wstring place = storeOf(all.back());
      const auto isElsewhere = [&](const Replacement& one) { return storeOf(one) != place; };
      const auto first = std::ranges::stable_partition(all, isElsewhere).begin();
      std::vector<Old*> together;
      for (auto one = first; one != all.end(); ++one) together.push_back(one->old_.get());
      decide(together);
      std::move(first, all.end(), std::back_inserter(decided));
      all.erase(first, all.end());
    }
  });
  for (Replacement& one : decided)
    if (!std::exchange(one.old_, nullptr)->clear()) stays(one.name_);
  return kept;
}

HRESULT Replacement::bringBack() {
  const auto old = std::move(old_);
  return old ? answer([&] { old->bringBack(); }) : S_OK;
}

HRESULT Replacement::giveUp() {
  const auto old = std::move(old_);
  return old ? answer([&] { old->giveUp(); }) : S_OK;
}

bool Replacement::isNewAt(const Place& place) const { return old_ && old_->isNewAt(place); }

void Replacement::tableArrived(IUnknown* table) { Nothing::arrived(table); }

std::wstring Replacement::newName(std::wstring_view beginning) {
  constexpr wchar_t kLetters[] = L"0123456789abcdef";
  thread_local std::random_device chance;
  std::wstring name(beginning);
  for (std::size_t i = 0; i < kDigits; ++i) name += kLetters[chance() % 16];
  return name;
}

bool Replacement::isAside(std::wstring_view name) {
  const std::size_t dot = name.rfind(L'.');  // on servers the owner stands in front
  if (dot != std::wstring_view::npos) name.remove_prefix(dot + 1);
  return name.starts_with(kPrefix) && name.size() >= kPrefix.size() + kDigits &&
         name.substr(kPrefix.size(), kDigits).find_first_not_of(L"0123456789abcdef") ==
             std::wstring_view::npos;
}

void Replacement::tableMade(IWorkspace* workspace, std::wstring_view name) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (!own || !own->store().hasTransactions()) return;
  const std::wstring full = fullNameOf(own->store(), name);
  Draft::made(*own, full);
  const bool takesPlace = std::ranges::any_of(asideRows(own->store()), [&](const AsideRow& row) {
    return !row.isDecided && equalNoCase(row.name, full) &&
           (row.type != kNothing || Places::all().isOfThisThread(own->store(), full));
  });
  if (takesPlace) noteMade(*own, full);
}

void Replacement::tableRenamed(IWorkspace* workspace, std::wstring_view before, std::wstring_view name) {
  tableGone(workspace, before);
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (own && own->store().server()) Draft::made(*own, fullNameOf(own->store(), name), std::wstring(before));
}

void Replacement::tableGone(IWorkspace* workspace, std::wstring_view name) {
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (own && own->store().server()) Draft::gone(*own, fullNameOf(own->store(), name));
}

namespace {

// Calls `visit` with the rows of runs that are dead.
template <class Visit>
void visitAbandoned(store::WorkspaceStore& store, Visit visit) {
  for (const AsideRow& row : asideRows(store))
    if (!Places::all().isTaken(store, row.name)) answer([&] { visit(row); });
}

void endAbandonedInDatabase(WorkspaceObject& workspace) {
  store::WorkspaceStore& store = workspace.store();
  if (!store.canWrite() || store.depth() > 0) return;  // it must not be undone with somebody's transaction
  workspace.endAbandonedParts();
  visitAbandoned(store, [&](const AsideRow& row) {
    // Processes that helped it go on writing to what it has made.
    const std::wstring& made = row.isDraft ? row.hidden : row.name;
    const bool isThere = row.isDraft ? store.isNameTaken(made) : !workspace.datasetsNamed(made).empty();
    if (isThere && !store.locks(made).empty()) return;
    endAbandoned(workspace, row);
  });
}

void endAbandonedInFolder(const std::filesystem::path& folder) {
  AsideFiles::endAbandoned(folder, [&](const AsideFiles::Names& names) {
    const auto isFree = [&](const std::string& file) {
      const std::wstring path = fromUtf8((folder / file).string());
      return !file.ends_with(".dbf") || !FileExists(path) || store::TableLock(path).takeAlone();
    };
    return std::ranges::all_of(names.mayCome, isFree);
  });
}

}  // namespace

std::shared_ptr<void> Replacement::helpWith(const Place& place) {
  const ComPtr<WorkspaceObject> own(dynamic_cast<WorkspaceObject*>(place.workspace().get()));
  if (!own || !own->store().hasTransactions()) return nullptr;
  const std::wstring full = fullNameOf(own->store(), place.name().view());
  for (const AsideRow& row : asideRows(own->store()))
    if (row.isDraft && equalNoCase(row.name, full)) return standIn(*own, row.hidden, row.name);
  followMade(*own, full);
  return std::make_shared<ComPtr<WorkspaceObject>>(own);
}

void Replacement::keepAbandoned(const Place& place) {
  auto* const own = dynamic_cast<WorkspaceObject*>(place.workspace().get());
  if (!own || !own->store().hasTransactions()) return;
  const std::wstring full = fullNameOf(own->store(), place.name().view());
  const KeptError quiet;
  visitAbandoned(own->store(), [&](const AsideRow& row) {
    if (!equalNoCase(row.name, full)) return;
    if (row.isDraft) {
      const auto itself = standIn(*own, row.name, row.name);
      return putInPlace(*own, row);
    }
    inTransaction(own, [&] {
      if (!isMade(*own, full)) return;  // others have deleted it, or put theirs there
      deleteOld(*own, row);
      forgetMade(own->store(), row);
    });
  });
}

void Replacement::endAbandoned(IWorkspace* workspace) {
  thread_local bool ending = false;  // what follows opens the workspace again
  auto* const own = dynamic_cast<WorkspaceObject*>(workspace);
  if (ending || !own) return;
  const KeptError quiet;
  const struct Ending {
    Ending() { ending = true; }
    ~Ending() { ending = false; }
  } guard;
  answer([&] {
    if (own->store().hasTransactions()) endAbandonedInDatabase(*own);
  });
  if (own->store().isDatabase()) return;
  try {
    endAbandonedInFolder(toSystemPath(own->store().path()));
  } catch (const unfinished::Unreadable&) {
    throw;         // half of something may lie there
  } catch (...) {  // what cannot come back now waits for the next one
  }
}

}  // namespace qiro
