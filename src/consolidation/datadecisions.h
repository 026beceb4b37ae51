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

// Whether a path means the same where the package is used, because the server has what lies there: a folder, a
// geodatabase, a dataset or a file, there or not yet. What names data itself comes along, and is changed there:
// scripts, toolboxes, documents and connection files.
bool staysWithServer(PackageRun& run, const String& path);

// While one lives, its thread packs what a script finds from its own place. That comes along, whoever has it: only
// databases on servers stay.
class FoundByScript {
 public:
  explicit FoundByScript(bool isFound);
  ~FoundByScript();
  FoundByScript(const FoundByScript&) = delete;
  FoundByScript& operator=(const FoundByScript&) = delete;

 private:
  const bool outer_;
};

// Whether the run leaves a dataset to the server, which has it; its name is noted then.
bool isKeptByReference(PackageRun& run, IName* name);
// The same of whatever lies at a path; false where nothing does.
bool isKeptByReference(PackageRun& run, const String& path);

}  // namespace qiro::consolidation
