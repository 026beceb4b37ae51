// Tools and toolboxes as datasets: they have a name and a type, and are changed through interfaces of their
// own. The class that derives from it says the name.
#pragma once

#include "framework/tools/toolnames.h"
#include "platform/com/answer.h"
#include "platform/com/object.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/name.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/bstring.h"

namespace qiro {

// The shared answers of IDataset for things that can be neither copied, deleted nor renamed as
// datasets: the Can questions say no, and the matching calls give E_NOTIMPL. get_Name is left to
// the deriving class, and the browse name and the full name are made from it.
template <qiroDatasetType kType>
class ToolDataset : public IDataset {
 public:
  using Interfaces = InterfaceList<IDataset>;

  HRESULT get_BrowseName(BSTR* name) override { return static_cast<IDataset*>(this)->get_Name(name); }
  HRESULT put_BrowseName(const wchar_t*) override { return E_NOTIMPL; }
  HRESULT get_FullName(IName** name) override {
    return name ? answer([&] { return fullNameOf(static_cast<IDataset*>(this)).copyTo(name); }) : E_POINTER;
  }
  HRESULT get_Type(qiroDatasetType* type) override { return answerValue(kType, type); }
  HRESULT get_Category(BSTR* category) override {
    // ToolDataset<qiroDTToolbox> says "Toolbox"; another type says "Tool".
    return answerText(kType == qiroDTToolbox ? L"Toolbox" : L"Tool", category);
  }
  // Succeeds with null, for what lies in no workspace; ToolboxFile overrides it with its folder.
  HRESULT get_Workspace(IWorkspace** workspace) override {
    return workspace ? (*workspace = nullptr, S_OK) : E_POINTER;
  }
  HRESULT get_Subsets(IEnumDataset** subsets) override { return none(subsets); }
  HRESULT CanCopy(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanDelete(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT CanRename(VARIANT_BOOL* can) override { return answerBool(false, can); }
  HRESULT Copy(const wchar_t*, IWorkspace*, IDataset** copy) override { return none(copy); }
  HRESULT Delete() override { return E_NOTIMPL; }
  HRESULT Rename(const wchar_t*) override { return E_NOTIMPL; }

 private:
  // Sets the result to null before it refuses, so that the caller is not left with an
  // uninitialized pointer.
  template <class T>
  static HRESULT none(T** out) {
    return out ? (*out = nullptr, E_NOTIMPL) : E_POINTER;
  }
};

}  // namespace qiro
