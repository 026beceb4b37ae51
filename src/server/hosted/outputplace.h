// Where an output lies in the organisation's database: "/data/managed.pld/roads".
#pragma once

#include "platform/geodatabase/workspace.h"
#include "platform/text/string.h"

namespace qiro {

struct OutputPlace {
  String connectionFile;
  String table;

  // Without a connection file for paths that lead elsewhere.
  explicit OutputPlace(const wchar_t* catalogPath);
  ComPtr<IWorkspace> open() const;  // throws
};

}  // namespace qiro
