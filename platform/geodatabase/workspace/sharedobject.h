// Objects that exist once for a name: opening the name again gives the same object while somebody
// holds it. Geodatabases in files exist once for a thread and a name. Whoever looks one up or lets one go holds this lock, so
// an object on its way out is never handed out again.
//
// Nobody opens, reads, writes or closes data while he has it: he might wait for a thread that needs it to come to its end.
#pragma once

#include <mutex>

#include "platform/com/object.h"

namespace qiro {

std::recursive_mutex& sharedObjectsMutex();

// An Object that leaves its list with the last release, and ends behind that, without the lock.
template <class... Interfaces>
class SharedObject : public Object<Interfaces...> {
 public:
  using Object<Interfaces...>::Object;
  ULONG Release() override {
    std::unique_lock lock(sharedObjectsMutex());
    const bool isLast = Object<Interfaces...>::AddRef() == 2;  // this one, and that of the caller
    Object<Interfaces...>::Release();
    if (!isLast) return Object<Interfaces...>::Release();
    leaveList();
    lock.unlock();
    return Object<Interfaces...>::Release();
  }

 protected:
  virtual void leaveList() = 0;  // from now on nobody finds it
};

}  // namespace qiro
