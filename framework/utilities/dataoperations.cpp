// Data as a whole: whether it is there, and deleting, copying and renaming it.
#include <sys/stat.h>

#include "framework/utilities/catalog.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/knownlayers.h"
#include "framework/utilities/namedlayers.h"
#include "framework/utilities/valuebynow.h"
#include "platform/carto/layerrows.h"
#include "platform/com/answer.h"
#include "platform/com/errorinfo.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/geodatabase/changedtables.h"
#include "platform/geodatabase/clientwords.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/gp/gpvalue.h"
#include "platform/gp/layervalues.h"
#include "platform/os/files.h"
#include "platform/raster/analysisutil.h"
#include "platform/text/errortext.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

std::atomic<VARIANT_BOOL> lockBeforeDelete = VARIANT_TRUE;

// Whoever has a geodatabase open would go on storing into nothing: it is refused with their name.
HRESULT lockGeodatabase(IName* name, ComPtr<IUnknown>& workspace) {
  RETURN_IF_FAILED(name->Open(workspace.out()));
  const auto lock = query<ISchemaLock>(workspace);
  return lock ? lock->ChangeSchemaLock(qiroExclusiveSchemaLock) : S_OK;
}

HRESULT removeGeodatabase(IName* name) {
  ComPtr<IUnknown> workspace;
  RETURN_IF_FAILED(lockGeodatabase(name, workspace));
  const std::string path = toSystemPath(catalogPathOf(name).view());
  struct stat before = {}, after = {};
  ::stat(path.c_str(), &before);
  const HRESULT hr = query<IDataset>(workspace)->Delete();
  if (FAILED(hr)) query<ISchemaLock>(workspace)->ChangeSchemaLock(qiroSharedSchemaLock);
  // It was open by a link that led to it, and that went. A new one may have taken its place.
  const bool isStillThere = SUCCEEDED(hr) && ::stat(path.c_str(), &after) == 0 &&
                            before.st_dev == after.st_dev && before.st_ino == after.st_ino;
  return isStillThere ? removeGeodatabase(name) : hr;
}

// A folder goes with the geodatabases in it; all are locked before the first is gone.
HRESULT removeGeodatabasesIn(const String& folder) {
  std::vector<std::pair<ComPtr<IName>, ComPtr<IUnknown>>> found;
  std::error_code error;
  for (std::filesystem::recursive_directory_iterator entry(toSystemPath(folder.view()), error), end;
       !error && entry != end; entry.increment(error)) {
    if (entry->is_symlink(error) || !entry->is_directory(error) ||
        !isGeodatabaseFolder(fromUtf8(entry->path().string())))
      continue;
    const auto name = existingName(fromUtf8(entry->path().string()).c_str());
    if (!query<IWorkspaceName>(name)) continue;
    entry.disable_recursion_pending();
    found.emplace_back(name, nullptr);
    RETURN_IF_FAILED(lockGeodatabase(name.get(), found.back().second));
  }
  for (const auto& [name, workspace] : found) RETURN_IF_FAILED(removeGeodatabase(name.get()));
  return S_OK;
}

// A link goes as a link: what it leads to stays.
HRESULT removeLink(const String& path) {
  const std::size_t end = path.view().find_last_not_of(L"/\\");
  return DeleteFileW(path.view().substr(0, end + 1))
             ? S_OK
             : reportError(lastErrorCode(), L"'" + path.str() + L"' could not be deleted.");
}

HRESULT removeFiles(const String& path) {
  const bool isDatabase = isDatabaseFile(path.view()) && !isFolder(path.view());
  const WholeRemoval removal(path.str());
  if (isFolder(path.view())) RETURN_IF_FAILED(removeGeodatabasesIn(path));
  if (!removeTree(path.view()))
    return reportError(lastErrorCode(), L"'" + path.str() + L"' could not be deleted.");
  removal.done();
  // SQLite would play what waits there into the next database of that name.
  if (isDatabase)
    for (const wchar_t* const ending : formatOf(path.view()).beside) DeleteFileW((path + ending).view());
  return S_OK;
}

// Databases of other programs are files here, and part of their rows may wait beside them.
HRESULT copyPlainFile(const String& from, const String& to) {
  if (!isDatabaseFile(from.view())) return CopyFileW(from.view(), to.view(), true) ? S_OK : lastErrorCode();
  if (FileExists(to.view()))
    return reportError(HRESULT_FROM_WIN32(80), L"'" + to.str() + L"' exists already.");
  return answer([&] { copyFile(from.view(), to.view()); });
}
HRESULT renamePlainFile(const String& from, const String& to) {
  if (isDatabaseFile(from.view()) && !isFolder(from.view()))
    return answer([&] { moveDatabase(from.view(), to.view()); });
  return MoveFileW(from.view(), to.view()) ? S_OK : lastErrorCode();
}

bool isOfRows(IName* name) {
  qiroDatasetType type = qiroDTAny;
  const auto dataset = query<IDatasetName>(name);
  return dataset && SUCCEEDED(dataset->get_Type(&type)) &&
         (type == qiroDTTable || type == qiroDTFeatureClass || type == qiroDTRasterCatalog);
}

HRESULT deleteNamed(IName* name) {
  const bool isOfFiles = query<IFileName>(name) || query<IWorkspaceName>(name);
  if (isOfFiles && isLink(catalogPathOf(name).view())) return removeLink(catalogPathOf(name));
  if (query<IFileName>(name)) return removeFiles(catalogPathOf(name));
  if (query<IWorkspaceName>(name)) return removeGeodatabase(name);
  ComPtr<IUnknown> opened;
  RETURN_IF_FAILED(name->Open(opened.out()));
  const auto dataset = query<IDataset>(opened);
  if (!dataset) return E_FAIL;
  // Somebody else's lock is in the way before anything is gone.
  if (const auto lock = query<ISchemaLock>(dataset); lock && lockBeforeDelete)
    RETURN_IF_FAILED(lock->ChangeSchemaLock(qiroExclusiveSchemaLock));
  return dataset->Delete();
}

// The raster catalog that holds, or is to hold, what the path names; null for other places.
ComPtr<IRasterCatalog> catalogHolding(const String& path) {
  const auto container = existingName(GPCatalogPath(path).GetPath());
  ComPtr<IUnknown> opened;
  if (query<IRasterCatalogName>(container)) container->Open(opened.out());
  return query<IRasterCatalog>(opened);
}

// The row of a raster catalog that the path names; null for other things.
ComPtr<IRow> rowOfCatalog(const String& path) {
  const auto catalog = catalogHolding(path);
  String name = GPCatalogPath(path).GetFile(), second, itemName;
  std::int32_t id = -1;
  ComPtr<IRow> row;
  if (catalog) ParsingRcRdsNames(catalog.get(), name, second, &id, itemName, row.out());
  return row;
}

}  // namespace

HRESULT GPUtilities::get_ExclusiveLockBeforeDelete(VARIANT_BOOL* value) {
  return value ? (*value = lockBeforeDelete, S_OK) : E_POINTER;
}
HRESULT GPUtilities::put_ExclusiveLockBeforeDelete(VARIANT_BOOL value) {
  return lockBeforeDelete = value, S_OK;
}

HRESULT GPUtilities::Exists(IGPValue* value, VARIANT_BOOL* exists) {
  if (!exists) return E_POINTER;
  *exists = VARIANT_FALSE;
  ComPtr<IGPValue> plain;
  ComPtr<IDataElement> element;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  if (!plain) return S_OK;
  String path = textOf(plain.get());
  // A group needs no data of its own.
  if (const auto own = layerObjectOf(plain.get())) {
    if (query<IGroupLayer>(own) || dataOf(own.get())) return *exists = VARIANT_TRUE, S_OK;
    const HRESULT looked = lookForData(own.get());
    if (looked == E_LOCKED_BY_OTHERS) return looked;
    return takeErrorText(), answerBool(looked == S_OK, exists);
  }
  if (!query<IDataElement>(plain) && layerMeantBy(plain.get())) return *exists = VARIANT_TRUE, S_OK;
  if (const auto layer = query<IGPLayer>(plain)) layer->get_DataElement(element.out());
  if (!element) element = query<IDataElement>(told(plain, &IGPTableView::get_DETable));
  if (element) path = textOf(query<IGPValue>(element).get());
  // An element may be of what is to be made.
  const bool isElement = query<IDataElement>(plain) != nullptr;
  return answer([&] { return answerBool(isThere(Place::at(path, currentWorkspace()), isElement), exists); });
}

HRESULT GPUtilities::Delete(IGPValue* value) {
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  if (!plain) return E_POINTER;
  const String path = textOf(plain.get());
  // A layer goes, and its data stays.
  if (const auto own = layerObjectOf(plain.get())) return removeKnownLayer(own.get()), S_OK;
  const Place shown = query<IDataElement>(plain) ? Place() : placeKnownTo(plain.get());
  if (!query<IDataElement>(plain) && removeLayerNamed(path, shown)) return S_OK;
  if (isForeign(plain.get()))
    return reportError(E_ACCESSDENIED, L"'" + path.str() + L"' was written by a client.");
  RETURN_IF_FAILED(ClientWords::refuse(Place::at(path, currentWorkspace())));
  const auto name = existingName(path, currentWorkspace());
  // A layer that is gone may have been called like other data.
  if (name && shown && Place::of(name.get()) != shown) return refuseMissing(shown, path);
  // Who asks for a table to go must not lose a folder, or a geodatabase with all that is in it.
  if (name && query<IDETable>(plain) && !isOfRows(name.get()))
    return reportError(E_INVALIDARG, L"'" + path.str() + L"' is no table or feature class.");
  // The raster may be a file elsewhere, which the catalog only refers to.
  if (const auto row = rowOfCatalog(fullPath(path))) return row->Delete();
  return name ? deleteNamed(name.get()) : refuseMissing(Place::at(path, currentWorkspace()), path);
}

HRESULT GPUtilities::Copy(IGPValue* from, IGPValue* to) {
  ComPtr<IUnknown> source;
  RETURN_IF_FAILED(OpenDataset(from, source.out()));
  const String path = fullPath(textOf(to));
  if (const auto file = query<IFileName>(source)) {
    const String old = catalogPathOf(query<IName>(file).get());
    if (isFolder(old.view())) return answer([&] { copyFolder(old.view(), path.view()); });
    return copyPlainFile(old, path);
  }
  const auto dataset = query<IDataset>(source);
  const Place place = Place::at(path, L"", DataKind::file);
  const auto container = place.workspaceName();
  ComPtr<IUnknown> workspace;
  ComPtr<IDataset> copy;
  if (!dataset || !container) return E_INVALIDARG;
  RETURN_IF_FAILED(container->Open(workspace.out()));
  const String name = catalogHolding(path) ? place.container() + L"/" + place.name() : place.name();
  return dataset->Copy(name, query<IWorkspace>(workspace).get(), copy.out());
}

HRESULT GPUtilities::Rename(IGPValue* from, IGPValue* to) {
  ComPtr<IUnknown> source;
  if (rowOfCatalog(fullPath(textOf(from))))
    return reportError(E_ACCESSDENIED, L"A raster of a catalog is called as its row says.");
  RETURN_IF_FAILED(OpenDataset(from, source.out()));
  if (const auto dataset = query<IDataset>(source))
    return dataset->Rename(FileSystemPath(textOf(to)).GetFile());
  return renamePlainFile(fullPath(textOf(from)), fullPath(textOf(to)));
}

HRESULT GPUtilities::SaveLayerFile(ILayer* layer, const wchar_t* path) { return saveLayerFile(layer, path); }
HRESULT GPUtilities::OpenLayerFile(const wchar_t* path, ILayer** layer) {
  if (!layer) return E_POINTER;
  ComPtr<ILayer> opened;
  RETURN_IF_FAILED(openedLayerFile(fullPath(path), opened));
  return opened.copyTo(layer);
}

}  // namespace qiro
