// The domains of a geodatabase in its tables.
#pragma once

#include <map>

#include "platform/geodatabase/postgres/connection.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store::postgres {

// The one of a name, letter case aside, or all for "".
std::vector<ComPtr<IDomain>> readDomains(Connection& connection, std::wstring_view name);
bool hasDomain(Connection& connection, std::wstring_view name);
std::int64_t writeDomain(Connection& connection, const DomainRecord& record);  // a new one; answers its id
// The same, kept at once, whatever becomes of the transaction here: others may bring the same one
// meanwhile. 0 for a name that is taken.
std::int64_t addDomain(Connection& connection, const DomainRecord& record);

// A value for a field of the type, which the tables of the geodatabase keep as a text; empty for null.
Variant valueIn(const AnswerRow& row, int column, qiroFieldType type);

// The domains of one table's fields: the same name gives the same object, and others are not read.
class DomainsOfTable {
 public:
  explicit DomainsOfTable(Connection& connection) : connection_(connection) {}
  ComPtr<IDomain> named(const std::wstring& name);  // null for none

 private:
  Connection& connection_;
  std::map<String, ComPtr<IDomain>, LessNoCase> known_;
};

}  // namespace qiro::store::postgres
