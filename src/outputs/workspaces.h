// Short questions about workspaces, and what is checked before something new is made in one.
#pragma once

#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/workspace.h"
#include "platform/gp/messages.h"
#include "platform/text/bstring.h"

namespace qiro::outputs {

GUID factoryClassOf(IWorkspace* workspace);
bool isShapefileWorkspace(IWorkspace* workspace);
bool isDirectory(IWorkspace* workspace);

// Opens the workspace of a new dataset.
HRESULT openWorkspaceOf(IDatasetName* name, ComPtr<IWorkspace>& workspace);

// "database.owner.roads" becomes "roads" where the workspace has such names.
String tablePart(IWorkspace* workspace, const String& name);
// What a new table gets called. Only a server's database has owners to put in front of a name, and needs them
// where that is somebody else; elsewhere a dot belongs to the name, and checkName refuses it.
String newTableName(IWorkspace* workspace, const String& name);

enum class NameFlaw { none, invalidCharacter, invalidStart, digitAtStart };
// What keeps a new dataset from having this name. Where the workspace says so the name counts whole,
// otherwise without its extension.
NameFlaw flawOfName(IWorkspace* workspace, const String& name);
// The same, reported as error information; S_OK for a good name.
HRESULT checkName(IWorkspace* workspace, const String& name, IGPErrorService* errors);

// Runs `make`, which asks a workspace for something new. What is thrown on the way becomes a message
// and a failure.
HRESULT guardCreation(IGPErrorService* errors, const auto& make) {
  const auto fail = [&](std::int32_t code, HRESULT hr) {
    if (errors) errors->ReportByCode(qiroGPMessageTypeError, code);
    return hr;
  };
  try {
    return make();
  } catch (const std::bad_alloc&) {
    return fail(426, E_OUTOFMEMORY);
  } catch (...) {
    return fail(90, E_UNEXPECTED);
  }
}

}  // namespace qiro::outputs
