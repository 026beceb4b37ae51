#include "platform/geodatabase/store/namedfields.h"

#include <algorithm>
#include <optional>

#include "platform/com/answer.h"
#include "platform/text/dataformats.h"
#include "platform/text/string.h"
#include "platform/text/texttools.h"

namespace qiro::store {
namespace {

// "lots", "dbo.lots" and "town.dbo.lots" for "town.dbo.lots", and "lots" for "lots.shp".
bool isTable(std::wstring_view said, std::wstring_view table) {
  const auto isEndOf = [&](std::wstring_view whole) {
    if (said.empty() || said.size() > whole.size()) return false;
    const std::size_t before = whole.size() - said.size();
    return equalNoCase(whole.substr(before), said) && (before == 0 || whole[before - 1] == L'.');
  };
  return isEndOf(table) || isEndOf(table.substr(0, table.size() - formatOf(table).ending.size()));
}

// The table's name before that of a field, "lots" in "lots.Haus.Nr"; nothing where something else stands there.
std::wstring_view tableBefore(std::wstring_view own, std::wstring_view whole) {
  const bool isThere = whole.size() > own.size() + 1 && whole[whole.size() - own.size() - 1] == L'.' &&
                       equalNoCase(whole.substr(whole.size() - own.size()), own);
  return isThere ? whole.substr(0, whole.size() - own.size() - 1) : std::wstring_view();
}

// Of a join: "NAME", "lots.NAME". A field that was renamed since is called by its new name alone.
bool isCalled(std::wstring_view wanted, const FieldInfo& field) {
  const std::wstring_view table = tableBefore(field.ownName, field.name);
  return !table.empty() &&
         (equalNoCase(wanted, field.ownName) || isTable(tableBefore(field.ownName, wanted), table));
}

constexpr std::wstring_view kBlanks = L" \t\r\n";

std::wstring_view trimmed(std::wstring_view text) {
  const std::size_t first = text.find_first_not_of(kBlanks);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

std::wstring withoutQuotes(std::wstring_view text) { return textOfPiece(String(text)).str(); }

std::int32_t fieldNamed(const TableInfo& table, std::wstring_view name) {
  const std::int32_t field = fieldMeant(table, name);
  return field >= 0 ? field : fieldMeant(table, withoutQuotes(name));
}

[[noreturn]] void refuse(const TableInfo& table, std::wstring_view name) {
  const std::wstring whose = table.name.empty() ? L"The rows have" : L"The table '" + table.name + L"' has";
  throw Failure{E_INVALIDARG, whose + L" no field '" + withoutQuotes(name) + L"'."};
}

// Hands out what stands between two separators. Where `take` does not know it, it may be the beginning of a name that has
// a separator of its own.
template <class Take>
void forEachItem(const TableInfo& table, std::wstring_view text, std::wstring_view separators, Take take) {
  while (!(text = trimmed(text)).empty()) {
    const std::size_t first = std::min(text.find_first_of(separators), text.size());
    std::size_t end = first;
    while (!trimmed(text.substr(0, end)).empty() && !take(trimmed(text.substr(0, end)))) {
      if (end == text.size()) refuse(table, trimmed(text.substr(0, first)));
      end = std::min(text.find_first_of(separators, end + 1), text.size());
    }
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

// "A", "D", "DESC", "descending".
std::optional<bool> isDescending(std::wstring_view word) {
  const String direction(word);
  if (direction.CompareNoCase(L"D") == 0 || direction.StartsWithNoCase(L"DESC")) return true;
  if (direction.CompareNoCase(L"A") == 0 || direction.StartsWithNoCase(L"ASC")) return false;
  return std::nullopt;
}

struct OrderItem {
  std::wstring_view name;
  std::optional<bool> isDescending;

  explicit OrderItem(std::wstring_view text) : name(text) {
    const std::size_t blank = text.find_last_of(kBlanks);
    if (blank == text.npos || !(isDescending = store::isDescending(text.substr(blank + 1)))) return;
    name = trimmed(text.substr(0, blank));
  }
};

bool takeOrdered(const TableInfo& table, std::wstring_view text, std::vector<OrderedField>& order) {
  const OrderItem item(text);
  if (const std::int32_t field = fieldNamed(table, item.name); field >= 0)
    return order.push_back({field, item.isDescending.value_or(false)}), true;
  if (const std::int32_t field = fieldNamed(table, text); field >= 0)
    return order.push_back({field}), true;
  const std::wstring inner = withoutQuotes(text);  // a script's list has "NAME D" in quotes
  return inner.size() < text.size() && takeOrdered(table, inner, order);
}

// "NAME, ID". In "NAME, ID D" nobody knows which of them goes down.
bool takeSeveral(const TableInfo& table, std::wstring_view text, std::vector<OrderedField>& order) {
  const OrderItem item(text);
  if (item.name.find(L',') == item.name.npos) return false;
  if (item.isDescending.value_or(false)) {
    String meant(item.name);
    meant.Replace(L",", L";");
    throw Failure{E_INVALIDARG, L"The order '" + std::wstring(text) +
                                    L"' has a comma: fields are separated by semicolons, as in '" +
                                    meant.str() + L" D'."};
  }
  for (const std::int32_t field : fieldsIn(table, item.name)) order.push_back({field});
  return true;
}

}  // namespace

std::int32_t fieldMeant(const TableInfo& table, std::wstring_view wanted) {
  if (const std::int32_t whole = table.find(wanted); whole >= 0) return whole;
  const auto known = std::ranges::find_if(
      table.fields, [&](const FieldInfo& field) { return !field.ownName.empty() && isCalled(wanted, field); });
  if (known != table.fields.end()) return static_cast<std::int32_t>(known - table.fields.begin());
  for (std::size_t dot = wanted.find(L'.'); dot != wanted.npos; dot = wanted.find(L'.', dot + 1))
    if (const std::int32_t own = table.find(wanted.substr(dot + 1)); own >= 0 && isTable(wanted.substr(0, dot), table.name))
      return own;
  constexpr std::wstring_view ids[] = {L"oid", L"rowid", L"_rowid_"};
  return std::ranges::any_of(ids, [&](std::wstring_view each) { return equalNoCase(each, wanted); }) ? table.oid : -1;
}

std::wstring dotted(std::span<const std::wstring> name) {
  std::wstring whole;
  for (const std::wstring& part : name) whole += (whole.empty() ? L"" : L".") + part;
  return whole;
}

std::vector<std::int32_t> fieldsIn(const TableInfo& table, std::wstring_view names) {
  std::vector<std::int32_t> fields;
  bool areAll = false;
  forEachItem(table, names, L",;", [&](std::wstring_view name) {
    if (name == L"*") return areAll = true;
    const std::int32_t field = fieldNamed(table, name);
    if (field >= 0 && std::ranges::find(fields, field) == fields.end()) fields.push_back(field);
    return field >= 0;
  });
  return areAll ? std::vector<std::int32_t>() : fields;
}

std::vector<OrderedField> orderIn(const TableInfo& table, std::wstring_view order) {
  std::vector<OrderedField> fields;
  forEachItem(table, order, L";", [&](std::wstring_view item) {
    return takeOrdered(table, item, fields) || takeSeveral(table, item, fields);
  });
  return fields;
}

}  // namespace qiro::store
