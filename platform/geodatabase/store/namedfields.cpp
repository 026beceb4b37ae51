/*
 * Turns lists of field names and orders, as users and scripts write them, into the numbers of
 * fields in a table. forEachItem cuts the text at separators and offers each piece to a function
 * that looks it up; a piece that is not known grows past the next separator and is offered again.
 * What stays unknown to the end of the text is refused with a Failure.
 */
#include "platform/geodatabase/store/namedfields.h"

#include <algorithm>

#include "platform/com/answer.h"
#include "platform/text/string.h"
#include "platform/text/texttools.h"

namespace qiro::store {
namespace {

constexpr std::wstring_view kBlanks = L" \t\r\n";

std::wstring_view trimmed(std::wstring_view text) {
  const std::size_t first = text.find_first_not_of(kBlanks);
  if (first == text.npos) return {};
  return text.substr(first, text.find_last_not_of(kBlanks) + 1 - first);
}

std::wstring withoutQuotes(std::wstring_view text) { return textOfPiece(String(text)).str(); }

// The name as it stands goes first, so that quotes which belong to a field's name still find it.
std::int32_t fieldNamed(const TableInfo& table, std::wstring_view name) {
  const std::int32_t field = table.meant(name);
  return field >= 0 ? field : table.meant(withoutQuotes(name));
}

[[noreturn]] void refuse(const TableInfo& table, std::wstring_view name) {
  const std::wstring whose = table.name.empty() ? L"The rows have" : L"The table '" + table.name + L"' has";
  throw Failure{E_INVALIDARG, whose + L" no field '" + withoutQuotes(name) + L"'."};
}

// Hands out what stands between two separators. Where `take` does not know it, it may be the beginning of a name that
// has a separator of its own.
template <class Take>
void forEachItem(const TableInfo& table, std::wstring_view text, std::wstring_view separators, Take take) {
  while (!(text = trimmed(text)).empty()) {
    const std::size_t first = std::min(text.find_first_of(separators), text.size());
    std::size_t end = first;
    // With separators ",;" and a field "A,B", the text "A,B;C" offers "A", then "A,B", and goes on
    // with "C". A separator at the very beginning makes an empty item, which is skipped. As pieces
    // are offered again, take must add nothing when it returns false.
    while (first > 0 && !take(trimmed(text.substr(0, end)))) {
      // Names the shortest piece, not all the text that was tried.
      if (end == text.size()) refuse(table, trimmed(text.substr(0, first)));
      end = std::min(text.find_first_of(separators, end + 1), text.size());
    }
    text.remove_prefix(std::min(end + 1, text.size()));
  }
}

// "NAME D", "NAME descending", "NAME": what stands before the direction, where there is one.
struct OrderItem {
  std::wstring_view name;
  bool isDescending = false;

  // The name is a view into the text, which must outlive the item. A last word that is no
  // direction stays part of the name, as in "STREET NAME".
  explicit OrderItem(std::wstring_view text) : name(text) {
    const std::size_t blank = text.find_last_of(kBlanks);
    if (blank == text.npos) return;
    const String direction(text.substr(blank + 1));
    const auto isOne = [&](auto... words) { return ((direction.CompareNoCase(words) == 0) || ...); };
    isDescending = isOne(L"D", L"DESC", L"DESCENDING");
    if (isDescending || isOne(L"A", L"ASC", L"ASCENDING")) name = trimmed(text.substr(0, blank));
  }
};

// A script's list has "NAME D" in quotes.
bool takeField(const TableInfo& table, std::wstring_view text, std::vector<OrderedField>& order) {
  const std::wstring inner = withoutQuotes(text);
  for (const std::wstring_view each : {text, std::wstring_view(inner)}) {
    const OrderItem item(each);
    OrderedField found{fieldNamed(table, item.name), item.isDescending};
    // The last word may belong to the name after all: "GRADE D" is GRADE descending where there is
    // a GRADE, else a field "GRADE D" ascending.
    if (found.field < 0) found = {fieldNamed(table, each)};
    if (found.field >= 0) return order.push_back(found), true;
  }
  return false;
}

// "NAME, ID". In "NAME, ID D" nobody knows which of them goes down.
bool takeSeveral(const TableInfo& table, std::wstring_view text, std::vector<OrderedField>& order) {
  const OrderItem item(text);
  if (item.name.find(L',') == item.name.npos) return false;
  // An ascending direction is let through, as it changes nothing for the fields before it: "NAME,
  // ID ASC" sorts by both upwards.
  if (item.isDescending) {
    String meant(item.name);
    meant.Replace(L",", L";");
    throw Failure{E_INVALIDARG, L"The order '" + std::wstring(text) +
                                    L"' has a comma: fields are separated by semicolons, as in '" +
                                    meant.str() + L" D'."};
  }
  // An unknown name throws in there, so false from here means only that there was no comma.
  for (const std::int32_t field : fieldsIn(table, item.name)) order.push_back({field});
  return true;
}

}  // namespace

// Each field comes once, at the place where it is first named.
std::vector<std::int32_t> fieldsIn(const TableInfo& table, std::wstring_view names) {
  std::vector<std::int32_t> fields;
  bool areAll = false;
  forEachItem(table, names, L",;", [&](std::wstring_view name) {
    // The other names are still looked up, so an unknown one beside the star is refused.
    if (name == L"*") return areAll = true;
    const std::int32_t field = fieldNamed(table, name);
    if (field >= 0 && std::ranges::find(fields, field) == fields.end()) fields.push_back(field);
    return field >= 0;
  });
  // An empty list stands for all fields, as in a RowQuery; an empty text gives the same.
  return areAll ? std::vector<std::int32_t>() : fields;
}

std::vector<OrderedField> orderIn(const TableInfo& table, std::wstring_view order) {
  std::vector<OrderedField> fields;
  // Only semicolons separate here, so that a piece with commas reaches takeSeveral whole.
  // takeField goes first, for fields that have a comma in their names.
  forEachItem(table, order, L";", [&](std::wstring_view item) {
    return takeField(table, item, fields) || takeSeveral(table, item, fields);
  });
  return fields;
}

}  // namespace qiro::store
