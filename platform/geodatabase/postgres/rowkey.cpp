/*
 * Writes the SQL that names rows and finds them again, and turns what the server sends into 64-bit
 * ids. A whole key is its own id; other keys are named by a text, which numbers pairs with an id.
 * The text that a query selects and the one that a condition compares must therefore have the same
 * form.
 */
#include "platform/geodatabase/postgres/rowkey.h"

#include <algorithm>
#include <charconv>

#include "platform/geodatabase/postgres/binaryvalues.h"
#include "platform/geodatabase/postgres/connection.h"

namespace qiro::store::postgres {
namespace {

// With its schema, so that the search path cannot bring in another operator.
constexpr const char* equals = " OPERATOR(pg_catalog.=) ";

}  // namespace

std::string RowKey::of(const std::string& table) const {
  const std::string first = columns.empty() ? "" : table + "." + columns[0];
  if (isWhole()) return first;
  if (isOneColumn()) return first + "::pg_catalog.text";
  std::string row;
  for (const std::string& column : columns)
    row += (row.empty() ? "" : ", ") + table + "." + column + (isUnique ? "::pg_catalog.text" : "");
  // The text of an array can be taken apart again, which isSame relies on; the md5 of a row can
  // only be compared.
  return isUnique ? "ARRAY[" + row + "]::pg_catalog.text"
                  : "pg_catalog.md5(ROW(" + row + ")::pg_catalog.text)";
}

std::string RowKey::isSame(const std::string& table, const std::string& value) const {
  if (isWhole()) return table + "." + columns[0] + equals + value;
  // The value is cast and not the column, for an index on the column to help.
  if (isOneColumn()) return table + "." + columns[0] + equals + value + "::" + types[0];
  if (!hasSeveral()) return of(table) + equals + value;
  std::string all;  // column by column: the index of the key has them
  for (std::size_t i = 0; i < columns.size(); ++i)
    all += (i == 0 ? "" : " AND ") + table + "." + columns[i] + equals + "((" + value +
           "::pg_catalog.text[])[" + std::to_string(i + 1) + "])::" + types[i];
  return all;
}

std::string RowKey::listOf(std::span<const std::int64_t> ids) const {
  std::vector<std::string> names;
  for (const std::int64_t id : ids) {
    // Ids without a name drop out of the list, so they match no row.
    const std::optional<std::string> name = isWhole() ? std::to_string(id) : numbers->nameOf(id);
    if (name) names.push_back(*name);
  }
  return literal(arrayText(names)) + (isWhole() ? "::pg_catalog.int8[]" : "::pg_catalog.text[]");
}

std::string RowKey::isOneOf(const std::string& table, std::span<const std::int64_t> ids) const {
  if (hasSeveral())
    return "EXISTS (SELECT FROM pg_catalog.unnest(" + listOf(ids) + ") AS named (name) WHERE " +
           isSame(table, "named.name") + ")";
  const std::string type = types.empty() ? "" : types[0];
  // PostgreSQL names array types with a leading underscore, and "[]" behind one adds no dimension.
  // ANY would then compare with single elements, so such keys are compared as text.
  const bool isArray = type.find("._") != type.npos || type.find(".\"_") != type.npos;  // none are of these
  const bool isColumn = isWhole() || (isOneColumn() && !isArray);                       // then an index helps
  return (isColumn ? table + "." + columns[0] : of(table)) + equals + "ANY (" + listOf(ids) +
         (isColumn && !isWhole() ? "::" + type + "[]" : "") + ")";
}

void RowKey::appendTo(std::string& list, std::int64_t id) const {
  if (isWhole()) {
    appendNumber(list, std::int32_t{sizeof id});
    return appendNumber(list, id);
  }
  const auto name = numbers->nameOf(id);
  // Length, then bytes; -1 is a null, which keeps the place of an unknown id in the list.
  appendNumber(list, name ? static_cast<std::int32_t>(name->size()) : -1);
  if (name) list += *name;
}

std::int64_t RowKey::idOf(std::string_view sent) const {
  if (!isWhole()) return numbers->numberOf(sent);
  // It has 2, 4 or 8 bytes, the highest first.
  std::int64_t value = sent.empty() ? 0 : static_cast<signed char>(sent[0]);
  // The first byte carries the sign: FF FE gives -1 * 256 + 254 = -2. Nothing sent gives 0.
  for (const char byte : sent.substr(std::min<std::size_t>(1, sent.size())))
    value = value * 256 + static_cast<unsigned char>(byte);
  return value;
}

std::int64_t RowKey::idInText(std::string_view sent) const {
  if (!isWhole()) return numbers->numberOf(sent);
  std::int64_t value = 0;
  std::from_chars(sent.data(), sent.data() + sent.size(), value);
  return value;
}

}  // namespace qiro::store::postgres
