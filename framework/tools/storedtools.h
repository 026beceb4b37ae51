// What a toolbox file holds. It is a storage with the streams
//
//   Toolbox       a version, the toolbox's alias, help file and help context, the names of its tools in order
//   Tool NAME     a version, the tool's kind and texts, and the name of the installed tool that it stands for
//   Content NAME  what else tools of its kind need, as their classes write it; may be missing
//
// Other streams, and tools of kinds that are not known here, stay as they are when the file is changed. Paths
// are stored as seen from the toolbox's folder.
#pragma once

#include <vector>

#include "platform/gp/toolbox.h"
#include "platform/objects/storagefile.h"

namespace qiro {

struct StoredTool {
  qiroGPToolKind kind = qiroGPToolKindFunction;  // 0 for what only a newer release can read
  String name, displayName, description, category, helpFile;
  std::int32_t helpContext = 0;
  String installed;         // "CountFeatures_sample"
  ComPtr<IStream> content;  // in memory; may be null
};

bool isSame(const StoredTool& one, const StoredTool& other);

// All throw failures that name the file.
class StoredTools {
 public:
  StoredTools(const String& path, StorageFile::Use use);

  String alias, helpFile;
  std::int32_t helpContext = 0;

  const std::vector<String>& names() const { return names_; }
  bool has(const String& name) const;
  StoredTool tool(const String& name) const;
  void add(const StoredTool& tool);  // refuses a name that is taken
  // The tool may have got another name.
  void replace(const String& name, const StoredTool& tool);
  void remove(const String& name);
  void commit();

 private:
  std::vector<String>::const_iterator find(const String& name) const;
  void needFreeName(const String& name) const;
  void write(const StoredTool& tool);

  const String folder_;
  StorageFile file_;
  std::vector<String> names_;
};

}  // namespace qiro
