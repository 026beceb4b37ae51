// Values for paths and texts, and what is done with the data that they name.
#include "framework/utilities/catalog.h"
#include "framework/utilities/elements.h"
#include "framework/utilities/gputilities.h"
#include "framework/utilities/knownlayers.h"
#include "framework/utilities/meantvalue.h"
#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/workspacefactories.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layervalues.h"
#include "platform/os/files.h"
#include "platform/text/catalogpath.h"
#include "platform/text/texttools.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

thread_local String workspaceOfThread;
std::atomic<VARIANT_BOOL> lockBeforeDelete = VARIANT_TRUE;
std::atomic<VARIANT_BOOL> dataByReference = VARIANT_FALSE;

String safeName(const String& text) {
  String name;
  for (const wchar_t c : text.view()) name += std::iswalnum(static_cast<wint_t>(c)) ? c : L'_';
  return name;
}

// Whoever has a geodatabase open would go on storing into nothing: it is refused with their name.
HRESULT lockGeodatabase(IName* name, ComPtr<IUnknown>& workspace) {
  RETURN_IF_FAILED(name->Open(workspace.out()));
  const auto lock = query<ISchemaLock>(workspace);
  return lock ? lock->ChangeSchemaLock(qiroExclusiveSchemaLock) : S_OK;
}

HRESULT removeGeodatabase(IName* name) {
  ComPtr<IUnknown> workspace;
  RETURN_IF_FAILED(lockGeodatabase(name, workspace));
  const HRESULT hr = query<IDataset>(workspace)->Delete();
  if (FAILED(hr)) query<ISchemaLock>(workspace)->ChangeSchemaLock(qiroSharedSchemaLock);
  return hr;
}

// A folder goes with the geodatabases in it; all are locked before the first is gone.
HRESULT removeGeodatabasesIn(const String& folder) {
  std::vector<std::pair<ComPtr<IName>, ComPtr<IUnknown>>> found;
  std::error_code error;
  for (std::filesystem::recursive_directory_iterator entry(toSystemPath(folder.view()), error), end;
       !error && entry != end; entry.increment(error)) {
    if (!entry->is_directory(error) || entry->path().extension() != ".gdb") continue;
    const auto name = existingName(fromUtf8(entry->path().string()).c_str());
    if (!query<IWorkspaceName>(name)) continue;
    entry.disable_recursion_pending();
    found.emplace_back(name, nullptr);
    RETURN_IF_FAILED(lockGeodatabase(name.get(), found.back().second));
  }
  for (const auto& [name, workspace] : found) RETURN_IF_FAILED(removeGeodatabase(name.get()));
  return S_OK;
}

HRESULT removeFiles(const String& path) {
  if (isFolder(path.view())) RETURN_IF_FAILED(removeGeodatabasesIn(path));
  return removeTree(path.view())
             ? S_OK
             : reportError(lastErrorCode(), L"'" + path.str() + L"' could not be deleted.");
}

bool isOfRows(IName* name) {
  qiroDatasetType type = qiroDTAny;
  const auto dataset = query<IDatasetName>(name);
  return dataset && SUCCEEDED(dataset->get_Type(&type)) &&
         (type == qiroDTTable || type == qiroDTFeatureClass);
}

HRESULT deleteNamed(IName* name) {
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

}  // namespace

String currentWorkspace() { return workspaceOfThread; }
String textOfValue(IGPValue* value) {
  BString text;
  if (value) value->GetAsText(text.out());
  return text.c_str();
}
bool isFilled(IGPValue* value) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  return value && SUCCEEDED(value->IsEmpty(&empty)) && !empty;
}

String GPUtilities::fullPath(const wchar_t* path) const { return fullCatalogPath(path, workspaceOfThread); }
HRESULT GPUtilities::put_CurrentWorkspace(const wchar_t* path) { return workspaceOfThread = path, S_OK; }
HRESULT GPUtilities::get_CurrentWorkspace(BSTR* path) { return answerText(workspaceOfThread.view(), path); }
HRESULT GPUtilities::get_ExclusiveLockBeforeDelete(VARIANT_BOOL* value) {
  return value ? (*value = lockBeforeDelete, S_OK) : E_POINTER;
}
HRESULT GPUtilities::put_ExclusiveLockBeforeDelete(VARIANT_BOOL value) {
  return lockBeforeDelete = value, S_OK;
}
HRESULT GPUtilities::get_DataByReference(VARIANT_BOOL* value) {
  return value ? (*value = dataByReference, S_OK) : E_POINTER;
}
HRESULT GPUtilities::put_DataByReference(VARIANT_BOOL value) { return dataByReference = value, S_OK; }

HRESULT GPUtilities::GetNameForPath(const wchar_t* path, IName** name) {
  if (!name) return E_POINTER;
  const auto found = existingName(fullPath(path));
  *name = nullptr;
  return found ? found.copyTo(name) : S_FALSE;
}
HRESULT GPUtilities::GetNameForDataElement(IDataElement* element, IName** name) {
  if (!element || !name) return E_POINTER;
  *name = nullptr;
  if (const auto holder = query<IDataElementName>(element)) holder->get_NameObject(name);
  if (*name) return S_OK;
  BString path;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  return GetNameForPath(path, name);
}
HRESULT GPUtilities::GetContainerName(const wchar_t* path, IName** name) {
  if (!name) return E_POINTER;
  *name = nullptr;
  const FileSystemPath parent = FileSystemPath(fullPath(path)).GetPath();
  const auto found = parent.IsEmpty() ? nullptr : existingName(parent);
  return found ? found.copyTo(name) : S_FALSE;
}
HRESULT GPUtilities::MakeFeatureClassName(const wchar_t* path, IName** name) {
  return newDatasetName(fullPath(path), CLSID_FeatureClassName).copyTo(name);
}
HRESULT GPUtilities::MakeTableName(const wchar_t* path, IName** name) {
  return newDatasetName(fullPath(path), CLSID_TableName).copyTo(name);
}
HRESULT GPUtilities::MakeDatasetName(const wchar_t* path, IName** name) {
  return newDatasetName(fullPath(path), CLSID_OtherDatasetName).copyTo(name);
}
HRESULT GPUtilities::MakeRasterDatasetName(const wchar_t* path, IName** name) {
  return newDatasetName(fullPath(path), CLSID_RasterDatasetName).copyTo(name);
}
HRESULT GPUtilities::MakeRasterCatalogName(const wchar_t* path, IName** name) {
  return newDatasetName(fullPath(path), CLSID_RasterCatalogName).copyTo(name);
}
HRESULT GPUtilities::GetObjectForPath(const wchar_t* path, IUnknown** object) {
  if (!object) return E_POINTER;
  ComPtr<IName> name;
  *object = nullptr;
  RETURN_IF_FAILED(GetContainerName(path, name.out()));
  return name ? name->Open(object) : S_OK;
}

HRESULT GPUtilities::FindLayer(const wchar_t* name, ILayer** layer, IGPValue** value) {
  if (layer) *layer = nullptr;
  if (value) *value = nullptr;
  const auto found = knownLayer(name);
  if (!found) return S_OK;
  if (layer) RETURN_IF_FAILED(found.copyTo(layer));
  return value ? valueOfLayer(query<IUnknown>(found).get()).copyTo(value) : S_OK;
}
HRESULT GPUtilities::FindTableView(const wchar_t* name, IUnknown** table, IGPValue** value) {
  if (table) *table = nullptr;
  if (value) *value = nullptr;
  auto found = query<IUnknown>(knownTable(name));
  if (!found) found = query<IUnknown>(knownLayer(name));
  if (!found) return S_OK;
  if (table) RETURN_IF_FAILED(found.copyTo(table));
  return value ? valueOfLayer(found.get()).copyTo(value) : S_OK;
}
HRESULT GPUtilities::FindMapLayer(const wchar_t* name, ILayer** layer) {
  return knownLayer(name).copyTo(layer);
}
HRESULT GPUtilities::FindMapTable(const wchar_t* name, IStandaloneTable** table) {
  return knownTable(name).copyTo(table);
}
HRESULT GPUtilities::AddLayer(ILayer* layer) { return layer ? (addKnownLayer(layer), S_OK) : E_POINTER; }
HRESULT GPUtilities::AddTable(IStandaloneTable* table) {
  return table ? (addKnownTable(table), S_OK) : E_POINTER;
}
HRESULT GPUtilities::RemoveLayer(const wchar_t* name) { return removeKnownLayer(name) ? S_OK : S_FALSE; }
HRESULT GPUtilities::MakeValueOfLayer(IUnknown* object, IGPValue** value) {
  if (!object || !value) return E_POINTER;
  const bool ofMap = query<ILayer>(object) || query<IStandaloneTable>(object);
  return (ofMap ? valueOfLayer(object) : nullptr).copyTo(value);
}
HRESULT GPUtilities::SaveLayerFile(ILayer* layer, const wchar_t* path) { return saveLayerFile(layer, path); }
HRESULT GPUtilities::OpenLayerFile(const wchar_t* path, ILayer** layer) {
  return openLayerFile(fullPath(path), layer);
}

HRESULT GPUtilities::MakeValueForType(const wchar_t* given, IGPDataType* type, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  const String text = textOfPiece(given);
  if (text.IsEmpty()) return type ? type->CreateValue(nullptr, value) : S_FALSE;

  VARIANT_BOOL namesData = VARIANT_TRUE;
  if (type) RETURN_IF_FAILED(IsDatasetType(type, &namesData));
  if (namesData && !query<IGPMultiValueType>(type)) {
    ComPtr<IGPValue> known;
    RETURN_IF_FAILED(FindTableView(text, nullptr, known.out()));
    if (!known) known = query<IGPValue>(elementOfName(existingName(fullPath(text)).get()));
    if (known && acceptsValue(type, known.get())) return known.copyTo(value);
  }
  const auto any = type ? ComPtr<IGPDataType>(type) : dataTypeByName(L"GPString");
  return any ? any->CreateValue(text, value) : E_FAIL;
}

HRESULT GPUtilities::MakeDataElement(const wchar_t* path, IGPDataType* type, IDataElement** element) {
  if (!element) return E_POINTER;
  *element = nullptr;
  const String full = fullPath(path);
  const auto name = existingName(full);
  if (!name) return E_FAIL;
  const auto found = elementOfName(name.get());
  if (found && acceptsValue(type, query<IGPValue>(found).get())) return found.copyTo(element);
  // A table in a text file is a file too, when that is what the caller asks for.
  ComPtr<IGPValue> value;
  if (!type || !FileExists(full.view())) return E_FAIL;
  RETURN_IF_FAILED(type->CreateValue(full, value.out()));
  const auto file = query<IDEFile>(value) ? query<IDataElement>(value) : nullptr;
  return file ? file.copyTo(element) : E_FAIL;
}
HRESULT GPUtilities::MakeDataElementFromName(IName* name, IDataElement** element) {
  return elementOfName(name).copyTo(element);
}
HRESULT GPUtilities::MakeValueFromName(IName* name, IGPValue** value) {
  return query<IGPValue>(elementOfName(name)).copyTo(value);
}

HRESULT GPUtilities::QualifyOutputDataElement(IGPValue* value, IGPEnvironmentManager* environments) {
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  const auto element = query<IDataElement>(plain);
  if (!element) return S_FALSE;
  BString path;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  if (path.IsEmpty()) return S_FALSE;
  const String workspace = environments ? GPFunctionBase::GetCurrentWorkspace(environments) : String();
  return element->put_CatalogPath(
      outputCatalogPath(path.c_str(), workspace.IsEmpty() ? workspaceOfThread : workspace));
}
HRESULT GPUtilities::QualifyPath(const wchar_t* path, BSTR* qualified) {
  return answerText(fullPath(path).view(), qualified);
}

HRESULT GPUtilities::Exists(IGPValue* value, VARIANT_BOOL* exists) {
  if (!exists) return E_POINTER;
  *exists = VARIANT_FALSE;
  ComPtr<IGPValue> plain;
  ComPtr<IDataElement> element;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  if (!plain) return S_OK;
  String path = textOfValue(plain.get());
  if (!query<IDataElement>(plain) && (knownLayer(path) || knownTable(path)))
    return *exists = VARIANT_TRUE, S_OK;
  if (const auto layer = query<IGPLayer>(plain)) layer->get_DataElement(element.out());
  if (element) path = textOfValue(query<IGPValue>(element).get());
  *exists = existingName(fullPath(path)) ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

HRESULT GPUtilities::Delete(IGPValue* value) {
  ComPtr<IGPValue> plain;
  RETURN_IF_FAILED(UnpackValue(value, plain.out()));
  if (!plain) return E_POINTER;
  const String path = textOfValue(plain.get());
  if (!query<IDataElement>(plain) && removeKnownLayer(path)) return S_OK;
  const auto name = existingName(fullPath(path));
  // Who asks for a table to go must not lose a folder, or a geodatabase with all that is in it.
  if (name && query<IDETable>(plain) && !isOfRows(name.get()))
    return reportError(E_INVALIDARG, L"'" + path.str() + L"' is no table or feature class.");
  return name ? deleteNamed(name.get())
              : reportError(STG_E_FILENOTFOUND, L"'" + path.str() + L"' does not exist.");
}

HRESULT GPUtilities::Copy(IGPValue* from, IGPValue* to) {
  ComPtr<IUnknown> source;
  RETURN_IF_FAILED(OpenDataset(from, source.out()));
  const String path = fullPath(textOfValue(to));
  if (const auto file = query<IFileName>(source)) {
    const String old = catalogPathOf(query<IName>(file).get());
    const bool copied =
        isFolder(old.view()) ? copyTree(old.view(), path.view()) : CopyFileW(old.view(), path.view(), true);
    return copied ? S_OK : lastErrorCode();
  }
  const auto dataset = query<IDataset>(source);
  const CatalogPlace place = catalogPlace(path);
  const auto container = workspaceName(place);
  ComPtr<IUnknown> workspace;
  ComPtr<IDataset> copy;
  if (!dataset || !container) return E_INVALIDARG;
  RETURN_IF_FAILED(container->Open(workspace.out()));
  return dataset->Copy(place.name, query<IWorkspace>(workspace).get(), copy.out());
}

HRESULT GPUtilities::Rename(IGPValue* from, IGPValue* to) {
  ComPtr<IUnknown> source;
  RETURN_IF_FAILED(OpenDataset(from, source.out()));
  if (const auto dataset = query<IDataset>(source))
    return dataset->Rename(FileSystemPath(textOfValue(to)).GetFile());
  const String old = fullPath(textOfValue(from));
  return MoveFileW(old.view(), fullPath(textOfValue(to)).view()) ? S_OK : lastErrorCode();
}

HRESULT GPUtilities::PackValue(IGPValue* value, IUnknown* element) {
  return GPFunctionBase::PackGPValue(value, element);
}
HRESULT GPUtilities::UnpackValue(IUnknown* element, IGPValue** value) {
  return GPFunctionBase::UnpackGPValue(element, value);
}

HRESULT GPUtilities::GenerateDefaultOutputValue(IGPEnvironmentManager* environments, const wchar_t* tool,
                                                IGPParameter* parameter, IGPValue* input,
                                                const wchar_t* extension, std::int32_t, IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPDataType> type;
  VARIANT_BOOL namesData = VARIANT_TRUE;
  if (parameter) RETURN_IF_FAILED(parameter->get_DataType(type.out()));
  if (!type) type = dataTypeByName(L"DEFeatureClass");
  RETURN_IF_FAILED(IsDatasetType(type.get(), &namesData));
  if (!namesData) return S_FALSE;

  ComPtr<IGPValue> place;
  for (const wchar_t* setting : {GPEnvConstants::c_scratchWorkspace, GPEnvConstants::c_workspace}) {
    if (!isFilled(place.get())) GetEnvironmentValue(environments, setting, place.out());
  }
  const GPCatalogPath source(fullPath(textOfValue(input)));
  FileSystemPath workspace = isFilled(place.get()) ? textOfValue(place.get()) : source.GetPath();
  if (workspace.IsEmpty()) workspace = String(currentDirectory().c_str());

  const bool inFolder = GPCatalogPath(workspace).GetDatabase().IsEmpty();
  const bool table = dataTypeName(type.get()).CompareNoCase(L"DETable") == 0;
  const String ending = extension ? String(extension) : !inFolder ? String() : table ? L"dbf" : L"shp";
  String base = safeName(source.GetBaseName());
  if (base.IsEmpty()) base = L"output";
  if (tool && *tool) base += String(L"_") + safeName(tool);

  // The path that was proposed before stays the parameter's own.
  ComPtr<IGPValue> proposed;
  if (parameter) parameter->get_Value(proposed.out());
  const auto claimed = query<IGPClaimedOutputs>(environments);
  for (int number = 1; number < 10000; ++number) {
    GPCatalogPath path(workspace);
    path.AppendFile(number == 1 ? base : base + std::to_wstring(number).c_str());
    if (!ending.IsEmpty()) path.SetExtension(ending);
    const bool isOwn = path.CompareNoCase(textOfValue(proposed.get())) == 0;
    if (existingName(path) || (!isOwn && claimed && claimed->IsClaimed(path) == S_OK)) continue;
    return type->CreateValue(path, value);
  }
  return S_FALSE;
}

HRESULT GPUtilities::IsDatasetType(IGPDataType* type, VARIANT_BOOL* answer) {
  if (!type || !answer) return E_POINTER;
  ComPtr<IGPDataType> plain(type);
  if (const auto list = query<IGPMultiValueType>(type)) list->get_MemberDataType(plain.out());
  const String name = dataTypeName(plain.get());
  bool data = name.StartsWithNoCase(L"DE") || query<IGPLayerType>(plain) || query<IGPTableViewType>(plain) ||
              query<IDEGeoDatasetType>(plain);
  if (const auto choice = query<IGPCompositeDataType>(plain)) {
    std::int32_t count = 0;
    choice->get_Count(&count);
    for (std::int32_t i = 0; i < count && !data; ++i) {
      ComPtr<IGPDataType> member;
      VARIANT_BOOL one = VARIANT_FALSE;
      if (SUCCEEDED(choice->get_DataType(i, member.out())) && member) IsDatasetType(member.get(), &one);
      data = one != VARIANT_FALSE;
    }
  }
  *answer = data ? VARIANT_TRUE : VARIANT_FALSE;
  return S_OK;
}

HRESULT GPUtilities::MatchesWildCard(const wchar_t* pattern, const wchar_t* text) {
  if (!pattern || !*pattern) return S_OK;
  const wchar_t *star = nullptr, *retry = nullptr;
  if (!text) text = L"";
  while (*text) {
    if (*pattern == L'*') {
      star = pattern++, retry = text;
    } else if (*pattern == L'?' ||
               std::towlower(static_cast<wint_t>(*pattern)) == std::towlower(static_cast<wint_t>(*text))) {
      ++pattern, ++text;
    } else if (star) {
      pattern = star + 1, text = ++retry;
    } else {
      return S_FALSE;
    }
  }
  while (*pattern == L'*') ++pattern;
  return *pattern ? S_FALSE : S_OK;
}

HRESULT GPUtilities::GetEnvironmentValue(IGPEnvironmentManager* environments, const wchar_t* name,
                                         IGPValue** value) {
  if (!value) return E_POINTER;
  *value = nullptr;
  ComPtr<IGPEnvironment> setting;
  if (!environments) return S_OK;
  RETURN_IF_FAILED(environments->FindEnvironment(name, setting.out()));
  return setting ? UnpackValue(setting.get(), value) : S_OK;
}

namespace {

// A folder is a workspace for each kind of files.
HRESULT openContainers(IDataElement* element, IName* name, std::vector<ComPtr<IDataset>>& containers) {
  if (!query<IDEFolder>(element)) {
    ComPtr<IUnknown> opened;
    RETURN_IF_FAILED(name->Open(opened.out()));
    if (auto container = query<IDataset>(opened)) containers.push_back(std::move(container));
    return S_OK;
  }
  BString path;
  RETURN_IF_FAILED(element->get_CatalogPath(path.out()));
  CategoryMgr factories(CATID_FileWorkspaceFactories);
  for (ComPtr<IWorkspaceFactory> factory; factories.CreateNext(IWorkspaceFactory::iid, factory.outVoid());) {
    ComPtr<IWorkspace> workspace;
    if (FAILED(factory->OpenFromFile(path, 0, workspace.out()))) continue;
    if (auto container = query<IDataset>(workspace)) containers.push_back(std::move(container));
  }
  return S_OK;
}

}  // namespace

HRESULT GPUtilities::ExpandChildren(IDataElement* element, IUnknown*) {
  ComPtr<IName> name;
  std::vector<ComPtr<IDataset>> containers;
  const auto children = create<IArray>(CLSID_Array);
  RETURN_IF_FAILED(GetNameForDataElement(element, name.out()));
  if (!name || !children) return E_FAIL;
  RETURN_IF_FAILED(openContainers(element, name.get(), containers));
  for (const auto& container : containers) {
    ComPtr<IEnumDataset> datasets;
    RETURN_IF_FAILED(container->get_Subsets(datasets.out()));
    for (ComPtr<IDataset> dataset; datasets && datasets->Next(dataset.out()) == S_OK;) {
      ComPtr<IName> own;
      RETURN_IF_FAILED(dataset->get_FullName(own.out()));
      if (const auto child = elementOfName(own.get())) RETURN_IF_FAILED(children->Add(child.get()));
    }
  }
  RETURN_IF_FAILED(element->putref_Children(children.get()));
  return element->put_ChildrenExpanded(VARIANT_TRUE);
}

namespace {
const ClassRegistration registration = registerClass<GPUtilities>(CLSID_GPUtilities, L"qiro.GPUtilities");
}  // namespace

}  // namespace qiro
