// Names and texts inside SQL statements, quoted as all databases take them.
#pragma once

#include <string>
#include <string_view>

namespace qiro::store {

// A name as an SQL identifier, and a text as an SQL literal. Neither can hold a NUL, which would end the
// statement.
std::string identifier(std::string_view name);
std::string identifier(std::wstring_view name);
std::string literal(std::string_view text);
std::string literal(std::wstring_view text);

}  // namespace qiro::store
