// KelCriticalSection: a lock that its owner may take again.
//
//   KelCriticalSection section;
//   const std::lock_guard guard(section);   // left with the scope, by an exception too
#pragma once

#include <mutex>

namespace qiro {

class KelCriticalSection {
 public:
  void Enter() { mutex_.lock(); }
  void Leave() { mutex_.unlock(); }

  void lock() { Enter(); }
  void unlock() { Leave(); }

 private:
  std::recursive_mutex mutex_;
};

}  // namespace qiro
