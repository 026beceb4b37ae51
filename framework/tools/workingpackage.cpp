#include "framework/tools/workingpackage.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <sstream>
#include <thread>

#include "framework/environment/scratch.h"
#include "framework/environment/setvalues.h"
#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/datafiles/catalogpath.h"
#include "platform/datafiles/dataformats.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/samerows.h"
#include "platform/gp/valueparts.h"
#include "platform/gp/valuetext.h"
#include "platform/gp/writingscripts.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/os/usedfolder.h"
#include "platform/server/environment.h"
#include "platform/text/told.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

namespace fs = std::filesystem;

constexpr char kCopy[] = "package_";  // so its name begins

// A folder that nobody may write into stays as it is, whoever asks.
bool mayWrite(const fs::path& folder) {
  struct stat about = {};
  return ::access(folder.c_str(), W_OK) == 0 && ::stat(folder.c_str(), &about) == 0 && (about.st_mode & 0222);
}

String settingText(IGPEnvironmentManager* settings, const wchar_t* name) {
  ComPtr<IGPEnvironment> setting;
  ComPtr<IGPValue> value;
  if (settings) check(settings->FindEnvironment(name, setting.out()));
  if (setting) check(setting->get_Value(value.out()));
  return textOf(value.get());
}

void makeWritable(const fs::path& folder) {
  const auto allow = [](const fs::path& path) {
    fs::permissions(path, fs::perms::owner_write, fs::perm_options::add);
  };
  allow(folder);
  for (const auto& entry : fs::recursive_directory_iterator(folder))
    if (!entry.is_symlink()) allow(entry.path());  // what that leads to is no part of the copy
}

std::size_t hashOf(const std::string& text) { return std::hash<std::string>()(text); }

// A geodatabase has files beside it while somebody reads it. Only a log with rows in it is a part of what it holds.
bool isOfReading(const fs::path& file, std::uintmax_t size) {
  const bool hasRows = size > 0 && file.native().ends_with("-wal");
  return !hasRows && isBesideDatabase(fromUtf8(file.string()));
}

// Of the names, sizes and times of all files that the package consists of.
std::size_t stateOf(const fs::path& package) {
  std::size_t state = 0;
  std::error_code ignored;  // of files that go meanwhile
  for (const auto& entry : fs::recursive_directory_iterator(package)) {
    if (!entry.is_regular_file(ignored)) continue;
    const auto size = entry.file_size(ignored);
    if (isOfReading(entry.path(), size)) continue;
    const auto time = entry.last_write_time(ignored).time_since_epoch().count();
    state += hashOf(entry.path().lexically_relative(package).string() + "/" + std::to_string(size) + "/" +
                    std::to_string(time));
  }
  return state;
}

std::string markOf() { return toUtf8(kWritingScripts); }

// When anything about a file was changed, which no program can set.
timespec changeOf(const fs::path& file) {
  struct stat about = {};
  return ::lstat(file.c_str(), &about) == 0 ? about.st_ctim : timespec{};
}

// The mark of a copy says when that was made: from the mark's own time to its last change, which is alone in its moment, as
// files have times of a few milliseconds.
void noteMaking(const fs::path& copy, const timespec& began) {
  const timespec times[] = {{.tv_sec = 0, .tv_nsec = UTIME_OMIT}, began};
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  ::utimensat(AT_FDCWD, (copy / markOf()).c_str(), times, 0);  // a copy without it stays
}
// What was changed at any other time is somebody's, also before: clocks are put back, and whole folders moved there.
bool isAsMade(const fs::path& copy) {
  struct stat mark = {};
  if (::stat((copy / markOf()).c_str(), &mark) != 0) return false;
  const auto isBefore = [](const timespec& one, const timespec& other) {
    return std::pair(one.tv_sec, one.tv_nsec) < std::pair(other.tv_sec, other.tv_nsec);
  };
  const auto isOfCopy = [&](const fs::directory_entry& entry) {
    std::error_code gone;
    const bool isMark = entry.path() == copy / markOf();
    if (isMark || entry.is_symlink(gone) || entry.is_directory(gone) ||
        isOfReading(entry.path(), entry.file_size(gone)))
      return true;
    const timespec changed = changeOf(entry.path());
    return !isBefore(changed, mark.st_mtim) && isBefore(changed, mark.st_ctim);
  };
  return std::ranges::all_of(fs::recursive_directory_iterator(copy), isOfCopy);
}

// What tools have written stays, and what one of them uses. `copies`: how those of the package are called.
void removeOlderThan(const fs::path& newest, const std::string& copies) {
  const auto isCopy = [&](const std::string& name) {
    return name.starts_with(copies) && name.find_first_not_of("0123456789", copies.size()) == name.npos;
  };
  std::vector<fs::path> older;
  for (const auto& entry : fs::directory_iterator(newest.parent_path()))
    if (isCopy(entry.path().filename().string()) && entry.path() != newest) older.push_back(entry.path());
  for (const fs::path& copy : older) removeUnused(copy, markOf().c_str(), [&] { return isAsMade(copy); });
}

// Others may make the same at the same time: the first one counts.
void makeCopy(const fs::path& package, const fs::path& copy) {
  std::error_code error;
  fs::path begun;
  do begun = nameBeside(copy);
  while (fs::exists(begun));  // of a dead process with this one's number
  copyFolder(fromUtf8(package.string()), fromUtf8(begun.string()));
  const timespec began = changeOf(begun / markOf());
  makeWritable(begun);  // changes each file, which has its time from that
  noteMaking(begun, began);
  fs::rename(begun, copy, error);
  if (!error) return;
  fs::remove_all(begun);
  if (!fs::exists(copy))
    throw Failure{E_FAIL, L"The package '" + fromUtf8(package.string()) +
                              L"' may not be written, and cannot be " + L"copied into the scratch folder: " +
                              fromUtf8(error.message())};
}

// What a package says of itself: its places that tools write, as seen from it.
std::vector<String> placesWritten(const String& package) {
  std::vector<String> places;
  std::string all, line;
  if (!readFile((package + L"/" + kWritingScripts).view(), all)) return places;
  for (std::istringstream lines(all); std::getline(lines, line);)
    places.push_back(package + L"/" + fromUtf8(line));
  return places;
}

// Where a tool writes by its parameters.
std::vector<String> outputsOf(IArray* parameters, const String& workspace) {
  std::vector<String> outputs;
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get()) ||
        told(parameter, &IGPParameter::get_ParameterType) == qiroGPParameterTypeDerived)
      continue;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    if (const String text = textOf(value.get()); !text.IsEmpty())
      outputs.push_back(Place::at(text, workspace).path());
  }
  return outputs;
}

// Layers, cursors and results go on with data in the copy when their tool has ended. Those of a service end with it.
void keepForProcess(const fs::path& copy, const std::shared_ptr<const void>& use) {
  static std::mutex mutex;
  static auto& all =
      *new std::map<fs::path, std::shared_ptr<const void>>;  // some go on until the process is gone
  const std::lock_guard lock(mutex);
  all.try_emplace(copy, use);
}

const OfCaller<const String> packageAround;

}  // namespace

WorkingPackage workingPackage(const String& folder, IGPEnvironmentManager* settings) {
  const fs::path package = toSystemPath(folder.view());
  if (!FileExists((folder + L"/" + kWritingScripts).view())) return {folder};
  const std::string copies = kCopy + std::to_string(hashOf(fs::canonical(package).string())) + "_";
  // The tools of a script work where it does, also when it has set another scratch workspace, or has opened their toolbox
  // in the copy.
  const String now = settingText(settings, GPEnvConstants::c_packageWorkspace);
  const std::string nameNow = toSystemPath(now.view()).filename().string();
  if (nameNow.starts_with(copies) || (now == folder && nameNow.starts_with(kCopy))) return {now};
  if (mayWrite(package) && !ServerRequestScope::current()) return {folder};
  const auto scratch = scratchPlace(GPEnvConstants::c_scratchFolder,
                                    settingText(settings, GPEnvConstants::c_scratchWorkspace));
  if (!scratch) throw Failure{E_FAIL, L"There is no scratch folder for the package's scripts to work in."};
  const fs::path copy =
      toSystemPath(textOf(scratch.get()).view()) / (copies + std::to_string(stateOf(package)));
  auto use = useFolder(copy, markOf().c_str());
  if (!use) {
    makeCopy(package, copy);
    use = useFolder(copy, markOf().c_str());
    removeOlderThan(copy, copies);
  }
  if (use && !ServerRequestScope::current()) keepForProcess(copy, use);
  return {fromUtf8(copy.string()), use};
}

String placeInWorkingPackage(const String& path, const String& folder, IGPEnvironmentManager* settings) {
  const String place = settingText(settings, GPEnvConstants::c_packageWorkspace);
  const bool isInside = !folder.IsEmpty() && path.StartsWith((folder + L"/").view());
  return isInside && !place.IsEmpty() && place != folder ? place + path.Mid(folder.GetLength()) : path;
}

ValuesInWorkingPackage::ValuesInWorkingPackage(IArray* parameters, const String& folder,
                                               IGPEnvironmentManager* settings) {
  const std::wstring here = folder.str() + L"/";
  const String place = placeInWorkingPackage(here, folder, settings);
  if (place == here) return;
  const auto move = [&](const ValuePart& part) {
    std::wstring text = textOf(part.value.get()).str();
    std::size_t at = text.find(here);
    if (at == text.npos) return ComPtr<IGPValue>();
    for (; at != text.npos; at = text.find(here, at + place.view().size()))
      text.replace(at, here.size(), place.view());
    return movedTo(text.c_str(), part.value);
  };
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    check(GPFunctionBase::UnpackGPValue(parameter.get(), value.out()));
    if (textOf(value.get()).Find(here.c_str()) < 0) continue;
    auto moved = cloneOf(value);
    const HRESULT hr = answer([&] {
      if (!changeMembers(moved.get(), move)) moved = move({value, nullptr});
    });
    if (FAILED(hr)) continue;
    check(GPFunctionBase::PackGPValue(moved.get(), parameter.get()));
    before_.emplace_back(parameter, value);
  }
}

ValuesInWorkingPackage::~ValuesInWorkingPackage() {
  for (const auto& [parameter, value] : before_)
    if (isInput(parameter.get())) GPFunctionBase::PackGPValue(value.get(), parameter.get());
}

WithinPackage::WithinPackage(const String& folder, const String& place)
    : scope_(packageAround,
             folder.IsEmpty() ? packageAround.shared() : std::make_shared<const String>(folder)),
      sources_(folder.str(), place.str()) {}

String WithinPackage::folder() { return packageAround.get() ? *packageAround.get() : String(); }

ComPtr<IGPEnvironmentManager> settingsForHandedOn(IArray* parameters,
                                                  const ComPtr<IGPEnvironmentManager>& settings) {
  const String package = settingText(settings.get(), GPEnvConstants::c_packageWorkspace);
  if (package.IsEmpty() || GPFunctionBase::GetOverwriteOutputs(settings.get())) return settings;
  const auto outputs = outputsOf(parameters, GPFunctionBase::GetCurrentWorkspace(settings.get()));
  if (outputs.empty()) return settings;
  const auto written = placesWritten(package);
  const auto isHandedOn = [&](const String& output) {
    return std::ranges::any_of(written, [&](const String& place) { return isSamePlace(output, place); });
  };
  const auto mayBeMade = [&](const String& output) {
    return isHandedOn(output) || !GPCatalogPath(output).Exists();
  };
  if (std::ranges::none_of(outputs, isHandedOn) || !std::ranges::all_of(outputs, mayBeMade)) return settings;
  const auto own = settingsWithin(settings.get(), nullptr);
  check(query<IGPEnvironmentManagerSettings>(own)->put_OverwriteOutput(VARIANT_TRUE));
  return own;
}

}  // namespace qiro
