// The kinds of databases with the names that people know them by.
#pragma once

#include <map>
#include <string>

#include "platform/geodatabase/connection.h"

namespace qiro {

struct DbmsTables {
  std::map<DbmsKind, std::wstring> names;
  std::map<std::wstring, DbmsKind> kinds;
};

// Some kinds are there only with their drivers.
DbmsTables BuildDbmsTable();
// The tables of this process, built once.
const DbmsTables& dbmsTables();

}  // namespace qiro
