#include "platform/geodatabase/postgres/openreaders.h"

#include <algorithm>

namespace qiro::store::postgres {

// The server has a limited number of connections for everybody: the reader that was opened first gives its
// own back.
void OpenReaders::enter(OpenRows& rows) {
  constexpr std::ptrdiff_t mostConnections = 8;  // for the readers of a thread
  const auto isCounted = [](const OpenRows* each) {
    return each->isOfThisThread() && each->hasOwnConnection();
  };
  OpenRows* first = nullptr;
  {
    const std::lock_guard lock(mutex_);
    all_.push_back(&rows);
    if (std::ranges::count_if(all_, isCounted) > mostConnections)
      first = *std::ranges::find_if(all_, isCounted);
  }
  if (first) first->letGo();
}

void OpenReaders::leave(OpenRows& rows) {
  const std::lock_guard lock(mutex_);
  std::erase(all_, &rows);
}

void OpenReaders::stop(std::uint32_t table) {
  std::vector<OpenRows*> readers;
  {
    const std::lock_guard lock(mutex_);
    std::ranges::copy_if(all_, std::back_inserter(readers), [&](const OpenRows* rows) {
      return rows->table() == table && rows->isOfThisThread();
    });
  }
  for (OpenRows* rows : readers) rows->letGo();
}

bool OpenReaders::areNone() const {
  const std::lock_guard lock(mutex_);
  return all_.empty();
}

}  // namespace qiro::store::postgres
