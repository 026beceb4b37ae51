// Of stores whose file another thread of this program may have for itself for a while: see readable().
#pragma once

#include <memory>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class ReadableFile {
 public:
  // Waits until the file can be read. Nobody takes it for himself as long as the answer lives.
  virtual std::shared_ptr<void> readable() = 0;

 protected:
  ~ReadableFile() = default;
};

// For who is about to take a lock that the other thread may need to come to its end.
inline std::shared_ptr<void> readable(WorkspaceStore& store) {
  auto* const file = dynamic_cast<ReadableFile*>(&store);
  return file ? file->readable() : nullptr;
}

}  // namespace qiro::store
