/*
 * Puts a text between quotes for an SQL statement, doubling quotes inside it and dropping NULs.
 */
#include "platform/geodatabase/store/sqltext.h"

#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

std::string quoted(std::string_view text, char quote) {
  std::string result(1, quote);
  for (const char c : text) {
    // Without the doubling a quote would end the text early: it's becomes 'it''s' as a literal.
    if (c == quote) result += quote;
    if (c != '\0') result += c;
  }
  return result += quote;
}

}  // namespace

std::string identifier(std::string_view name) { return quoted(name, '"'); }
std::string identifier(std::wstring_view name) { return identifier(toUtf8(name)); }
std::string literal(std::string_view text) { return quoted(text, '\''); }
std::string literal(std::wstring_view text) { return literal(toUtf8(text)); }

}  // namespace qiro::store
