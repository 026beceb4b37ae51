// Edit sessions of tools: whether a class needs one, joining or starting it, and ending it.
#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/workspace.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// The answer of a yes/no question; `otherwise` when the object does not know it or fails.
template <class Asked, class Holder>
bool answerOf(const ComPtr<Holder>& object, HRESULT (Asked::*question)(VARIANT_BOOL*), bool otherwise) {
  VARIANT_BOOL answer = VARIANT_FALSE;
  const auto asked = query<Asked>(object);
  return asked && SUCCEEDED((asked.get()->*question)(&answer)) ? answer != VARIANT_FALSE : otherwise;
}

// Some datasets of a local database can only be written in a session, whatever their class says.
bool localDatabaseAsks(const ComPtr<ITable>& table, const ComPtr<IWorkspace>& workspace) {
  const auto question = query<ILocalDatabaseEditQuestion>(workspace);
  const auto classObject = query<IObjectClass>(table);
  const auto dataset = query<IDataset>(table);
  qiroWorkspaceType kind = qiroFileSystemWorkspace;
  if (!question || !classObject || !dataset || FAILED(workspace->get_Type(&kind))) return false;
  if (kind != qiroLocalDatabaseWorkspace) return false;
  qiroDatasetType type = qiroDTAny;
  std::int32_t id = -1;
  VARIANT_BOOL needs = VARIANT_FALSE;
  dataset->get_Type(&type);
  classObject->get_ObjectClassID(&id);
  return SUCCEEDED(question->NeedsEditSession(type, id, &needs)) && needs;
}

bool requiresSession(const ComPtr<ITable>& table, const ComPtr<IWorkspace>& workspace) {
  return answerOf(table, &IVersionedObject::get_IsRegisteredAsVersioned, false) ||
         !answerOf(table, &IClassInformation::get_CanBypassEditSession, true) ||
         answerOf(table, &IClassEditRequirement::get_RequiresEditSession, false) ||
         localDatabaseAsks(table, workspace);
}

HRESULT startEditing(const ComPtr<IWorkspace>& workspace, IWorkspaceEdit& edit, std::int32_t mode,
                     bool& started) {
  started = true;
  const auto multiuser = query<IMultiuserEdit>(workspace);
  if (!multiuser) return edit.StartEditing(VARIANT_TRUE);
  VARIANT_BOOL supported = VARIANT_FALSE;
  if (FAILED(multiuser->SupportsMode(mode, &supported)) || !supported) {
    started = false;
    return S_OK;
  }
  return multiuser->StartMultiuserEditing(mode);
}

}  // namespace

HRESULT GPFunctionBase::GetLeftMostWS(IDataset* dataset, IWorkspace** workspace) {
  if (!workspace) return E_POINTER;
  *workspace = nullptr;
  const auto table = firstTableOf(dataset);
  const auto found = table ? query<IDataset>(table) : ComPtr<IDataset>(dataset);
  return found ? found->get_Workspace(workspace) : E_POINTER;
}

bool GPFunctionBase::HasPrivateEditSession(IDataset* dataset) {
  ComPtr<IWorkspace> workspace;
  ComPtr<IWorkspaceProperty> property;
  if (!dataset || FAILED(GetLeftMostWS(dataset, workspace.out()))) return false;
  const auto properties = query<IWorkspaceProperties>(workspace);
  if (!properties ||
      FAILED(properties->get_Property(qiroWorkspacePropertyGroupWorkspace,
                                      qiroWorkspacePropPrivateEditSession, property.out())) ||
      !property) {
    return false;
  }
  VARIANT_BOOL supported = VARIANT_FALSE;
  Variant value;
  return SUCCEEDED(property->get_IsSupported(&supported)) && supported &&
         SUCCEEDED(property->get_PropertyValue(value.out())) && value.vt == VT_BOOL && value.boolVal;
}

bool GPFunctionBase::CheckEditSession(IClass* classObject) {
  ComPtr<IWorkspace> workspace;
  GetLeftMostWS(query<IDataset>(classObject).get(), workspace.out());
  return answerOf(workspace, &IWorkspaceEdit::IsBeingEdited, false);
}

HRESULT GPFunctionBase::SetupEditSession(IClass* classObject, bool force) {
  discardEdits();
  const ComPtr<ITable> table = firstTableOf(classObject);
  const auto dataset = query<IDataset>(table);
  ComPtr<IWorkspace> workspace;
  if (dataset) GetLeftMostWS(dataset.get(), workspace.out());
  const auto edit = query<IWorkspaceEdit>(workspace);
  VARIANT_BOOL editing = VARIANT_FALSE;
  // Tables in folders cannot undo anything: whoever insists on a session learns that there is none.
  if (!edit || FAILED(edit->IsBeingEdited(&editing))) return force ? S_FALSE : S_OK;

  if (editing) {
    const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
    if (!utilities) return E_FAIL;
    const VARIANT_BOOL isPrivate = HasPrivateEditSession(dataset.get()) ? VARIANT_TRUE : VARIANT_FALSE;
    const HRESULT opened = utilities->OpenToolEditOperation(edit.get(), isPrivate);
    RETURN_IF_FAILED(opened);
    editWorkspace_ = edit;
    operationOpen_ = opened == S_OK;
    return S_OK;
  }
  if (!force && !requiresSession(table, workspace)) return S_OK;

  const bool versioned = answerOf(table, &IVersionedObject::get_IsRegisteredAsVersioned, false);
  bool started = false;
  RETURN_IF_FAILED(startEditing(workspace, *edit, versioned ? 0 : 1, started));
  if (!started) return force ? S_FALSE : S_OK;
  if (const HRESULT hr = edit->StartEditOperation(); FAILED(hr)) {
    edit->StopEditing(VARIANT_FALSE);
    return hr;
  }
  editWorkspace_ = edit;
  sessionStarted_ = operationOpen_ = true;
  return S_OK;
}

HRESULT GPFunctionBase::CleanupEditSession(IGPFunction* function, bool abort) {
  // Behind this question the edits are final.
  const bool mayCancel = !abort && editWorkspace_;
  if (const HRESULT asked = mayCancel ? answer([] { RunningTracker::goOn(); }) : S_OK; FAILED(asked))
    return CleanupEditSession(function, true), asked;
  const auto edit = std::exchange(editWorkspace_, nullptr);
  const bool started = std::exchange(sessionStarted_, false);
  const bool open = std::exchange(operationOpen_, false);
  if (!edit) return S_OK;
  // What cannot end yet, as an output of the run was begun in it, is discarded when the tool goes.
  const auto stop = [&](HRESULT stopped) {
    if (FAILED(stopped)) editWorkspace_ = edit, sessionStarted_ = started, operationOpen_ = true;
    return stopped;
  };
  if (started) {
    const HRESULT ended = abort ? edit->AbortEditOperation() : edit->StopEditOperation();
    // An operation that could not be kept must not be saved half.
    const HRESULT stopped = stop(edit->StopEditing(abort || FAILED(ended) ? VARIANT_FALSE : VARIANT_TRUE));
    return !abort && FAILED(ended) ? ended : stopped;
  }
  if (!open) return S_OK;
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  if (!utilities) return E_FAIL;
  if (abort) return stop(utilities->AbortToolEditOperation(edit.get()));
  BString name;
  if (function) function->get_DisplayName(name.out());
  return stop(utilities->StopToolEditOperation(edit.get(), name.IsEmpty() ? L"Geoprocessing" : name.c_str()));
}

void GPFunctionBase::discardEdits() {
  const KeptError why;
  const auto edit = std::exchange(editWorkspace_, nullptr);
  const bool started = std::exchange(sessionStarted_, false);
  if (std::exchange(operationOpen_, false) && edit) edit->AbortEditOperation();
  if (started && edit) edit->StopEditing(VARIANT_FALSE);
}

bool GPFunctionBase::CanEdit(IDatasetEditInfo* info) {
  if (!info) return false;
  const bool can = answerOf(ComPtr<IDatasetEditInfo>(info), &IDatasetEdit::CanEdit, false);
  const auto dataset = query<IDataset>(info);
  ComPtr<IWorkspace> workspace;
  qiroWorkspaceType type = static_cast<qiroWorkspaceType>(0);
  if (dataset) dataset->get_Workspace(workspace.out());
  if (workspace) workspace->get_Type(&type);
  qiroDatasetType kind = qiroDTAny;
  if (dataset) dataset->get_Type(&kind);
  return can || type == qiroRemoteDatabaseWorkspace || kind == qiroDTRasterCatalog;
}

}  // namespace qiro
