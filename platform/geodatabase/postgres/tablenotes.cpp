// What a server says of its tables beside their rows: comments, documents, and rules that no copy has.
#include <algorithm>

#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/servertable.h"
#include "platform/geodatabase/postgres/tablecomments.h"

namespace qiro::store::postgres {
namespace {

using Kind = Note::Kind;

// Kinds of notes, the columns that they are about, and what they say. A class has one field of shapes, the
// first.
constexpr const char* selectNotes = R"(
SELECT 'comment', NULL, text
  FROM regexp_replace(regexp_replace(obj_description($1, 'pg_class'), $2, ''), $3, '') text WHERE text <> ''
UNION ALL SELECT 'comment', attname, text FROM pg_attribute,
    regexp_replace(col_description(attrelid, attnum), $3, '') text
  WHERE attrelid = $1 AND attnum > 0 AND NOT attisdropped AND text <> ''
UNION ALL (SELECT 'shapes', NULL, attname FROM pg_attribute a JOIN pg_type t ON t.oid = atttypid
  WHERE attrelid = $1 AND attnum > 0 AND NOT attisdropped AND typname IN ('geometry', 'geography')
  ORDER BY attnum OFFSET 1)
UNION ALL SELECT 'trigger', NULL, tgname FROM pg_trigger WHERE tgrelid = $1 AND NOT tgisinternal
UNION ALL SELECT 'policy', NULL, polname FROM pg_policy WHERE polrelid = $1
UNION ALL SELECT 'rule', NULL, conname FROM pg_constraint WHERE conrelid = $1 AND contype IN ('c', 'f', 'x'))";

// Times, enumerations and texts without letter case are plain texts everywhere else.
void addTypes(const ServerSchema& schema, std::vector<Note>& notes) {
  // Fields and columns run in step, so one index serves both. The type is compared without its
  // schema and quotes: public.citext becomes citext.
  for (std::size_t i = 0; i < schema.columns.size(); ++i) {
    const ServerColumn& column = schema.columns[i];
    std::string type = column.type.substr(column.type.rfind('.') + 1);
    std::erase(type, '"');
    if (column.form == Form::other || type == "citext")
      notes.push_back({Kind::other, schema.info.fields[i].name, L"the type '" + fromUtf8(type) + L"'"});
  }
}

}  // namespace

// The notes of WorkspaceStore come first, then what the server's catalogs say, then the types of
// columns. An empty name has no notes, and a table that names_ cannot find keeps just the first
// group.
std::vector<Note> ServerStore::notes(std::wstring_view table) {
  if (table.empty()) return {};
  std::vector<Note> result = WorkspaceStore::notes(table);
  const auto session = this->session();
  const auto name = names_.find(session->connection(), table);
  if (!name) return result;  // rows that are made of a table's have no table of their own
  // Each row has the kind, the column or null for the table itself, and the text. The server has
  // already taken the lines that match kOwnLine and kKnownLine out of the table's comment, and the
  // latter out of those of columns, so a comment made of nothing else gives no row.
  for (const AnswerRow row : session->connection().ask(selectNotes, {name->id, kOwnLine, kKnownLine})) {
    const std::string kind = row.utf8(0);
    if (kind == "comment") {
      result.push_back({Kind::description, row.isNull(1) ? std::wstring() : row.text(1), row.text(2)});
      continue;
    }
    // Anything that is not named here counts as a rule, so a new kind in selectNotes needs a
    // branch of its own. These notes are about the whole table and leave the field empty.
    const wchar_t* const thing = kind == "shapes"    ? L"the second field of shapes '"
                                 : kind == "trigger" ? L"the trigger '"
                                 : kind == "policy"  ? L"the policy '"
                                                     : L"the rule '";
    result.push_back({Kind::other, {}, thing + row.text(2) + L"'"});
  }
  addTypes(*std::static_pointer_cast<ServerTable>(openTable(table))->schema(), result);
  return result;
}

// Titles go along as aliases.
void ServerStore::keepNotes(std::wstring_view table, std::vector<Note>& notes) {
  // Descriptions become comments on the server; what is left of the notes afterwards goes to
  // keepFirstDocument.
  change([&](Connection& connection) {
    const TableName name = names_.table(connection, table);
    std::string comments;
    // COMMENT ON replaces the whole comment, so the line with the JSON object has to be read first
    // and put back below the new text. The table's own comment has objsubid 0, which no column
    // has: attname is then null, and coalesce lets it match an empty field name.
    const auto known = [&](const std::wstring& field) {
      const Answer line = connection.ask(
          "SELECT substring(description FROM '[^\\n]*$') FROM pg_description LEFT JOIN pg_attribute ON "
          "attrelid = objoid AND attnum = objsubid WHERE objoid = $1 AND classoid = 'pg_class'::regclass "
          "AND coalesce(attname, '') = $2 AND description ~ $3",
          {name.id, field, kKnownLine});
      return line.empty() ? std::string() : "\n" + line[0].utf8(0);
    };
    for (const Note& note : notes) {
      if (note.kind != Kind::description) continue;
      const std::string about = note.field.empty() ? "TABLE " + name.quoted()
                                                   : "COLUMN " + name.quoted() + "." + identifier(note.field);
      comments += "COMMENT ON " + about + " IS " + literal(toUtf8(note.text) + known(note.field)) + ";";
    }
    // All statements run together, after the last line has been read. Without any description
    // there is nothing to run.
    if (!comments.empty()) connection.run(comments);
    // Descriptions are done with at this point and titles are dropped without a statement, so
    // neither reaches keepFirstDocument.
    std::erase_if(
        notes, [&](const Note& note) { return note.kind == Kind::description || note.kind == Kind::title; });
  });
  keepFirstDocument(table, notes);
}

}  // namespace qiro::store::postgres
