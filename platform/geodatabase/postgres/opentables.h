// The tables that this program has open, by their numbers on the server.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>

namespace qiro::store::postgres {

class ServerTable;

class OpenTables {
 public:
  void keep(std::uint32_t id, const std::shared_ptr<ServerTable>& table);
  std::shared_ptr<ServerTable> find(std::uint32_t id) const;  // null where nobody has it open
  void unfollow();  // they were told new names that they do not have after all

 private:
  mutable std::mutex mutex_;
  std::map<std::uint32_t, std::weak_ptr<ServerTable>> all_;
};

}  // namespace qiro::store::postgres
