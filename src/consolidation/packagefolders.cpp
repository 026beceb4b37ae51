#include "src/consolidation/packagefolders.h"

#include <filesystem>

#include "platform/com/answer.h"
#include "platform/com/runningtracker.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/files.h"
#include "platform/text/filesystempath.h"
#include "platform/text/stringarray.h"
#include "qiro/utilities/toolboxfiles.h"
#include "src/consolidation/connectionfiles.h"
#include "src/consolidation/warnings.h"
#include "src/server/registeredstores.h"

namespace qiro::consolidation {
namespace {

constexpr std::int32_t kFolderExists = 210;
constexpr std::int32_t kNoPackageFolder = 695;

bool isInGeodatabase(const String& path) {
  for (const wchar_t* const ending : {L".pld", L".mdb", L".gdb", L".gds"})
    if (path.FindNoCase(ending) >= 0) return true;
  return false;
}

String withoutSeparator(String path) {
  const auto isSeparator = [](wchar_t c) { return c == L'/' || c == L'\\'; };
  const int last = path.GetLength() - 1;
  const bool isRoot = last < 1 || path.GetAt(last - 1) == L':';
  return !isRoot && isSeparator(path.GetAt(last)) ? path.Left(last) : path;
}

// Whatever is asked later about places in the package, the process's own folder has no part in it.
String wholePath(const String& path) {
  if (path.IsEmpty() || !FileSystemPath(path).IsRelative()) return path;
  return fromUtf8(std::filesystem::absolute(toSystemPath(path.view())).lexically_normal().string());
}

// One that exists belongs to somebody else, but for what a killed run has left.
String newFolder(const String& parent, const String& name) {
  const String path = parent + L"/" + name;
  BegunFolder::removeAbandoned(toSystemPath(path.view()));
  const HRESULT made = GeoprocessingUtil::CreateDirectoryW(path);
  if (made == S_FALSE) {
    report(qiroGPMessageTypeError, kFolderExists, path);
    throw Failure{E_FAIL, L"The folder '" + path.str() + L"' exists already."};
  }
  if (FAILED(made)) throw Failure{made, L"The folder '" + path.str() + L"' cannot be made."};
  return path;
}

std::set<std::wstring> entriesOf(const String& folder) {
  std::set<std::wstring> entries;
  std::error_code gone;
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(folder.view()), gone))
    entries.insert(fromUtf8(entry.path().string()));
  return entries;
}

}  // namespace

void PackageFolders::make(const String& package, bool withParts, const Names& names) {
  *this = {};
  const String path = withoutSeparator(wholePath(package));
  if (!isFolder(path.view()) || isInGeodatabase(path) || isInGeodatabase(canonicalPath(path.view()))) {
    report(qiroGPMessageTypeError, kNoPackageFolder);
    throw Failure{E_FAIL, FileExists(path.view())
                              ? L"'" + path.str() + L"' is no folder that can hold a package."
                              : L"There is no folder '" + path.str() + L"'. Make it before you pack."};
  }
  package_ = path, place_ = canonicalPath(path.view());
  if (withParts && !names.release.IsEmpty()) add(release_ = newFolder(path, names.release));
  if (withParts && !names.commonData.IsEmpty()) add(commonData_ = newFolder(path, names.commonData));
  if (!withParts) beginPackage();
  if (release_.IsEmpty()) release_ = path;
  if (commonData_.IsEmpty()) commonData_ = path;
  userDataName_ = names.userData;
}

void PackageFolders::goOn() {
  if (!isFolder(package_.view()))
    throw Failure{E_FAIL, L"There is no package that could take it. Pack something with this object first."};
  had_.emplace(), kept_ = {};
  for (const String& folder : {release_, commonData_})
    if (isFolder(folder.view()))
      had_->merge(entriesOf(folder));
    else  // it was empty
      add(newFolder(package_, FileSystemPath(folder).GetFile()));
}

// One in which somebody has files already is not marked: they are whole.
void PackageFolders::beginPackage() {
  const std::filesystem::path folder = toSystemPath(package_.view());
  BegunFolder::emptyAbandoned(folder);
  if (std::filesystem::is_empty(folder)) begun_ = std::make_shared<BegunFolder>(folder);
}

void PackageFolders::complete() {
  const auto end = [](BegunFolder& begun, const String& folder) {
    if (!begun.end())
      throw Failure{E_FAIL, L"'" + folder.str() +
                                L"' cannot be finished: the file '.begun' in it cannot be deleted. Pack into "
                                L"a folder in which you may delete files."};
  };
  if (begun_) end(*begun_, package_);
  for (const Made& folder : made_) end(*folder.begun, folder.path);
}

void PackageFolders::add(const String& folder) {
  made_.push_back({folder, std::make_shared<BegunFolder>(toSystemPath(folder.view()))});
}

void PackageFolders::takeUserFiles(IStringArray* files) {
  const StringArray paths(files);
  if (paths.IsEmpty()) return;
  String folder = commonData_;
  if (!userDataName_.IsEmpty()) add(folder = newFolder(commonData_, userDataName_));
  for (const String& path : paths) {
    RunningTracker::goOn();
    const String copy = freeFile(folder, FileSystemPath(path).GetFile());
    try {
      copyFile(path.view(), copy.view());
    } catch (...) {
      warnOfLoss(path, answerException());
    }
  }
}

void PackageFolders::removeEmpty() {
  for (auto folder = made_.rbegin(); folder != made_.rend(); ++folder) RemoveDirectoryW(folder->path.view());
  made_.clear(), had_.reset();
}

void PackageFolders::remove() {
  if (begun_) begun_->end();
  for (auto folder = made_.rbegin(); folder != made_.rend(); ++folder) removeTree(folder->path.view());
  for (const String& folder : {release_, commonData_})
    for (const std::wstring& entry : had_ ? entriesOf(folder) : std::set<std::wstring>())
      if (!had_->contains(entry)) removeTree(entry);
  *this = {};
}

String PackageFolders::folderFor(const String& path) const {
  const String file = path.Left(static_cast<int>(endOfConnectionFile(path))), place = kept_.of(file);
  const String folder = place.IsEmpty() ? release_ : String(FileSystemPath(place).GetPath());
  return CreateDirectories(folder.view()) ? folder : release_;
}

bool PackageFolders::hold(const String& path) const {
  if (package_.IsEmpty()) return false;
  const bool isBelow = path.StartsWith((package_ + L"/").view()) && path.Find(L"..") < 0;  // most are
  return isBelow || liesIn(canonicalPath(path.view()), place_);
}

String freeFile(const String& folder, const String& name) {
  FileSystemPath path(folder + L"/" + name);
  const String base = path.GetBaseName();
  for (int i = 1; FileExists(path.view()); ++i) path.SetBaseName(String::formatted(L"%s%d", base, i));
  return path;
}

}  // namespace qiro::consolidation
