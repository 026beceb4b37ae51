/*
 * Keeps a JSON object in the last line of the comments on tables and columns, behind a fixed
 * beginning. Both readers let the server pick the comments that match kKnownLine and hand each to
 * knownIn, which cuts out the line and parses it. The writer fetches every comment of one table
 * first, swaps only that last line, and sends the changed comments as one string of statements.
 * Nothing is held between calls: the server's comments are the only state.
 */
#include "platform/geodatabase/postgres/tablecomments.h"

#include "platform/com/createinstance.h"

namespace qiro::store::postgres {
namespace {

constexpr std::string_view beginning = "qiro: ";

// A count that fails is taken for empty too, and then writeKnown leaves the line out.
bool isEmpty(IJSONObject* object) {
  std::int32_t members = 0;
  return !object || FAILED(object->get_Count(&members)) || members == 0;
}

}  // namespace

// Only the text behind the last line break counts. "Roads\nqiro: {}" gives an empty object, while
// the same comment with one more line break at its end gives null, since its last line is empty.
ComPtr<IJSONObject> knownIn(std::string_view comment) {
  const std::size_t end = comment.rfind('\n');
  std::string_view line = end == std::string_view::npos ? comment : comment.substr(end + 1);
  if (!line.starts_with(beginning)) return nullptr;
  try {
    return parseJson(line.substr(beginning.size()));
  } catch (const Failure&) {
    return nullptr;
  }
}

KnownOfTable readKnown(Connection& connection, std::uint32_t table) {
  KnownOfTable result;
  for (const AnswerRow row : connection.ask("SELECT objsubid, description FROM pg_description WHERE objoid "
                                            "= $1 AND classoid = 'pg_class'::regclass AND description ~ $2",
                                            {table, kKnownLine})) {
    // A line can match the pattern and still not parse; such a column is missing from the result,
    // like one without a line.
    if (auto known = knownIn(row.bytes(1)))
      result[static_cast<std::int32_t>(row.integer(0))] = std::move(known);
  }
  return result;
}

void writeKnown(Connection& connection, const TableName& table, const KnownToWrite& known) {
  std::map<std::wstring, std::string> present;
  for (const AnswerRow row : connection.ask("SELECT attname, description FROM pg_description LEFT JOIN "
                                            "pg_attribute ON attrelid = objoid AND attnum = objsubid WHERE "
                                            "objoid = $1 AND classoid = 'pg_class'::regclass",
                                            {table.id}))
    present[row.isNull(0) ? std::wstring() : row.text(0)] = row.utf8(1);
  std::string statements;
  for (auto [column, object] : known) {
    const std::string before = present[column];
    std::string text = before;
    // The last line is cut off only if it could be parsed. A spoiled one stays as ordinary text,
    // and the new line goes below it.
    if (const auto old = knownIn(before)) {
      // The old mark is carried over unless the new object brings its own, so even a null object
      // leaves a line with the mark. An object that is not null is the caller's own, and the mark
      // is added to that.
      if (const std::wstring exchanged = textIn(old.get(), kExchanged);
          !exchanged.empty() && textIn(object.get(), kExchanged).empty()) {
        if (!object) object = create<IJSONObject>(CLSID_JSONObject);
        check(object->AddText(kExchanged, exchanged.c_str()));
      }
      const std::size_t end = before.rfind('\n');
      text = end == std::string::npos ? "" : before.substr(0, end);
    }
    if (!isEmpty(object.get()))
      text += (text.empty() ? "" : "\n") + std::string(beginning) + jsonText(*object);
    // Unchanged comments cost no statement; a text that has become empty is written as NULL, which
    // removes the comment.
    if (text == before) continue;
    statements += "COMMENT ON " +
                  (column.empty() ? table.kind + " " + table.quoted()
                                  : "COLUMN " + table.quoted() + "." + identifier(column)) +
                  " IS " + (text.empty() ? "NULL" : literal(text)) + "; ";
  }
  if (!statements.empty()) connection.run(statements);
}

std::vector<KnownAbout> findKnown(Connection& connection, std::string_view member) {
  std::vector<KnownAbout> result;
  for (const AnswerRow row : connection.ask("SELECT objoid, description FROM pg_description JOIN pg_class c "
                                            "ON c.oid = objoid WHERE classoid = 'pg_class'::regclass AND "
                                            "description ~ $1 AND strpos(description, $2) > 0",
                                            {kKnownLine, std::string(member)})) {
    if (auto known = knownIn(row.bytes(1)))
      result.push_back({static_cast<std::uint32_t>(row.integer(0)), std::move(known)});
  }
  return result;
}

}  // namespace qiro::store::postgres
