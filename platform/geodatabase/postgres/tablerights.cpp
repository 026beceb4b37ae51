/*
 * Composes the SQL that gives one table the owner, grants and row policies of another, and leaves
 * running it to the caller. One query over the catalogs makes a line for each right and joins the
 * lines by their place: first the owner, then taking away what the new table was given at its
 * making, then grants on the table and on its columns, and last policies and the switches for row
 * security.
 */
#include "platform/geodatabase/postgres/tablerights.h"

namespace qiro::store::postgres {

// Both tables are read by their ids, but the statements call the draft by its quoted name, so they
// fit only while it has that name. Policies that the draft already has by name are left out.
// Without withPolicies only places 0 to 3 remain, which are the owner and the grants.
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
  // An aggregate without groups gives one row even if there are no lines to join, so the first row
  // is there.
  return connection.ask(statements, {old.id, draft.id, draft.quoted(), withPolicies})[0].utf8(0);
}

}  // namespace qiro::store::postgres
