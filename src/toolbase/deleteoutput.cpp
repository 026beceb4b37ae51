// Making room for an output: names that a geodatabase uses already, and existing outputs deleted.
#include "platform/com/answer.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/replacement.h"
#include "platform/geodatabase/table.h"
#include "platform/os/files.h"
#include "platform/raster/rasterdataset.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/outputrules.h"
#include "src/toolbase/placeofvalue.h"

namespace qiro {
namespace {

// A raster of a catalog gives way when the new one takes its row.
bool goesWithItsRow(IUnknown* dataset) {
  const auto raster = query<IDataset>(query<IRasterDataset>(dataset));
  VARIANT_BOOL can = VARIANT_TRUE;
  return raster && SUCCEEDED(raster->CanDelete(&can)) && !can;
}

// A shapefile or a table file named without its extension gets it, so that it can be found. Text files have theirs.
void addFileExtension(IDataElement& output) {
  BString path;
  output.get_CatalogPath(path.out());
  const wchar_t* const extension = query<IDEFeatureClass>(&output) ? L".shp" : L".dbf";
  const String named(path.c_str());
  if (query<IDETable>(&output) && !named.EndsWithNoCase(extension) && !FileExists(named.view()))
    output.put_CatalogPath(named + extension);
}

// Others use a server's table until the tool has succeeded. Outside of a run nothing waits.
bool staysInUse(const Place& place) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  const auto workspace = ReplacingRun::current() && place ? place.workspace() : nullptr;
  return workspace && SUCCEEDED(workspace->get_Type(&type)) && type == qiroRemoteDatabaseWorkspace;
}
void beginDraft(const Place& place, bool overwrite) {
  Replacement made;
  made.beginDraft(place, overwrite);
  ReplacingRun::current()->add(std::move(made));
}

// What the tool makes where nothing lies goes when it fails. False when another one has been quicker.
bool awaitTable(const Place& place) {
  ReplacingRun* const run = ReplacingRun::current();
  if (!run || !place || !place.workspace()) return true;
  Replacement made;
  made.beginAwaited(place);
  if (place.existing()) return made.keepNew(), false;
  run->add(std::move(made));
  return true;
}

// Of a table or raster in a folder whose files nobody can open.
void removeDamaged(const Place& place) {
  Replacement damaged;
  damaged.beginAt(place);
  if (ReplacingRun* const run = ReplacingRun::current()) return run->add(std::move(damaged));
  check(damaged.keepNew());
}

// While a tool runs, tables and rasters step aside; everything else goes at once.
HRESULT remove(IUnknown* dataset, IGPValue* output, IGPUtilities& utilities) {
  const auto found = query<IDataset>(dataset);
  ReplacingRun* const run = ReplacingRun::current();
  if (run && (query<ITable>(dataset) || query<IRasterDataset>(dataset))) return run->setAside(found.get());
  return found && !query<IWorkspace>(dataset) ? found->Delete() : utilities.Delete(output);
}

}  // namespace

String GPFunctionBase::GetParentFromString(const String& path, bool withoutSeparator) {
  if (path.IsEmpty()) return {};
  GPCatalogPath catalog(path);
  catalog.Replace(L'/', L'\\');
  return catalog.GetPath(!withoutSeparator);
}

HRESULT GPFunctionBase::DoesFileExistInWorkspace(const wchar_t* path, IGPUtilities* utilities,
                                                 IGPMessages* messages, IName** existing) {
  if (!path || !utilities) return E_POINTER;
  BString workspace;
  utilities->get_CurrentWorkspace(workspace.out());
  const Place place = Place::at(path, workspace.c_str(), DataKind::table);
  const auto other = place.namesake();
  if (!other) return S_OK;
  if (existing) RETURN_IF_FAILED(other.copyTo(existing));
  return OutputRules(*utilities, messages, path)
      .tell({Fault::nameTaken, place.name(), Place::of(other.get()).holder().path()});
}

HRESULT GPFunctionBase::DeleteOutput(IDataElement* output, VARIANT_BOOL overwrite, IGPUtilities* utilities,
                                     IGPMessages* messages) {
  if (!output || query<IGPPathlessValue>(output)) return S_OK;
  if (!utilities) return E_POINTER;
  BString path;
  output->get_CatalogPath(path.out());
  const OutputRules rules(*utilities, messages, path.c_str());
  return answer([&]() -> HRESULT {
    const Place place = placeOfElement(*output, *utilities);
    const auto fault = place.refusal(kindOfElement(output), overwrite != VARIANT_FALSE);
    const auto old = place.existing();
    // Whether anything can be made there is found out when it is made.
    const bool isAboutOld = fault && fault->reason != Fault::badName && fault->reason != Fault::noContainer;
    if (isAboutOld) return rules.tell(*fault);
    const bool isInUse = staysInUse(place);
    if (!old && isInUse && query<IDETable>(output))
      return beginDraft(place, overwrite != VARIANT_FALSE), S_OK;
    if (!old) return awaitTable(place) ? S_OK : DeleteOutput(output, overwrite, utilities, messages);
    ComPtr<IUnknown> dataset;
    const bool isDamaged = FAILED(old->Open(dataset.out()));
    if (isDamaged && !(place.isInFolder() && query<IDatasetName>(old)))
      return rules.tell({Fault::otherKind, path.c_str()});
    if (goesWithItsRow(dataset.get())) return S_OK;
    RETURN_IF_FAILED(rules.testOld(dataset.get()));
    if (place.isInFolder()) addFileExtension(*output);
    const HRESULT removed = answer([&] {
      if (isDamaged) return removeDamaged(place), S_OK;
      if (isInUse && query<ITable>(dataset)) return beginDraft(place, overwrite != VARIANT_FALSE), S_OK;
      return remove(dataset.get(), query<IGPValue>(output).get(), *utilities);
    });
    if (FAILED(removed)) return rules.tellThatItStays(removed);
    // The name led to what is gone now.
    if (const auto named = query<IDataElementName>(output)) named->putref_NameObject(nullptr);
    return S_OK;
  });
}

}  // namespace qiro
