// FixedDataset: the base of datasets that are a part or a view of other data, such as bands and layers:
// nobody copies, deletes or renames them. Whoever allows one of that overrides it.
//
//   class Band final : public Object<IRasterBand, FixedDataset> { … get_Name, get_FullName, get_Type … };
#pragma once

#include "platform/com/valueobject.h"
#include "platform/geodatabase/dataset.h"

namespace qiro {

class FixedDataset : public IDataset {
 public:
  using Interfaces = InterfaceList<IDataset>;

  HRESULT get_BrowseName(BSTR* name) override { return get_Name(name); }
  HRESULT put_BrowseName(const wchar_t*) override { return refuse(); }
  HRESULT get_Subsets(IEnumDataset** subsets) override {
    return enumerate<IEnumDataset, IDataset>({}).copyTo(subsets);
  }
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT Copy(const wchar_t*, IWorkspace*, IDataset** copy) override {
    return copy ? (*copy = nullptr, refuse()) : E_POINTER;
  }
  HRESULT Delete() override { return refuse(); }
  HRESULT Rename(const wchar_t*) override { return refuse(); }

 protected:
  static HRESULT refuse() {
    return reportError(E_NOTIMPL, L"This is a part or a view of other data: change that dataset itself.");
  }
};

}  // namespace qiro
