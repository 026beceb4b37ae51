// The old data gets a name that no list shows, or its files a hidden folder, and comes back from there.
#include "platform/geodatabase/workspace/olddata.h"

#include "platform/geodatabase/name.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/table/tableobject.h"
#include "platform/geodatabase/transaction.h"
#include "platform/os/utf8.h"
#include "platform/text/told.h"

namespace qiro {

// Gives the name as the workspace spells it, or an empty one if nothing lies there. It may differ
// from the one asked for in the case of letters, which is how callers tell a namesake from the
// dataset itself.
std::wstring nameLying(WorkspaceObject& workspace, const std::wstring& name) {
  const auto lying = workspace.datasetsNamed(name);
  return lying.empty() ? std::wstring() : lying.front().name;
}

// The way for stores with transactions. The old data stays in the database under a hidden name,
// and a row kept beside it says which name it had, so that bringBack and clear can work from that
// row.
class Replacement::InDatabase final : public Old {
 public:
  InDatabase(ComPtr<WorkspaceObject> workspace, IDataset& old, const std::wstring& name,
             const std::wstring& draft)
      : workspace_(std::move(workspace)), row_{hiddenNameFor(workspace_->store(), name), name, qiroDTTable} {
    store::WorkspaceStore& store = workspace_->store();
    if (query<ITable>(&old) == nullptr) row_.type = qiroDTRasterDataset;
    // The place is held from here until the destructor. That does not run when a constructor
    // throws, so the catch below gives the place back itself.
    ClaimedPlaces::all().take(store, name);
    own_.emplace(workspace_, name);
    try {
      inTransaction(workspace_.get(), [&] {
        // Asked before the name changes hands and before noteMade is called for it, so that the
        // row tells about the old data and not about the draft.
        row_.isOfRun = isMade(*workspace_, name);
        if (draft.empty())
          check(old.Rename(row_.hidden.c_str()));
        else
          workspace_->takePlace(draft, name, row_.hidden);
        if (!draft.empty()) noteMade(*workspace_, name);
        // Written in the same transaction as the renaming: if either fails, both are undone, and
        // no data is left under a hidden name without a row that leads back to it.
        keepAsideRow(store, row_);
      });
    } catch (...) {
      ClaimedPlaces::all().giveBack(store, name);
      throw;
    }
  }
  ~InDatabase() override { ClaimedPlaces::all().giveBack(workspace_->store(), row_.name); }

  // Takes next to no room: on a full disk the old data may have to wait to be deleted.
  void note() override {
    refuseEnded(workspace_->store(), row_);
    // The decision is set in a copy. row_ stays as it was at the start, and that is what clear and
    // bringBack hand on.
    AsideRow decided = row_;
    decided.isDecided = true;
    keepAsideRow(workspace_->store(), decided);
    forgetMade(workspace_->store(), row_);
  }
  // A failure to delete is answered with false and not thrown, and the error that was told before
  // stays as it is.
  bool clear() override {
    const KeptError quiet;
    return SUCCEEDED(answer([&] { deleteOld(*workspace_, row_); }));
  }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  std::wstring bringBack() override { return comeBack(*workspace_, row_); }

 private:
  ComPtr<WorkspaceObject> workspace_;
  AsideRow row_;
};

// The way for stores without transactions: the files themselves are set aside, decide drops them
// and bringBack returns them.
class Replacement::InFolder final : public Old {
 public:
  InFolder(ComPtr<WorkspaceObject> workspace, const std::wstring& name, qiroDatasetType type)
      : workspace_(std::move(workspace)), name_(name) {
    ClaimedPlaces::all().take(workspace_->store(), name_);
    own_.emplace(workspace_, name_);
    try {
      old_ = workspace_->setAside({name_, type, L""});
      // Rasters have no table to let go of. For them table_ stays null, and bringBack has nobody
      // to tell.
      if (type != qiroDTRasterDataset) table_ = workspace_->letGoOfTable(name_);
      // Looked up after the old data has been set aside, so whatever is still found under the name
      // belongs to somebody else.
      namesake_ = nameLying(*workspace_, name_);
    } catch (...) {
      ClaimedPlaces::all().giveBack(workspace_->store(), name_);
      throw;
    }
  }
  ~InFolder() override { ClaimedPlaces::all().giveBack(workspace_->store(), name_); }

  void decide() override { old_->drop(); }
  WorkspaceObject* workspace() const override { return workspace_.get(); }
  AsideFiles* files() override { return &old_->files(); }
  std::wstring bringBack() override {
    // What lies here now and did not at the start was made since and has to go before the old
    // files return. If namesake_ is "Roads" and the lookup still says "Roads", nothing is deleted;
    // if it says "roads", that one is. Files that others have taken are left alone.
    if (!old_->files().isTakenByOthers() && nameLying(*workspace_, name_) != namesake_)
      if (const auto made = openIn(*workspace_, name_)) check(made->Delete());
    old_->bringBack();
    // Only after the files are back, since whoever holds this table goes on reading them.
    if (table_) workspace_->tableRenamed(table_.get());
    const std::wstring addition = fromUtf8(old_->files().addition());
    std::wstring name = name_;
    // An empty answer means that the old name was free again. Otherwise the addition goes before
    // the last dot: "roads.shp" with "_1" becomes "roads_1.shp". Without a dot rfind gives npos,
    // which min turns into the length, so that it goes to the end.
    return addition.empty() ? L"" : name.insert(std::min(name.rfind(L'.'), name.size()), addition);
  }

 private:
  ComPtr<WorkspaceObject> workspace_;
  std::wstring name_;
  std::wstring namesake_;  // somebody else's, called so in other letters
  std::unique_ptr<store::AsideDataset> old_;
  ComPtr<TableObject> table_;  // somebody has it open and goes on reading the old rows
};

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
    // A store with transactions can rename and note that in one step; without them the files are
    // moved. The draft matters only to the first way.
    if (own->store().hasTransactions()) {
      old_ = std::make_unique<InDatabase>(own, *old, name_.str(), draft.str());
      return;
    }
    qiroDatasetType type = qiroDTTable;
    check(old->get_Type(&type));
    old_ = std::make_unique<InFolder>(own, name_.str(), type);
  });
}

// Throws, where begin answers with an HRESULT. A place without a dataset, or in a workspace of
// another kind, is handed to beginEmpty.
void Replacement::beginAt(const Place& place) {
  const auto old = query<IDatasetName>(place.existing());
  const ComPtr<WorkspaceObject> workspace(dynamic_cast<WorkspaceObject*>(place.workspace().get()));
  if (!old || !workspace) return beginEmpty(place);
  qiroDatasetType type = qiroDTTable;
  check(old->get_Type(&type));
  name_ = told(old, &IDatasetName::get_Name);
  old_ = std::make_unique<InFolder>(workspace, name_.str(), type);
}

// True also if nothing lies there, since the empty name differs from the one asked for. It holds
// only while this thread has the place, and the lookup comes last, after the cheaper questions.
bool Replacement::isNamesake(const Place& place) {
  auto* const own = dynamic_cast<WorkspaceObject*>(place.workspace().get());
  const std::wstring name = place.name().str();
  return own && !own->store().hasTransactions() && ClaimedPlaces::all().isOfThisThread(own->store(), name) &&
         nameLying(*own, name) != name;
}

// Does nothing if no old data was set aside or if it has no files of its own.
void Replacement::awaitFiles(const std::vector<std::string>& files) {
  if (old_ && old_->files()) old_->files()->await(files);
}

}  // namespace qiro
