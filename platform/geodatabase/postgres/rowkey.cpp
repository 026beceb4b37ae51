#include "platform/geodatabase/postgres/rowkey.h"

#include <charconv>

#include "platform/geodatabase/postgres/binaryvalues.h"
#include "platform/geodatabase/postgres/connection.h"

namespace qiro::store::postgres {
namespace {

constexpr const char* equals = " OPERATOR(pg_catalog.=) ";

}  // namespace

std::string RowKey::of(const std::string& table) const {
  const std::string first = columns.empty() ? "" : table + "." + columns[0].name;
  if (isWhole()) return first + "::pg_catalog.int8";
  if (isOneColumn()) return first + "::pg_catalog.text";
  std::string row;
  for (const Column& column : columns) {
    const std::string value = table + "." + column.name;
    row += (row.empty() ? "" : ", ") + (column.hasZone ? "pg_catalog.timezone('UTC', " + value + ")" : value);
  }
  row = "ROW(" + row + ")::pg_catalog.text";
  return isUnique ? row : "pg_catalog.md5(" + row + ")";
}

std::string RowKey::isSame(const std::string& table, const std::string& value) const {
  if (isWhole()) return table + "." + columns[0].name + equals + value;
  if (isOneColumn()) return table + "." + columns[0].name + equals + value + "::" + type;
  return of(table) + equals + value;
}

std::string RowKey::listOf(std::span<const std::int64_t> ids) const {
  std::vector<std::string> names;
  for (const std::int64_t id : ids) {
    const std::optional<std::string> name = isWhole() ? std::to_string(id) : numbers->nameOf(id);
    if (name) names.push_back(*name);
  }
  return literal(arrayText(names)) + (isWhole() ? "::pg_catalog.int8[]" : "::pg_catalog.text[]");
}

std::string RowKey::isOneOf(const std::string& table, std::span<const std::int64_t> ids) const {
  const bool isColumn = isWhole() || isOneColumn();  // then an index helps
  return (isColumn ? table + "." + columns[0].name : of(table)) + equals + "ANY (" + listOf(ids) +
         (isColumn && !isWhole() ? "::" + type + "[]" : "") + ")";
}

void RowKey::appendTo(std::string& list, std::int64_t id) const {
  if (isWhole()) {
    appendNumber(list, std::int32_t{sizeof id});
    return appendNumber(list, id);
  }
  const auto name = numbers->nameOf(id);
  appendNumber(list, name ? static_cast<std::int32_t>(name->size()) : -1);
  if (name) list += *name;
}

std::int64_t RowKey::idOf(std::string_view sent) const {
  if (!isWhole()) return numbers->numberOf(sent);
  std::uint64_t value = 0;
  for (const char byte : sent) value = value << 8 | static_cast<unsigned char>(byte);
  return static_cast<std::int64_t>(value);
}

std::int64_t RowKey::idInText(std::string_view sent) const {
  if (!isWhole()) return numbers->numberOf(sent);
  std::int64_t value = 0;
  std::from_chars(sent.data(), sent.data() + sent.size(), value);
  return value;
}

}  // namespace qiro::store::postgres
