// What all drivers have in common: a run begins with checks and new folders, and ends with everything closed
// and tidied, however it went.
//
//   return makePackage(run, {packageFolder, true, extraFiles, cancel}, options, [&] { … });
#pragma once

#include <functional>

#include "platform/com/trackcancel.h"
#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

struct RunPlace {
  String packageFolder;
  bool withParts = true;  // a release and a common-data folder
  IStringArray* extraFiles = nullptr;
  ITrackCancel* trackCancel = nullptr;
  PackageFolders::Names names = {};
};

// `work` throws what fails. E_ABORT when the caller cancels; words are left for every failure.
HRESULT makePackage(PackageRun& run, const RunPlace& place, const Options& options,
                    const std::function<void()>& work);

// Brings more into the package that the last run has made, with its options. What fails leaves that as it
// was.
HRESULT addToPackage(PackageRun& run, const std::function<void()>& work);

}  // namespace qiro::consolidation
