// Objects that exist once for a name: opening the name again gives the same object while somebody
// holds it. Whoever looks one up or lets one go holds this lock, so an object on its way out is never
// handed out again.
#pragma once

#include <mutex>

#include "platform/com/object.h"

namespace qiro {

std::recursive_mutex& sharedObjectsMutex();

// An Object whose last release happens under the lock. Its destructor takes it off its list.
template <class... Interfaces>
class SharedObject : public Object<Interfaces...> {
 public:
  using Object<Interfaces...>::Object;
  ULONG Release() override {
    const std::lock_guard lock(sharedObjectsMutex());
    return Object<Interfaces...>::Release();
  }
};

}  // namespace qiro
