/*
 * Keeps one table of names for all threads, under a mutex.
 */
#include "platform/com/shownnames.h"

#include <map>
#include <mutex>

namespace qiro {
namespace {

std::mutex mutex;
// Never destroyed, so that a ShownName ending at exit still finds it.
std::map<std::wstring, std::wstring>& names = *new std::map<std::wstring, std::wstring>;

}  // namespace

ShownName::ShownName(std::wstring own, std::wstring shown) : own_(std::move(own)) {
  const std::lock_guard lock(mutex);
  names[own_] = std::move(shown);
}
ShownName::~ShownName() {
  const std::lock_guard lock(mutex);
  names.erase(own_);
}

std::wstring ShownName::in(std::wstring words) {
  const std::lock_guard lock(mutex);
  // The search goes on behind the inserted name, so that is not searched for the same `own` again.
  for (const auto& [own, shown] : names)
    for (std::size_t at = 0; (at = words.find(own, at)) != std::wstring::npos; at += shown.size())
      words.replace(at, own.size(), shown);
  return words;
}

}  // namespace qiro
