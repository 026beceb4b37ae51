/*
 * Keeps the changing statements that SQLite traces during a piece of work, with their parameters
 * filled in, and times them again under other names. The constructor registers the trace for
 * connections opened after it; record points one shared pointer at its list while the work runs,
 * so recordings must not overlap. Outside of that the trace ignores what it hears.
 */
#include "benchmarks/growth/changes.h"

#include <sqlite3.h>

#include <algorithm>
#include <string_view>

#include "platform/os/utf8.h"

namespace {

std::vector<std::string>* heard = nullptr;

int hear(unsigned, void*, void* statement, void* text) {
  auto* const each = static_cast<sqlite3_stmt*>(statement);
  const std::string_view sql = static_cast<const char*>(text);
  // What SQLite runs by itself comes again by itself.
  const bool isInner =
      sql.starts_with("--") || sql.find("\"main\".") != sql.npos || sql.find("'main'.") != sql.npos;
  constexpr std::string_view steps[] = {"BEGIN", "COMMIT", "SAVEPOINT", "RELEASE"};
  // SQLite counts the statements that begin and end transactions as read-only, so they are looked
  // for by their first word.
  const bool changes = !sqlite3_stmt_readonly(each) || std::ranges::any_of(steps, [&](std::string_view step) {
    return sql.starts_with(step);
  });
  if (!heard || isInner || !changes) return 0;
  char* const whole = sqlite3_expanded_sql(each);
  heard->emplace_back(whole);
  sqlite3_free(whole);
  return 0;
}
int listen(sqlite3* connection, char**, const void*) {
  return sqlite3_trace_v2(connection, SQLITE_TRACE_STMT, &hear, nullptr);
}

}  // namespace

RecordedChanges::RecordedChanges() { sqlite3_auto_extension(reinterpret_cast<void (*)()>(&listen)); }
RecordedChanges::~RecordedChanges() { sqlite3_cancel_auto_extension(reinterpret_cast<void (*)()>(&listen)); }

void RecordedChanges::record(const std::function<void()>& work) {
  heard = &statements_;
  work();
  heard = nullptr;
}

double RecordedChanges::timeOf(const qiro::Place& place, int times, const std::string& name) const {
  std::vector<std::wstring> all;
  for (int i = 0; i < times; ++i) {
    const std::string other = name.substr(0, name.find_first_of("0123456789")) + std::to_string(i);
    std::string text;
    for (std::string statement : statements_) {
      // The search goes on behind the inserted name: places10 contains places1 and would otherwise
      // be replaced without end.
      for (std::size_t at = 0; (at = statement.find(name, at)) != std::string::npos; at += other.size())
        statement.replace(at, name.size(), other);
      text += statement + ";\n";
    }
    all.push_back(qiro::fromUtf8(text));
  }
  return seconds([&] {
    for (const std::wstring& text : all) need(place.workspace->ExecuteSQL(text.c_str()), "SQL");
  });
}
