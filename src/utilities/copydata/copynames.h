// What the copies of a transfer are called.
#pragma once

#include <optional>

#include "platform/geodatabase/sqlsyntax.h"
#include "platform/geodatabase/targetnames.h"
#include "src/utilities/copydata/datasetlists.h"

namespace qiro {

struct Rename {
  String from, to;
  qiroDatasetType type = qiroDTAny;  // qiroDTAny for all
  String keyword;
};

class CopyNames {
 public:
  struct Wishes {
    ComPtr<IDatasetName> source;  // null when a workspace is copied
    String output;                // the wanted name of the source's copy
    String keyword;               // the configuration keyword of all; may be empty
    bool keepNames = false;       // of what lies in the source
    std::vector<Rename> renames{};
    // Copies out of a remote database take free names of the target, whatever else was wished.
    bool toLocal = false;
  };
  CopyNames(Wishes wishes, IWorkspace* target);

  void nameAll(IEnumNameMapping& mappings);
  // Whether somebody else had a wanted name.
  bool madeUnique() const { return madeUnique_; }

 private:
  bool isOwn(INameMapping& mapping) const;
  void nameOwn(INameMapping& mapping);
  void name(INameMapping& mapping, bool atTop);
  const Rename* renameOf(IDatasetName* source) const;
  String derived(const String& current) const;
  String freeName(const String& current);
  String tableOf(const String& name) const;

  Wishes wishes_;
  String inFull_;                     // the wanted name, on a server with its schema
  ComPtr<ISQLSyntax> syntax_;         // null for folders
  std::optional<TargetNames> taken_;  // for who takes free names
  bool madeUnique_ = false;
};

}  // namespace qiro
