// The drivers that pack one thing into a folder.

#include <cwctype>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filecopy.h"
#include "platform/os/canonicalpath.h"
#include "platform/os/filecopying.h"
#include "platform/os/files.h"
#include "platform/text/stringarray.h"
#include "qiro/consolidation/consolidateprojectclass.h"
#include "qiro/support/sxsregkey.h"
#include "src/consolidation/documentcopies.h"
#include "src/consolidation/foldercopies.h"
#include "src/consolidation/makepackage.h"
#include "src/consolidation/offlinepackage.h"
#include "src/consolidation/taskservices.h"
#include "src/consolidation/toolboxes/resultparts.h"
#include "src/consolidation/toolcopies.h"
#include "src/consolidation/warnings.h"
#include "src/server/resultfile.h"

namespace qiro {

using namespace consolidation;

namespace {

constexpr const wchar_t* kSettings = L"Software\\QIRO\\Vorlex\\Settings";

// A run for the schema alone counts as one that copies both kinds of data: with both flags false
// and `schemaOnly` true, both options come out true. The other arguments go over unchanged.
Options optionsWith(bool copyDataA, bool copyDataB, IEnvelope* extent, bool extentForDatabasesOnly,
                    bool schemaOnly, const wchar_t* configKeyword) {
  Options options;
  options.copyDataA = copyDataA || schemaOnly;
  options.copyDataB = copyDataB || schemaOnly;
  options.extent = extent;
  options.extentForDatabasesOnly = extentForDatabasesOnly;
  options.schemaOnly = schemaOnly;
  options.configKeyword = configKeyword;
  return options;
}

// The drivers that use it ask for it inside the work they hand to makePackage, not while they
// gather their options.
String packageName(const PackageRun& run) { return FileSystemPath(run.folders.package()).GetBaseName(); }

// "olm:deletefields:readonly". The first empty item ends the list.
void readOfflineOptions(const String& list, Options& options) {
  // The words are collected in a copy, and `options` changes only when "olm" was among them. An
  // ordinary configuration keyword can therefore pass through here without doing anything.
  Options offline = options;
  // On unless the list says "network": that word turns it off, while the others in the table turn
  // something on.
  offline.networkLayers = true;
  const struct {
    const wchar_t* name;
    bool Options::*option;
    bool value;
  } known[] = {{L"olm", &Options::offlineMode, true},           {L"network", &Options::networkLayers, false},
               {L"deletefields", &Options::deleteFields, true}, {L"networkonly", &Options::networkOnly, true},
               {L"vectoronly", &Options::vectorOnly, true},     {L"readonly", &Options::readOnly, true}};
  // In "olm::readonly" the rest after "olm" is ":readonly". It starts with a colon, so the loop
  // ends and "readonly" is not read. A colon at the very end leaves an empty rest, which ends it
  // too.
  for (String rest = list; !rest.IsEmpty() && rest.GetAt(0) != L':';) {
    const int end = rest.Find(L':');
    const String item = end < 0 ? rest : rest.Left(end);
    // Case does not matter, and the order of words matters no more than a repeated one. A word
    // that is not in the table is passed over without a message.
    for (const auto& [name, option, value] : known)
      if (item.CompareNoCase(name) == 0) offline.*option = value;
    // Each round takes off at least the colon or the whole rest, so the loop comes to an end.
    rest = end < 0 ? String() : rest.Mid(end + 1);
  }
  // "readonly:deletefields" without "olm" changes nothing, and the whole text stays in
  // `configKeyword` as optionsWith put it there.
  if (!offline.offlineMode) return;
  options = offline;
  options.convertAllData = true;
  // The text was a list of options, not a keyword, and must not reach the tools and copies as one.
  options.configKeyword.Empty();
}

// A missing key, a missing value, another type and a number other than 1 all mean no.
bool wantsTestChanges() {
  SxsRegKey key;
  // `bytes` tells the registry how much room `value` has. A longer entry makes the call fail
  // instead of writing past it, and that counts as no.
  DWORD value = 0, type = 0, bytes = sizeof value;
  return key.Open(HKEY_CURRENT_USER, kSettings, KEY_READ) == 0 &&
         RegQueryValueExW(key.get(), L"CreateTestDeltaGeodatabase", nullptr, &type, &value, &bytes) == 0 &&
         type == REG_DWORD && value == 1;
}

// Called after the first toolbox was copied. It only warns: the package is made all the same.
void warnOfToolboxLeftOut(IGPToolbox& toolbox) {
  BString path;
  check(toolbox.get_PathName(path.out()));
  warn(L"A package takes one toolbox. Of '" + String(path.c_str()) +
       L"' it has only what that one uses: package it by itself.");
}

}  // namespace

// Both kinds of data are asked for here whatever the caller wants, as the interface has no flags
// for them. The check for a copy into itself has to stay ahead of makePackage, which is handed the
// package folder.
HRESULT ConsolidateProjectClass::ConsolidateFolder(const wchar_t* folderPath, bool,
                                                   FileSystemPath packageFolder, IEnvelope* extent,
                                                   bool extentForDatabasesOnly, bool schemaOnly,
                                                   const wchar_t* configKeyword, IStringArray* extraFiles,
                                                   ITrackCancel* trackCancel) {
  if (!folderPath) return E_POINTER;
  // Before anything is written, the user's files included.
  RETURN_IF_FAILED(answer([&] { refuseCopyIntoItself(folderPath, packageFolder.view()); }));
  RunPlace place{packageFolder, false, extraFiles, trackCancel};
  // Built before the loop may rename `userData`, so that each extra file is compared with the same
  // folder.
  const String own = String(folderPath) + L"/" + place.names.userData;  // of one that was a package itself
  // If the folder holds userdata/a.txt and a.txt is an extra file too, the extra files go to
  // another folder, under a name that is still free in the packed one. Without a clash the usual
  // name stays.
  for (const String& file : StringArray(extraFiles))
    if (FileExists((own + L"/" + FileSystemPath(file).GetFile()).view()))
      place.names.userData = FileSystemPath(freeFile(folderPath, L"userdata")).GetFile();
  // The work captures by reference, here as in the other drivers: it has to run before makePackage
  // returns.
  return makePackage(*run_, place,
                     optionsWith(true, true, extent, extentForDatabasesOnly, schemaOnly, configKeyword),
                     [&] { packFolder(*run_, folderPath); });
}

// Nothing here reads address locators.
HRESULT ConsolidateProjectClass::ConsolidateLocator(ILocatorName* locator, bool, FileSystemPath,
                                                    IStringArray*, ITrackCancel*, IEnvelope*) {
  // A null locator gives E_POINTER, and a real one E_FAIL with a message. The other arguments are
  // not looked at, so nothing is written.
  return locator ? reportError(E_FAIL, L"Address locators cannot be packaged here.") : E_POINTER;
}

// `keywordOrOptions` has two uses: it is either a configuration keyword or a list that starts an
// offline package. Only the word "olm" in it tells them apart, and most of the steps below depend
// on the answer, so their order matters.
HRESULT ConsolidateProjectClass::ConsolidateMap(
    const wchar_t* mapDocument, bool copyDataA, bool copyDataB, FileSystemPath packageFolder,
    IEnvelope* extent, bool extentForDatabasesOnly, bool schemaOnly, bool withToolboxes, bool withTools,
    bool convertAllData, bool skipServerSupportTests, bool copySqliteSources, const wchar_t* keywordOrOptions,
    IStringArray* extraFiles, ITrackCancel* trackCancel, ISpatialReference* spatialReference) {
  if (!mapDocument) return E_POINTER;
  Options options =
      optionsWith(copyDataA, copyDataB, extent, extentForDatabasesOnly, schemaOnly, keywordOrOptions);
  // Set before the list is read: an offline package turns this on, and the caller's false would
  // otherwise undo it.
  options.convertAllData = convertAllData;
  options.skipServerSupportTests = skipServerSupportTests;
  options.copySqliteSources = copySqliteSources;
  options.spatialReference = spatialReference;
  // It works on a copy of all options, so those above must be filled in by now. The test below
  // must come later, since an offline package converts all data and so goes without toolboxes even
  // if the caller asked for them.
  readOfflineOptions(keywordOrOptions, options);
  // What is converted whole goes without toolboxes.
  if (options.convertAllData) options.copyDataA = options.copyDataB = true, withToolboxes = withTools = false;
  RunPlace place{packageFolder, true, extraFiles, trackCancel};
  // `place` is changed before makePackage gets it; the names of the folders are settled there and
  // not by the work.
  if (options.offlineMode) {
    place.names.release = L"data";
    // The registry is asked for offline packages alone.
    options.withTestChanges = wantsTestChanges();
  }
  return makePackage(*run_, place, options,
                     [&] { copyMapDocuments(*run_, {mapDocument}, withToolboxes, withTools); });
}

// `configKeyword` is not read as a list of options here: "olm" would stay a keyword. The unnamed
// flag has no effect.
HRESULT ConsolidateProjectClass::ConsolidateLayers(IArray* layers, bool copyDataA, bool copyDataB,
                                                   FileSystemPath packageFolder, IEnvelope* extent,
                                                   bool extentForDatabasesOnly, bool schemaOnly, bool,
                                                   bool skipServerSupportTests, const wchar_t* configKeyword,
                                                   bool convertComplexLayers, IStringArray* extraFiles,
                                                   ITrackCancel* trackCancel) {
  if (!layers) return E_POINTER;
  Options options =
      optionsWith(copyDataA, copyDataB, extent, extentForDatabasesOnly, schemaOnly, configKeyword);
  options.skipServerSupportTests = skipServerSupportTests;
  options.convertComplexLayers = convertComplexLayers;
  return makePackage(*run_, {packageFolder, true, extraFiles, trackCancel}, options,
                     [&] { copyLayers(*run_, *layers); });
}

// One toolbox is copied, the first of the set. The others are gathered beforehand and named in
// warnings once the copy is made. There is no flag for the schema alone, so that option is false.
HRESULT ConsolidateProjectClass::ConsolidateToolboxes(ISet* toolboxes, bool copyDataA, bool copyDataB,
                                                      FileSystemPath packageFolder, IEnvelope* extent,
                                                      bool extentForDatabasesOnly,
                                                      const wchar_t* configKeyword, IStringArray*,
                                                      IStringArray* extraFiles, ITrackCancel* trackCancel) {
  if (!toolboxes) return E_POINTER;
  ComPtr<IUnknown> first;
  // Without it, the set would go on from wherever its last reader stopped.
  RETURN_IF_FAILED(toolboxes->Reset());
  // The answer is not kept: what counts is whether `first` turns out to be a toolbox, which is
  // tested below.
  toolboxes->Next(first.out());
  const auto toolbox = query<IGPToolbox>(first);
  if (!toolbox) return reportError(E_FAIL, L"There is no toolbox to package.");
  std::vector<ComPtr<IGPToolbox>> others;  // a package has one, and what its tools use
  // Goes on behind the first item. Items of other kinds are skipped without a warning.
  for (ComPtr<IUnknown> next; toolboxes->Next(next.out()) == S_OK;)
    if (const auto other = query<IGPToolbox>(next)) others.push_back(other);
  return makePackage(*run_, {packageFolder, true, extraFiles, trackCancel},
                     optionsWith(copyDataA, copyDataB, extent, extentForDatabasesOnly, false, configKeyword),
                     [&] {
                       // The item in the package is named after the package folder, not after the
                       // toolbox.
                       run_->packageItemName = packageName(*run_);
                       copyToolbox(*run_, *toolbox);
                       for (const auto& other : others) warnOfToolboxLeftOut(*other);
                     });
}

// The flags for converting and for server tests are set after optionsWith, which does not know
// them. SaveResult uses copyResult too, but hands it a file to write.
HRESULT ConsolidateProjectClass::ConsolidateResult(IGeoProcessorResult* result, bool copyDataA,
                                                   bool copyDataB, FileSystemPath packageFolder,
                                                   IEnvelope* extent, bool extentForDatabasesOnly,
                                                   bool convertAllData, bool skipServerSupportTests,
                                                   const wchar_t* configKeyword, IStringArray*,
                                                   IStringArray* extraFiles, ITrackCancel* trackCancel) {
  if (!result) return E_POINTER;
  Options options = optionsWith(copyDataA, copyDataB, extent, extentForDatabasesOnly, false, configKeyword);
  options.convertAllData = convertAllData;
  options.skipServerSupportTests = skipServerSupportTests;
  return makePackage(*run_, {packageFolder, true, extraFiles, trackCancel}, options, [&] {
    run_->packageItemName = packageName(*run_);
    copyResult(*run_, *result, L"");
  });
}

// Packs the toolbox of a task and, for a service, also what the server needs. `stageForService`
// decides on the names of folders and on converting all data; `rebuildServiceToolbox` has a say in
// the toolbox of the service only when staging, but skips the server tests in either case.
HRESULT ConsolidateProjectClass::ConsolidateTask(IGPToolbox* toolbox, bool copyDataA, bool copyDataB,
                                                 FileSystemPath packageFolder, IEnvelope* extent,
                                                 bool extentForDatabasesOnly, bool schemaOnly,
                                                 bool stageForService, bool rebuildServiceToolbox,
                                                 const wchar_t* name, IStringArray*, IStringArray* extraFiles,
                                                 ITrackCancel* trackCancel) {
  if (!toolbox) return E_POINTER;
  // The argument called `name` is used as the configuration keyword.
  Options options = optionsWith(copyDataA, copyDataB, extent, extentForDatabasesOnly, schemaOnly, name);
  options.convertAllData = stageForService;
  options.skipServerSupportTests = rebuildServiceToolbox;
  RunPlace place{packageFolder, true, extraFiles, trackCancel};
  // Only the release folder takes its name from staging; the other names stay.
  if (stageForService) place.names.release = PackageFolders::namesForStaging().release;
  return makePackage(*run_, place, options, [&] {
    run_->packageItemName = packageName(*run_);
    const PackedTasks tasks = copyTaskToolbox(*run_, *toolbox);
    if (stageForService) {
      // Comes after the copy, because it works on the toolbox that copyTaskToolbox has made.
      writeResultServices(*run_, tasks.toolbox);
      if (rebuildServiceToolbox)
        buildServiceToolbox(*run_, tasks);
      else
        copyServiceToolbox(tasks);
    }
    // Done last, when nothing here writes to the toolboxes any more, and for packages without a
    // service too.
    for (const String& file : tasks.allToolboxes) setReadOnly(file.view(), true);
  });
}

// An old file stays until the new one is whole.
HRESULT ConsolidateProjectClass::SaveResult(IGeoProcessorResult* result, String resultPath) {
  if (!result) return E_POINTER;
  return answer([&] {
    FileSystemPath path(wholePath(resultPath.view()));
    const String ending = path.GetExtension();
    // The ending includes its dot, so character 1 is the first one behind it. "lots 2024.1" has
    // the ending ".1" and becomes "lots 2024.1.rlt", while "lots.txt" becomes "lots.rlt". A lone
    // dot at the end is too short for the test.
    if (ending.GetLength() > 1 && std::iswdigit(static_cast<std::wint_t>(ending.GetAt(1))))
      path = FileSystemPath(path.str() + L".rlt");  // "lots 2024.1" and "lots 2024.2" are two
    else
      path.SetExtension(L".rlt");
    // For "lots.rlt" a free name based on "~lots.rlt" in the same folder. The old file is not
    // touched while copyResult works.
    const String written = freeFile(path.GetPath(), L"~" + path.GetFile());
    // `run_` outlives the call, so options of an earlier package would otherwise shape this
    // result.
    run_->options = {};
    // From the final path, so that the result is called "lots" and not "~lots".
    run_->packageItemName = path.GetBaseName();
    copyResult(*run_, *result, written);
    if (const std::error_code error = takePlace(toSystemPath(written.view()), toSystemPath(path.view())))
      throw Failure{E_FAIL, L"'" + path.str() + L"' cannot be written: " + fromUtf8(error.message())};
  });
}

// Fills the stores of the run, then lets the toolbox, its service toolbox and the result file
// beside them be changed by those stores. The functions that do it get only the run, so the stores
// must be complete before the first of them is called.
HRESULT ConsolidateProjectClass::SwizzleToolbox(SwizzleHelper* swizzleHelper, const wchar_t* toolboxPath,
                                                IArray* folderDataStores, IArray* databaseDataStores,
                                                const wchar_t* serverHostName) {
  if (!toolboxPath) return E_POINTER;
  return answer([&] {
    const auto toolboxAt = [&](const String& path) {
      ComPtr<IUnknown> opened;
      check(query<IGPUtilitiesData>(run_->utilities)->OpenToolbox(path, opened.out()));
      if (const auto toolbox = query<IGPToolbox>(opened)) return toolbox;
      throw Failure{E_FAIL, L"'" + path.str() + L"' is no toolbox."};
    };
    const String path = wholePath(toolboxPath), service = serviceToolboxOf(path);
    // Opened before the stores are touched: a path that is no toolbox leaves them as they were.
    const auto toolbox = toolboxAt(path);
    FileSystemPath result(path);
    result.SetExtension(L".rlt");
    ServerStores& stores = run_->stores;
    // Emptied first, so that nothing of an earlier call stays in a field that is not set below.
    stores = ServerStores();
    stores.swizzling = true;
    stores.helper = swizzleHelper;
    stores.folders = folderDataStores;
    stores.databases = databaseDataStores;
    stores.hostName = serverHostName;
    stores.toolboxFolder = result.GetPath();
    swizzleTaskToolbox(*run_, *toolbox);
    // The service toolbox is optional, and is opened only if its file is there.
    if (FileExists(service.view())) swizzleTaskToolbox(*run_, *toolboxAt(service));
    swizzleResult(*run_, result, path);
  });
}

}  // namespace qiro
