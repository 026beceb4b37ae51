// What the tables are like that drafts will replace, until these are made.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <string>

namespace qiro::store::postgres {

struct ServerSchema;

class AwaitedTables {
 public:
  void add(const std::string& draft, std::shared_ptr<const ServerSchema> old) {
    const std::lock_guard lock(mutex_);
    all_[draft] = std::move(old);
  }
  std::shared_ptr<const ServerSchema> find(const std::string& draft) const {  // null where it is for none
    const std::lock_guard lock(mutex_);
    const auto found = all_.find(draft);
    return found == all_.end() ? nullptr : found->second;
  }
  void remove(const std::string& draft) {
    const std::lock_guard lock(mutex_);
    all_.erase(draft);
  }

 private:
  mutable std::mutex mutex_;
  std::map<std::string, std::shared_ptr<const ServerSchema>> all_;
};

}  // namespace qiro::store::postgres
