// A table gets the name of another one, its rights, views, triggers and rules: a new one where nothing else
// hangs on the old one, each raster, and an old one that comes back.
#include "platform/geodatabase/postgres/attachments.h"
#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/servertable.h"
#include "platform/geodatabase/postgres/tablecomments.h"
#include "platform/geodatabase/postgres/tablerights.h"
#include "platform/geodatabase/postgres/takeplace.h"

namespace qiro::store::postgres {

namespace {

// A view or trigger.
struct Dependent {
  std::wstring name;       // "the view 'public.towns'"
  std::string definition;  // the statement that makes it what it is
};

// What others have the server do with the table's rows. A table that comes back has its own.
std::vector<Dependent> triggersOf(Connection& connection, const TableName& table, const TableName& draft) {
  // A trigger whose name the draft has already is left out: a table cannot have two of one name,
  // and creating it would fail.
  constexpr const char* find = R"(
SELECT tgname, pg_get_triggerdef(oid), CASE tgenabled WHEN 'D' THEN 'DISABLE' WHEN 'R' THEN 'ENABLE REPLICA'
    WHEN 'A' THEN 'ENABLE ALWAYS' END, quote_ident(tgname)
  FROM pg_trigger WHERE tgrelid = $1 AND NOT tgisinternal
    AND tgname NOT IN (SELECT tgname FROM pg_trigger WHERE tgrelid = $2) ORDER BY tgname)";
  std::vector<Dependent> result;
  for (const AnswerRow row : connection.ask(find, {table.id, draft.id})) {
    std::string definition = row.utf8(1);
    // pg_get_triggerdef does not tell the state, so without this a disabled trigger would fire
    // again. The statement uses the old table's name, which the new table bears by the time it
    // runs.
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
    // A space is enough between the statements, as pg_get_ruledef ends its text with a semicolon
    // and pg_get_triggerdef does not.
    if (const std::string state = row.utf8(2); !state.empty())
      definition += " ALTER TABLE " + table.quoted() + " " + state + " RULE " + row.utf8(3);
    result.push_back({L"the rule '" + row.text(0) + L"'", std::move(definition)});
  }
  return result;
}

// The views that show a table, also through other views; those first that others are made of. They name the
// table as it is called now.
std::vector<Dependent> viewsOf(Connection& connection, const TableName& table) {
  // The greatest depth decides the order: a view that reads both the table and a view of depth 1
  // is found at depths 1 and 2, counts as 2, and comes after the one it needs. The limit of 100
  // ends the recursion if views lead back to each other.
  constexpr const char* find = R"(
WITH RECURSIVE shown (id, depth) AS (SELECT $1::oid, 0 UNION SELECT r.ev_class, depth + 1
  FROM shown JOIN pg_depend d ON d.refobjid = id AND d.refclassid = 'pg_class'::regclass
    AND d.classid = 'pg_rewrite'::regclass JOIN pg_rewrite r ON r.oid = d.objid WHERE r.ev_class <> id AND depth < 100)
SELECT c.oid::regclass, c.relkind, pg_get_viewdef(c.oid), coalesce('WITH (' || array_to_string(c.reloptions, ', ') || ')', '')
  FROM (SELECT id, max(depth) AS depth FROM shown GROUP BY id) v JOIN pg_class c ON c.oid = v.id
  WHERE c.relkind IN ('v', 'm') ORDER BY v.depth)";
  std::vector<Dependent> result;
  for (const AnswerRow row : connection.ask(find, {table.id})) {
    // CREATE OR REPLACE does not exist for materialized views. takeName collects the views before
    // it changes anything, so this refusal comes in time.
    if (row.bytes(1) == "m") {
      throw Failure{E_ACCESSDENIED, L"'" + fromUtf8(table.table) +
                                        L"' cannot be replaced: the materialized view '" + row.text(0) +
                                        L"' is made of it."};
    }
    // Replacing keeps the view itself with its rights, but not options that the statement leaves
    // out, so they are written again.
    result.push_back({L"the view '" + row.text(0) + L"'",
                      "CREATE OR REPLACE VIEW " + row.utf8(0) + " " + row.utf8(3) + " AS " + row.utf8(2)});
  }
  return result;
}

// The server refuses to replace a view whose existing columns would change their names, types or
// order. The failure keeps its code and gets words that name the dependent.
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
  // Row 0 is the old table, row 1 the new one. Each has its comment without both kinds of our
  // lines, without the known line alone, and in full.
  const Answer said = connection.ask(
      "SELECT regexp_replace(rest, $3, ''), rest, text FROM unnest(ARRAY[$1::oid, $2::oid]) WITH ORDINALITY AS each "
      "(id, place), obj_description(id, 'pg_class') AS text, regexp_replace(text, $4, '') AS rest ORDER BY place",
      {old.id, next.id, kOwnLine, kKnownLine});
  // Cutting off as many bytes as `first` has leaves the known line, provided that it stands at the
  // end of the comment.
  const std::string words = said[0].utf8(0), first = said[1].utf8(1),
                    known = said[1].utf8(2).substr(first.size());
  if (words.empty() || !said[1].bytes(0).empty()) return;
  const auto behind = [](const std::string& text, const std::string& more) {
    // "a" and "b" become two lines, "a\n" and "b" get no second break, and an empty part adds
    // nothing.
    const bool areLines = text.empty() || more.empty() || text.back() == '\n' || more.front() == '\n';
    return text + (areLines ? "" : "\n") + more;
  };
  // COMMENT replaces the whole text, so the new table's own lines are written again around the old
  // words.
  connection.run("COMMENT ON TABLE " + next.quoted() + " IS " + literal(behind(behind(first, words), known)));
}

}  // namespace

// Called by take() when the rows are not exchanged in place, or when the old table is kept under
// the name `aside`. It needs a transaction: the lock lasts until its end, and only a rollback
// undoes the renames if a later step fails.
void PlaceTaking::takeName(const TableName& next, std::wstring_view name, std::wstring_view aside) const {
  const TableName old = hold(name, "ACCESS EXCLUSIVE");
  refuseReferred(old);
  // Read before the renames, because the server writes these definitions with the name that the
  // table has at that moment.
  const std::vector<Dependent> triggers = triggersOf(connection_, old, next),
                               rules = rulesOf(connection_, old, next), views = viewsOf(connection_, old);
  takeComment(connection_, old, next);
  if (const std::string rights = rightsOf(connection_, old, next); !rights.empty()) connection_.run(rights);
  // The old table must give up its name first. Its id makes the temporary one unique: table 16412
  // becomes "~replaced16412".
  tables_.rename(
      old, aside.empty() ? "~replaced" + std::to_string(old.id) : names_.forNew(connection_, aside).table);
  tables_.rename(next, old.table);
  // From here on `old` has the name of the new table but the id of the old one, and `next` a name
  // that is gone. Whoever needs a table as it is now looks it up by its id.
  shareWithRows(connection_, tableNumbered(connection_, next.id));
  if (const auto open = open_.find(next.id)) open->follow(old);
  if (const auto open = aside.empty() ? nullptr : open_.find(old.id))
    open->follow(tableNumbered(connection_, old.id));
  // Views are bound to a table's id, not its name, and would go on showing the old one. Defining
  // them again ties them to the new table, which has to happen before the old one is dropped.
  for (const Dependent& view : views) define(connection_, view, old);
  for (const Dependent& trigger : triggers) define(connection_, trigger, old);
  for (const Dependent& rule : rules) define(connection_, rule, old);
  if (aside.empty()) tables_.drop(tableNumbered(connection_, old.id), name);
}

}  // namespace qiro::store::postgres
