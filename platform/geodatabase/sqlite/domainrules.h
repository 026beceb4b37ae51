// Domains where other programs look for them: GeoPackage has a table for lists of codes and for ranges, called constraints
// there and rules here, and another one in which columns name theirs. It has no place for the rest of a domain, such as
// its policies: that stands in tables of ours. So do the codes, for columns that name no rule and for those that cannot be
// said there; all others are read from the rule alone.
#pragma once

#include <map>
#include <span>

#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/store/domaincells.h"

namespace qiro::store {

// Whether a rule that a column names is the one of its domain: "use" or "use_1" for "Use". Others may have changed it since,
// and what it says counts.
bool standsFor(std::wstring_view rule, std::wstring_view domain);
using RulesOfColumns = std::map<String, std::wstring, LessNoCase>;
RulesOfColumns rulesOfColumns(GeoPackageStore& store, std::wstring_view table);
// One that stands for the domain, of any table; empty where there is none.
std::wstring standingRule(GeoPackageStore& store, std::wstring_view domain);
// Takes codes or ends from there; false for a rule that no domain can say, and for none.
bool readCodesThere(Database& database, const std::wstring& rule, DomainRecord& domain);

// The domains that the columns of one table name there. Each rule is read once for all fields of a type.
class DomainsThere {
 public:
  explicit DomainsThere(Database& database) : database_(database) {}
  // The field's own domain where that says the same; null for a rule that no domain can say.
  ComPtr<IDomain> of(const FieldInfo& field, const std::wstring& rule);

 private:
  Database& database_;
  std::map<std::tuple<std::wstring, qiroFieldType, IDomain*>, ComPtr<IDomain>> known_;
};

// Whether a domain could say the rule, of texts or of numbers.
bool isDomainThere(Database& database, const std::wstring& rule);

// Before ours are written for a table that was `before`. A field that keeps a domain which only others know gets none of ours:
// they may change it there. One that gets another domain, or none, names the old one no longer.
void leaveDomainsThere(GeoPackageStore& store, const TableInfo& before, TableInfo& info);
// Others find the domains of these fields from now on. A column that names a rule keeps it.
void sayDomainsThere(GeoPackageStore& store, std::wstring_view table, std::span<const FieldInfo> fields);
// For a domain of ours that has changed: other lists keep what they say, whatever they are called.
void changeDomainThere(GeoPackageStore& store, const DomainRecord& before, const DomainRecord& now);

// What the rule is called that says the domain; empty where there is none.
std::wstring ruleOf(GeoPackageStore& store, const DomainRecord& domain);
// Whether the name of a domain is that of a rule which says something else.
bool isRuleOfOthers(GeoPackageStore& store, const DomainRecord& domain);
void eraseRule(Database& database, const std::wstring& rule);

}  // namespace qiro::store
