/*
 * Fills two maps from one list, kind to name and name to kind, so that the two agree.
 * BuildDbmsTable makes them anew at each call, and dbmsTables keeps the first result for the
 * process.
 */
#include "src/server/dbmstables.h"

#include "platform/geodatabase/connectioninfo.h"

namespace qiro {
namespace {

constexpr struct {
  DbmsKind kind;
  const wchar_t* name;
  const char* driver;  // without which the kind is left out
} kKinds[] = {
    {DbmsKind::informix, L"Informix", nullptr},
    {DbmsKind::oracle, L"Oracle", nullptr},
    {DbmsKind::db2, L"DB2", nullptr},
    {DbmsKind::db2zos, L"DB2 for z/OS", nullptr},
    {DbmsKind::none, L"Application Server", nullptr},
    {DbmsKind::sqlserver, L"SQL Server", nullptr},
    {DbmsKind::postgresql, L"PostgreSQL", nullptr},
    {DbmsKind::netezza, L"Netezza", nullptr},
    {DbmsKind::teradata, L"Teradata", nullptr},
    {DbmsKind::sqlite, L"SQLite", nullptr},
    {DbmsKind::hana, L"SAP HANA", "Hana"},
    {DbmsKind::altibase, L"ALTIBASE", "ALTIBASE"},
    {DbmsKind::dameng, L"Dameng", "Dameng"},
};

}  // namespace

DbmsTables BuildDbmsTable() {
  DbmsTables tables;
  for (const auto& [kind, name, driver] : kKinds) {
    // A null driver means that the kind needs no test.
    if (driver && !ZEQ_rdbms_dc_driver_is_installed(driver)) continue;
    tables.names.emplace(kind, name);
    tables.kinds.emplace(name, kind);
  }
  return tables;
}

const DbmsTables& dbmsTables() {
  // Built at the first call, which the language makes safe across threads; a driver installed
  // later is not noticed by this process.
  static const DbmsTables tables = BuildDbmsTable();
  return tables;
}

}  // namespace qiro
