#include "tests/support/statements.h"

#include <dlfcn.h>

#include <cstdlib>
#include <string_view>

namespace qiro::test {
namespace {

std::vector<std::string> heard;

// The library that the platform has loaded; tests do not link it.
template <class Function>
Function* inSqlite(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_DEFAULT, name));
}

int hear(unsigned, void*, void*, void* text) {
  const std::string_view sql = static_cast<const char*>(text);
  const bool isOwn = sql.starts_with("--") || sql.find("'main'.") != sql.npos ||
                     sql.find("\"main\".sqlite_master") != sql.npos;
  // Nothing is read when somebody asks whether others have written, or says how much memory he wants.
  const auto isAbout = [&](std::string_view setting) {
    return sql.starts_with("PRAGMA " + std::string(setting));
  };
  if (!isOwn && !isAbout("data_version") && !isAbout("cache_")) heard.emplace_back(sql);
  return 0;
}

int listen(void* connection, char**, const void*) {
  constexpr unsigned statementsBegin = 1;
  return inSqlite<int(void*, unsigned, int (*)(unsigned, void*, void*, void*), void*)>("sqlite3_trace_v2")(
      connection, statementsBegin, hear, nullptr);
}

}  // namespace

Statements::Statements() {
  heard.clear();
  inSqlite<int(void (*)())>("sqlite3_auto_extension")(reinterpret_cast<void (*)()>(listen));
}
Statements::~Statements() {
  inSqlite<int(void (*)())>("sqlite3_cancel_auto_extension")(reinterpret_cast<void (*)()>(listen));
}
const std::vector<std::string>& Statements::list() const { return heard; }

}  // namespace qiro::test
