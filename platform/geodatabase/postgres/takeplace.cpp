// A new table takes the place of another one. Where something hangs on the old one, that stays, and its rows
// are exchanged (exchangerows.h). Else the new one gets its name and its rights. Rasters, and old tables that
// come back, always do, with views, triggers and rules. Others see the old data or the new.
#include <algorithm>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/postgres/exchangerows.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/rowaccess.h"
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

// Keys of other tables lead to rows that go, tables that inherit from it keep it from going, and those that
// it inherits from or is a part of would lose its rows. Attachments go with it.
void refuseReferred(Connection& connection, const TableName& table,
                    const std::vector<std::uint32_t>& attachments) {
  std::vector<std::string> own = {std::to_string(table.id)};
  for (const std::uint32_t each : attachments) own.push_back(std::to_string(each));
  const Answer found = connection.ask(
      "SELECT conrelid::regclass FROM pg_constraint WHERE contype = 'f' AND confrelid = $1 AND conrelid <> "
      "ALL ($2::oid[]) UNION ALL SELECT inhrelid::regclass FROM pg_inherits WHERE inhparent = $1 UNION ALL SELECT "
      "inhparent::regclass FROM pg_inherits WHERE inhrelid = $1 LIMIT 1",
      {table.id, arrayText(own)});
  if (found.empty()) return;
  throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(table.table) + L"' cannot be replaced: '" + found[0].text(0) +
                                    L"' refers to its rows."};
}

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

}  // namespace

// What would be refused at the end of the work.
void ServerStore::refuseReplacing(Connection& connection, const TableName& table) const {
  const std::wstring refusal = L"'" + fullName(table.owner, table.table) + L"' cannot be overwritten: ";
  const Answer found = connection.ask(
      "SELECT pg_has_role(relowner, 'USAGE'), pg_get_userbyid(relowner), row_security_active(oid) FROM pg_class WHERE "
      "oid = $1",
      {table.id});
  if (found.empty()) return;
  if (!found[0].truth(0))
    throw Failure{E_ACCESSDENIED, refusal + L"it belongs to '" + found[0].text(1) + L"'."};
  if (found[0].truth(2))
    throw Failure{E_ACCESSDENIED, refusal + L"its row security may hide some of its rows from you."};
  refuseReferred(connection, table, attachmentsOf(connection, table.id));
}

void ServerStore::testReplacing(std::wstring_view name, std::wstring_view draft) {
  const auto session = this->session();
  const auto table = findTable(session->connection(), name);
  if (!table || table->kind != "TABLE") return;
  refuseReplacing(session->connection(), *table);
  auto old = std::make_shared<const ServerSchema>(readTableSchema(*this, session->connection(), *table));
  const std::lock_guard lock(mutex_);
  awaited_[toUtf8(draft.substr(draft.rfind(L'.') + 1))] = std::move(old);
}

// The old table itself is left alone: others would wait for the end of the transaction.
void ServerStore::refuseFields(Connection& connection, const TableName& draft) {
  std::shared_ptr<const ServerSchema> old;
  {
    const std::lock_guard lock(mutex_);
    if (const auto awaited = awaited_.extract(draft.table)) old = awaited.mapped();
  }
  if (old) RowExchange(*session(), *old, readTableSchema(*this, connection, draft)).refuseChanges();
}

// Whoever else is about to replace the table comes first: then it is his that is replaced.
TableName ServerStore::hold(Connection& connection, std::wstring_view name, const char* mode) {
  for (TableName table = tableNamed(connection, name);;) {
    locks_.refuseExcluded(table.id, name);
    stopReaders(table.id);
    if (table.kind == "TABLE") connection.run("LOCK TABLE " + table.quoted() + " IN " + mode + " MODE");
    const TableName now = tableNamed(connection, name);
    if (now.id == table.id) return now;
    table = now;
  }
}

void ServerStore::takePlace(std::wstring_view draft, std::wstring_view name, std::wstring_view aside) {
  std::optional<TableName> place;
  std::shared_ptr<ServerTable> open;
  change([&](Connection& connection) {
    const TableName made = tableNamed(connection, draft);
    if (aside.empty()) place = exchangeRows(connection, made, name);
    if (!place) return takeName(connection, made, name, aside);
    open = openTable(made.id);
  });
  ++replacementsHere();
  if (!open) return;
  {
    const std::lock_guard lock(mutex_);
    tables_[place->id] = open;
  }
  open->moveTo(*place);
}

void ServerStore::takeName(std::wstring_view draft, std::wstring_view name) {
  change([&](Connection& connection) { takeName(connection, tableNamed(connection, draft), name, L""); });
}

void ServerStore::takeName(Connection& connection, const TableName& next, std::wstring_view name,
                           std::wstring_view aside) {
  const TableName old = hold(connection, name, "ACCESS EXCLUSIVE");
  refuseReferred(connection, old, attachmentsOf(connection, old.id));
  const std::vector<Dependent> triggers = triggersOf(connection, old, next),
                               rules = rulesOf(connection, old, next), views = viewsOf(connection, old);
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

namespace {

bool isOfTiles(const ServerSchema& schema) {
  return std::ranges::any_of(schema.columns, [](const auto& each) { return each.type.ends_with(".raster"); });
}

// Without waiting for those who read it.
bool takeAlone(Session& session, const TableName& table) {
  try {
    session.together([&] {
      session.connection().run("LOCK TABLE " + table.quoted() + " IN ACCESS EXCLUSIVE MODE NOWAIT");
    });
    return true;
  } catch (const Failure&) {
    if (session.connection().isLost()) throw;
    return false;
  }
}

// The office's own comments stay; where it has none, those of the new data come along.
void takeComments(Connection& connection, const ServerSchema& old, const ServerSchema& made,
                  const RowExchange& exchange) {
  std::map<std::wstring, std::string> texts;
  const auto read = [&](const ServerSchema& schema, auto take) {
    for (
        const AnswerRow row : connection.ask(
            "SELECT objsubid, text FROM pg_description, regexp_replace(regexp_replace(description, $2, ''), $3, '') "
            "text WHERE objoid = $1 AND classoid = 'pg_class'::regclass AND text <> ''",
            {schema.name.id, kOwnLine, kKnownLine})) {
      const auto column = std::ranges::find(schema.columns, row.integer(0), &ServerColumn::number);
      const bool isField = row.integer(0) > 0 && column != schema.columns.end();
      if (isField || row.integer(0) == 0)
        take(isField ? static_cast<std::size_t>(column - schema.columns.begin()) : schema.columns.size(),
             row.utf8(1));
    }
  };
  read(made, [&](std::size_t field, const std::string& text) {
    const bool isOfTable = field == made.columns.size();
    if (const std::wstring name = isOfTable ? L"" : exchange.fieldFor(field); isOfTable || !name.empty())
      texts[name] = text;
  });
  read(old, [&](std::size_t field, const std::string&) {
    texts.erase(field == old.columns.size() ? L"" : old.info.fields[field].name);
  });
  std::string comments;
  for (const auto& [field, text] : texts)
    comments += "COMMENT ON " +
                (field.empty() ? "TABLE " + old.name.quoted()
                               : "COLUMN " + old.name.quoted() + "." + identifier(field)) +
                " IS " + literal(text) + "; ";
  if (!comments.empty()) connection.run(comments);
}

// What the new table's comments say of it and its fields goes over, in place of what was said of the old one.
void takeKnown(Connection& connection, const ServerSchema& old, const ServerSchema& made,
               const RowExchange& exchange) {
  const KnownOfTable known = readKnown(connection, made.name.id);
  const auto about = [&](int column) {
    const auto found = known.find(column);
    return found == known.end() ? nullptr : found->second;
  };
  KnownToWrite written{{L"", about(0)}};
  for (const AnswerRow row : connection.ask(
           "SELECT attname FROM pg_attribute WHERE attrelid = $1 AND attnum > 0 AND NOT attisdropped",
           {old.name.id}))
    written[row.text(0)] = nullptr;
  for (std::size_t i = 0; i < made.columns.size(); ++i)
    if (const std::wstring field = exchange.fieldFor(i); !field.empty())
      written[field] = about(made.columns[i].number);
  if (!written[L""]) written[L""] = create<IJSONObject>(CLSID_JSONObject);
  check(written[L""]->AddText(kExchanged, std::to_wstring(made.name.id).c_str()));
  takeComments(connection, old, made, exchange);
  writeKnown(connection, old.name, written);
}

}  // namespace

// Nothing where the new table may have the name: nobody would lose anything by that, or wait for it.
std::optional<TableName> ServerStore::exchangeRows(Connection& connection, const TableName& next,
                                                   std::wstring_view name) {
  constexpr int ownTransaction = 2;  // that of the new data, and the one of this change
  const ServerSchema made = readTableSchema(*this, connection, next);
  if (isOfTiles(made) || tableNamed(connection, name).kind != "TABLE") return {};
  const TableName place = hold(connection, name, "EXCLUSIVE");
  refuseReplacing(connection, place);
  const ServerSchema old = readTableSchema(*this, connection, place);
  const auto session = this->session();
  RowExchange exchange(*session, old, made);
  if (!exchange.isNeeded() && session->depth() <= ownTransaction && takeAlone(*session, place)) return {};
  dropAttachments(connection, place);
  exchange.run();
  takeKnown(connection, old, made, exchange);
  if (hasOwnTables(connection)) takeBelongings(connection, old, made);
  dropTable(connection, next, name);
  return place;
}

}  // namespace qiro::store::postgres
