#include "platform/geodatabase/postgres/standins.h"

#include <atomic>
#include <map>
#include <mutex>

namespace qiro::store::postgres {
namespace {

std::mutex mutex;
std::map<std::wstring, std::vector<StandIn>> all;  // by the identities of servers
std::atomic<bool> areThere = false;                // names are looked up all the time

}  // namespace

std::wstring StandIns::put(const std::wstring& server, const StandIn& next) {
  const std::lock_guard lock(mutex);
  std::wstring before;
  std::erase_if(all[server], [&](const StandIn& each) {
    if (each.name == next.name) before = each.draft;
    return each.name == next.name;
  });
  if (!next.draft.empty()) all[server].push_back(next);
  if (all[server].empty()) all.erase(server);
  areThere = !all.empty();
  return before;
}

std::vector<StandIn> StandIns::on(const std::wstring& server) {
  if (!areThere) return {};
  const std::lock_guard lock(mutex);
  const auto found = all.find(server);
  return found == all.end() ? std::vector<StandIn>() : found->second;
}

}  // namespace qiro::store::postgres
