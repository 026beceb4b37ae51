/*
 * Answers questions about a workspace through its COM interfaces and decides what a new table may
 * be called in it. newTableName picks the spelling by the kind of workspace: unchanged for files,
 * with a foreign owner in front for a remote database, and through nameInFile otherwise. checkName
 * asks flawOfName, which takes the verdict of flawOfNewName and withdraws it for a table that is
 * already there, and turns what is left into an error code. Nothing is kept between calls.
 */
#include "src/outputs/workspaces.h"

#include "platform/base/characters.h"
#include "platform/com/classid.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/connection.h"
#include "platform/geodatabase/nameinfile.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/replacement.h"

namespace qiro::outputs {
namespace {

enum : std::int32_t { kInvalidCharacter = 354, kInvalidStart = 361 };

// An empty set forbids nothing, so it is answered before the search.
bool containsAny(const String& text, const BString& characters) {
  return !characters.IsEmpty() && text.FindOneOf(characters.view()) >= 0;
}

}  // namespace

GUID factoryClassOf(IWorkspace* workspace) {
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IUID> classId;
  if (workspace && SUCCEEDED(workspace->get_WorkspaceFactory(factory.out())) && factory) {
    factory->get_ClassID(classId.out());
  }
  return guidOf(classId.get());
}

bool isShapefileWorkspace(IWorkspace* workspace) {
  return factoryClassOf(workspace) == CLSID_ShapefileWorkspaceFactory;
}

// A null workspace or a failed call counts as no directory, which sends tablePart on to the SQL
// syntax.
bool isDirectory(IWorkspace* workspace) {
  VARIANT_BOOL directory = VARIANT_FALSE;
  return workspace && SUCCEEDED(workspace->IsDirectory(&directory)) && directory;
}

// `workspace` is assigned only after Open has succeeded, so an earlier failure leaves it as it
// was. A name that opens as something else than a workspace gives E_FAIL.
HRESULT openWorkspaceOf(IDatasetName* name, ComPtr<IWorkspace>& workspace) {
  ComPtr<IWorkspaceName> workspaceName;
  if (!name) return E_POINTER;
  RETURN_IF_FAILED(name->get_WorkspaceName(workspaceName.out()));
  const auto full = query<IName>(workspaceName);
  ComPtr<IUnknown> opened;
  if (!full) return E_FAIL;
  RETURN_IF_FAILED(full->Open(opened.out()));
  workspace = query<IWorkspace>(opened);
  return workspace ? S_OK : E_FAIL;
}

String tablePart(IWorkspace* workspace, const String& name) {
  if (isDirectory(workspace)) return FileSystemPath(name).GetBaseName();
  BString database, owner, table;
  const auto syntax = query<ISQLSyntax>(workspace);
  const bool parsed =
      syntax && SUCCEEDED(syntax->ParseTableName(name, database.out(), owner.out(), table.out()));
  // Without a syntax, or when parsing finds no table, the whole name serves as the table.
  return parsed && !table.IsEmpty() ? String(table.c_str()) : name;
}

// The table alone where it will be the user's own; else its owner stays in front.
static String ofOwner(IWorkspace* workspace, const String& name) {
  BString database, owner, table, own, full;
  const auto syntax = query<ISQLSyntax>(workspace);
  const auto connection = query<IDatabaseConnectionInfo>(workspace);
  if (!syntax || !connection ||
      FAILED(syntax->ParseTableName(name, database.out(), owner.out(), table.out())))
    return name;
  connection->get_ConnectedUser(own.out());
  if (table.IsEmpty()) return name;
  // With "ann" connected, "db.ANN.roads" becomes "roads", while "db.bob.roads" is qualified again
  // with bob in front.
  if (owner.IsEmpty() || equalNoCase(owner.view(), own.view())) return table.c_str();
  return SUCCEEDED(syntax->QualifyTableName(database, owner, table, full.out())) ? String(full.c_str())
                                                                                 : name;
}

String newTableName(IWorkspace* workspace, const String& name) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  if (!workspace || FAILED(workspace->get_Type(&type)) || type == qiroFileSystemWorkspace) return name;
  if (type == qiroRemoteDatabaseWorkspace) return ofOwner(workspace, name);
  return nameInFile(workspace, name);
}

static NameFlaw flawOfNewName(IWorkspace* workspace, const String& name) {
  const auto syntax = query<ISQLSyntax>(workspace);
  if (!syntax) return NameFlaw::none;
  ComPtr<IWorkspaceFactory> factory;
  workspace->get_WorkspaceFactory(factory.out());
  const bool whole = query<IWholeNameFactory>(factory) || !isDirectory(workspace);
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  workspace->get_Type(&type);
  // Only the part that the user may choose is tested: the dots of a qualifier do not count in a
  // remote database, nor does the extension in a directory, where "roads.shp" is tested as
  // "roads".
  const String tested = type == qiroRemoteDatabaseWorkspace ? tablePart(workspace, name)
                        : whole                             ? name
                                                            : GPCatalogPath(name).GetBaseName();
  BString invalid, invalidAtStart;
  syntax->GetInvalidCharacters(invalid.out());
  syntax->GetInvalidStartingCharacters(invalidAtStart.out());
  const String start = tested.Left(1);
  // The first flaw found is the one reported, so a bad character anywhere goes before a bad start.
  // An empty name has an empty start and passes the tests of the start.
  if (containsAny(tested, invalid)) return NameFlaw::invalidCharacter;
  if (containsAny(start, invalidAtStart)) return NameFlaw::invalidStart;
  // Digits are refused here even if the workspace does not list them: "2020roads" passes among
  // shapefiles only.
  if (!isShapefileWorkspace(workspace) && start.FindOneOf(L"0123456789") >= 0) return NameFlaw::digitAtStart;
  return NameFlaw::none;
}

// A table keeps its name when it is overwritten, whoever has chosen that.
NameFlaw flawOfName(IWorkspace* workspace, const String& name) {
  const NameFlaw flaw = flawOfNewName(workspace, name);
  // The place is looked up only for a flawed name outside a directory.
  if (flaw == NameFlaw::none || isDirectory(workspace)) return flaw;
  const Place place = Place::of(workspace).called(name);
  return place.existing() || Replacement::isDraftOverOld(place) ? NameFlaw::none : flaw;
}

HRESULT checkName(IWorkspace* workspace, const String& name, IGPErrorService* errors) {
  const NameFlaw flaw = flawOfName(workspace, name);
  if (flaw == NameFlaw::none) return S_OK;
  SetErrorInfo(0, nullptr);  // what earlier calls have left is not about the name
  // A digit at the start shares its code with the other invalid starts.
  const std::int32_t code = flaw == NameFlaw::invalidCharacter ? kInvalidCharacter : kInvalidStart;
  if (errors) errors->ReportByCode(qiroGPMessageTypeError, code);
  return E_FAIL;
}

}  // namespace qiro::outputs
