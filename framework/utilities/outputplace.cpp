/*
 * Checks, before a tool does its work, whether a table or feature class can be made at an output's
 * path. The test goes from the outside in: the container has to be there and able to hold data,
 * the extension has to fit, what lies there has to be replaceable, and last the name itself is
 * tried. The first fault ends the test and is the one that the message tells. Outputs that are no
 * tables are done after the container.
 */
#include "framework/utilities/outputplace.h"

#include "framework/utilities/catalog.h"
#include "framework/utilities/faults.h"
#include "framework/utilities/gputilities.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/gpdatatype.h"
#include "platform/text/catalogpath.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Of a dataset; any for files, folders and workspaces.
qiroDatasetType typeOf(IName* name) {
  qiroDatasetType type = qiroDTAny;
  if (const auto dataset = query<IDatasetName>(name)) dataset->get_Type(&type);
  return type;
}

bool canHoldData(IName* container) {
  return container && (typeOf(container) == qiroDTAny || typeOf(container) == qiroDTFeatureDataset);
}

// A table takes the place of another one, never that of a folder or a workspace with all that is in it.
bool mayReplace(IName* existing) {
  // A feature dataset or a folder is refused here: the first has a type that is not listed, the
  // second counts as qiroDTAny.
  const qiroDatasetType type = typeOf(existing);
  return !existing || type == qiroDTTable || type == qiroDTFeatureClass || type == qiroDTRasterCatalog;
}

bool makesFeatures(IGPDataType* type, IGPValue& output) {
  // A fresh value of the parameter's type decides. Only where there is no type, or it makes no
  // table, does the output's own value tell.
  ComPtr<IGPValue> made;
  if (type) type->CreateValue(nullptr, made.out());
  if (!query<IDETable>(made)) made = &output;
  return query<IDEFeatureClass>(made) != nullptr;
}

// The files of a folder's tables have extensions of their own, or none yet.
bool isFileFor(const GPCatalogPath& path, const wchar_t* extension) {
  // "roads.SHP" passes for features, since case does not matter. Inside a database the extension
  // is not looked at.
  return !path.GetDatabase().IsEmpty() || path.GetExtension(false).CompareNoCase(extension) == 0 ||
         Place::at(path, L"", DataKind::file).factory() == CLSID_NULL;
}

String flawOfLetters(IGPUtilities& utilities, const String& path, bool features) {
  const auto found = create<IGPMessages>(CLSID_GPMessages);
  ComPtr<IGPMessage> message;
  BString text;
  if (SUCCEEDED(GPFunctionBase::TestTableName(&utilities, path, features, found.get()))) return {};
  if (SUCCEEDED(found->get_Message(0, message.out())) && message) message->get_Description(text.out());
  return text.c_str();
}

// What the workspace has against the name.
String refusalOf(IDatasetName* dataset) {
  ComPtr<IWorkspaceName> workspace;
  ComPtr<IUnknown> opened;
  ComPtr<IErrorInfo> error;
  BString name, reason;
  if (!dataset || FAILED(dataset->get_WorkspaceName(workspace.out())) || !workspace) return {};
  // A workspace that cannot be opened, or that has no INewTableNames, leaves `names` null and so
  // counts as having no objection.
  query<IName>(workspace)->Open(opened.out());
  const auto names = query<INewTableNames>(opened);
  if (!names || FAILED(dataset->get_Name(name.out())) || SUCCEEDED(names->TestNewName(name))) return {};
  // This has to follow the failed TestNewName directly, as a further COM call may replace the
  // thread's error.
  if (GetErrorInfo(0, error.out()) == S_OK && error) error->GetDescription(reason.out());
  return reason.c_str();
}

}  // namespace

void testOutputPlace(IGPUtilities& utilities, IGPDataType* type, IGPValue& output, const String& label,
                     IGPMessage& message) {
  const KeptError quiet;
  const GPCatalogPath path(textOfValue(&output));
  ComPtr<IName> container, existing, name;
  if (FAILED(utilities.GetContainerName(path, container.out()))) return;
  if (!canHoldData(container.get())) return setError(&message, kDoesNotExist, path.GetPath());
  if (!query<IDETable>(&output)) return;

  const bool features = makesFeatures(type, output);
  if (!isFileFor(path, features ? L"shp" : L"dbf"))
    return setError(&message, features ? kNoShapefile : kNoTableFile, label, path.GetExtension(true));
  utilities.GetNameForPath(path, existing.out());
  // The table of a shapefile is a part of it.
  if (!features && path.GetDatabase().IsEmpty() && typeOf(existing.get()) == qiroDTFeatureClass)
    return setError(&message, kNoTableFile, label, L".shp");
  // A feature class would pass here, so the table of a shapefile has to be turned away before.
  if (!mayReplace(existing.get())) return setError(&message, kMayNotBeReplaced, path);
  utilities.MakeTableName(path, name.out());
  String flaw = flawOfLetters(utilities, path, features);
  // The workspace is opened and asked only when the letters are in order.
  if (flaw.IsEmpty()) flaw = refusalOf(query<IDatasetName>(name).get());
  if (!flaw.IsEmpty()) setError(&message, kUnusableName, label, flaw);
}

}  // namespace qiro
