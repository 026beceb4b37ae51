// Of geodatabases in files: a table that has gone for a new one leaves it its names, whoever chose them.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class ReplacedNames {
 public:
  // Whether a table of that name has gone in the transaction at hand, or waits aside for what comes in its place.
  virtual bool isReplaced(std::wstring_view name) = 0;

 protected:
  ~ReplacedNames() = default;
};

inline bool isReplaced(WorkspaceStore& store, std::wstring_view name) {
  auto* const names = dynamic_cast<ReplacedNames*>(&store);
  return names && names->isReplaced(name);
}

}  // namespace qiro::store
