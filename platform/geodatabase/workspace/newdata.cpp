#include "platform/geodatabase/newdata.h"

#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {

// What the caller wants to make.
struct NewData::Wish {
  const Place& place;
  DataKind kind;
  bool overwrite;
  const std::function<void(IDataset& old)>& mayGo;

  // The data that has to give way; null for none.
  ComPtr<IDataset> askForRoom() const {
    if (auto fault = place.refusal(kind, overwrite)) throw Refused(std::move(*fault));
    const auto old = dataAt(place);
    if (old && mayGo) mayGo(*old);
    return old;
  }
  static ComPtr<IDataset> dataAt(const Place& place) {
    const auto name = place.existing();
    ComPtr<IUnknown> opened;
    if (name) check(name->Open(opened.out()));
    return query<IDataset>(opened);
  }
};

class NewData::Way {
 public:
  explicit Way(const Place& place) : draft(place) {}
  virtual ~Way() = default;
  virtual void keep() = 0;
  Place draft;
};

// The old table and the new one change places in one transaction. A run that is alone takes it over; others
// need the new one before their run has ended, so the old one steps aside until then.
class NewData::InDatabase final : public Way {
 public:
  explicit InDatabase(const Wish& wish)
      : Way(wish.place), workspace_(dynamic_cast<WorkspaceObject*>(wish.place.workspace().get())) {
    if (!workspace_) throw Refused({Fault::noContainer, wish.place.workspacePath()});
    ReplacingRun* const run = ReplacingRun::current();
    check(all_.beginAll(workspace_.get(), wish.place.name()));
    level_ = workspace_->store().depth();
    const auto old = wish.askForRoom();
    const bool isStep = run && !run->isAlone();
    if (old) check(isStep ? old_.begin(old.get()) : old->Delete());
    if (isStep && !old) old_.beginEmpty(draft);
  }
  void keep() override {
    if (workspace_->store().depth() != level_)
      throw Failure{E_UNEXPECTED, L"'" + draft.path().str() +
                                      L"' cannot be kept yet: what was begun after it in '" +
                                      draft.workspacePath().str() + L"' has not ended."};
    ReplacingRun* const run = ReplacingRun::current();
    if (run && run->isAlone()) return run->add(std::move(all_));
    check(all_.keepNew());
    if (run) run->add(std::move(old_));
  }

 private:
  ComPtr<WorkspaceObject> workspace_;
  int level_ = 0;
  Replacement old_, all_;  // in this order: the transaction ends first
};

// The old data steps aside. What stands in its place without `keep` goes.
class NewData::Beside final : public Way {
 public:
  explicit Beside(const Wish& wish) : Way(wish.place) {
    if (const auto old = wish.askForRoom())
      check(old_.begin(old.get()));
    else
      old_.beginEmpty(draft);
  }
  ~Beside() override {
    const KeptError why;
    old_.bringBack();
  }
  void keep() override {
    ReplacingRun* const run = ReplacingRun::current();
    if (run) return run->add(std::move(old_));
    check(old_.keepNew());
  }

 private:
  Replacement old_;
};

NewData::NewData(const Place& place, DataKind kind, bool overwrite,
                 const std::function<void(IDataset& old)>& mayGo) {
  const Wish wish{place, kind, overwrite, mayGo};
  if (place.isInFolder() || place.factory() == CLSID_PldWorkspaceFactory)
    way_ = std::make_unique<Beside>(wish);
  else
    way_ = std::make_unique<InDatabase>(wish);
}
NewData::~NewData() = default;
const Place& NewData::draft() const { return way_->draft; }
void NewData::keep() { way_->keep(); }

}  // namespace qiro
