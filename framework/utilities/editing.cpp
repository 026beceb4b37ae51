// Operations in edit sessions that somebody else opened. An operation may be closed through another
// utilities object than the one that opened it: the workspace itself knows whether one is open.
#include "framework/utilities/gputilities.h"
#include "platform/geodatabase/workspace.h"

namespace qiro {

// S_FALSE: an operation is open already, and the tool's edits join it.
HRESULT GPUtilities::OpenToolEditOperation(IWorkspaceEdit* workspace, VARIANT_BOOL) {
  if (!workspace) return E_POINTER;
  VARIANT_BOOL inside = VARIANT_FALSE;
  RETURN_IF_FAILED(workspace->IsInEditOperation(&inside));
  return inside ? S_FALSE : workspace->StartEditOperation();
}
HRESULT GPUtilities::AbortToolEditOperation(IWorkspaceEdit* workspace) {
  return workspace ? workspace->AbortEditOperation() : E_POINTER;
}
HRESULT GPUtilities::StopToolEditOperation(IWorkspaceEdit* workspace, const wchar_t*) {
  return workspace ? workspace->StopEditOperation() : E_POINTER;
}

HRESULT GPUtilities::StartEditOperation(IWorkspace* workspace) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  VARIANT_BOOL editing = VARIANT_FALSE;
  if (!edit || FAILED(edit->IsBeingEdited(&editing)) || !editing) return S_FALSE;
  return OpenToolEditOperation(edit.get(), VARIANT_FALSE);
}
HRESULT GPUtilities::StopEditOperation(IWorkspace* workspace, VARIANT_BOOL abort) {
  const auto edit = query<IWorkspaceEdit>(workspace);
  VARIANT_BOOL inside = VARIANT_FALSE;
  if (!edit || FAILED(edit->IsInEditOperation(&inside)) || !inside) return S_FALSE;
  return abort ? edit->AbortEditOperation() : edit->StopEditOperation();
}

}  // namespace qiro
