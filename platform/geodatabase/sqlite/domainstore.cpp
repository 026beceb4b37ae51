// The domains of a geodatabase in its tables.
#include <algorithm>

#include "platform/geodatabase/sqlite/domainrules.h"

namespace qiro::store {
namespace {

// Codes refer to their domain by name and not by id, so both tables are cleared with the same
// name, spelled exactly as stored.
void eraseDomain(Database& database, std::wstring_view name) {
  database.prepare("DELETE FROM qiro_domain_codes WHERE domain = ?").bind(1, name).run();
  database.prepare("DELETE FROM qiro_domains WHERE name = ?").bind(1, name).run();
}

// All that stands about it in one row: no codes.
std::vector<DomainRecord> readHeads(Database& database, std::wstring_view name) {
  // The index on the names knows no other letters than A to Z.
  const bool isIndexed = std::ranges::all_of(name, [](wchar_t c) { return c < 0x80; });
  // An empty name makes the condition true for each row, which is how domains() lists them all;
  // callers that want a single domain must not pass one.
  const char* const wanted = name.empty() ? "?1 = ''"
                             : isIndexed  ? "name = ?1"
                                          : "name = ?1 COLLATE qiro_nocase";
  Statement rows = database.prepare(
      std::string("SELECT name, description, kind, field_type, merge_policy, split_policy, minimum, maximum "
                  "FROM qiro_domains WHERE ") +
      wanted + " ORDER BY id");
  std::vector<DomainRecord> result;
  for (rows.bind(1, name); rows.step();) {
    DomainRecord& domain = result.emplace_back();
    domain.name = rows.text(0);
    domain.description = rows.text(1);
    domain.kind = static_cast<qiroDomainType>(rows.integer(2));
    // Must be set before the two ends are read below, since the type decides what their cells turn
    // into.
    domain.fieldType = static_cast<qiroFieldType>(rows.integer(3));
    domain.mergePolicy = static_cast<std::int32_t>(rows.integer(4));
    domain.splitPolicy = static_cast<std::int32_t>(rows.integer(5));
    domain.minimum = valueFromCell(rows.cell(6), domain.fieldType);
    domain.maximum = valueFromCell(rows.cell(7), domain.fieldType);
  }
  return result;
}

void readCodes(Database& database, DomainRecord& domain) {
  // The positions are those that putDomain counted from 0, so the codes come back in the order in
  // which they were given.
  Statement codes =
      database.prepare("SELECT code, name FROM qiro_domain_codes WHERE domain = ? ORDER BY position");
  for (codes.bind(1, domain.name); codes.step();)
    domain.codes.push_back({valueFromCell(codes.cell(0), domain.fieldType), codes.text(1)});
}

}  // namespace

// What others have made of its codes counts, and then ours are not read.
ComPtr<IDomain> GeoPackageStore::completed(DomainRecord&& domain, const std::wstring& rule) {
  // A rule passed in goes before one found by name. If neither can be read, the codes come from
  // our table, and the ends stay as readHeads took them from the domain's row.
  if (!readCodesThere(database_, rule.empty() ? standingRule(*this, domain.name) : rule, domain))
    readCodes(database_, domain);
  return domainOf(domain);
}

std::vector<ComPtr<IDomain>> GeoPackageStore::domains(std::wstring_view name) {
  const auto lock = database_.guard();
  std::vector<ComPtr<IDomain>> result;
  if (!hasOwnTables()) return result;
  for (DomainRecord& domain : readHeads(database_, name)) result.push_back(completed(std::move(domain)));
  return result;
}

ComPtr<IDomain> GeoPackageStore::domainAt(std::wstring_view name, const std::wstring& rule) {
  const auto lock = database_.guard();
  // Unlike domains(), this does not ask whether our tables exist, so the caller must know that
  // they do.
  std::vector<DomainRecord> found = readHeads(database_, name);
  return found.empty() ? nullptr : completed(std::move(found.front()), rule);
}

bool GeoPackageStore::hasDomain(std::wstring_view name) {
  const auto lock = database_.guard();
  // The empty name is refused first, because readHeads would take it for all domains.
  return !name.empty() && hasOwnTables() && !readHeads(database_, name).empty();
}

std::int32_t GeoPackageStore::putDomain(IDomain* domain, bool replace) {
  const auto lock = turn();
  const DomainRecord record = recordOf(domain);
  std::int64_t id = 0;
  change([&] {
    needOwnTables();
    Statement find = database_.prepare("SELECT id FROM qiro_domains WHERE name = ?");
    const bool known = find.bind(1, record.name).step();
    if (known) id = find.integer(0);
    // The id is copied out before this, as the statement gives up its row here, ahead of the
    // writing below.
    find.reset();
    // Replacing needs a domain that exists, adding one that does not. With known true and replace
    // false the message says there is a domain of that name already; the other way round, that
    // there is none.
    if (known != replace) {
      throw Failure{E_INVALIDARG, L"There is " + std::wstring(known ? L"a" : L"no") + L" domain '" +
                                      record.name + (known ? L"' already." : L"'.")};
    }
    // Read before the rows are erased: changeDomainThere needs the old content to recognise the
    // rule that said it.
    const auto before = known ? domains(record.name) : std::vector<ComPtr<IDomain>>();
    if (known) eraseDomain(database_, record.name);
    const StoredValue least(record.minimum, record.fieldType), most(record.maximum, record.fieldType);
    Statement enter = database_.prepare("INSERT INTO qiro_domains VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)");
    // A replaced domain keeps its id. For a new one the parameter stays unbound and thus NULL, and
    // the id is taken from lastId() after the insert.
    if (known) enter.bind(1, id);
    enter.bind(2, record.name)
        .bind(3, record.description)
        .bind(4, std::int64_t{record.kind})
        .bind(5, std::int64_t{record.fieldType})
        .bind(6, std::int64_t{record.mergePolicy})
        .bind(7, std::int64_t{record.splitPolicy})
        .bind(8, least.cell())
        .bind(9, most.cell())
        .run();
    id = database_.lastId();
    Statement codes = database_.prepare("INSERT INTO qiro_domain_codes VALUES (?, ?, ?, ?)");
    std::int64_t position = 0;
    for (const DomainRecord::Code& code : record.codes) {
      const StoredValue value(code.value, record.fieldType);
      codes.bind(1, record.name).bind(2, position++).bind(3, value.cell()).bind(4, code.name).run();
    }
    // A new domain has no rule to change yet; it gets one when sayDomainsThere meets a field that
    // has it.
    if (!before.empty()) changeDomainThere(*this, recordOf(before.front().get()), record);
  });
  return static_cast<std::int32_t>(id);
}

void GeoPackageStore::deleteDomain(std::wstring_view name) {
  const auto lock = turn();
  change([&] {
    needOwnTables();
    const auto known = domains(name);
    // Found by content, as deleting must not take away a rule that merely has the same name.
    // Columns that name this rule then count as users, even if our own tables know nothing of
    // them.
    const std::wstring rule = known.empty() ? L"" : ruleOf(*this, recordOf(known.front().get()));
    // Other programs delete tables and columns without a word to these lists.
    Statement users = database_.prepare(
        "SELECT table_name FROM (SELECT table_name, column_name FROM qiro_fields WHERE domain = ?1 UNION SELECT "
        "table_name, column_name FROM qiro_subtype_rules WHERE domain = ?1" +
        std::string(rule.empty() ? ""
                                 : " UNION SELECT table_name, column_name FROM gpkg_data_columns WHERE "
                                   "constraint_name = ?2") +
        ") used WHERE EXISTS (SELECT 1 FROM pragma_table_xinfo(used.table_name) c WHERE c.name = "
        "used.column_name COLLATE NOCASE)");
    // The second parameter exists only when the part about gpkg_data_columns was added to the
    // query.
    if (!rule.empty()) users.bind(2, rule);
    if (users.bind(1, name).step()) {
      throw Failure{E_INVALIDARG,
                    L"The table '" + users.text(0) + L"' uses the domain '" + std::wstring(name) + L"'."};
    }
    // Comes after the check for users, so the links it clears belong to tables or columns that no
    // longer exist.
    if (!rule.empty()) eraseRule(database_, rule);
    eraseDomain(database_, name);
  });
}

bool GeoPackageStore::isNameOfOthers(IDomain* domain) {
  const auto lock = database_.guard();
  return isRuleOfOthers(*this, recordOf(domain));
}

}  // namespace qiro::store
