#include "platform/geodatabase/postgres/overviews.h"

namespace qiro::store::postgres {

// Names alone are asked for: the raster may lie in a schema that the user may not enter.
const char* const isNoOverview =
    "NOT EXISTS (SELECT FROM pg_constraint k, regexp_match(pg_get_constraintdef(k.oid), "
    "'''((?:[^'']|'''')*)''::name, ''((?:[^'']|'''')*)''::name') base JOIN pg_namespace s ON s.nspname = "
    "replace(base[1], '''''', '''') JOIN pg_class r ON r.relnamespace = s.oid AND r.relname = replace(base[2], "
    "'''''', '''') WHERE k.conrelid = c.oid AND starts_with(k.conname, 'enforce_overview_'))";

// How the stored expression of a constraint begins a name: by its bytes as numbers, which have signs on most machines.
template <class Byte>
static std::string storedName(const std::string& name) {
  std::string text = "[";
  for (const char letter : name) text += " " + std::to_string(static_cast<Byte>(letter));
  return text + " 0";
}

// The index of constraints is by their names. Whoever asks for the words of one waits for those who replace its table,
// and they may wait for him: so that is done for the raster's own ones alone.
std::vector<Overview> overviewsOf(Connection& connection, const TableName& raster) {
  constexpr const char* find = R"(
WITH own AS MATERIALIZED (SELECT oid, conrelid, conname FROM pg_constraint
  WHERE conname >= 'enforce_overview_' AND conname < 'enforce_overview`'
    AND (strpos(conbin::text, $3) > 0 OR strpos(conbin::text, $4) > 0))
SELECT c.oid, n.nspname, c.relname, substr(k.conname, length('enforce_overview_') + 1),
    substring(k.definition FROM ', (\d+), '),
    replace(substring(k.definition FROM '''((?:[^'']|'''')*)''::name\)'), '''''', '''')
  FROM (SELECT conrelid, conname, pg_get_constraintdef(oid) AS definition FROM own) k
    JOIN pg_class c ON c.oid = conrelid JOIN pg_namespace n ON n.oid = relnamespace
  WHERE strpos(k.definition, format('%L::name, %L::name, ', $1::text, $2::text)) > 0
    AND pg_has_role(relowner, 'USAGE') ORDER BY length(substring(k.definition FROM ', (\d+), ')), 5)";
  std::vector<Overview> result;
  for (const AnswerRow row :
       connection.ask(find, {raster.owner, raster.table, storedName<signed char>(raster.table),
                             storedName<unsigned char>(raster.table)}))
    result.push_back({{static_cast<std::uint32_t>(row.integer(0)), row.utf8(1), row.utf8(2)},
                      row.utf8(3),
                      row.utf8(4),
                      row.utf8(5)});
  return result;
}

// PostGIS's own function looks for the raster once for each tile, which says nothing new.
std::string linkOverview(Connection& connection, const Overview& overview, const TableName& raster) {
  const std::string constraint = identifier("enforce_overview_" + overview.column);
  return "ALTER TABLE " + overview.table.quoted() + " DROP CONSTRAINT IF EXISTS " + constraint +
         ", ADD CONSTRAINT " + constraint + " CHECK (" + connection.postgis() + "_overview_constraint(" +
         identifier(overview.column) + ", " + overview.factor + ", " + literal(raster.owner) + "::name, " +
         literal(raster.table) + "::name, " + literal(overview.columnOfRaster) + "::name)) NOT VALID";
}

std::string nameOfOverview(Connection& connection, const TableName& raster, const std::string& factor) {
  constexpr std::size_t longest = 63, number = 4;
  const std::string own = "o_" + factor + "_";
  std::string name = own + toUtf8(beginningOf(fromUtf8(raster.table), longest - own.size()));
  const auto isTaken = [&] {
    return !connection
                .ask("SELECT 1 WHERE to_regclass($1) IS NOT NULL",
                     {identifier(raster.owner) + "." + identifier(name)})
                .empty();
  };
  for (int other = 2; isTaken(); ++other)
    name = own + toUtf8(beginningOf(fromUtf8(raster.table), longest - own.size() - number)) + "_" +
           std::to_string(other);
  return name;
}

}  // namespace qiro::store::postgres
