// A table gets the name of another one, its rights, views, triggers and rules: a new one where nothing else
// hangs on the old one, each raster, and an old one that comes back.
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/servertable.h"
#include "platform/geodatabase/postgres/tablecomments.h"

namespace qiro::store::postgres {

std::string rightsOf(Connection& connection, const TableName& old, const TableName& draft,
                     bool withPolicies) {
  constexpr const char* statements = R"(
WITH both_ AS (SELECT o.relowner AS owner, o.relacl AS rights, d.relowner AS maker, d.relacl AS given,
    o.relrowsecurity AS guarded, o.relforcerowsecurity AS forced FROM pg_class o, pg_class d WHERE o.oid = $1 AND d.oid = $2),
  role_ (id, name) AS (SELECT oid, quote_ident(rolname) FROM pg_roles UNION ALL SELECT 0, 'PUBLIC')
SELECT string_agg(line, '; ' ORDER BY place) FROM (
  SELECT 0 AS place, format('ALTER TABLE %s OWNER TO %s', $3::text, name) AS line FROM both_ JOIN role_ ON id = owner
    WHERE owner <> maker
  UNION SELECT 1, format('REVOKE ALL ON %s FROM %s', $3::text, name)
    FROM both_, aclexplode(given) g JOIN role_ ON id = grantee WHERE grantee NOT IN (owner, maker)
  UNION SELECT 2, format('GRANT %s ON %s TO %s', privilege_type, $3::text, name)
      || CASE WHEN is_grantable THEN ' WITH GRANT OPTION' ELSE '' END
    FROM both_, aclexplode(rights) g JOIN role_ ON id = grantee WHERE grantee <> owner
  UNION SELECT 3, format('GRANT %s (%I) ON %s TO %s', privilege_type, a.attname, $3::text, name)
    FROM pg_attribute a JOIN pg_attribute n ON n.attrelid = $2 AND n.attname = a.attname AND NOT n.attisdropped,
      aclexplode(a.attacl) g JOIN role_ ON id = grantee WHERE a.attrelid = $1
  UNION SELECT 4, format('CREATE POLICY %I ON %s AS %s FOR %s TO %s', polname, $3::text,
      CASE WHEN polpermissive THEN 'PERMISSIVE' ELSE 'RESTRICTIVE' END,
      CASE polcmd WHEN 'r' THEN 'SELECT' WHEN 'a' THEN 'INSERT' WHEN 'w' THEN 'UPDATE' WHEN 'd' THEN 'DELETE'
        ELSE 'ALL' END, (SELECT string_agg(name, ', ') FROM role_ WHERE id = ANY (polroles)))
      || coalesce(' USING (' || pg_get_expr(polqual, polrelid) || ')', '')
      || coalesce(' WITH CHECK (' || pg_get_expr(polwithcheck, polrelid) || ')', '')
    FROM pg_policy WHERE polrelid = $1 AND polname NOT IN (SELECT polname FROM pg_policy WHERE polrelid = $2)
  UNION SELECT 5, format('ALTER TABLE %s ENABLE ROW LEVEL SECURITY', $3::text) FROM both_ WHERE guarded
  UNION SELECT 6, format('ALTER TABLE %s FORCE ROW LEVEL SECURITY', $3::text) FROM both_ WHERE forced) lines
  WHERE $4::boolean OR place < 4
)";
  return connection.ask(statements, {old.id, draft.id, draft.quoted(), withPolicies})[0].utf8(0);
}

namespace {

// A view or trigger.
struct Dependent {
  std::wstring name;       // "the view 'public.towns'"
  std::string definition;  // the statement that makes it what it is
};

// What others have the server do with the table's rows. A table that comes back has its own.
std::vector<Dependent> triggersOf(Connection& connection, const TableName& table, const TableName& draft) {
  constexpr const char* find = R"(
SELECT tgname, pg_get_triggerdef(oid), CASE tgenabled WHEN 'D' THEN 'DISABLE' WHEN 'R' THEN 'ENABLE REPLICA'
    WHEN 'A' THEN 'ENABLE ALWAYS' END, quote_ident(tgname)
  FROM pg_trigger WHERE tgrelid = $1 AND NOT tgisinternal
    AND tgname NOT IN (SELECT tgname FROM pg_trigger WHERE tgrelid = $2) ORDER BY tgname)";
  std::vector<Dependent> result;
  for (const AnswerRow row : connection.ask(find, {table.id, draft.id})) {
    std::string definition = row.utf8(1);
    if (const std::string state = row.utf8(2); !state.empty())
      definition += "; ALTER TABLE " + table.quoted() + " " + state + " TRIGGER " + row.utf8(3);
    result.push_back({L"the trigger '" + row.text(0) + L"'", std::move(definition)});
  }
  return result;
}

std::vector<Dependent> rulesOf(Connection& connection, const TableName& table, const TableName& draft) {
  constexpr const char* find = R"(
SELECT rulename, pg_get_ruledef(oid), CASE ev_enabled WHEN 'D' THEN 'DISABLE' WHEN 'R' THEN 'ENABLE REPLICA'
    WHEN 'A' THEN 'ENABLE ALWAYS' END, quote_ident(rulename)
  FROM pg_rewrite WHERE ev_class = $1 AND rulename <> '_RETURN'
    AND rulename NOT IN (SELECT rulename FROM pg_rewrite WHERE ev_class = $2) ORDER BY rulename)";
  std::vector<Dependent> result;
  for (const AnswerRow row : connection.ask(find, {table.id, draft.id})) {
    std::string definition = row.utf8(1);
    if (const std::string state = row.utf8(2); !state.empty())
      definition += " ALTER TABLE " + table.quoted() + " " + state + " RULE " + row.utf8(3);
    result.push_back({L"the rule '" + row.text(0) + L"'", std::move(definition)});
  }
  return result;
}

// The views that show a table, also through other views; those first that others are made of. They name the
// table as it is called now.
std::vector<Dependent> viewsOf(Connection& connection, const TableName& table) {
  constexpr const char* find = R"(
WITH RECURSIVE shown (id, depth) AS (SELECT $1::oid, 0 UNION SELECT r.ev_class, depth + 1
  FROM shown JOIN pg_depend d ON d.refobjid = id AND d.refclassid = 'pg_class'::regclass
    AND d.classid = 'pg_rewrite'::regclass JOIN pg_rewrite r ON r.oid = d.objid WHERE r.ev_class <> id AND depth < 100)
SELECT c.oid::regclass, c.relkind, pg_get_viewdef(c.oid), coalesce('WITH (' || array_to_string(c.reloptions, ', ') || ')', '')
  FROM (SELECT id, max(depth) AS depth FROM shown GROUP BY id) v JOIN pg_class c ON c.oid = v.id
  WHERE c.relkind IN ('v', 'm') ORDER BY v.depth)";
  std::vector<Dependent> result;
  for (const AnswerRow row : connection.ask(find, {table.id})) {
    if (row.bytes(1) == "m") {
      throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(table.table) +
                                        L"' cannot be replaced: the materialized view '" + row.text(0) +
                                        L"' is made of it."};
    }
    result.push_back({L"the view '" + row.text(0) + L"'",
                      "CREATE OR REPLACE VIEW " + row.utf8(0) + " " + row.utf8(3) + " AS " + row.utf8(2)});
  }
  return result;
}

void define(Connection& connection, const Dependent& dependent, const TableName& table) {
  try {
    connection.run(dependent.definition);
  } catch (const Failure& failure) {
    throw Failure{failure.code, L"'" + fromUtf8(table.table) + L"' cannot be replaced: " + dependent.name +
                                    L" does not fit its new fields. " + failure.words};
  }
}

// What the office says of the old table, where nobody has said anything of the new one.
void takeComment(Connection& connection, const TableName& old, const TableName& next) {
  const Answer said = connection.ask(
      "SELECT regexp_replace(rest, $3, ''), rest, text FROM unnest(ARRAY[$1::oid, $2::oid]) WITH ORDINALITY AS each "
      "(id, place), obj_description(id, 'pg_class') AS text, regexp_replace(text, $4, '') AS rest ORDER BY place",
      {old.id, next.id, kOwnLine, kKnownLine});
  const std::string words = said[0].utf8(0), first = said[1].utf8(1),
                    known = said[1].utf8(2).substr(first.size());
  if (words.empty() || !said[1].bytes(0).empty()) return;
  const auto behind = [](const std::string& text, const std::string& more) {
    const bool areLines = text.empty() || more.empty() || text.back() == '\n' || more.front() == '\n';
    return text + (areLines ? "" : "\n") + more;
  };
  connection.run("COMMENT ON TABLE " + next.quoted() + " IS " + literal(behind(behind(first, words), known)));
}

}  // namespace

void ServerStore::takeName(std::wstring_view draft, std::wstring_view name) {
  change([&](Connection& connection) { takeName(connection, tableNamed(connection, draft), name, L""); });
}

void ServerStore::takeName(Connection& connection, const TableName& next, std::wstring_view name,
                           std::wstring_view aside) {
  const TableName old = hold(connection, name, "ACCESS EXCLUSIVE");
  refuseReferred(connection, old);
  const std::vector<Dependent> triggers = triggersOf(connection, old, next),
                               rules = rulesOf(connection, old, next), views = viewsOf(connection, old);
  takeComment(connection, old, next);
  if (const std::string rights = rightsOf(connection, old, next); !rights.empty()) connection.run(rights);
  renameTable(connection, old,
              aside.empty() ? "~replaced" + std::to_string(old.id) : newName(connection, aside).table);
  renameTable(connection, next, old.table);
  shareWithRows(connection, tableNumbered(connection, next.id));
  if (const auto open = openTable(next.id)) open->follow(old);
  if (const auto open = aside.empty() ? nullptr : openTable(old.id))
    open->follow(tableNumbered(connection, old.id));
  for (const Dependent& view : views) define(connection, view, old);
  for (const Dependent& trigger : triggers) define(connection, trigger, old);
  for (const Dependent& rule : rules) define(connection, rule, old);
  if (aside.empty()) dropTable(connection, tableNumbered(connection, old.id), name);
}

}  // namespace qiro::store::postgres
