// The folder of the file that objects are written to, or read from. Within its scope processes write the
// paths in their values as seen from there, and read them as they are now: files and data can move together.
//
//   const StorageFolder here(L"/projects/town");
//   SaveObject(process, stream, false);
//
// Layers have the same from DocumentPlace, which stands as long.
#pragma once

#include <optional>

#include "platform/text/documentplace.h"
#include "platform/text/string.h"

namespace qiro {

class StorageFolder {
 public:
  explicit StorageFolder(const String& folder);  // empty: paths stay as they are
  ~StorageFolder();
  StorageFolder(const StorageFolder&) = delete;
  StorageFolder& operator=(const StorageFolder&) = delete;

  static const String& current();  // empty outside of such a scope: paths stay as they are

  // A path of a file as it is stored, and back.
  static String stored(const String& path);
  static String found(const String& path);

 private:
  const String before_;
  std::optional<DocumentPlace> layers_;
};

}  // namespace qiro
