/*
 * Decides whether a tool that administers databases may be packed, by whether the server databases
 * it works on are registered. Other tools pass at once, before any server is asked. For the rest
 * the values of the parameters are looked at if there are any, and otherwise the texts found in
 * the script. Each value or text is turned into a name, and the name into its workspace, which the
 * registry is asked about. The questions have three answers, yes, no and unknown, and unknown does
 * not stand in the way of packing.
 */
#include "qiro/consolidation/packagingcheck.h"

#include <optional>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/gp/registereddatabases.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/consolidation/packagetokens.h"
#include "src/consolidation/scripts/scriptlisting.h"

namespace qiro::GeoprocessingUtil {
namespace {

using namespace consolidation;

constexpr const wchar_t* kToolbox = L"Data Management Tools";
// These are compared with what `get_Name` answers, in upper or lower case alike, and count only in
// the toolbox above. A tool of the same name in another toolbox is not meant.
constexpr const wchar_t* kTools[] = {
    L"CreateDatabaseView",
    L"AnalyzeDatasets",
    L"ChangePrivileges",
    L"Compress",
    L"CreateRole",
    L"CreateDatabaseUser",
    L"CreateEnterpriseGeodatabase",
    L"EnableEnterpriseGeodatabase",
    L"RebuildIndexes",
    L"RegisterWithGeodatabase",
    L"MakeQueryLayer",
    L"AlterVersion",
    L"ChangeVersion",
    L"CreateVersion",
    L"CreateVersionedView",
    L"DeleteVersion",
    L"ReconcileVersion",
    L"ReconcileVersions",
    L"RegisterAsVersioned",
    L"UnregisterAsVersioned",
    L"CreateDatabaseConnection",
    L"CreateSpatialType",
    L"AddIncrementingIDField",
    L"ImportGeodatabaseConfigurationKeywords",
    L"ExportGeodatabaseConfigurationKeywords",
    L"DeleteSchemaGeodatabase",
    L"DiagnoseVersionMetadata",
    L"RepairVersionMetadata",
    L"DiagnoseVersionTables",
    L"RepairVersionTables",
    L"CreateRasterType",
    L"GPConfigureGDBLogFileTables",
};

// A tool that does not tell its name or toolbox counts as none of these, and so may be packed.
bool administersDatabases(IGPTool* tool) {
  ComPtr<IGPToolbox> toolbox;
  BString name, toolboxName;
  if (!tool || FAILED(tool->get_Name(name.out())) || FAILED(tool->get_Toolbox(toolbox.out())) || !toolbox ||
      FAILED(toolbox->get_Name(toolboxName.out())) || toolboxName.CompareNoCase(kToolbox) != 0)
    return false;
  for (const wchar_t* const known : kTools)
    if (name.CompareNoCase(known) == 0) return true;
  return false;
}

// The databases of a server, as one tool after the other is looked at.
class Databases {
 public:
  // No answer when the question failed.
  std::optional<bool> areOffered() const {
    VARIANT_BOOL available = VARIANT_FALSE;
    std::int32_t count = 0;
    const auto databases = query<IRegisteredDatabases>(registry_);
    if (!databases || FAILED(registry_->get_IsAvailable(&available))) return std::nullopt;
    // An unavailable registry is a plain no, like a count of zero, and not a failed question. The
    // caller treats the two differently.
    if (!available) return false;
    if (FAILED(databases->get_Count(&count))) return std::nullopt;
    return count > 0;
  }

  // No answer for what lies in no database on a server.
  std::optional<bool> has(IName* data) const {
    ComPtr<IWorkspaceName> workspace = query<IWorkspaceName>(data);
    const auto dataset = query<IDatasetName>(data);
    auto type = qiroFileSystemWorkspace;
    VARIANT_BOOL registered = VARIANT_FALSE;
    // The name may be that of a workspace itself or of a dataset in one. If this call gives
    // nothing, `workspace` stays null and the test below answers that it is unknown.
    if (!workspace && dataset) dataset->get_WorkspaceName(workspace.out());
    if (!workspace || FAILED(workspace->get_Type(&type)) || type != qiroRemoteDatabaseWorkspace ||
        FAILED(registry_->IsRegistered(query<IName>(workspace).get(), &registered)))
      return std::nullopt;
    return registered != VARIANT_FALSE;
  }

 private:
  // Created once and used for all the values or texts of a check.
  const ComPtr<IDataStoreRegistry> registry_ = create<IDataStoreRegistry>(CLSID_DataStoreRegistry);
};

ComPtr<IName> nameOfValue(IGPUtilities& utilities, IUnknown* element) {
  ComPtr<IGPValue> value;
  ComPtr<IName> name;
  ComPtr<IUnknown> opened;
  GPFunctionBase::UnpackGPValue(element, value.out());
  // A data element gives its name without its data being opened; any other value has to be opened
  // first. What fails leaves the name null.
  if (const auto data = query<IDataElement>(value)) {
    utilities.GetNameForDataElement(data.get(), name.out());
  } else if (value && SUCCEEDED(utilities.OpenDataset(value.get(), opened.out()))) {
    name = told(opened, &IDataset::get_FullName);
  }
  return name;
}
ComPtr<IName> nameOfText(IGPUtilities& utilities, const String& path) {
  ComPtr<IUnknown> opened;
  ComPtr<IName> name;
  if (SUCCEEDED(utilities.OpenDatasetFromPath(path, opened.out())))
    name = told(opened, &IDataset::get_FullName);
  // Data that does not open, or opens without telling a name, can still be judged by its path.
  if (!name) utilities.GetNameForPath(path, name.out());
  return name;
}

// What lies in the package comes along.
bool isOfPackage(const String& path) {
  const String folder = FileSystemPath(path).GetPath();
  return startsWithPlace(folder, kPackageWorkspace) || startsWithPlace(folder, kWorkspace);
}

}  // namespace

bool CanPackagePLDBasedTool(IGPTool* tool, short skipServerCheck, short refuseWhenSkipped,
                            IArray* parameterValues, IArray* scriptFindings, bool& registeredDataFound) {
  // Only the texts of a script can set this later; the way through the parameter values leaves it
  // false.
  registeredDataFound = false;
  if (!administersDatabases(tool)) return true;
  if (skipServerCheck) return !refuseWhenSkipped;
  const KeptError quiet;
  const Databases databases;
  // Goes on only if databases are offered. `!offered` asks whether there is an answer, not what it
  // says: a failed question gives true and the tool may be packed, while a clear no gives false.
  if (const auto offered = databases.areOffered(); !offered.value_or(true) || !offered) return !offered;
  const PackageRun run;
  if (parameterValues) {
    // The first value in an unregistered server database settles it. Values that lie in no such
    // database, or whose question fails, count as fine.
    for (const auto& element : elementsOf<IUnknown>(parameterValues))
      if (!databases.has(nameOfValue(*run.utilities, element.get()).get()).value_or(true)) return false;
    return true;
  }
  if (!query<IGPScriptTool>(tool)) return true;

  bool all = true;
  const HRESULT hr = answer([&] {
    const ListedTexts texts = listTexts(run, scriptFolderOf(tool), scriptFindings, true, nullptr);
    // `outputs` goes by the same index as `paths`, so bit 3 belongs to the fourth path. The path
    // is copied because it is trimmed in place.
    for (int i = 0; i < texts.paths.GetCount(); ++i) {
      String path = texts.paths[i];
      path.Trim();
      if (texts.outputs.Test(i) || path.IsEmpty() || isOfPackage(path)) continue;
      const auto has = databases.has(nameOfText(*run.utilities, path).get());
      // A registered database sets the flag, an unregistered one clears `all`, and no answer
      // changes neither. The loop does not stop at the first no, since a later text may still set
      // the flag.
      registeredDataFound |= has.value_or(false);
      all &= has.value_or(true);
    }
  });
  // If the texts cannot be gone through to the end, the tool may be packed, and
  // `registeredDataFound` keeps what was found up to then.
  return FAILED(hr) || all;
}

}  // namespace qiro::GeoprocessingUtil
