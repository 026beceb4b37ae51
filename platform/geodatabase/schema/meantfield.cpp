#include "platform/geodatabase/meantfield.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <set>
#include <tuple>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

constexpr std::int32_t kNone = -1;

// How many parts two names have in common, from their ends on.
int commonParts(std::wstring_view a, std::wstring_view b) {
  for (int count = 0;; ++count) {
    const std::size_t dotA = a.rfind(L'.'), dotB = b.rfind(L'.');
    const auto last = [](std::wstring_view name, std::size_t dot) {
      return dot == name.npos ? name : name.substr(dot + 1);
    };
    if (!equalNoCase(last(a, dotA), last(b, dotB))) return count;
    if (dotA == a.npos || dotB == b.npos) return count + 1;
    a = a.substr(0, dotA), b = b.substr(0, dotB);
  }
}

using Names = std::multimap<String, std::int32_t, LessNoCase>;

// What a table calls the fields that take values from others: its id and its shape do not.
Names openFieldsOf(IFields& table) {
  Names names;
  std::int32_t place = 0;
  for (const ComPtr<IField>& field : elementsOf(&table)) {
    BString name;
    auto type = qiroFieldTypeUnknown;
    check(field->get_Name(name.out()));
    check(field->get_Type(&type));
    if (type != qiroFieldTypeOID && type != qiroFieldTypeGeometry) names.emplace(name.c_str(), place);
    ++place;
  }
  return names;
}

// Equal letters count first: servers have names that differ in their case alone.
std::int32_t placeOf(const Names& names, const String& name) {
  const auto [first, last] = names.equal_range(name);
  const auto same = std::find_if(first, last, [&](const auto& each) { return each.first == name; });
  if (same != last) return same->second;
  return first == last ? kNone : first->second;
}

// A copy tells fields of one name apart by numbers, "NAME" and "NAME_1": the name without its number.
std::wstring_view stemOf(std::wstring_view name) {
  const std::size_t line = name.find_last_not_of(L"0123456789");
  const bool isNumbered = line != name.npos && line > 0 && line + 1 < name.size() && name[line] == L'_';
  return isNumbered ? name.substr(0, line) : name;
}

// How many may stand for the same name as one does. Where names are cut, "population" and "populati_1" may.
std::ptrdiff_t countKin(const Names& names, std::wstring_view name, bool areCut) {
  const std::wstring_view stem = stemOf(name);
  const auto isKin = [&](std::wstring_view other) {
    const std::wstring_view own = stemOf(other);
    const std::size_t shared = std::min(own.size(), stem.size());
    return (own.size() == stem.size() || (areCut && other.size() == name.size())) &&
           equalNoCase(own.substr(0, shared), stem.substr(0, shared));
  };
  std::ptrdiff_t count = 0;
  for (auto each = areCut ? names.begin() : names.lower_bound(stem); each != names.end(); ++each) {
    const std::wstring_view other = each->first.view();
    if (!areCut && !equalNoCase(other.substr(0, stem.size()), stem)) break;
    count += isKin(other);
  }
  return count;
}

// Whose a numbered name is, or one that was cut, is known only while nobody else can have it: when a table has as many
// cut names of a kin as the source, and not more numbered ones.
bool isClear(const String& name, const String& uncorrected, const Names& source, const Names& target) {
  const bool isCut = name.GetLength() < uncorrected.GetLength();
  const bool isNumbered = stemOf(name.view()) != name.view() && name.GetLength() > uncorrected.GetLength();
  if (!isCut && !isNumbered) return true;
  const auto inSource = countKin(source, name.view(), isCut), inTarget = countKin(target, name.view(), isCut);
  return isCut ? inTarget == inSource : inTarget <= inSource;
}

// The places of all fields when they are called in one of the ways that SourceField::names has.
using Way = std::vector<std::int32_t>;

std::vector<Way> waysInto(const Names& target, const std::vector<SourceField>& fields) {
  std::vector<Way> ways;
  for (std::size_t way = 0;; ++way) {
    Names source;
    for (const SourceField& field : fields)
      if (way < field.names.size()) source.emplace(field.names[way], kNone);
    if (source.empty()) return ways;
    Way& places = ways.emplace_back(fields.size(), kNone);
    for (std::size_t i = 0; i < fields.size(); ++i) {
      const std::vector<String>& names = fields[i].names;
      const std::int32_t place = way < names.size() ? placeOf(target, names[way]) : kNone;
      const bool isKnown = way == 0 || place == ways.front()[i];
      const String& uncorrected = way < 2 ? names.front() : fields[i].withTable;
      if (place != kNone && (isKnown || isClear(names[way], uncorrected, source, target))) places[i] = place;
    }
  }
}

using Group = std::vector<std::size_t>;  // fields that could take each other's places

std::vector<Group> groupsOf(const std::vector<Way>& ways, std::size_t fields) {
  std::vector<std::size_t> leader(fields);
  std::iota(leader.begin(), leader.end(), std::size_t{0});
  const auto leaderOf = [&](std::size_t field) {
    while (leader[field] != field) field = leader[field] = leader[leader[field]];
    return field;
  };
  std::map<std::int32_t, std::size_t> firstAt;
  for (const Way& way : ways)
    for (std::size_t field = 0; field < fields; ++field)
      if (way[field] != kNone)
        leader[leaderOf(field)] = leaderOf(firstAt.try_emplace(way[field], field).first->second);
  std::vector<Group> groups(fields);  // by their leaders
  for (std::size_t field = 0; field < fields; ++field) groups[leaderOf(field)].push_back(field);
  std::erase_if(groups, [](const Group& group) { return group.empty(); });
  return groups;
}

bool givesEachItsOwn(const Way& way, const Group& group) {
  std::set<std::int32_t> places;
  return std::ranges::all_of(
      group, [&](std::size_t field) { return way[field] != kNone && places.insert(way[field]).second; });
}

// The source's own fields before joined ones, and within a table the better names.
void chooseInTurn(const std::vector<Way>& ways, const std::vector<SourceField>& fields, const Group& group,
                  std::vector<std::int32_t>& places) {
  std::vector<std::tuple<std::size_t, std::size_t, std::size_t>> turns;
  for (const std::size_t field : group)
    for (std::size_t way = 0; way < ways.size(); ++way) turns.emplace_back(fields[field].rank, way, field);
  std::ranges::sort(turns);
  std::set<std::int32_t> taken = {kNone};
  for (const auto& [rank, way, field] : turns)
    if (places[field] == kNone && taken.insert(ways[way][field]).second) places[field] = ways[way][field];
}

}  // namespace

std::int32_t meantField(IFields& fields, const String& name) {
  std::int32_t found = -1, count = 0;
  check(fields.FindField(name, &found));
  if (found >= 0 || name.IsEmpty()) return found;
  check(fields.get_FieldCount(&count));
  for (std::int32_t i = 0, most = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString whole;
    check(fields.get_Field(i, field.out()));
    const String own = nameInOwnTable(field.get());
    if (own.CompareNoCase(name) == 0) return i;
    if (!own.IsEmpty() && !name.EndsWithNoCase((L"." + own).view())) continue;
    check(field->get_Name(whole.out()));
    const int common = commonParts(whole.view(), name.view());
    if (common == most && found >= 0)  // conditions say "notes.NAME" for "notes.csv.NAME"
      if (const std::int32_t said = NamedFields(fields).find(name); said >= 0) return said;
    if (common > most) most = common, found = i;
  }
  return found;
}

std::vector<std::int32_t> meantFields(IFields& target, const std::vector<SourceField>& fields) {
  const std::vector<Way> ways = waysInto(openFieldsOf(target), fields);
  std::vector<std::int32_t> places(fields.size(), kNone);
  for (const Group& group : groupsOf(ways, fields.size())) {
    const auto way =
        std::ranges::find_if(ways, [&](const Way& each) { return givesEachItsOwn(each, group); });
    if (way == ways.end())
      chooseInTurn(ways, fields, group, places);
    else
      for (const std::size_t field : group) places[field] = (*way)[field];
  }
  return places;
}

}  // namespace qiro
