/*
 * Makes the folders of a package on disk, takes up a package that is whole, and undoes a run that
 * failed. A run opens with make or goOn, which both mark the package folder as begun, and closes
 * with complete or remove. Meanwhile made_ notes the folders in the order of their making and had_
 * what lay there before goOn, and removal depends on both. The path questions at the end rest on
 * the folders settled at the start.
 */
#include "src/consolidation/packagefolders.h"

#include <algorithm>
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

namespace qiro::consolidation {
namespace {

constexpr std::int32_t kFolderExists = 210;
constexpr std::int32_t kNoPackageFolder = 695;

// The ending counts anywhere in the path, so a folder below "city.gdb" is refused too.
bool isInGeodatabase(const String& path) {
  for (const wchar_t* const ending : {L".pld", L".mdb", L".gdb", L".gds"})
    if (path.FindNoCase(ending) >= 0) return true;
  return false;
}

String withoutSeparator(String path) {
  const auto isSeparator = [](wchar_t c) { return c == L'/' || c == L'\\'; };
  const int last = path.GetLength() - 1;
  // A root keeps its separator: in "C:/" the character before the last is a colon, and "/" has
  // none before it. "town/" becomes "town".
  const bool isRoot = last < 1 || path.GetAt(last - 1) == L':';
  return !isRoot && isSeparator(path.GetAt(last)) ? path.Left(last) : path;
}

// One that exists belongs to somebody else.
String newFolder(const String& parent, const String& name) {
  const String path = parent + L"/" + name;
  const HRESULT made = GeoprocessingUtil::CreateDirectoryW(path);
  // S_FALSE is a success code, so FAILED would let an existing folder through as if it were new.
  if (made == S_FALSE) {
    report(qiroGPMessageTypeError, kFolderExists, path);
    throw Failure{E_FAIL, L"The folder '" + path.str() + L"' exists already."};
  }
  if (FAILED(made)) throw Failure{made, L"The folder '" + path.str() + L"' cannot be made."};
  return path;
}

std::set<std::wstring> entriesOf(const String& folder) {
  std::set<std::wstring> entries;
  // With an error code a folder that cannot be opened gives an empty set instead of an exception.
  std::error_code gone;
  for (const auto& entry : std::filesystem::directory_iterator(toSystemPath(folder.view()), gone))
    entries.insert(fromUtf8(entry.path().string()));
  return entries;
}

}  // namespace

// The last name of the release folder must be one of the two known ones; the file must then lie in
// a data folder beside it. For "town/v105" both "town/commondata" and "town/cd" count, as the two
// tests are not tied to one set of names.
bool PackageFolders::isCommonData(const String& file, const String& release) {
  const FileSystemPath folder(release);
  const Names all[] = {Names(), namesForStaging()};
  const auto isRelease = [&](const Names& names) { return folder.GetFile() == names.release; };
  const auto isIn = [&](const Names& names) {
    return liesIn(file.view(), (folder.GetPath() + L"/" + names.commonData).view());
  };
  return std::ranges::any_of(all, isRelease) && std::ranges::any_of(all, isIn);
}

void PackageFolders::make(const String& package, bool withParts, const Names& names) {
  *this = {};
  const String path = withoutSeparator(wholePath(package.view()));
  // The path without links is tested as well, since a link may lead into a geodatabase.
  if (!isFolder(path.view()) || isInGeodatabase(path) || isInGeodatabase(canonicalPath(path.view()))) {
    report(qiroGPMessageTypeError, kNoPackageFolder);
    throw Failure{E_FAIL, FileExists(path.view())
                              ? L"'" + path.str() + L"' is no folder that can hold a package."
                              : L"There is no folder '" + path.str() + L"'. Make it before you pack."};
  }
  package_ = path, place_ = canonicalPath(path.view());
  begin();
  if (withParts && !names.release.IsEmpty()) release_ = add(path, names.release);
  if (withParts && !names.commonData.IsEmpty()) commonData_ = add(path, names.commonData);
  // Without parts both are the package folder itself, so later code need not tell the two kinds of
  // package apart.
  if (release_.IsEmpty()) release_ = path;
  if (commonData_.IsEmpty()) commonData_ = path;
  userDataName_ = names.userData;
}

void PackageFolders::goOn() {
  if (!isFolder(package_.view()))
    throw Failure{E_FAIL, L"There is no package that could take it. Pack something with this object first."};
  begin();
  // While had_ is set, keepPlaces does nothing, so what is added gets no kept places.
  had_.emplace(), kept_ = {};
  for (const String& folder : {release_, commonData_})
    if (isFolder(folder.view()))
      had_->merge(entriesOf(folder));
    else  // it was empty
      add(package_, FileSystemPath(folder).GetFile());
}

// Other files may lie there: those of the package's user.
void PackageFolders::begin() {
  try {
    begun_ = std::make_shared<BegunFolder>(toSystemPath(package_.view()));
  } catch (const Failure& failure) {
    report(qiroGPMessageTypeError, kFolderExists, package_);
    throw;
  }
}

void PackageFolders::complete() {
  if (begun_) begun_->end();
}

// A folder is noted only after it was made. If newFolder throws because it exists, made_ does not
// hold it, and remove cannot delete what belongs to others.
String PackageFolders::add(const String& parent, const String& name) {
  made_.push_back(newFolder(parent, name));
  return made_.back();
}

void PackageFolders::takeUserFiles(IStringArray* files) {
  const StringArray paths(files);
  // Without files no folder for them is made.
  if (paths.IsEmpty()) return;
  String folder = commonData_;
  if (!userDataName_.IsEmpty()) folder = add(commonData_, userDataName_);
  for (const String& path : paths) {
    // Stands before the try, so that whatever it throws ends the run instead of becoming a warning
    // about one file.
    RunningTracker::goOn();
    const String copy = freeFile(folder, FileSystemPath(path).GetFile());
    try {
      copyFile(path.view(), copy.view());
    } catch (...) {
      warnOfLoss(path, answerException());
    }
  }
}

// Works from the inside out, so that a data folder goes too when it held nothing but an empty user
// folder. RemoveDirectoryW refuses folders with content, and those stay. Afterwards nothing is
// remembered, and remove would leave them standing.
void PackageFolders::removeEmpty() {
  for (auto folder = made_.rbegin(); folder != made_.rend(); ++folder) RemoveDirectoryW(folder->view());
  made_.clear(), had_.reset();
}

void PackageFolders::remove() {
  for (auto folder = made_.rbegin(); folder != made_.rend(); ++folder) removeTree(folder->view());
  // Only the top level is compared: if "city.gdb" was there and "roads.gdb" came, the second goes
  // and the first stays.
  for (const String& folder : {release_, commonData_})
    for (const std::wstring& entry : had_ ? entriesOf(folder) : std::set<std::wstring>())
      if (!had_->contains(entry)) removeTree(entry);
  if (begun_) begun_->giveUp();
  *this = {};
}

// The path is cut after the connection file, so the place is sought for that file and not for a
// dataset named behind it. If the folder cannot be made, the release folder serves.
String PackageFolders::folderFor(const String& path) const {
  const String file = path.Left(static_cast<int>(endOfConnectionFile(path))), place = kept_.of(file);
  const String folder = place.IsEmpty() ? release_ : String(FileSystemPath(place).GetPath());
  return CreateDirectories(folder.view()) ? folder : release_;
}

bool PackageFolders::hold(const String& path) const {
  if (package_.IsEmpty()) return false;
  // The added separator keeps "town/v1050" from passing as part of "town/v105".
  const auto isBelow = [&](const String& part) { return path.StartsWith((part + L"/").view()); };
  if ((isBelow(release_) || isBelow(commonData_)) && path.Find(L"..") < 0) return true;  // most are
  // Reached by paths with "..", which may lead out again, and by those written another way, such
  // as through a link.
  const std::wstring place = canonicalPath(path.view());
  const auto isIn = [&](const String& part) {
    // Swaps the package's written path for its place without links: "C:/town/v105" leaves "/v105",
    // which is put behind place_. This needs both folders to begin with package_.
    return isWrittenIn(place, place_ + part.str().substr(package_.str().size()));
  };
  return isIn(release_) || isIn(commonData_);
}

// Numbers go behind the first base name: beside "roads.txt" and "roads1.txt" comes "roads2.txt".
// Nothing is created here, so the caller must write the file before asking again, or gets the same
// path twice.
String freeFile(const String& folder, const String& name) {
  FileSystemPath path(folder + L"/" + name);
  const String base = path.GetBaseName();
  for (int i = 1; FileExists(path.view()); ++i) path.SetBaseName(String::formatted(L"%s%d", base, i));
  return path;
}

}  // namespace qiro::consolidation
