/*
 * Compares an existing table with the new one made for it, by two catalogue queries in the
 * constructor. The first gives a tie for each dependency on a column or on the table as a whole,
 * the second three flags about the table. The lookups then search the stored ties without asking
 * the server, so they tell how things were at construction.
 */
#include "platform/geodatabase/postgres/tableties.h"

#include <algorithm>

#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/tablecomments.h"

namespace qiro::store::postgres {

// `key` is a column's number in the old table. A primary key of several columns does not equal the
// array of one that it is compared with, and stays a tie.
TableTies::TableTies(Connection& connection, const ServerSchema& table, const ServerSchema& made, int key) {
  // The row type and its array type are searched too, as a function may depend on these alone. An
  // index on columns 2 and 3 comes back as two ties. Indexes are compared by column names in their
  // order, since the numbers may differ between the tables. A sequence belongs to the key only
  // while a single object uses it. The '~' is sought behind the first character because such names
  // are printed in quotes.
  constexpr const char* ties = R"(
SELECT d.refobjsubid, CASE WHEN v.oid IS NULL THEN pg_describe_object(d.classid, d.objid, d.objsubid)
    ELSE format('the view ''%s''', v.oid::regclass) END, i.indexrelid IS NOT NULL,
    coalesce(k.contype = 'p', i.indisprimary, d.refobjsubid = ANY (p.conkey) AND (d.classid = 'pg_attrdef'::regclass OR
      d.deptype = 'a' AND EXISTS (SELECT FROM pg_class WHERE oid = d.objid AND relkind = 'S')
      AND (SELECT count(*) FROM pg_depend WHERE refclassid = c.tableoid AND refobjid = d.objid AND deptype = 'n') = 1), false),
    i.indexrelid IS NOT NULL AND strpos(i.indexrelid::regclass::text, '~') > 1
  FROM pg_class c JOIN pg_type t ON t.oid = c.reltype
  CROSS JOIN LATERAL (VALUES (c.tableoid, c.oid), (t.tableoid, t.oid), (t.tableoid, t.typarray)) AS own (list, id)
  JOIN pg_depend d ON d.refclassid = own.list AND d.refobjid = own.id
    AND (d.deptype <> 'i' OR d.classid = 'pg_attrdef'::regclass)
  LEFT JOIN pg_rewrite r ON d.classid = r.tableoid AND r.oid = d.objid
  LEFT JOIN pg_class v ON v.oid = r.ev_class AND v.oid <> c.oid
  LEFT JOIN pg_constraint k ON d.classid = k.tableoid AND k.oid = d.objid
  LEFT JOIN pg_index i ON d.classid = c.tableoid AND i.indexrelid = d.objid
  LEFT JOIN pg_constraint p ON p.conrelid = c.oid AND p.contype = 'p'
  WHERE c.oid = $1 AND (k.oid IS NULL OR k.contype <> 'n' AND k.conrelid = c.oid
      AND NOT (k.contype = 'p' AND k.conkey = ARRAY[$3::int2]))
    AND (i.indexrelid IS NULL OR NOT (i.indkey::text = $4 AND i.indpred IS NULL
      AND (SELECT amname = 'gist' FROM pg_class x JOIN pg_am m ON m.oid = x.relam WHERE x.oid = i.indexrelid))
      AND NOT EXISTS (SELECT FROM pg_index n WHERE n.indrelid = $2 AND n.indisunique = i.indisunique
        AND coalesce(n.indpred, n.indexprs, i.indpred, i.indexprs) IS NULL
        AND (SELECT array_agg(a.attname ORDER BY p) FROM unnest(n.indkey) WITH ORDINALITY AS f (n, p)
            JOIN pg_attribute a ON a.attrelid = $2 AND a.attnum = f.n)
          = (SELECT array_agg(a.attname ORDER BY p) FROM unnest(i.indkey) WITH ORDINALITY AS f (n, p)
            JOIN pg_attribute a ON a.attrelid = $1 AND a.attnum = f.n))))";
  const std::int32_t shape = table.info.shape;
  const int shapes = shape < 0 ? 0 : table.columns[static_cast<std::size_t>(shape)].number;
  for (const AnswerRow row : connection.ask(ties, {table.name.id, made.name.id, key, std::to_string(shapes)}))
    ties_.push_back(
        {static_cast<int>(row.integer(0)), row.text(1), row.truth(2), row.truth(3), row.truth(4)});

  // A disabled trigger or rule leaves the second flag false, but it is still among the ties, so
  // areNone() stays false.
  constexpr const char* more = R"(
SELECT c.relowner <> n.relowner OR c.relpersistence <> n.relpersistence OR c.relreplident <> 'd'
    OR c.reltablespace <> n.reltablespace OR c.reloptions IS NOT NULL OR c.relrowsecurity
    OR EXISTS (SELECT FROM pg_seclabel WHERE objoid = c.oid AND classoid = c.tableoid)
    OR EXISTS (SELECT FROM pg_description WHERE objoid = c.oid AND classoid = c.tableoid
      AND regexp_replace(regexp_replace(description, $3, ''), $4, '') <> ''),
  EXISTS (SELECT FROM pg_trigger WHERE tgrelid = c.oid AND NOT tgisinternal AND tgenabled <> 'D')
    OR EXISTS (SELECT FROM pg_rewrite WHERE ev_class = c.oid AND ev_enabled <> 'D'),
  EXISTS (SELECT FROM pg_constraint WHERE contype = 'f' AND conrelid = c.oid AND confrelid = c.oid)
    OR EXISTS (SELECT FROM pg_rewrite WHERE ev_class = c.oid AND ev_enabled <> 'D')
  FROM pg_class c JOIN pg_class n ON n.oid = $2 WHERE c.oid = $1)";
  const Answer found = connection.ask(more, {table.name.id, made.name.id, kKnownLine, kOwnLine});
  // The join gives no row if either table is gone, so both must exist here.
  hasMore_ = found[0].truth(0);
  hasTriggers_ = found[0].truth(1);
  goesAsAWhole_ = found[0].truth(2);
}

// The pointer leads into ties_ and lives no longer than this object. The query sets no order, so
// of several ties whichever came first is named.
const std::wstring* TableTies::toColumn(int column, bool isAlsoOurs) const {
  const auto tie = std::ranges::find_if(ties_, [&](const Tie& each) {
    return (each.column == column || each.column == 0) && (isAlsoOurs || !each.isOurs);
  });
  return tie == ties_.end() ? nullptr : &tie->name;
}

const std::wstring* TableTies::toTypeOf(int column) const {
  const auto tie =
      std::ranges::find_if(ties_, [&](const Tie& each) { return each.column == column && !each.isIndex; });
  return tie == ties_.end() ? nullptr : &tie->name;
}

}  // namespace qiro::store::postgres
