#include "platform/geodatabase/postgres/standins.h"

#include <algorithm>
#include <atomic>
#include <cctype>
#include <list>
#include <map>
#include <mutex>
#include <ranges>

#include "platform/base/characters.h"
#include "platform/os/utf8.h"

namespace qiro::store::postgres {
namespace {

std::mutex mutex;
// A list, because the handle from `begin` keeps an iterator to its entry, which must stay good
// while others come and go.
std::map<std::wstring, std::list<StandIn>> servers;
std::atomic<bool> areThere = false;  // names are looked up all the time

// What a name has behind that of the table it is made of: nothing, or "__ATTACH" and more. Not for other names.
std::optional<std::string> restBehind(const std::string& table, std::string_view name, bool isInAnyCase) {
  // For the table "roads", "roads__ATTACH" gives "__ATTACH" and "roads" gives an empty rest, while
  // "roads_old" gives nothing. A name shorter than the table's fails the comparison.
  const std::string_view begin = name.substr(0, table.size()), rest = name.substr(begin.size());
  const bool isIt = begin == table || (isInAnyCase && equalNoCase(fromUtf8(begin), fromUtf8(table)));
  const bool isOfTable = rest.empty() || equalNoCase(fromUtf8(rest.substr(0, 8)), L"__ATTACH");
  return isIt && isOfTable ? std::optional(std::string(rest)) : std::nullopt;
}

}  // namespace

std::shared_ptr<void> StandIns::begin(const std::wstring& server, StandIn next) {
  const std::lock_guard lock(mutex);
  std::list<StandIn>& all = servers[server];
  const auto own = all.insert(all.end(), std::move(next));
  areThere = true;
  // The handle points at the entry but does not delete it: its deleter takes it off the list. That
  // locks `mutex`, so the last handle must not be let go while the lock is held.
  return {&*own, [server, own](void*) {
            const std::lock_guard ending(mutex);
            servers[server].erase(own);
            if (servers[server].empty()) servers.erase(server);
            areThere = !servers.empty();
          }};
}

StandIns StandIns::on(const std::wstring& server) {
  StandIns result;
  if (!areThere) return result;
  const std::lock_guard lock(mutex);
  const auto found = servers.find(server);
  if (found == servers.end()) return result;
  // The newest come first, and `hide` asks those already taken, so an older one for the same owner
  // and name is left out.
  for (const StandIn& each : found->second | std::views::reverse)
    if (!result.hide(each.owner, each.name)) result.all_.push_back(each);
  // Only now, after the loop: one whose draft has its own name must first keep the older ones out.
  // After "roads" for "roads_1" and then "roads" for "roads", none is left.
  std::erase_if(result.all_, [](const StandIn& each) { return each.draft == each.name; });
  return result;
}

std::optional<std::string> StandIns::draftFor(std::string_view owner, std::string_view name) const {
  // Exact letters win over all entries before other letters are tried, so "Roads" and "roads" can
  // both stand in the list.
  for (const bool isInAnyCase : {false, true})
    for (const StandIn& each : all_)
      if (const auto rest = restBehind(each.name, name, isInAnyCase); rest && each.owner == owner)
        return each.draft + *rest;
  return {};
}

std::optional<std::string> StandIns::nameFor(std::string_view owner, std::string_view draft) const {
  for (const StandIn& each : all_)
    if (const auto rest = restBehind(each.draft, draft, false); rest && each.owner == owner)
      return each.name + *rest;
  return {};
}

bool StandIns::hide(std::string_view owner, std::string_view table) const {
  return std::ranges::any_of(
      all_, [&](const StandIn& each) { return each.owner == owner && restBehind(each.name, table, false); });
}

std::vector<std::string> StandIns::draftsFor(std::string_view name) const {
  std::vector<std::string> drafts;
  for (const StandIn& each : all_)
    if (const auto rest = restBehind(each.name, name, true)) drafts.push_back(each.draft + *rest);
  return drafts;
}

// Without quotes names are in small letters, whatever is written.
std::string StandIns::nameIn(std::string_view sql) const {
  // Bytes from 0x80 on belong to the word, which keeps letters of several bytes in UTF-8 whole.
  const auto isOfWord = [](char letter) {
    return std::isalnum(static_cast<unsigned char>(letter)) || letter == '_' || (letter & 0x80) != 0;
  };
  for (std::size_t begin = 0, end = 0; begin < sql.size(); begin = end) {
    const char quote = sql[begin] == '"' || sql[begin] == '\'' ? sql[begin] : '\0';
    // Quoted text is one piece up to the next quote of its kind, or to the end where none follows.
    // So words within a text in single quotes are not taken for names.
    end = quote ? std::min(sql.find(quote, begin + 1), sql.size() - 1) + 1 : begin + 1;
    while (!quote && isOfWord(sql[begin]) && end < sql.size() && isOfWord(sql[end])) ++end;
    std::string word(quote ? sql.substr(begin + 1, end - begin - 2) : sql.substr(begin, end - begin));
    if (!quote) std::ranges::transform(word, word.begin(), [](unsigned char c) { return std::tolower(c); });
    for (const StandIn& each : all_)
      if (quote != '\'' && restBehind(each.name, word, false)) return word;
  }
  return {};
}

}  // namespace qiro::store::postgres
