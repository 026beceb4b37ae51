// What the files that build Program ask of paths.
#pragma once

#include <utility>

#include "src/consolidation/packagerun.h"

namespace qiro::consolidation {

// What scripts name is not converted for servers: its fields keep their names.
class AsItIs {
 public:
  explicit AsItIs(Options& options)
      : options_(options), before_(std::exchange(options.skipServerSupportTests, false)) {}
  ~AsItIs() { options_.skipServerSupportTests = before_; }
  AsItIs(const AsItIs&) = delete;
  AsItIs& operator=(const AsItIs&) = delete;

 private:
  Options& options_;
  const bool before_;
};

bool isDatabase(const String& path);
bool isPlainFolder(const String& path);
bool isScript(const String& path);
bool isHere(const PackageRun& run, const String& path);  // a file, or data
void makeFolder(const String& folder);

// Null for one whose server does not answer.
ComPtr<IWorkspace> workspaceAt(const PackageRun& run, const String& database);

}  // namespace qiro::consolidation
