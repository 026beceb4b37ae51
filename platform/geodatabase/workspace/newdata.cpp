#include "platform/geodatabase/newdata.h"

#include <chrono>
#include <optional>
#include <thread>
#include <vector>

#include "platform/com/shownnames.h"
#include "platform/geodatabase/madetables.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/store/sharedtables.h"
#include "platform/geodatabase/workspace/changes.h"
#include "platform/geodatabase/workspace/workspaceobject.h"
#include "platform/geometry/systemfile.h"
#include "platform/os/asidefiles.h"
#include "platform/os/draftfiles.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"

namespace qiro {
namespace {

std::wstring wordsOf(const Fault& why) {
  if (!why.words.IsEmpty()) return why.words.str();
  const std::wstring subject = L"'" + why.subject.str() + L"'";
  switch (why.reason) {
    case Fault::noContainer:
      return subject + L" is no folder or geodatabase that could hold the data.";
    case Fault::otherKind:
      return subject + L" is data of another kind, which stays.";
    case Fault::badName:
      return subject + L" cannot be a name there.";
    default:
      return subject + L" exists already.";
  }
}

}  // namespace

Refused::Refused(Fault why) : Failure{E_ACCESSDENIED, wordsOf(why)}, fault(std::move(why)) {}

// What the caller wants to make.
struct NewData::Wish {
  const Place& place;
  DataKind kind;
  bool overwrite;
  std::function<void(IDataset& old)> mayGo;

  void askForPlace() const {
    if (auto fault = place.refusal(kind, overwrite)) throw Refused(std::move(*fault));
  }
  // The data that has to give way; null for none, and for damaged files.
  ComPtr<IDataset> askForRoom() const {
    askForPlace();
    const auto old = dataAt(place);
    if (old && mayGo) mayGo(*old);
    return old;
  }
  // Another process may be putting new data there at this moment.
  static ComPtr<IDataset> dataAt(const Place& place) {
    constexpr int kAttempts = 10;
    for (int attempt = 1;; ++attempt) {
      const auto name = place.existing();
      ComPtr<IUnknown> opened;
      if (!name) return nullptr;
      const HRESULT hr = name->Open(opened.out());
      if (SUCCEEDED(hr)) return query<IDataset>(opened);
      if (attempt == kAttempts && place.isInFolder()) return nullptr;
      if (attempt == kAttempts) throw hr;
      std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
  }
};

class NewData::Way {
 public:
  explicit Way(const Place& place) : draft(place) {}
  virtual ~Way() = default;
  virtual void keep() = 0;
  Place draft;
};

// The old table and the new one change places in one transaction, which the run ends. What a thread begins in
// the same geodatabase meanwhile is written within it.
class NewData::InDatabase final : public Way {
 public:
  explicit InDatabase(const Wish& wish)
      : Way(wish.place),
        place_(wish.place),
        wish_{place_, wish.kind, wish.overwrite, {}},
        workspace_(dynamic_cast<WorkspaceObject*>(wish.place.workspace().get())) {
    if (!workspace_) wish.place.lookedUp();  // throws where it is there, and cannot be opened
    if (!workspace_) throw Refused({Fault::noContainer, wish.place.workspacePath()});
    // Whoever uses the old table of a server would wait as long as the work lasts: it is touched last, and
    // not even looked at in the transaction before.
    const bool isOnServer = workspace_->store().server() != nullptr;
    if (isOnServer) beginBeside();
    if (isOnServer && wish.askForRoom())
      dynamic_cast<store::SharedTables&>(workspace_->store())
          .testReplacing(place_.name().view(), draft.name().view());
    check(isOnServer ? all_.beginAll(workspace_.get(), place_.name()) : all_.beginAllAt(place_));
    level_ = workspace_->store().depth();
    if (const auto old = isOnServer ? nullptr : wish.askForRoom()) check(old->Delete());
    for (InDatabase* const other : unfinished())
      if (other->workspace_ == workspace_) isWithOthers_ = other->isWithOthers_ = true;
    unfinished().push_back(this);
  }
  ~InDatabase() override {
    std::erase(unfinished(), this);
    ReplacingRun* const run = ReplacingRun::current();
    if (run && !isKept_ && (isWithOthers_ || undoesChanges()))
      run->refuse(L"'" + place_.path().str() + L"' was not finished, and what was begun with it in '" +
                  place_.workspacePath().str() + L"' cannot be kept without it.");
  }
  void keep() override {
    ReplacingRun* const run = ReplacingRun::current();
    if (!run && workspace_->store().depth() != level_)
      throw Failure{E_UNEXPECTED, L"'" + draft.path().str() +
                                      L"' cannot be kept yet: what was begun after it in '" +
                                      draft.workspacePath().str() + L"' has not ended."};
    if (workspace_->store().server()) takePlace();
    if (run)
      run->add(std::move(all_));
    else
      check(all_.keepNew());
    isKept_ = true;
  }

 private:
  static std::vector<InDatabase*>& unfinished() {  // of this thread
    thread_local std::vector<InDatabase*> all;
    return all;
  }
  // Of rows that its run has edited beside it: they belong to its transaction, also where their session has ended.
  bool undoesChanges() const {
    const auto changes = workspace_->openChanges();
    return changes && changes->areBeside(*workspace_, place_.name().view());
  }
  void beginBeside() {
    const std::wstring name = place_.name().str();
    const std::wstring next = name.substr(0, name.rfind(L'.') + 1) + Replacement::newName(L"draft_");
    draft = place_.called(next.c_str());
    shown_.emplace(next.substr(next.rfind(L'.') + 1), name.substr(name.rfind(L'.') + 1));
  }
  // Where the connection is lost, nothing seems to lie in a place: the server is asked itself.
  ComPtr<IDataset> finishedDraft() {
    for (const store::DatasetInfo& made : workspace_->datasetsNamed(draft.name().view()))
      return workspace_->openDataset(made);
    throw Failure{E_FAIL, L"Nothing was made for '" + place_.path().str() + L"'."};
  }
  void takePlace() {
    const String next = draft.name();
    check(all_.claimName());
    const auto old = wish_.askForRoom();  // others may have made something there meanwhile
    BString name;
    if (old) {
      check(old->get_Name(name.out()));
      MadeTables::replacing(*workspace_, name.c_str());
      workspace_->takePlace(next.str(), std::wstring(name.view()), L"");
    } else {
      check(finishedDraft()->Rename(place_.name()));
    }
    Replacement::tableMade(workspace_.get(), place_.name().view());
  }

  Place place_;
  Wish wish_;
  ComPtr<WorkspaceObject> workspace_;
  int level_ = 0;
  bool isWithOthers_ = false, isKept_ = false;
  std::optional<ShownName> shown_;  // the draft, in messages
  Replacement all_;
};

// The new files are written in a hidden folder, and the old ones step aside when they are whole.
class NewData::InFolder final : public Way {
 public:
  explicit InFolder(const Wish& wish)
      : Way(wish.place),
        place_(wish.place),
        kind_(wish.kind),
        overwrite_(wish.overwrite),
        files_(toSystemPath(wish.place.workspacePath().view())) {
    {
      // Half of what another process is putting there would count as data of another kind.
      const HiddenFolder::Turn turn(toSystemPath(place_.workspacePath().view()));
      endAbandoned();
      wish.askForRoom();
    }
    FileSystemPath path(fromUtf8(files_.place().string()).c_str());
    path.AppendFile(place_.name());
    draft = Place::at(path, L"", kind_);
    shown_.emplace(draft.workspacePath().str(), place_.workspacePath().str());
  }
  // Others may have made something there meanwhile.
  void keep() override {
    const HiddenFolder::Turn turn =
        AsideFiles::turnFor(toSystemPath(place_.workspacePath().view()), mainFile());
    endAbandoned();
    Wish{place_, kind_, overwrite_, {}}.askForPlace();
    const bool isFree = !place_.existing();
    Replacement replaced;
    replaced.beginAt(place_);
    try {
      const auto shapes = std::filesystem::path(mainFile()).replace_extension(".shp");
      replaced.awaitFiles(newFiles());
      shareSystemFile(toSystemPath(place_.workspacePath().view()) / shapes, files_.place() / shapes);
      // Who else reads the system has been asked: most others bring their own.
      const std::string system = std::filesystem::path(mainFile()).replace_extension(".prj");
      files_.keep(mainFile(), isFree ? std::vector{system} : newFiles());
      Replacement::tableMade(place_.workspace().get(), place_.name().view());
    } catch (...) {
      const KeptError why;
      replaced.giveUp();
      throw;
    }
    if (ReplacingRun* const run = ReplacingRun::current()) return run->add(std::move(replaced));
    check(replaced.keepNew());
  }

 private:
  // What a dead run has left there comes back first: later it would stand beside the new data.
  void endAbandoned() const { Replacement::endAbandoned(place_.workspace().get(), Tidying::ofAll); }
  std::vector<std::string> newFiles() const {
    std::vector<std::string> files = {mainFile()};
    for (const auto& entry : std::filesystem::directory_iterator(files_.place()))
      if (const std::string name = entry.path().filename(); name != files.front()) files.push_back(name);
    return files;
  }
  std::string mainFile() const {
    FileSystemPath table(draft.path());
    table.SetExtension(L"dbf");
    const String file = FileExists(table.view()) ? table : FileSystemPath(draft.path());
    return toUtf8(FileSystemPath(file).GetFile().view());
  }

  Place place_;
  DataKind kind_;
  bool overwrite_;
  DraftFiles files_;
  std::optional<ShownName> shown_;  // the hidden folder, in messages
};

NewData::NewData(const Place& place, DataKind kind, bool overwrite,
                 const std::function<void(IDataset& old)>& mayGo) {
  const Wish wish{place, kind, overwrite, mayGo};
  if (place.isInFolder())
    way_ = std::make_unique<InFolder>(wish);
  else
    way_ = std::make_unique<InDatabase>(wish);
}
NewData::~NewData() = default;
const Place& NewData::draft() const { return way_->draft; }
void NewData::keep() { way_->keep(); }

}  // namespace qiro
