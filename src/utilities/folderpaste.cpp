#include "qiro/utilities/folderpaste.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/losses.h"
#include "platform/com/runningtracker.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/datafiles/ownfiles.h"
#include "platform/datafiles/sharedfiles.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/transfer.h"
#include "platform/gp/utilities.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/directorycursor.h"
#include "platform/os/files.h"
#include "platform/os/stagedfolder.h"
#include "platform/text/bstring.h"
#include "platform/text/told.h"
#include "qiro/utilities/toolboxfiles.h"
#include "src/utilities/copydata/datasetlists.h"
#include "src/utilities/folderworkspaces.h"
#include "src/utilities/readonlytables.h"

namespace qiro::GeoprocessingUtil {
namespace {

HRESULT refuseOtherKind(const String& from, const String& to) {
  return reportError(E_FAIL, L"'" + from.str() + L"' cannot become '" + to.str() +
                                 L"': the copy is of the same kind and ends alike.");
}

// Readers take what separates the values of such a text from its ending.
bool hasTabs(const FileSystemPath& text) { return formatOf(text.view()).ending == L".tab"; }

bool liesInGeodatabase(const String& path) {
  const GPCatalogPath place(path);
  return !place.GetDatabase().IsEmpty() && !place.GetInnerPath().IsEmpty();
}

ComPtr<IName> nameOfFile(const String& path) {
  const auto name = create<IFileName>(CLSID_FileName);
  if (name) name->put_Path(path);
  return query<IName>(name);
}

void tellOfCopy(IName* source, const wchar_t* copy) {
  if (const auto handler = create<IPostCopyHandler>(CLSID_PostCopyHandler))
    handler->AfterCopy(source, copy, 0);
}

// The words of a failure stay pending.
bool copyAnything(const String& from, const String& to) {
  return SUCCEEDED(answer([&] {
    if (isFolder(from.view()))
      copyFolder(from.view(), to.view());
    else
      copyFile(from.view(), to.view());
  }));
}

// What describes a file and lies beside it; what belongs to others there stays as it is.
bool copyFilesBeside(const FileSystemPath& from, const FileSystemPath& to) {
  const auto withEnding = [](FileSystemPath path, const wchar_t* ending) {
    path.SetExtension(ending);
    return path;
  };
  const DataFormat& format = formatOf(from.view());
  if (format.isSqlite()) return true;  // its copy has all that waits there
  if (formatOf(to.view()).kind != format.kind) return true;
  return std::ranges::all_of(format.beside, [&](const wchar_t* ending) {
    const FileSystemPath part = withEnding(from, ending), copy = withEnding(to, ending);
    if (!canComeBeside(toSystemPath(to.view()), toSystemPath(copy.view()))) return true;
    const bool isThere = FileExists(part.view());
    // It told of what was replaced, and a link there does not say where a copy goes.
    const bool isInTheWay = isLink(copy.view()) || (!isThere && FileExists(copy.view()));
    if (isInTheWay && !DeleteFileW(copy.view())) return false;
    return !isThere || copyAnything(part, copy);
  });
}

// The files of a network that does not copy itself.
bool copyNetworkFiles(IName* name, const String& to) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  ComPtr<IDataElement> element;
  BString from;
  if (!utilities || FAILED(utilities->MakeDataElementFromName(name, element.out())) || !element) return false;
  if (FAILED(element->get_CatalogPath(from.out())) || FAILED(CreateDirectoryW(to))) return false;
  bool copied = true;
  for (DirectoryCursor entry(from.view()); entry.Next();) {
    const String file(entry.GetName());
    if (entry.IsDots() || entry.IsHidden() || entry.IsDirectory() || file.EndsWithNoCase(L".lock") ||
        file.EndsWithNoCase(L"timestamps"))
      continue;
    FileSystemPath target(to);
    target.AppendFile(file);
    copied = CopyFileW(entry.GetPath(), target.view(), false) && copied;
  }
  return copied;
}

// A workspace under its own name in another folder.
ComPtr<IWorkspaceName> copyWorkspace(IWorkspaceName* workspace, const String& folder) {
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IWorkspaceName> copy;
  VARIANT_BOOL copied = VARIANT_FALSE;
  check(workspace->get_WorkspaceFactory(factory.out()));
  if (!factory) throw E_FAIL;
  check(factory->Copy(workspace, folder, copy.out(), &copied));
  if (!copied) throw E_FAIL;
  return copy;
}

HRESULT failedOrCancelled() {
  return answer([] {
    RunningTracker::goOn();
    return E_FAIL;
  });
}

ComPtr<IWorkspaceFactory> factoryOf(IDatasetName& dataset) {
  ComPtr<IWorkspaceName> name;
  ComPtr<IWorkspaceFactory> factory;
  dataset.get_WorkspaceName(name.out());
  if (const auto workspace = query<IWorkspace>(openName(name.get())))
    workspace->get_WorkspaceFactory(factory.out());
  return factory;
}

// Under its new name the workspace appears when it is whole.
HRESULT pasteWorkspace(IName* source, const FileSystemPath& destination) {
  const auto workspace = query<IWorkspaceName>(source);
  if (!workspace) return reportError(E_FAIL, L"Data of this kind cannot be copied.");
  if (destination.Exists())
    return reportError(HRESULT_FROM_WIN32(80), L"'" + destination.str() + L"' exists already.");
  return answer([&] {
    const String folder = destination.GetPath();
    StagedFolder staged(folder.IsEmpty() ? L"." : folder.str());
    copyWorkspace(workspace.get(), staged.path());
    clearPlaceOfDatabase(destination.view());
    staged.moveOutAs(destination.GetFile().str());
    tellOfCopy(source, destination);
  });
}

}  // namespace

HRESULT FolderPaste(IName* sourceName, String sourcePath, IGPDataType* dataType, String destinationPath) {
  if (!sourceName) return E_POINTER;
  ComPtr<IName> source(sourceName);
  const FileSystemPath from(sourcePath), to(destinationPath);
  if (isReadOnlyTable(from) && isReadOnlyTable(to) && !liesInGeodatabase(destinationPath)) {
    if (isWorkbook(from) != isWorkbook(to) || hasTabs(from) != hasTabs(to))
      return refuseOtherKind(sourcePath, destinationPath);
    ComPtr<IUnknown> table;
    // Maps of other programs end so too. Their rows lie in other files, and opening them says so.
    if (formatOf(from.view()).ending == L".tab") RETURN_IF_FAILED(source->Open(table.out()));
    source = nameOfFile(sourcePath);
  }

  BString type;
  if (dataType) dataType->get_Name(type.out());
  if (type.CompareNoCase(L"DESchematicDiagram") == 0) {
    // Diagrams stay in their workspace.
    const auto dataset = query<IDatasetName>(source);
    ComPtr<IWorkspaceName> workspace;
    if (!dataset || FAILED(dataset->get_WorkspaceName(workspace.out())) || !workspace) return E_FAIL;
    FileSystemPath inside(told(workspace, &IWorkspaceName::get_PathName));
    inside.AppendFile(to.GetFile());
    destinationPath = inside;
  }
  for (const auto paste : {FolderPasteFileNames, FolderPasteDatasetNames}) {
    bool handled = false;
    if (!paste(source.get(), destinationPath, &handled)) return failedOrCancelled();
    if (handled) return S_OK;
  }
  if (from.GetExtension().CompareNoCase(to.GetExtension()) != 0)
    return refuseOtherKind(sourcePath, destinationPath);
  return pasteWorkspace(source.get(), destinationPath);
}

int FolderPasteFileNames(IName* name, String destinationPath, bool* handled) {
  if (handled) *handled = false;
  const auto file = query<IFileName>(name);
  if (!file) return 1;
  BString text;
  file->get_Path(text.out());
  const String path(text.c_str()), metadata = path + L".xml";
  if (liesInGeodatabase(destinationPath)) {
    const Failure refusal = needsFolder(path);
    return reportError(refusal.code, refusal.words), 0;
  }
  bool copied = copyAnything(path, destinationPath);
  if (copied && FileExists(metadata.view())) copied = copyAnything(metadata, destinationPath + L".xml");
  copied = copied && copyFilesBeside(path, destinationPath);
  if (handled) *handled = copied;
  return copied;
}

int FolderPasteWorkspaceNames(IName* name, String destinationPath, bool* handled) {
  if (handled) *handled = false;
  const auto workspace = query<IWorkspaceName>(name);
  if (!workspace) return 1;
  if (handled) *handled = true;
  return SUCCEEDED(answer([&] {
    const auto copy = copyWorkspace(workspace.get(), FileSystemPath(destinationPath).GetPath());
    tellOfCopy(name, told(copy, &IWorkspaceName::get_PathName));
  }));
}

int FolderPasteDatasetNames(IName* name, String destinationPath, bool* handled) {
  if (handled) *handled = false;
  const auto datasetName = query<IDatasetName>(name);
  if (!datasetName) return 1;
  if (handled) *handled = true;
  const FileSystemPath destination(destinationPath);
  BString category;
  ComPtr<IWorkspace> workspace;
  int flag = 0;
  datasetName->get_Category(category.out());
  const String folder = destination.GetPath().IsEmpty() ? String(L".") : String(destination.GetPath());
  GetDestinationWorkspace(datasetName.get(), folder, workspace.out(), flag);
  if (!workspace) return 0;
  if (category.CompareNoCase(L"Raster Product") == 0 &&
      destination.GetExtension().CompareNoCase(L".ntf") == 0)
    return reportError(E_NOTIMPL, L"Raster products cannot be copied here."), 0;

  ComPtr<IUnknown> opened;
  VARIANT_BOOL can = VARIANT_FALSE;
  if (FAILED(name->Open(opened.out()))) return 0;
  const auto dataset = query<IDataset>(opened);
  if (!dataset || FAILED(dataset->CanCopy(&can)) || !can) return 0;
  const bool isNetwork = query<INetworkDataset>(dataset) != nullptr;
  const bool wholeName = isNetwork || String(category.c_str()).FindNoCase(L"raster") >= 0;
  ComPtr<IDataset> copy;
  if (FAILED(dataset->Copy(wholeName ? destination.GetFile() : destination.GetBaseName(), workspace.get(),
                           copy.out())))
    return isNetwork && copyNetworkFiles(name, destinationPath);
  const String made = catalogPathOf(copy.get());
  tellOfCopy(name, made);
  // A geodatabase that had to be made has an ending of its own, and "roads.2023" loses its year.
  if (canonicalPath(Place::of(copy.get()).workspacePath().view()) != canonicalPath(folder.view()) ||
      (!wholeName && destination.GetBaseName() != withoutDataEnding(destination))) {
    const Losses list(destination.GetFile().str());
    Losses::tell(L"the copy lies in '" + made.str() + L"'");
  }
  return 1;
}

void GetDestinationWorkspace(IDatasetName* dataset, String folder, IWorkspace** workspace, int& flag) {
  flag = 0;
  if (!workspace) return;
  *workspace = nullptr;
  const GPCatalogPath place(folder);
  if (!dataset || place.GetFile().IsEmpty()) return;
  const String database = place.GetDatabase();
  if (!database.IsEmpty() && !place.GetInnerPath().IsEmpty()) {
    reportError(E_INVALIDARG, L"'" + folder.str() + L"' lies in a geodatabase: copy into '" + database.str() +
                                  L"' itself.");
    return;
  }
  const auto factory = database.IsEmpty() ? factoryOf(*dataset)
                                          : create<IWorkspaceFactory>(Place::at(database, L"").factory());
  if (!factory || (SUCCEEDED(factory->OpenFromFile(folder, 0, workspace)) && *workspace)) return;
  if (database.IsEmpty() && isFolder(folder.view())) {
    auto type = qiroDTAny;
    dataset->get_Type(&type);
    openFolderWorkspace(folder, type).copyTo(workspace);
    return;
  }
  ComPtr<IWorkspaceName> made;
  ComPtr<IUnknown> opened;
  const bool canBeMade =
      database.IsEmpty() || isGeodatabaseFolder(database.view()) || isDatabaseFile(database.view());
  if (!canBeMade || FileExists(folder.view())) return;  // why it cannot be opened stays pending
  const String parent = place.GetPath();
  if (FAILED(factory->Create(parent.IsEmpty() ? String(L".") : parent, place.GetFile(), nullptr, 0,
                             made.out())) ||
      !made)
    return;
  if (SUCCEEDED(query<IName>(made)->Open(opened.out()))) query<IWorkspace>(opened).copyTo(workspace);
}

void StripDelimiters(String& text, wchar_t prefix, wchar_t suffix) {
  text.Trim();
  if (suffix && !text.IsEmpty() && text.GetAt(text.GetLength() - 1) == suffix)
    text = text.Left(text.GetLength() - 1);
  if (prefix && !text.IsEmpty() && text.GetAt(0) == prefix) text = text.Mid(1);
}

void ExtractFileNamesToPaste(IName* name, int& count, String& folder, IFileNames** files) {
  count = 1;
  const auto list = create<IFileNames>(CLSID_FileNames);
  if (const auto file = list ? query<IFileName>(name) : nullptr) {
    BString path;
    file->get_Path(path.out());
    const String metadata = String(path.c_str()) + L".xml";
    list->Add(path);
    if (FileExists(metadata.view())) list->Add(metadata);
    folder = FileSystemPath(path.c_str()).GetPath(true);
  }
  if (files) list.copyTo(files);
}

int NameContainsCopyString(const String& name, const String& copyString, String& prefix) {
  const int at = name.FindNoCase(copyString.view());
  if (at < 0) return 0;
  prefix = name.Left(at);
  const String rest = name.Mid(at + copyString.GetLength());
  return rest.IsEmpty() || rest.AsLong() != 0;
}

int CopyFiles(IFileNames* files, const wchar_t* destinationFolder, unsigned short) {
  if (!files || !destinationFolder) return 0;
  bool copied = true;
  BString path;
  for (files->Reset(); files->Next(path.out()) == S_OK;) {
    FileSystemPath target(destinationFolder);
    target.AppendFile(FileSystemPath(path.c_str()).GetFile());
    copied = CreateDirectories(destinationFolder) && copyAnything(path.c_str(), target) && copied;
  }
  return copied && isFolder(destinationFolder);
}

}  // namespace qiro::GeoprocessingUtil
