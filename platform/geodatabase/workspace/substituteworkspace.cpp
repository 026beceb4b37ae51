// The workspace that names are checked for when no workspace is known. It has the general rules and
// holds nothing.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

class NoStore final : public store::WorkspaceStore {
 public:
  std::wstring path() const override { return {}; }
  qiroWorkspaceType type() const override { return qiroLocalDatabaseWorkspace; }
  CLSID factory() const override { return CLSID_InMemoryWorkspaceFactory; }
  bool canWrite() const override { return false; }
  std::vector<store::DatasetInfo> datasets() override { return {}; }
  std::shared_ptr<store::TableStore> openTable(std::wstring_view name) override {
    throw Failure{STG_E_FILENOTFOUND, L"There is no table '" + std::wstring(name) + L"'."};
  }
};

const ClassRegistration registration(
    CLSID_SubstituteWorkspace, L"qiro.SubstituteWorkspace", [](REFIID id, void** out) -> HRESULT {
      return answer(
          [&] { return make<WorkspaceObject>(std::make_shared<NoStore>())->QueryInterface(id, out); });
    });

}  // namespace
}  // namespace qiro
