#include "platform/geodatabase/meantfield.h"

#include <algorithm>
#include <map>
#include <numeric>
#include <tuple>

#include "platform/base/characters.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/text/bstring.h"

namespace qiro {
namespace {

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

// "population_2020" and "population_2021" are "population" and "populati_1" where names are short, and two fields
// NAME are "NAME" and "NAME_1" in a copy. The beginning that such names share, without the number.
std::wstring_view stemOf(std::wstring_view name) {
  const std::size_t line = name.find_last_not_of(L"0123456789");
  const bool isNumbered = line != name.npos && line > 0 && line + 1 < name.size() && name[line] == L'_';
  return isNumbered ? name.substr(0, line) : name;
}
bool areOfOneKin(std::wstring_view one, std::wstring_view other) {
  const std::wstring_view a = stemOf(one), b = stemOf(other);
  const std::size_t shared = std::min(a.size(), b.size());
  return (a.size() == b.size() || one.size() == other.size()) &&
         equalNoCase(a.substr(0, shared), b.substr(0, shared));
}

class Places {
 public:
  Places(IFields& target, const std::vector<FieldOnItsWay>& fields) : fields_(fields) {
    std::int32_t place = 0;
    for (const ComPtr<IField>& field : elementsOf(&target)) {
      BString name;
      auto type = qiroFieldTypeUnknown;
      check(field->get_Name(name.out()));
      check(field->get_Type(&type));
      const bool isOpen = type != qiroFieldTypeOID && type != qiroFieldTypeGeometry;
      names_.emplace_back(isOpen ? name.view() : std::wstring_view());
      if (isOpen) places_[lower(name.view())].push_back(place);
      ++place;
    }
    for (const FieldOnItsWay& field : fields) ways_ = std::max(ways_, field.names.size());
    for (std::size_t way = 0; way < ways_; ++way) {
      std::vector<std::int32_t>& found = found_.emplace_back();
      for (std::size_t i = 0; i < fields.size(); ++i) {
        const std::int32_t there = find(nameOf(i, way));
        const bool isKnown = way > 0 && there == found_.front()[i];
        found.push_back(there < 0 || way == 0 || isKnown || isClear(i, way) ? there : -1);
      }
    }
  }

  std::vector<std::int32_t> assigned() const {
    std::vector<std::int32_t> result(fields_.size(), -1);
    for (const std::vector<std::size_t>& rivals : groups()) {
      const auto way =
          std::ranges::find_if(found_, [&](const auto& places) { return areApart(places, rivals); });
      if (way == found_.end())
        chooseInTurn(rivals, result);
      else
        for (const std::size_t field : rivals) result[field] = (*way)[field];
    }
    return result;
  }

 private:
  static std::wstring lower(std::wstring_view name) {
    String text(name);
    text.MakeLower();
    return text.str();
  }
  // Servers may have two that differ in the case of their letters alone.
  std::int32_t find(const String& name) const {
    const auto found = places_.find(lower(name.view()));
    if (name.IsEmpty() || found == places_.end()) return -1;
    const auto same = std::ranges::find_if(found->second, [&](std::int32_t place) {
      return names_[static_cast<std::size_t>(place)] == name.view();
    });
    return same == found->second.end() ? found->second.front() : *same;
  }
  const String& nameOf(std::size_t field, std::size_t way) const {
    static const String none;
    const std::vector<String>& names = fields_[field].names;
    return way < names.size() ? names[way] : none;
  }
  // Which of several shortened fields is meant is known only when all of them are there, and of numbered ones when
  // there are not more than the source has.
  bool isClear(std::size_t field, std::size_t way) const {
    const String &first = nameOf(field, 0), &now = nameOf(field, way);
    const bool isShort = now.GetLength() < first.GetLength();
    const bool isNumbered = stemOf(now.view()) != now.view() && stemOf(first.view()) == first.view();
    if (!isShort && !isNumbered) return true;
    const auto isKin = [&](std::wstring_view other) { return areOfOneKin(other, now.view()); };
    std::ptrdiff_t count = 0;
    for (std::size_t i = 0; i < fields_.size(); ++i) count += isKin(nameOf(i, way).view());
    const std::ptrdiff_t there = std::ranges::count_if(names_, isKin);
    return isShort ? there == count : there <= count;
  }
  // Fields that could take each other's places.
  std::vector<std::vector<std::size_t>> groups() const {
    std::vector<std::size_t> parent(fields_.size());
    std::iota(parent.begin(), parent.end(), std::size_t{0});
    const auto root = [&](std::size_t i) {
      while (parent[i] != i) i = parent[i] = parent[parent[i]];
      return i;
    };
    std::map<std::int32_t, std::size_t> first;
    for (std::size_t i = 0; i < fields_.size(); ++i)
      for (const auto& places : found_)
        if (places[i] >= 0) parent[root(i)] = root(first.try_emplace(places[i], i).first->second);
    std::map<std::size_t, std::vector<std::size_t>> members;
    for (std::size_t i = 0; i < fields_.size(); ++i) members[root(i)].push_back(i);
    std::vector<std::vector<std::size_t>> result;
    for (auto& [id, group] : members) result.push_back(std::move(group));
    return result;
  }
  static bool areApart(const std::vector<std::int32_t>& places, const std::vector<std::size_t>& fields) {
    std::vector<std::int32_t> all;
    for (const std::size_t field : fields) all.push_back(places[field]);
    std::ranges::sort(all);
    return all.front() >= 0 && std::ranges::adjacent_find(all) == all.end();
  }
  // The source's own fields before joined ones, and better names before others.
  void chooseInTurn(const std::vector<std::size_t>& rivals, std::vector<std::int32_t>& result) const {
    std::vector<std::tuple<std::size_t, std::size_t, std::size_t>> claims;
    std::vector<std::int32_t> taken;
    for (const std::size_t field : rivals)
      for (std::size_t way = 0; way < ways_; ++way) claims.emplace_back(fields_[field].rank, way, field);
    std::ranges::sort(claims);
    for (const auto& [rank, way, field] : claims) {
      const std::int32_t place = found_[way][field];
      if (place < 0 || result[field] >= 0 || std::ranges::find(taken, place) != taken.end()) continue;
      taken.push_back(result[field] = place);
    }
  }

  const std::vector<FieldOnItsWay>& fields_;
  std::vector<std::wstring> names_;                           // empty for the id and the shape
  std::map<std::wstring, std::vector<std::int32_t>> places_;  // by small letters
  std::size_t ways_ = 0;                                      // to call a field
  std::vector<std::vector<std::int32_t>> found_;              // where each leads in each way; -1 for nowhere
};

}  // namespace

std::int32_t meantField(IFields& fields, const String& name) {
  std::int32_t found = -1, count = 0;
  check(fields.FindField(name, &found));
  if (found >= 0 || name.IsEmpty()) return found;
  check(fields.get_FieldCount(&count));
  for (std::int32_t i = 0, most = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString own;
    check(fields.get_Field(i, field.out()));
    check(field->get_Name(own.out()));
    const int common = commonParts(own.view(), name.view());
    if (common > most) most = common, found = i;
  }
  return found;
}

std::vector<std::int32_t> meantFields(IFields& target, const std::vector<FieldOnItsWay>& fields) {
  return Places(target, fields).assigned();
}

}  // namespace qiro
