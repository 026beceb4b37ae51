// What a tool needs around its data: the workspace that data lies in, a fresh spatial index, a file and
// memory to work with, and whether its messages tell of an error.
#pragma once

#include "platform/gp/environment.h"
#include "platform/gp/utilities.h"
#include "platform/os/handle.h"
#include "platform/os/process.h"

namespace qiro {

struct IWorkspaceName;

// Null when the element names no data in a workspace.
void GetWorkspaceNameFromDataElement(IGPUtilities* utilities, IDataElement* element, IWorkspaceName** name);
void GetWorkspaceFromDataElement(IGPUtilities* utilities, IDataElement* element, IWorkspace** workspace);

// Makes the spatial index of a feature class anew, where its workspace has such indexes. S_FALSE, and nothing
// done, while somebody edits and `skipWhenEditing` is set.
HRESULT CreateSpatialIndex(IGPUtilities* utilities, IGPValue* value, bool skipWhenEditing);

// A file in the scratch workspace where that is a folder, else among the temporary ones, that goes when its
// handle is closed or the process ends. INVALID_HANDLE_VALUE when there can be none.
HANDLE CreateTempFile(IGPEnvironmentManager* environments);

// The bytes that a tool may plan to use: three quarters of what is free. 0 when that cannot be told.
double GetPhysicalMemory();
bool QueryMemoryStatus(MEMORYSTATUSEX* status);

// Of a list of messages, or of a result that has one.
bool IsErrorMessage(IUnknown* messagesOrResult);

}  // namespace qiro
