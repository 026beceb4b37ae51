// What tests of packages share: a package folder beside a geodatabase, and other programs that read what is
// packed.
#pragma once

#include <csignal>

#include "src/consolidation/copydata.h"
#include "src/consolidation/makepackage.h"
#include "tests/support/askedtracker.h"
#include "tests/support/rasters.h"

namespace qiro::test {

// Cancels when it is asked for the given time, or kills the process.
inline ComPtr<ITrackCancel> cancelSoon(int time, bool kills = false) {
  return make<AskedTracker>([=](int asked) {
    if (asked >= time && kills) raise(SIGKILL);
    return asked < time;
  });
}

class Packing : public Geodatabase {
 protected:
  void SetUp() override {
    Geodatabase::SetUp();
    std::filesystem::create_directory(package);
  }
  ComPtr<IDataset> dataset(const std::wstring& at) {
    ComPtr<IUnknown> opened;
    EXPECT_OK(packageRun.utilities->OpenDatasetFromPath(at.c_str(), opened.out()));
    return query<IDataset>(opened);
  }
  // Packs datasets by their paths. Answers the copies' paths, from the package on.
  HRESULT pack(const std::vector<std::wstring>& paths, const consolidation::Options& options = {}) {
    copies.clear();
    return consolidation::makePackage(packageRun, {package.wstring()}, options, [&] {
      for (const std::wstring& path : paths) {
        const consolidation::Packed packed = consolidation::copyData(packageRun, dataset(path));
        const std::wstring copy = catalogPathOf(packed.dataset.get()).str();
        const bool isInPackage = copy.starts_with(package.wstring() + L"/");
        copies.push_back(narrow(isInPackage ? copy.substr(package.wstring().size() + 1) : copy));
      }
    });
  }
  // The roads that were taken, joined by ", ".
  std::string routes() const {
    std::string all;
    for (const auto& [source, route] : packageRun.routes) all += (all.empty() ? "" : ", ") + narrow(route);
    return all;
  }
  // What GDAL reads of a layer of the package, without the name of its file.
  std::string read(const std::string& database, const std::string& layer) const {
    return run("ogrinfo -ro -q '" + (package / database).string() + "' '" + layer + "'");
  }
  // Whether a text stands anywhere in the bytes of the package, in any encoding that is used here.
  bool holds(const std::string& word) const {
    std::string wide;
    for (const char c : word) wide += std::string{c, '\0'};
    for (const auto& entry : std::filesystem::recursive_directory_iterator(package)) {
      std::string bytes;
      if (!entry.is_regular_file()) continue;
      EXPECT_TRUE(readFile(entry.path().wstring(), bytes));
      if (bytes.find(word) != std::string::npos || bytes.find(wide) != std::string::npos) return true;
    }
    return false;
  }

  const std::filesystem::path package = folder.path() / "package";
  consolidation::PackageRun packageRun;
  std::vector<std::string> copies;
};

}  // namespace qiro::test
