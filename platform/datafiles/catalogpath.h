// Catalog paths run from the file system into a database: "/data/city.gdb/transport/roads",
// "in_memory/points". They are taken apart like file paths; databases are told by their names.
#pragma once

#include "platform/text/filesystempath.h"

namespace qiro {

class GPCatalogPath : public FileSystemPath {
 public:
  using FileSystemPath::FileSystemPath;
  GPCatalogPath() = default;
  GPCatalogPath(const String& path) : FileSystemPath(path) {}

  String GetExtension(bool withDot = false) const { return FileSystemPath::GetExtension(withDot); }

  // The leading part that is a database by its name (dataformats.h), or "in_memory" at the beginning; empty
  // when there is none. The first of them counts.
  String GetDatabase() const;
  // What follows the database: "transport/roads"; the whole path when there is none.
  String GetInnerPath() const;

 private:
  std::size_t databaseEnd() const;  // 0 when there is none
};

}  // namespace qiro
