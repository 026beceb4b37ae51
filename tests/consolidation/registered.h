// What a server has registered, as it says so itself, and as the process knows it that it runs.
#pragma once

#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/com/propertyset.h"
#include "platform/gp/utilities.h"
#include "platform/server/datastores.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

// Answers for a server and its registry, so that tests can ask about registered folders without
// having one. A Registered item gives a fixed server path, the client path it was constructed with
// and a property set filled from pairs of names and texts. KnownStores decides for the process, by
// holding a workspace's path against one folder that the test has set.
class Registered final : public Object<IDiscoveryDataSpaceItem> {
 public:
  Registered(std::wstring clientPath,
             std::initializer_list<std::pair<const wchar_t*, std::wstring>> information)
      : clientPath_(std::move(clientPath)), information_(create<IPropertySet>(CLSID_PropertySet)) {
    for (const auto& [name, value] : information) information_->SetProperty(name, Variant(value.c_str()));
  }
  HRESULT get_Path(BSTR* path) override { return answerText(L"/fileShares/data", path); }
  HRESULT get_ClientPath(BSTR* path) override { return answerText(clientPath_, path); }
  HRESULT get_Information(IPropertySet** information) override { return information_.copyTo(information); }
  HRESULT get_Kind(qiroDataItemKind* kind) override { return answerValue(qiroDataItemFolder, kind); }

 private:
  const std::wstring clientPath_;
  const ComPtr<IPropertySet> information_;
};

// All that lies in one folder; empty without a server. For CLSID_DataStoreRegistry.
struct KnownStores final : Object<IDataStoreRegistry> {
  // Static, since an object made through its class id gives a test no instance to set this on. The
  // value outlives a test until it is emptied.
  inline static std::wstring folder;
  HRESULT get_IsAvailable(VARIANT_BOOL* available) override { return answerBool(!folder.empty(), available); }
  HRESULT IsRegistered(IName* workspace, VARIANT_BOOL* registered) override {
    BString path;
    query<IWorkspaceName>(workspace)->get_PathName(path.out());
    // Each path starts with an empty text, so the check of folder keeps a process without a server
    // from calling every workspace registered.
    return answerBool(!folder.empty() && path.view().starts_with(folder), registered);
  }
  HRESULT LookUp(IName*, VARIANT_BOOL*, BSTR*, BSTR*) override { return E_NOTIMPL; }
  HRESULT LookUpFolder(const wchar_t*, VARIANT_BOOL*, BSTR*, BSTR*) override { return E_NOTIMPL; }
};

}  // namespace qiro::test
