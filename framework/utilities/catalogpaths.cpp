// Paths as callers give them, and the names of what lies there or will lie there. A relative path is looked
// for in the workspace of the calling thread first.
#include "framework/utilities/catalog.h"
#include "framework/utilities/gputilities.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/dataelement.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Turns the paths that callers hand in into full paths and name objects, with one workspace text
// per thread as the state they share. put_CurrentWorkspace sets that text, and later calls on the
// same thread resolve against it: existingName for what is there already, Place::at for what is to
// be made. So the workspace has to be set before a relative path is used, and on the same thread:
// another thread does not see it and starts with an empty text.
thread_local String workspaceOfThread;

}  // namespace

String currentWorkspace() { return workspaceOfThread; }
String GPUtilities::fullPath(const wchar_t* path) const { return fullCatalogPath(path, workspaceOfThread); }
HRESULT GPUtilities::put_CurrentWorkspace(const wchar_t* path) { return workspaceOfThread = path, S_OK; }
HRESULT GPUtilities::get_CurrentWorkspace(BSTR* path) { return answerText(workspaceOfThread.view(), path); }

HRESULT GPUtilities::GetNameForPath(const wchar_t* path, IName** name) {
  if (!name) return E_POINTER;
  const auto found = existingName(path, workspaceOfThread);
  *name = nullptr;
  if (!found) return S_FALSE;
  // Asked only of what was found; a refusal leaves the caller with the null name set above.
  RETURN_IF_FAILED(ClientWords::refuse(Place::of(found.get())));
  return found.copyTo(name);
}
HRESULT GPUtilities::GetNameForDataElement(IDataElement* element, IName** name) {
  if (!element || !name) return E_POINTER;
  *name = nullptr;
  // The name that the element carries itself goes before its path. The answer of get_NameObject is
  // not looked at: a name that is still null sends the call on to the path.
  if (const auto holder = query<IDataElementName>(element)) holder->get_NameObject(name);
  if (*name) return S_OK;
  BString path;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  return GetNameForPath(path, name);
}
HRESULT GPUtilities::GetContainerName(const wchar_t* path, IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  const FileSystemPath parent = FileSystemPath(fullPath(path)).GetPath();
  // The parent comes from the full form, so no workspace is needed for the lookup.
  const auto found = parent.IsEmpty() ? nullptr : existingName(parent);
  return found ? found.copyTo(name) : S_FALSE;
}
// The five Make calls differ in the class they ask newName for; none of them looks with
// existingName whether something is there.
HRESULT GPUtilities::MakeFeatureClassName(const wchar_t* path, IName** name) {
  return Place::at(path, workspaceOfThread).newName(CLSID_FeatureClassName).copyTo(name);
}
HRESULT GPUtilities::MakeTableName(const wchar_t* path, IName** name) {
  return Place::at(path, workspaceOfThread).newName(CLSID_TableName).copyTo(name);
}
HRESULT GPUtilities::MakeDatasetName(const wchar_t* path, IName** name) {
  return Place::at(path, workspaceOfThread).newName(CLSID_OtherDatasetName).copyTo(name);
}
HRESULT GPUtilities::MakeRasterDatasetName(const wchar_t* path, IName** name) {
  return Place::at(path, workspaceOfThread).newName(CLSID_RasterDatasetName).copyTo(name);
}
HRESULT GPUtilities::MakeRasterCatalogName(const wchar_t* path, IName** name) {
  return Place::at(path, workspaceOfThread).newName(CLSID_RasterCatalogName).copyTo(name);
}
HRESULT GPUtilities::GetObjectForPath(const wchar_t* path, IUnknown** object) {
  if (!object) return E_POINTER;
  ComPtr<IName> name;
  *object = nullptr;
  RETURN_IF_FAILED(GetContainerName(path, name.out()));
  // A container that was not found is S_FALSE, which passes the line above as no failure. So the
  // caller gets S_OK with a null object.
  return name ? name->Open(object) : S_OK;
}

HRESULT GPUtilities::QualifyOutputDataElement(IGPValue* value, IGPEnvironmentManager* environments) {
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  const auto element = query<IDataElement>(plain);
  if (!element) return S_FALSE;
  BString path;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  if (path.IsEmpty()) return S_FALSE;
  // The tool's own environment goes first; the thread's workspace steps in without environments,
  // or where theirs is empty.
  const String workspace = environments ? GPFunctionBase::GetCurrentWorkspace(environments) : String();
  return element->put_CatalogPath(outputCatalogPath(
      path.c_str(), workspaceFor(element.get(), workspace.IsEmpty() ? workspaceOfThread : workspace)));
}
HRESULT GPUtilities::QualifyPath(const wchar_t* path, BSTR* qualified) {
  return answerText(fullPath(path).view(), qualified);
}

}  // namespace qiro
