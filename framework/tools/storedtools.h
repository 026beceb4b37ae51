// What a toolbox file holds. It is a storage with the streams
//
//   Toolbox      a version, the toolbox's alias, help file and help context, the names of its tools in their
//   order Tool NAME    a version, the tool's kind and texts, and what tools of the kind need: the name of an
//   installed tool
//
// Other streams, and tools of kinds that are not known here, stay as they are when the file is changed.
#pragma once

#include <vector>

#include "platform/gp/toolbox.h"
#include "platform/objects/storagefile.h"

namespace qiro {

struct StoredTool {
  qiroGPToolKind kind = qiroGPToolKindFunction;  // 0 for what only a newer release can read
  String name, displayName, description, category, helpFile;
  std::int32_t helpContext = 0;
  String installed;  // "CountFeatures_sample"
};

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
  void write(const StoredTool& tool);

  StorageFile file_;
  std::vector<String> names_;
};

}  // namespace qiro
