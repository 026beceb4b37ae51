// Nothing lies in the place yet, and it is the run's all the same.
#include "platform/geodatabase/workspace/olddata.h"

#include "platform/geodatabase/place.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/files.h"
#include "platform/os/hiddenfolder.h"
#include "platform/text/filesystempath.h"

namespace qiro {

// Nothing lies there. The place is the run's all the same, and what it makes there goes when it fails or
// dies.
class Replacement::Nothing final : public Old {
 public:
  Nothing(const Place& place, bool isMade)
      : place_(place), workspace_(dynamic_cast<WorkspaceObject*>(place.workspace().get())), isMade_(isMade) {
    if (!workspace_) return;
    store::WorkspaceStore& store = workspace_->store();
    if (store.hasTransactions()) {
      row_ = {newName(kAsidePrefix), fullNameOf(store, place.name().str())};
      ClaimedPlaces::all().take(store, row_.name);
      hasRow_ = keepRow();
    } else if (store.canWrite()) {
      files_ = workspace_->awaitNew(place.name().str());
      namesake_ = nameLying(*workspace_, place.name().str());
    }
    all().push_back(this);
  }
  ~Nothing() override {
    std::erase(all(), this);
    if (!row_.name.empty()) ClaimedPlaces::all().giveBack(workspace_->store(), row_.name);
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
  std::wstring bringBack() override {
    if (hasRow_) return comeBack(*workspace_, row_);
    const bool isOfOthers =
        files_ && (files_->files().isTakenByOthers() ||
                   (!namesake_.empty() && nameLying(*workspace_, place_.name().str()) == namesake_));
    const HRESULT gone = isMade_ && !isOfOthers ? removeMade() : S_OK;
    // What cannot be opened goes by its files.
    if (!files_) check(gone);
    if (files_) files_->bringBack();
    return {};
  }
  void giveUp() override {
    const KeptError quiet;
    answer([&] { note(); });
    // What earlier data has left is no part of what others have put there meanwhile.
    if (files_ && !files_->files().isTakenByOthers())
      files_->bringBack();
    else
      decide();
  }
  bool isNewAt(const Place& place) const override { return place == place_; }
  static void arrived(IUnknown* table) {
    for (Nothing* const awaited : all())
      if (!awaited->isMade_) awaited->isMade_ = awaited->place_ == Place::of(table);
  }

 private:
  HRESULT removeMade() const {
    const KeptError why;
    return answer([&] {
      if (place_.existing()) check(query<IDataset>(place_.open())->Delete());
    });
  }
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

void Replacement::beginEmpty(const Place& place) {
  name_ = place.name();
  old_ = std::make_unique<Nothing>(place, true);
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

void Replacement::tableArrived(IUnknown* table) { Nothing::arrived(table); }

}  // namespace qiro
