// Objects that are one for all who ask: as long as somebody holds the object of a key, whoever asks for it
// again gets the same one. Each thread has objects of its own.
//
//   static HeldObjects<ToolboxFile> open;
//   return open.get(path, [&] { return make<ToolboxFile>(path); });
//   ToolboxFile::~ToolboxFile() { open.forget(this); }     // of the class that the object really has
#pragma once

#include <map>
#include <mutex>
#include <utility>

#include "platform/com/comptr.h"
#include "platform/os/workingthread.h"
#include "platform/text/string.h"

namespace qiro {

template <class T>
class HeldObjects {
 public:
  template <class Make>
  ComPtr<T> get(const String& key, Make&& make) {
    if (auto known = find(key)) return known;
    ComPtr<T> made = make();
    put(key, made.get());
    return made;
  }
  ComPtr<T> find(const String& key) {
    const std::lock_guard lock(mutex_);
    const auto place = objects_.find(own(key));
    // Another thread may be deleting it just now: then nobody held it before this call.
    const bool isHeld = place != objects_.end() && place->second->AddRef() > 1;
    return isHeld ? ComPtr<T>::attach(place->second) : nullptr;
  }
  // Under another key than before, perhaps.
  void put(const String& key, T* object) {
    const std::lock_guard lock(mutex_);
    std::erase_if(objects_, [&](const auto& known) { return known.second == object; });
    objects_[own(key)] = object;
  }
  void forget(const T* object) {
    const std::lock_guard lock(mutex_);
    std::erase_if(objects_, [&](const auto& known) { return known.second == object; });
  }

 private:
  using Key = std::pair<std::uint64_t, std::wstring>;
  static Key own(const String& key) { return {ownThread(), key.str()}; }

  std::mutex mutex_;
  std::map<Key, T*> objects_;
};

}  // namespace qiro
