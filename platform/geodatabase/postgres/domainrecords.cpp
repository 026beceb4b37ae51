/*
 * Moves domains between qiro_catalog.domains with its list of codes, qiro_catalog.domain_codes,
 * and IDomain objects, with DomainRecord as the form in between. Limits and code values are
 * converted by the field type of their domain, so that type has to be known before them. The
 * store's methods and DomainsOfTable read through readDomains, which turns to plain copies of the
 * tables where hasOwnTables says no. Writing goes through writeDomain, either in the caller's
 * transaction or, for a new domain, through addDomain, which keeps it at once.
 */
#include "platform/geodatabase/postgres/domainrecords.h"

#include <algorithm>

#include "platform/geodatabase/postgres/owntables.h"
#include "platform/geodatabase/postgres/tablecomments.h"

namespace qiro::store::postgres {

Variant valueIn(const AnswerRow& row, int column, qiroFieldType type) {
  return row.isNull(column) ? Variant() : valueFromCell(Cell::text(row.bytes(column)), type);
}

namespace {

// A table with a field that has the domain, always or for a subtype; 0 for none.
std::uint32_t userOfDomain(Connection& connection, std::wstring_view name) {
  const auto names = [&](IJSONObject* known) { return equalNoCase(textIn(known, L"domain"), name); };
  for (const auto& [table, known] : findKnown(connection, "\"domain\"")) {
    // A field can name a domain itself or in the rules of its subtypes, and either counts as use.
    const auto rules = objectsIn(arrayIn(known.get(), L"rules").get());
    if (names(known.get()) || std::ranges::any_of(rules, [&](const auto& rule) { return names(rule.get()); }))
      return table;
  }
  return 0;
}

}  // namespace

namespace {

Variant valueOfText(const std::optional<std::string>& text, qiroFieldType type) {
  return text ? valueFromCell(Cell::text(*text), type) : Variant();
}

// Does the work of the query in readDomains by hand, because copyPlain brings whole tables: the
// name is compared here, codes are matched to their domains here, and the ordered maps stand in
// for ORDER BY id, position.
std::vector<ComPtr<IDomain>> readDomainsOfStranger(Connection& connection, std::wstring_view name) {
  const auto textOf = [](const std::optional<std::string>& text) { return fromUtf8(text.value_or("")); };
  const auto numberOf = [](const std::optional<std::string>& text) {
    return std::atoi(text.value_or("0").c_str());
  };
  std::map<int, DomainRecord> records;
  std::map<std::pair<int, int>, Connection::PlainRow> codes;  // in their order
  try {
    for (const auto& row :
         connection.copyPlain("qiro_catalog.domains (id, name, description, kind, field_type, "
                              "merge_policy, split_policy, minimum, maximum)")) {
      const auto type = static_cast<qiroFieldType>(numberOf(row[4]));
      if (name.empty() || equalNoCase(textOf(row[1]), name))
        records[numberOf(row[0])] = {textOf(row[1]),
                                     textOf(row[2]),
                                     static_cast<qiroDomainType>(numberOf(row[3])),
                                     type,
                                     numberOf(row[5]),
                                     numberOf(row[6]),
                                     valueOfText(row[7], type),
                                     valueOfText(row[8], type),
                                     {}};
    }
    if (!records.empty())
      for (auto& row : connection.copyPlain("qiro_catalog.domain_codes (domain, position, code, name)"))
        codes[{numberOf(row[0]), numberOf(row[1])}] = std::move(row);
  } catch (const Failure&) {
    // A lost connection must not look like a geodatabase without domains, so that failure goes on
    // to the caller.
    if (connection.isLost()) throw;
    return {};  // they are no plain tables
  }
  // The key is the pair of domain and position, so codes come as (3, 0), (3, 1), (7, 0) and are
  // appended in their order. Those of domains that the name ruled out find no record and are
  // dropped.
  for (const auto& [place, row] : codes)
    if (const auto own = records.find(place.first); own != records.end())
      own->second.codes.push_back({valueOfText(row[2], own->second.fieldType), textOf(row[3])});
  std::vector<ComPtr<IDomain>> domains;
  for (const auto& [id, record] : records) domains.push_back(domainOf(record));
  return domains;
}

}  // namespace

std::vector<ComPtr<IDomain>> readDomains(Connection& connection, std::wstring_view name) {
  if (!hasOwnTables(connection)) return readDomainsOfStranger(connection, name);
  std::vector<DomainRecord> records;
  std::int64_t last = 0;  // the number of the domain
  // One row a code; domains without codes have one row too.
  for (const AnswerRow row :
       connection.ask("SELECT id, d.name, description, kind, field_type, merge_policy, split_policy, "
                      "minimum, maximum, code, c.name, c.domain IS NOT NULL FROM qiro_catalog.domains d "
                      "LEFT JOIN qiro_catalog.domain_codes c ON c.domain = d.id WHERE $1 = '' OR "
                      "lower(d.name) = lower($1) ORDER BY id, position",
                      {name})) {
    const auto type = static_cast<qiroFieldType>(row.integer(4));
    // A new record starts where the id differs from the row before: ids 4, 4, 7 are compared with
    // 0, 4, 4 and give two records. This needs the rows ordered by id, and no domain with the id
    // 0.
    if (std::exchange(last, row.integer(0)) != row.integer(0)) {
      records.push_back({row.text(1),
                         row.text(2),
                         static_cast<qiroDomainType>(row.integer(3)),
                         type,
                         static_cast<std::int32_t>(row.integer(5)),
                         static_cast<std::int32_t>(row.integer(6)),
                         valueIn(row, 7, type),
                         valueIn(row, 8, type),
                         {}});
    }
    // The flag tells the single row of a domain without codes from a code whose value is null.
    if (row.truth(11)) records.back().codes.push_back({valueIn(row, 9, type), row.text(10)});
  }
  std::vector<ComPtr<IDomain>> domains;
  for (const DomainRecord& record : records) domains.push_back(domainOf(record));
  return domains;
}

// The domain is entered first because its codes need the id that the server gives it. Positions
// count from 0 in the order of the record, which is the order readDomains restores. It opens no
// transaction itself, so a caller has to run it in one to keep domain and codes together.
std::int64_t writeDomain(Connection& connection, const DomainRecord& record) {
  const StoredValue least(record.minimum, record.fieldType), most(record.maximum, record.fieldType);
  const Answer entered = connection.ask(
      "INSERT INTO qiro_catalog.domains (name, description, kind, field_type, merge_policy, split_policy, "
      "minimum, maximum) VALUES ($1, $2, $3, $4, $5, $6, $7, $8) RETURNING id",
      {record.name, record.description, std::int32_t{record.kind}, std::int32_t{record.fieldType},
       record.mergePolicy, record.splitPolicy, least.cell(), most.cell()});
  const std::int64_t id = entered[0].integer(0);
  int position = 0;
  for (const DomainRecord::Code& code : record.codes) {
    const StoredValue value(code.value, record.fieldType);
    connection.ask("INSERT INTO qiro_catalog.domain_codes VALUES ($1, $2, $3, $4)",
                   {id, position++, value.cell(), code.name});
  }
  return id;
}

// An empty name must be refused here, since readDomains would take it as a request for all
// domains.
bool hasDomain(Connection& connection, std::wstring_view name) {
  return hasDomains(connection) && !name.empty() && !readDomains(connection, name).empty();
}

std::int64_t addDomain(Connection& connection, const DomainRecord& record) {
  std::int64_t id = 0;
  try {
    changeAtOnce(connection, {"domains"}, [&](Connection& own) {
      // The name is looked up on the connection that also writes; if it is taken, the id stays 0
      // and nothing is entered.
      if (!hasDomain(own, record.name)) id = writeDomain(own, record);
    });
  } catch (const RefusedValue&) {
    // After a failed statement the server refuses others until the transaction is rolled back, so
    // 0 would send the caller on into refusals.
    if (connection.hasFailedTransaction()) throw;
    return 0;  // somebody was quicker
  }
  return id;
}

ComPtr<IDomain> DomainsOfTable::named(const std::wstring& name) {
  if (name.empty() || !hasDomains(connection_)) return nullptr;
  // The entry is made before reading and stays null when no domain is found, so a missing name is
  // also looked up just once.
  const auto [known, isNew] = known_.try_emplace(String(name));
  if (!isNew) return known->second;
  const std::vector<ComPtr<IDomain>> found = readDomains(connection_, name);
  return found.empty() ? nullptr : known->second = found.front();
}

std::vector<ComPtr<IDomain>> ServerStore::domains(std::wstring_view name) {
  const auto session = this->session();
  if (!hasDomains(session->connection())) return {};
  return readDomains(session->connection(), name);
}

// Answers 0 when hasPlaceFor says no, as nothing is written then. A replaced domain keeps its
// number, a new one has the number from addDomain.
std::int32_t ServerStore::putDomain(IDomain* domain, bool replace) {
  const DomainRecord record = recordOf(domain);
  std::int64_t id = 0;
  change([&](Connection& connection) {
    if (!hasPlaceFor(connection, L"The domain '" + record.name + L"'")) return;
    if (!replace) {
      id = addDomain(connection, record);
      if (id == 0) throw Failure{E_INVALIDARG, L"There is a domain '" + record.name + L"' already."};
      return;
    }
    const Answer known = connection.ask(
        "DELETE FROM qiro_catalog.domains WHERE lower(name) = lower($1) RETURNING id", {record.name});
    if (known.empty()) throw Failure{E_INVALIDARG, L"There is no domain '" + record.name + L"'."};
    id = writeDomain(connection, record);
    // The order of the domains stays.
    const std::int64_t old = known[0].integer(0);
    // The new record was entered under a fresh number, say 12 for an old 5, and goes back to 5
    // here; readDomains orders by this number.
    connection.ask("UPDATE qiro_catalog.domains SET id = $1 WHERE id = $2", {old, id});
    id = old;
  });
  return static_cast<std::int32_t>(id);
}

// Use is checked before deleting, and the first table found is named in the message. A name that
// no domain has deletes nothing and raises no error, unlike a replacement in putDomain.
void ServerStore::deleteDomain(std::wstring_view name) {
  change([&](Connection& connection) {
    needOwnTables(connection, L"The domain '" + std::wstring(name) + L"'");
    if (const std::uint32_t user = userOfDomain(connection, name)) {
      throw Failure{E_INVALIDARG, L"The table '" + fromUtf8(tableNumbered(connection, user).table) +
                                      L"' uses the domain '" + std::wstring(name) + L"'."};
    }
    connection.ask("DELETE FROM qiro_catalog.domains WHERE lower(name) = lower($1)", {name});
  });
}

}  // namespace qiro::store::postgres
