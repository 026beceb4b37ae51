// What the factories of all kinds of workspaces answer alike: who they are, and connections that are no more
// than a path.
#pragma once

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/object.h"
#include "platform/com/valueobject.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/variantvalue.h"

namespace qiro {

// Derived factories supply OpenFromFile, where Open ends up once it has taken the path from the
// connection.
class FactoryBase : public IWorkspaceFactory, public IClassID {
 public:
  using Interfaces = InterfaceList<IWorkspaceFactory, IClassID>;
  // The pointer to the program id is kept, not its text, so it must outlive the factory, as a
  // literal does. The description is copied.
  FactoryBase(REFCLSID classId, const wchar_t* progId, const wchar_t* description)
      : classId_(classId), progId_(progId), description_(description) {}

  HRESULT get_ClassID(IUID** classId) override { return makeUid(classId_).copyTo(classId); }
  HRESULT GetClassID(CLSID* classId) override { return answerValue(classId_, classId); }
  HRESULT GetProgID(BSTR* progId) override { return answerText(progId_, progId); }
  HRESULT get_WorkspaceDescription(VARIANT_BOOL plural, BSTR* text) override {
    // The plural is made by adding an "s", so "Folder" would become "Folders"; a description must
    // be worded to allow that.
    return answer([&] { return answerText(description_ + std::wstring(plural ? L"s" : L""), text); });
  }

  HRESULT Open(IPropertySet* connection, std::int32_t window, IWorkspace** workspace) override {
    if (!connection || !workspace) return E_POINTER;
    *workspace = nullptr;
    // OpenFromFile gets the text held by this variant, which lives until the call returns.
    Variant path;
    RETURN_IF_FAILED(connection->GetProperty(L"DATABASE", path.out()));
    return OpenFromFile(path.text(), window, workspace);
  }
  // Puts the path under the property that Open reads. The file itself is not opened, nor is its
  // existence checked.
  HRESULT ReadConnectionPropertiesFromFile(const wchar_t* path, IPropertySet** connection) override {
    const auto set = create<IPropertySet>(CLSID_PropertySet);
    if (!set) return E_FAIL;
    RETURN_IF_FAILED(set->SetProperty(L"DATABASE", Variant(path)));
    return set.copyTo(connection);
  }

 protected:
  CLSID classId_;
  const wchar_t* progId_;
  std::wstring description_;
};

}  // namespace qiro
