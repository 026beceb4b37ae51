// Whether data stays where it lies: because a server has it registered, cannot read it, or was not asked for.
#pragma once

#include "src/consolidation/packagerun.h"
#include "src/consolidation/source.h"

namespace qiro::consolidation {

// In a folder or database that is registered with the server that runs this process.
// `notThroughConnectionFile`: a database does not count that is reached by a connection file on disk.
bool isInDataStore(IName* name, bool notThroughConnectionFile);

// While one lives, its thread packs for people who do not reach that server: none of its data counts as
// there.
class PackageForOthers {
 public:
  PackageForOthers();
  ~PackageForOthers();
  PackageForOthers(const PackageForOthers&) = delete;
  PackageForOthers& operator=(const PackageForOthers&) = delete;

 private:
  const bool outer_;
};

bool isSupportedOnServer(IName* name);  // by the kind of its workspace
bool isUnsupported(IName* name);        // by its own kind

// What is copied: data of folders and local databases, and data of servers. The run's options, unless the
// data's own nature or the server decides.
struct CopyDecision {
  bool local = false, remote = false;
};
CopyDecision decideForPublishing(const Options& options, IName* name);

// Whether the data of a database on a server stays there.
bool staysOnServer(const Options& options, IWorkspace& workspace);

// Whether a path means the same where the package is used, as the server has what lies there, or will have it: a
// folder, a geodatabase, a dataset or a file, there or not yet. Not so what names data itself: scripts, toolboxes,
// documents and connection files come along, and are changed there.
bool staysWithServer(const PackageRun& run, const String& path);
// For who has asked for the datasets that stay. False where nothing is.
bool noteKept(PackageRun& run, const String& path);

// While one lives, its thread packs what a script finds from its own place: that comes along whoever has it. The data
// of databases on servers does not.
class FoundByScript {
 public:
  explicit FoundByScript(bool isFound = true);
  ~FoundByScript();
  FoundByScript(const FoundByScript&) = delete;
  FoundByScript& operator=(const FoundByScript&) = delete;
  static bool isPacked();

 private:
  const bool outer_;
};

// Whether the run leaves a dataset to the server, which has it; its name is noted then.
bool isKeptByReference(PackageRun& run, IName* name);

}  // namespace qiro::consolidation
