// What stands between the values of a text table, told by its first lines.
#pragma once

#include <optional>
#include <string_view>

namespace qiro::store {

// Of tab, semicolon and comma the one that divides most of the first lines alike. 0 where none does: a line is one
// value.
char separatorIn(std::string_view beginning);

// What spreadsheets write above the names where they say it themselves: "sep=;", in any letters, and some in quotes.
struct NamedSeparator {
  char sign;
  std::size_t length;  // of what says it
};
std::optional<NamedSeparator> namedSeparator(std::string_view beginning);

}  // namespace qiro::store
