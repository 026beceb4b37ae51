// Rows that are read from a server's tables, by all threads. Before a table changes, its readers of the thread let go of
// it; the server waits for those of others.
#pragma once

#include <mutex>
#include <vector>

#include "platform/geodatabase/postgres/session.h"

namespace qiro::store::postgres {

class OpenReaders {
 public:
  void enter(OpenRows& rows);
  void leave(OpenRows& rows);
  void stop(std::uint32_t table);
  bool areNone() const;

 private:
  mutable std::mutex mutex_;
  std::vector<OpenRows*> all_;
};

}  // namespace qiro::store::postgres
