#include "src/consolidation/targets.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/domaincopy.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/place.h"
#include "platform/geodatabase/sqlsyntax.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/text/bstring.h"
#include "platform/text/filesystempath.h"
#include "platform/text/told.h"
#include "src/consolidation/securedmetadata.h"

namespace qiro::consolidation {
namespace {

String plain(String text) {
  for (const wchar_t c : {L'.', L' ', L';'}) text.Replace(c, L'_');
  return text;
}

// "city" of "/data/City.gdb", of "city.owner" on a server, and of the folder "/data/city".
String baseNameOf(IWorkspace& workspace, qiroWorkspaceType type, std::size_t number) {
  BString text;
  if (type == qiroFileSystemWorkspace) {
    check(workspace.get_PathName(text.out()));
  } else if (const auto dataset = query<IDataset>(&workspace)) {
    check(dataset->get_Name(text.out()));
    if (text.IsEmpty()) check(dataset->get_BrowseName(text.out()));
  }
  String name = FileSystemPath(text.c_str()).GetFile();
  if (const int dot = name.ReverseFind(L'.'); dot > 0 && type != qiroFileSystemWorkspace)
    name = name.Left(dot);
  name = plain(name);
  name.MakeLower();
  if (name.IsEmpty() || type == qiroInMemoryWorkspace)
    return String::formatted(L"data%d", static_cast<std::int32_t>(number));
  return name;
}

// What tells apart two databases of one name: the last part of "database.owner".
String qualifierOf(IWorkspace& workspace) {
  const String whole = told(&workspace, &IWorkspaceQualifier::get_Qualifier);
  return plain(whole.Mid(whole.ReverseFind(L'.') + 1));
}

CLSID factoryOf(IWorkspace& workspace) {
  ComPtr<IWorkspaceFactory> factory;
  ComPtr<IUID> id;
  if (FAILED(workspace.get_WorkspaceFactory(factory.out())) || !factory) return CLSID_NULL;
  return SUCCEEDED(factory->get_ClassID(id.out())) ? guidOf(id.get()) : CLSID_NULL;
}

// With those around it: what keeps its place may lie deep in the package.
const String& madeFolder(const String& path) {
  if (!CreateDirectories(path.view()))
    throw Failure{lastErrorCode(), L"The folder '" + path.str() + L"' cannot be made."};
  return path;
}

void takeDomains(IWorkspace& source, IWorkspace& target) {
  const auto from = query<IWorkspaceDomains>(&source), to = query<IWorkspaceDomains>(&target);
  ComPtr<IEnumDomain> domains;
  if (!from || !to || FAILED(from->get_Domains(domains.out()))) return;
  for (const ComPtr<IDomain>& domain : elementsOf(domains)) domainIn(*to, domain);
}

}  // namespace

void Target::make() {
  const auto factory = create<IWorkspaceFactory>(isSqlite_ ? CLSID_SqliteWorkspaceFactory
                                                           : CLSID_FileGeodatabaseWorkspaceFactory);
  if (!factory) throw E_FAIL;
  madeFolder(FileSystemPath(path_).GetPath());
  if (takesWholeFile_) {
    BString path;
    check(source_->get_PathName(path.out()));
    copyFile(path.view(), path_.view());
    changeNotes(path_.view(), withoutPlaces);
    isCopiedWhole = true;
  } else {
    const FileSystemPath path(path_);
    check(factory->Create(path.GetPath(), path.GetFile(), nullptr, 0, nullptr));
  }
  check(factory->OpenFromFile(path_, 0, workspace_.out()));
  // A package that is cut off by a power failure is made anew.
  check(workspace_->ExecuteSQL(L"PRAGMA SYNCHRONOUS = OFF"));
  if (takesWholeFile_) return;
  takeDomains(*source_, *workspace_);
  indexes_ = std::make_shared<LateIndexes>(*workspace_);
}

void Target::complete() {
  if (const auto compact = query<IDatabaseCompact>(workspace_); compact && needsCompacting)
    check(compact->Compact());
  if (indexes_) indexes_->make();
  writeOut(*workspace_);
}

// One into which nothing came, since its copies failed, is not left behind.
void Target::finish() {
  ComPtr<IEnumDatasetName> names;
  ComPtr<IDatasetName> first;
  const bool isEmpty = SUCCEEDED(workspace_->get_DatasetNames(qiroDTAny, names.out())) && names &&
                       names->Next(first.out()) == S_FALSE;
  if (isEmpty && !isCopiedWhole && !isNeeded) query<IDataset>(workspace_)->Delete();
  indexes_.reset();
  workspace_.reset();
  BString from;
  if (isInItsPlace_ && SUCCEEDED(source_->get_PathName(from.out())))
    keepTime(toSystemPath(from.view()), toSystemPath(path_.view()));
}

IWorkspace& Target::workspace() {
  if (!workspace_) make();
  return *workspace_;
}

ComPtr<IName> Target::workspaceName() {
  ComPtr<IName> name;
  check(query<IDataset>(&workspace())->get_FullName(name.out()));
  return name;
}

void Target::openCopiedWorkspace() {
  const auto factory = create<IWorkspaceFactory>(isSqlite_ ? CLSID_SqliteWorkspaceFactory
                                                           : CLSID_FileGeodatabaseWorkspaceFactory);
  if (!factory) throw E_FAIL;
  check(factory->OpenFromFile(path_, 0, workspace_.out()));
  isCopiedWhole = true;
}

const String& Target::folder() { return madeFolder(folder_); }
const String& Target::commonFolder() { return madeFolder(commonFolder_); }

String Target::freeName(const String& wanted) {
  String name = wanted;
  updateTableName(query<ISQLSyntax>(&workspace()).get(), name);
  if (!names_) names_ = std::make_shared<TargetNames>(*workspace_);
  return names_->takeFree(name.str());
}

String Target::fileName(const String& nameInSource) {
  const FileSystemPath file(nameInSource);
  const String base = file.GetBaseName(), ending = nameInSource.Mid(base.GetLength());
  const auto [known, isNew] = fileBases_.try_emplace(base.str(), base);
  for (int i = 1; isNew && !takenBases_.insert(known->second).second; ++i)
    known->second = String::formatted(L"%s_%d", base, i);
  return known->second + ending;
}

ComPtr<IFeatureDataset> Target::featureDataset(const String& nameInSource, ISpatialReference* reference) {
  ComPtr<IFeatureDataset> dataset;
  if (nameInSource.IsEmpty()) return dataset;
  const auto [name, isNew] = featureDatasets_.try_emplace(nameInSource);
  if (isNew) name->second = freeName(nameInSource);
  const auto features = query<IFeatureWorkspace>(&workspace());
  if (!features) throw E_FAIL;
  check(isNew ? features->CreateFeatureDataset(name->second, reference, dataset.out())
              : features->OpenFeatureDataset(name->second, dataset.out()));
  return dataset;
}

Target::Target(const ComPtr<IWorkspace>& source, const Options& options) : source_(source) {
  const bool isFromSqlite = factoryOf(*source) == CLSID_SqliteWorkspaceFactory;
  isSqlite_ = isFromSqlite || options.isOfflinePackage();
  takesWholeFile_ = isFromSqlite && options.copySqliteSources && !options.schemaOnly &&
                    !options.spatialReference && (!options.extent || options.extentForDatabasesOnly);
}

// Where it lies as seen from the toolbox, unless something is there already. Without a path where places are
// not kept, and for what is no file here.
Target Targets::keptTarget(const ComPtr<IWorkspace>& source, qiroWorkspaceType type,
                           const PackageFolders& folders, const Options& options) const {
  BString path;
  Target target(source, options);
  if (type != qiroFileSystemWorkspace && type != qiroLocalDatabaseWorkspace) return target;
  check(source->get_PathName(path.out()));
  const String place = FileExists(path.view()) ? folders.placeOf(path.c_str()) : String();
  if (place.IsEmpty()) return target;
  const FileSystemPath file(place);
  target.folder_ = file.GetPath() + L"/" + file.GetBaseName();
  if (type ==
      qiroFileSystemWorkspace) {  // what is converted goes into a geodatabase beside the folder, or in it
    target.folder_ = place;
    const bool isAll = place == folders.release();
    const String base = isAll ? place + L"/" + baseNameOf(*source, type, targets_.size()) : place;
    target.path_ = base + L".gdb";
    for (int i = 1; isTakenPath(target.path_); ++i) target.path_ = String::formatted(L"%s%d.gdb", base, i);
  } else {
    target.path_ = place;
    for (int i = 1; isTakenPath(target.path_); ++i)
      target.path_ = target.folder_ + String::formatted(L"%d", i) + file.GetExtension();
  }
  target.commonFolder_ = target.folder_, target.isInItsPlace_ = true;
  return target;
}

bool Targets::isTakenPath(const String& path) const {
  return FileExists(path.view()) || std::ranges::any_of(targets_, [&](const Target& target) {
           return target.path_.CompareNoCase(path) == 0;
         });
}

Target& Targets::of(const ComPtr<IWorkspace>& source, const PackageFolders& folders, const Options& options) {
  if (!source) throw Failure{E_POINTER, L"The data lies in no workspace."};
  const std::wstring place = Place::of(source.get()).identity();
  if (const auto known = bySource_.find(place); known != bySource_.end()) return targets_[known->second];

  qiroWorkspaceType type = qiroFileSystemWorkspace;
  check(source->get_Type(&type));
  if (Target kept = keptTarget(source, type, folders, options); !kept.path_.IsEmpty()) {
    targets_.push_back(std::move(kept));
    bySource_[place] = targets_.size() - 1;
    return targets_.back();
  }
  String base = baseNameOf(*source, type, targets_.size());
  if (const String qualifier = qualifierOf(*source); isTaken(base, folders) && !qualifier.IsEmpty())
    base = base + L"_" + qualifier;
  String name = base;
  for (int i = 1; isTaken(name, folders); ++i) name = String::formatted(L"%s%d", base, i);

  Target target(source, options);
  target.folder_ = folders.release() + L"/" + name;
  target.path_ = target.folder_ + (target.isSqlite_ ? L".geodatabase" : L".gdb");
  target.commonFolder_ = folders.commonData() + L"/" + name;
  targets_.push_back(std::move(target));
  bySource_[place] = targets_.size() - 1;
  return targets_.back();
}

// Also names whose folders are not made yet, or lie there for something else.
bool Targets::isTaken(const String& base, const PackageFolders& folders) const {
  const String folder = folders.release() + L"/" + base;
  for (const Target& target : targets_)
    if (target.folder_.CompareNoCase(folder) == 0) return true;
  for (const wchar_t* const ending : {L"", L".gdb", L".geodatabase"})
    if (FileExists((folder + ending).view())) return true;
  return FileExists((folders.commonData() + L"/" + base).view());
}

bool Targets::isOne(const String& workspacePath) const {
  const std::wstring path = canonicalPath(workspacePath.view());
  const auto isThere = [&](const String& place) { return canonicalPath(place.view()) == path; };
  return std::ranges::any_of(targets_, [&](const Target& target) {
    return isThere(target.path_) || isThere(target.folder_) || isThere(target.commonFolder_);
  });
}

bool Targets::isCopiedWhole(IWorkspace* source) const {
  const auto known = bySource_.find(Place::of(source).identity());
  return known != bySource_.end() &&
         (targets_[known->second].isCopiedWhole || targets_[known->second].isFolderCopied);
}

void Targets::compactLater(IWorkspace* workspace) {
  for (Target& target : targets_)
    if (target.workspace_ && isSameObject(target.workspace_.get(), workspace)) target.needsCompacting = true;
}

void Targets::remove() {
  for (Target& target : targets_) {
    target.indexes_.reset();
    target.workspace_.reset();
    // Nothing had these names before.
    for (const String& place : {target.path_, target.folder_, target.commonFolder_}) removeTree(place.view());
  }
  targets_.clear();
  bySource_.clear();
}

void Targets::complete() {
  for (Target& target : targets_)
    if (target.workspace_) target.complete();
}

void Targets::close() {
  for (Target& target : targets_) {
    if (target.workspace_) target.finish();
    for (const String& folder : {target.folder_, target.commonFolder_})
      if (!target.isInItsPlace_) RemoveDirectoryW(folder.view());  // empty ones
  }
  targets_.clear();
  bySource_.clear();
}

void writeOut(IWorkspace& workspace) { check(workspace.ExecuteSQL(L"PRAGMA wal_checkpoint(TRUNCATE)")); }

void updateTableName(ISQLSyntax* syntax, String& name) {
  if (!syntax) return;
  BString invalid, invalidAtStart;
  syntax->GetInvalidCharacters(invalid.out());
  syntax->GetInvalidStartingCharacters(invalidAtStart.out());
  for (const wchar_t c : invalid.view()) name.Replace(c, L'_');
  for (const wchar_t c : std::wstring(invalidAtStart.view()) + L"0123456789")
    if (!name.IsEmpty() && name.GetAt(0) == c) name = L"a" + name;
}

}  // namespace qiro::consolidation
