// A folder or database as a server says that it has registered it.
#pragma once

#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/com/propertyset.h"
#include "platform/server/datastores.h"
#include "tests/support/geodatabase.h"

namespace qiro::test {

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

}  // namespace qiro::test
