/*
 * Helpers for tools that stand apart from each other: finding the workspace of a data element,
 * rebuilding a spatial index, temporary files, memory and messages. CreateSpatialIndex is the
 * largest: it reduces a layer to its base feature class, drops the spatial index that is there and
 * adds a new one on the shape field. The functions share no state.
 */
#include "qiro/toolbase/toolservices.h"

#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/messages.h"
#include "platform/gp/result.h"
#include "platform/os/files.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr HRESULT kIndexIsThere = static_cast<HRESULT>(0x80040752);
constexpr double kShareOfMemory = 0.75;
constexpr std::int32_t kErrors[] = {qiroGPMessageTypeError, 102, 200};  // types of messages

// Null when a step fails or the field found is not of geometry type, so callers need only one
// test.
ComPtr<IField> shapeFieldOf(IFeatureClass& features) {
  BString name;
  std::int32_t index = -1;
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  qiroFieldType type = qiroFieldTypeUnknown;
  if (FAILED(features.get_ShapeFieldName(name.out())) || FAILED(features.FindField(name, &index)) ||
      index < 0 || FAILED(features.get_Fields(fields.out())) ||
      FAILED(fields->get_Field(index, field.out())) || FAILED(field->get_Type(&type)))
    return nullptr;
  return type == qiroFieldTypeGeometry ? field : nullptr;
}

// One of unique values is a rule, and stays.
bool isSpatial(IIndex& index) {
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  std::int32_t count = 0;
  qiroFieldType type = qiroFieldTypeUnknown;
  VARIANT_BOOL unique = VARIANT_FALSE;
  return SUCCEEDED(index.get_IsUnique(&unique)) && !unique && SUCCEEDED(index.get_Fields(fields.out())) &&
         fields && SUCCEEDED(fields->get_FieldCount(&count)) && count == 1 &&
         SUCCEEDED(fields->get_Field(0, field.out())) && SUCCEEDED(field->get_Type(&type)) &&
         type == qiroFieldTypeGeometry;
}

HRESULT deleteSpatialIndex(ITable& table) {
  ComPtr<IIndexes> indexes;
  std::int32_t count = 0;
  RETURN_IF_FAILED(table.get_Indexes(indexes.out()));
  // Without a collection the count stays 0 and the loop is skipped, which makes a table without
  // indexes a success.
  if (indexes) indexes->get_IndexCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IIndex> index;
    RETURN_IF_FAILED(indexes->get_Index(i, index.out()));
    // Leaves at once: after a deletion the count and the positions that the loop relies on would
    // no longer hold.
    if (isSpatial(*index)) return table.DeleteIndex(index.get());
  }
  return S_OK;
}

HRESULT addIndex(ITable& table, IField* field) {
  const auto fields = create<IFieldsEdit>(CLSID_Fields);
  const auto index = create<IIndexEdit>(CLSID_Index);
  if (!fields || !index) return E_FAIL;
  RETURN_IF_FAILED(fields->AddField(field));
  RETURN_IF_FAILED(index->putref_Fields(query<IFields>(fields).get()));
  const HRESULT added = table.AddIndex(query<IIndex>(index).get());
  // An index that is there already serves the purpose, so this failure turns into success. The
  // error information is cleared with it, or a later caller could report an error that did not
  // happen.
  if (added != kIndexIsThere) return added;
  SetErrorInfo(0, nullptr);
  return S_OK;
}

// Files know spatial indexes, and so do the workspaces that say it.
bool hasSpatialIndexes(IWorkspace* workspace) {
  // Preset to the file system, so a workspace that cannot tell its type is treated like files.
  auto type = qiroFileSystemWorkspace;
  workspace->get_Type(&type);
  return type == qiroFileSystemWorkspace || query<ISpatialIndexWorkspace>(workspace);
}

}  // namespace

void GetWorkspaceNameFromDataElement(IGPUtilities* utilities, IDataElement* element,
                                     IWorkspaceName** workspace) {
  if (!workspace) return;
  *workspace = nullptr;
  if (!utilities || !element) return;
  ComPtr<IName> name;
  BString path;
  utilities->GetNameForDataElement(element, name.out());
  // The second attempt goes by the path alone, for elements to which the first gave no name.
  if (!name && SUCCEEDED(element->get_CatalogPath(path.out()))) utilities->GetNameForPath(path, name.out());
  // A name that belongs to no dataset leaves the result null.
  if (const auto dataset = query<IDatasetName>(name)) dataset->get_WorkspaceName(workspace);
}

// Opens the workspace that the name leads to. Each failure on the way shows only as a null result,
// since there is no code to return.
void GetWorkspaceFromDataElement(IGPUtilities* utilities, IDataElement* element, IWorkspace** workspace) {
  if (!workspace) return;
  *workspace = nullptr;
  ComPtr<IWorkspaceName> name;
  ComPtr<IUnknown> opened;
  GetWorkspaceNameFromDataElement(utilities, element, name.out());
  if (name && SUCCEEDED(query<IName>(name)->Open(opened.out()))) query<IWorkspace>(opened).copyTo(workspace);
}

// Replaces the spatial index of a feature layer. A value without a feature class, workspace or
// shape field, or in a workspace without such indexes, is left as it is, and the result of the
// decoding is returned.
HRESULT CreateSpatialIndex(IGPUtilities* utilities, IGPValue* value, bool skipWhenEditing) {
  if (!utilities) return E_POINTER;
  ComPtr<IFeatureClass> features;
  ComPtr<IQueryFilter> filter;
  ComPtr<IWorkspace> workspace;
  const HRESULT decoded = utilities->DecodeFeatureLayer(value, features.out(), filter.out());
  if (FAILED(decoded) || !features) return decoded;
  // A layer may show a joined table; an index can only be made on the real table that comes first
  // in it.
  features = query<IFeatureClass>(firstTableOf(features.get()));
  if (const auto dataset = query<IDataset>(features)) dataset->get_Workspace(workspace.out());
  if (!workspace) return decoded;
  VARIANT_BOOL editing = VARIANT_FALSE;
  if (const auto edits = query<IWorkspaceEdit>(workspace)) edits->IsBeingEdited(&editing);
  // S_FALSE tells the caller that the index was left out on purpose; it still passes as success.
  if (skipWhenEditing && editing == VARIANT_TRUE) return S_FALSE;
  const auto shapes = hasSpatialIndexes(workspace.get()) ? shapeFieldOf(*features) : nullptr;
  if (!shapes) return decoded;
  const auto table = query<ITable>(features);
  // The old index goes first, so that the new one is built from the present shapes. If the
  // deletion fails, nothing is added.
  RETURN_IF_FAILED(deleteSpatialIndex(*table));
  return addIndex(*table, shapes.get());
}

HANDLE CreateTempFile(IGPEnvironmentManager* environments) {
  BString folder;
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  if (environments) environments->FindEnvironment(GPEnvConstants::c_scratchWorkspace, setting.out());
  if (setting) GPFunctionBase::UnpackGPValue(setting.get(), value.out());
  if (const auto element = query<IDataElement>(value)) element->get_CatalogPath(folder.out());
  // A scratch workspace may also be a single file, or in memory.
  const std::wstring place = isFolder(folder.view()) ? std::wstring(folder.view()) : temporaryFolder();
  const std::wstring file = GetTempFileNameW(place, L"NEW");
  // An empty name means that no temporary file could be had; the caller gets the invalid handle
  // and has to test for it.
  return file.empty() ? INVALID_HANDLE_VALUE : createFile(file, true);
}

bool QueryMemoryStatus(MEMORYSTATUSEX* status) {
  if (!status) return false;
  *status = {};
  return GlobalMemoryStatusEx(status);
}

// Goes by the memory available at the moment of the call, not by what is installed, so two calls
// may differ. 0 stands for a status that could not be read.
double GetPhysicalMemory() {
  MEMORYSTATUSEX status;
  return QueryMemoryStatus(&status) ? kShareOfMemory * static_cast<double>(status.ullAvailPhys) : 0;
}

// Takes a collection of messages or an object that can hand one out. One error among them is
// enough; with no collection or an empty one the answer is false.
bool IsErrorMessage(IUnknown* messagesOrResult) {
  auto messages = query<IGPMessages>(messagesOrResult);
  if (const auto result = messages ? nullptr : query<IMdProcessMessages>(messagesOrResult))
    result->get_Messages(messages.out());
  std::int32_t count = 0;
  if (messages) messages->get_Count(&count);  // one that cannot be read counts as an error
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IGPMessage> message;
    // Set anew for each message, so that one that cannot be read does not inherit the type of the
    // one before.
    qiroGPMessageType type = qiroGPMessageTypeError;
    if (SUCCEEDED(messages->get_Message(i, message.out())) && message) message->get_Type(&type);
    if (std::ranges::find(kErrors, type) != std::end(kErrors)) return true;
  }
  return false;
}

}  // namespace qiro
