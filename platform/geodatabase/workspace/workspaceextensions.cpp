// Extensions of a workspace, and what it keeps for them.
#include "platform/com/array.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace/fullname.h"
#include "platform/geodatabase/workspace/keptproperties.h"
#include "platform/geodatabase/workspace/workspaceobject.h"

namespace qiro {
namespace {

// Gives the extension back only once it has accepted the workspace. One that could not be created,
// or that refuses, becomes null, so callers have a single case to test.
ComPtr<IWorkspaceExtension> attached(ComPtr<IWorkspaceExtension> extension, IWorkspace* workspace) {
  return extension && SUCCEEDED(extension->putref_Workspace(workspace)) ? extension : nullptr;
}

// The list is built anew on each call and stored nowhere. An index therefore holds only as long as
// the same extensions are installed and accept the workspace; one that refuses leaves no gap.
std::vector<ComPtr<IWorkspaceExtension>> installedExtensions(IWorkspace* workspace) {
  std::vector<ComPtr<IWorkspaceExtension>> result;
  CategoryMgr category(CATID_WorkspaceExtensions);
  ComPtr<IWorkspaceExtension> extension;
  while (category.CreateNext(IWorkspaceExtension::iid, extension.outVoid())) {
    if (auto ready = attached(extension, workspace)) result.push_back(std::move(ready));
  }
  return result;
}

}  // namespace

HRESULT WorkspaceObject::get_ExtensionCount(std::int32_t* count) {
  return answer([&] { return answerValue(installedExtensions(this).size(), count); });
}
HRESULT WorkspaceObject::get_Extension(std::int32_t index, IUnknown** extension) {
  if (!extension) return E_POINTER;
  *extension = nullptr;
  return answer([&]() -> HRESULT {
    const auto all = installedExtensions(this);
    // With two extensions, 0 and 1 are valid and 2 is E_INVALIDARG. The sign is tested before the
    // cast, which would turn -1 into a huge number.
    if (index < 0 || static_cast<std::size_t>(index) >= all.size()) return E_INVALIDARG;
    return all[static_cast<std::size_t>(index)].copyTo(extension);
  });
}
HRESULT WorkspaceObject::FindExtension(IUID* classId, IUnknown** extension) {
  if (!classId || !extension) return E_POINTER;
  *extension = nullptr;
  // Created straight from its class id, without a look at the category.
  return answer(
      [&] { return attached(create<IWorkspaceExtension>(guidOf(classId)), this).copyTo(extension); });
}

HRESULT WorkspaceObject::GetNames(const wchar_t* kind, const wchar_t* table, IStringArray** names) {
  if (!kind || !names) return E_POINTER;
  *names = nullptr;
  return answer([&] {
    const auto result = create<IStringArray>(CLSID_StrArray);
    if (!result) throw E_FAIL;
    for (const store::KeptObject& object : store_->keptObjects(kind)) {
      // Without a table all names of the kind are listed. A given one is first completed by
      // fullNameOf, as the kept objects are compared with the full name.
      if (!table || equalNoCase(object.table, fullNameOf(*store_, table)))
        check(result->Add(object.name.c_str()));
    }
    return result.copyTo(names);
  });
}

HRESULT WorkspaceObject::GetProperties(const wchar_t* kind, const wchar_t* name, IPropertySet** properties,
                                       BSTR* table) {
  if (!kind || !name || !properties) return E_POINTER;
  *properties = nullptr;
  return answer([&] {
    for (const store::KeptObject& object : store_->keptObjects(kind)) {
      // The first match ends the search, so of several objects with one name the earliest in the
      // store's order is given.
      if (!equalNoCase(object.name, name)) continue;
      if (table) check(answerText(object.table, table));
      return propertiesFrom(object.bytes).copyTo(properties);
    }
    throw Failure{STG_E_FILENOTFOUND, L"'" + store_->path() + L"' keeps no '" + name + L"'."};
  });
}

HRESULT WorkspaceObject::PutProperties(const wchar_t* kind, const wchar_t* name, const wchar_t* table,
                                       IPropertySet* properties) {
  if (!kind || !name) return E_POINTER;
  return answer([&] {
    // Null is allowed for the table and for the properties: the object is then kept with an empty
    // text or with no bytes.
    store_->keepObject(kind, {name, table ? table : L"", properties ? bytesOf(properties) : std::string()});
  });
}

}  // namespace qiro
