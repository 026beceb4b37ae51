// Where data goes in the package: all of one source workspace into one target, however many times something
// is copied from it.
//
//   Target& target = run.targets.of(workspace);
//   copyTable(table, target.freeName(name), target.workspace());
#pragma once

#include <deque>
#include <map>
#include <memory>
#include <set>
#include <string>

#include "platform/geodatabase/lateindexes.h"
#include "platform/geodatabase/targetnames.h"
#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"
#include "src/consolidation/options.h"
#include "src/consolidation/packagefolders.h"

namespace qiro::consolidation {

// A geodatabase and two folders, each made by the first call that asks for it. Their names belong to the
// target alone, made or not.
class Target {
 public:
  const ComPtr<IWorkspace>& source() const { return source_; }

  const String& workspacePath() const { return path_; }  // "v105/city.gdb", there or not
  bool hasWorkspace() const { return workspace_ != nullptr; }
  IWorkspace& workspace();  // begins with the domains of the source
  ComPtr<IName> workspaceName();
  // Where databases in a file go as files, this one does so now.
  void takeWholeFile() {
    if (takesWholeFile_) workspace();
  }
  // For who has copied a whole workspace to workspacePath() himself.
  void openCopiedWorkspace();

  const String& folderPath() const { return folder_; }  // "v105/city"
  const String& folder();
  const String& commonFolder();

  // A name for a new table, feature class or raster, as near to the wanted one as the geodatabase allows.
  // Nobody else gets it.
  String freeName(const String& wanted);
  // What a file of the source is called in commonFolder(), where names that differ in letter case alone are
  // one. Files that belong together have the same name up to their endings, and keep that in common.
  String fileName(const String& nameInSource);
  // The feature dataset that has the classes of one in the source; made with the first call. Null for an
  // empty name.
  ComPtr<IFeatureDataset> featureDataset(const String& nameInSource, ISpatialReference* reference);

  // Everything in the source has its copy here, at the same place inside: nothing needs to be copied one by
  // one.
  bool isCopiedWhole = false;
  bool isFolderCopied = false;  // the same for a folder, whose copy is folderPath()
  // Scripts write into it: it is there also without data.
  bool isNeeded = false;
  // Rows were removed: what they left behind in the file goes at the end.
  bool needsCompacting = false;

 private:
  friend class Targets;
  Target(const ComPtr<IWorkspace>& source, const Options& options);
  void make();
  void complete();
  void finish();

  ComPtr<IWorkspace> source_, workspace_;
  std::shared_ptr<LateIndexes> indexes_;  // of what is copied into the workspace
  String path_, folder_, commonFolder_;
  bool isSqlite_ = false, takesWholeFile_ = false;
  bool isInItsPlace_ = false;  // in folders that others use as well
  std::shared_ptr<TargetNames> names_;
  std::map<String, String> featureDatasets_;  // by their names in the source
  std::map<std::wstring, String> fileBases_;  // the same for files, without endings
  std::set<String, LessNoCase> takenBases_;
};

class Targets {
 public:
  // The target of a workspace's data, which stays at its address. `folders` and `options` decide where a new
  // one lies.
  Target& of(const ComPtr<IWorkspace>& source, const PackageFolders& folders, const Options& options);
  // Whether a path is that of a target workspace, or of one of its folders.
  bool isOne(const String& workspacePath) const;
  // Whether all that a source workspace holds has its copy at the same place in its target.
  bool isCopiedWhole(IWorkspace* source) const;

  // Something was removed from one of the target workspaces.
  void compactLater(IWorkspace* workspace);

  auto begin() { return targets_.begin(); }
  auto end() { return targets_.end(); }
  // When everything was copied: gives the geodatabases their indexes, and compacts them where that is due.
  void complete();
  // Lets go of all geodatabases. Others can open and move them now.
  void close();
  // The same for a package that nobody gets: all that was copied goes.
  void remove();

 private:
  bool isTaken(const String& base, const PackageFolders& folders) const;
  bool isTakenPath(const String& path) const;
  Target keptTarget(const ComPtr<IWorkspace>& source, qiroWorkspaceType type, const PackageFolders& folders,
                    const Options& options) const;

  std::deque<Target> targets_;
  std::map<std::wstring, std::size_t> bySource_;  // by where the source lies
};

// Puts all that a geodatabase in a file holds into the file itself. When the last one closes it SQLite would
// do that too, but not tell when there is no room: the rest would stay in a log beside the file.
void writeOut(IWorkspace& workspace);

// A name that a database takes: what it forbids becomes "_", and "a" goes before a beginning that it forbids.
void updateTableName(ISQLSyntax* syntax, String& name);

}  // namespace qiro::consolidation
