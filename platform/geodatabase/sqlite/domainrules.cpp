/*
 * Translates domains into rows of two GeoPackage tables and back. Reading makes a DomainRecord of
 * the rows under one rule name; writing looks first for a rule that says the same and enters a new
 * one only where the search finds none. Whether two domains say the same is decided by their
 * values or by the texts these would be written as. Columns are linked to a rule last, and that
 * step leaves existing links alone. Functions that take the store check for the tables or have
 * them made; those that take only a Database need them to exist.
 */
#include "platform/geodatabase/sqlite/domainrules.h"

#include <algorithm>
#include <cmath>

#include "platform/com/varianttext.h"
#include "platform/geodatabase/sqlite/geopackageschema.h"
#include "platform/os/utf8.h"
#include "platform/text/numbers.h"

namespace qiro::store {
namespace {

constexpr const wchar_t *kRules = L"gpkg_data_column_constraints", *kColumns = L"gpkg_data_columns";

// "min_is_inclusive", which the first GeoPackages call "minIsInclusive".
std::string inclusiveColumn(Database& database, const char* side) {
  Statement columns = database.prepare(
      "SELECT name FROM pragma_table_info('gpkg_data_column_constraints') WHERE replace(name, '_', '') = ?1 || "
      "'isinclusive' COLLATE NOCASE");
  // Where the table has no such column, the word NULL takes its place in readRule's query, which
  // stays valid.
  return columns.bind(1, Cell::text(side)).step() ? identifier(columns.text(0)) : "NULL";
}

// Codes and ranges; nothing for what no domain can say.
std::optional<DomainRecord> readRule(Database& database, const std::wstring& name, qiroFieldType type) {
  // Relies on the number types coming first in qiroFieldType, with Double as the last of them.
  const bool isNumber = type <= qiroFieldTypeDouble;
  // Nothing where the field's type has no such value.
  const auto valueIn = [&](const Cell& cell) -> Variant {
    // A Failure from a conversion counts as no value here, so an odd row makes its own rule
    // unreadable and does not stop whoever is reading the table.
    try {
      if (cell.kind != Cell::Kind::text || type == qiroFieldTypeString) return valueFromCell(cell, type);
      if (!isNumber)
        return valueFromCell(StoredValue(Variant(std::wstring_view(fromUtf8(cell.data))), type).cell(), type);
      // Whole numbers are tried first because a double would round large ones: 9007199254740993
      // would become 9007199254740992.
      if (const auto whole = numberIn<std::int64_t>(cell.data)) return valueFromCell(Cell::of(*whole), type);
      const auto number = numberIn(cell.data);
      return number ? valueFromCell(Cell::of(*number), type) : Variant();
    } catch (const Failure&) {
      return {};
    }
  };
  DomainRecord domain;
  domain.name = name;
  domain.fieldType = type;
  // The order of rows becomes the order of codes, and that counts when saysSame compares two lists
  // by their texts.
  Statement row =
      database.prepare("SELECT lower(constraint_type), value, description, min, max, " +
                       inclusiveColumn(database, "min") + " AND " + inclusiveColumn(database, "max") +
                       " FROM gpkg_data_column_constraints WHERE constraint_name = ? ORDER BY rowid");
  row.bind(1, name);
  while (row.step()) {
    if (row.text(0) == L"enum") {
      // A code without a description is shown under its own text.
      domain.codes.push_back({valueIn(row.cell(1)), row.isNull(2) ? row.text(1) : row.text(2)});
      // One code that the type cannot hold, such as "abc" for a Double, refuses the whole rule: a
      // list with a gap would say something else than the file does.
      if (domain.codes.back().value.isEmpty()) return {};
    } else if (row.text(0) == L"range" && row.integer(5) && isNumber) {
      domain.kind = qiroDTRange;
      domain.description = row.text(2);
      domain.minimum = valueIn(row.cell(3)), domain.maximum = valueIn(row.cell(4));
    } else {
      return {};
    }
  }
  // Only a name without any rows gets here with no codes, so an unknown rule is nothing rather
  // than an empty list.
  if (domain.kind == qiroDTCodedValue && domain.codes.empty()) return {};
  return domain;
}

// What a rule says: codes with their names, or the ends of a range.
struct Said {
  bool isRange = false;
  // Pairs of code and name in the order of the list, or for a range a single pair of least and
  // most. The comparison goes through them in order, so the same codes in another order are not
  // equal.
  std::vector<std::pair<std::wstring, std::wstring>> texts;
  friend bool operator==(const Said&, const Said&) = default;
};

// As other programs write the value of a cell: with all digits, and no others.
std::wstring writtenCode(const Cell& cell, qiroFieldType type) {
  // The first double beyond the 64-bit integers. Below it the cast in this function is defined,
  // and 3.0 is written as "3"; from there on, as for 2.5, realText writes the number.
  constexpr double kEndOfWholeNumbers = 0x1p63;
  if (cell.kind == Cell::Kind::integer) return std::to_wstring(cell.integer);
  if (cell.kind != Cell::Kind::real) return fromUtf8(cell.data);
  if (std::fabs(cell.real) < kEndOfWholeNumbers && std::trunc(cell.real) == cell.real)
    return std::to_wstring(static_cast<std::int64_t>(cell.real));
  // A Single of 0.1 is 0.10000000149011612 once it is a double. The cast back to float keeps those
  // extra digits out of the text.
  return type == qiroFieldTypeSingle ? variant::realText(static_cast<float>(cell.real))
                                     : variant::realText(cell.real);
}

// Empty for what GeoPackage has no words for, such as a range of dates.
std::optional<Said> saidOf(const DomainRecord& domain) {
  // Turns false with the first value that has no cell, and then the whole domain counts as one
  // that cannot be said, not just that code.
  bool isWhole = true;
  const auto textOf = [&](const Variant& value) {
    const StoredValue stored(value, domain.fieldType);
    isWhole = isWhole && !stored.cell().isNull();
    return writtenCode(stored.cell(), domain.fieldType);
  };
  Said said{domain.kind == qiroDTRange, {}};
  if (said.isRange) {
    if (domain.fieldType > qiroFieldTypeDouble) return {};
    said.texts.emplace_back(textOf(domain.minimum), textOf(domain.maximum));
  }
  for (const DomainRecord::Code& code : domain.codes) said.texts.emplace_back(textOf(code.value), code.name);
  return isWhole && !said.texts.empty() ? std::optional(std::move(said)) : std::nullopt;
}

bool saysSame(const DomainRecord& a, const DomainRecord& b) {
  // Description and policies are not compared, so domains that differ only in these share a rule.
  // The texts below are needed only when the values differ, for instance a 1 held as an integer
  // and a 1 held as a double.
  if (a.kind == b.kind && a.codes == b.codes && a.minimum == b.minimum && a.maximum == b.maximum) return true;
  const auto said = saidOf(a);  // a caller's codes may be of another type
  return said && said == saidOf(b);
}

// Those that are called so, in whatever letters.
std::vector<std::wstring> rulesCalled(Database& database, const std::wstring& name) {
  // A list has one row for each code, and DISTINCT makes one name of them. "Use" and "use" still
  // come as two rules.
  Statement each = database.prepare(
      "SELECT DISTINCT constraint_name FROM gpkg_data_column_constraints WHERE constraint_name = ? COLLATE "
      "qiro_nocase");
  std::vector<std::wstring> found;
  for (each.bind(1, name); each.step();) found.push_back(each.text(0));
  return found;
}

// Of those the one that says what the domain does; empty where none does.
std::wstring sameOf(Database& database, const std::vector<std::wstring>& rules, const DomainRecord& domain) {
  const auto says = [&](const std::wstring& rule) {
    // The rule is read in the domain's own type, since its codes are texts that mean nothing
    // comparable until they have one.
    const auto there = readRule(database, rule, domain.fieldType);
    return there && saysSame(*there, domain);
  };
  const auto found = std::ranges::find_if(rules, says);
  return found == rules.end() ? std::wstring() : *found;
}

struct Place {
  std::wstring rule;
  bool isFree = false;
};

// Where the domain stands, or would: under a number where another rule has its name.
Place placeOf(Database& database, const DomainRecord& domain) {
  std::wstring name = domain.name;
  // For "Use", where a rule "use" says something else and no "use_1" exists, the first round finds
  // "use" taken and the second returns "use_1" as free. Numbers are put after the domain's name,
  // not after the last try, which is the form that standsFor recognises. A rule that says the same
  // is returned in the letters it has.
  for (int number = 1;; ++number) {
    const std::vector<std::wstring> taken = rulesCalled(database, name);
    if (const std::wstring same = sameOf(database, taken, domain); !same.empty()) return {same};
    if (taken.empty()) {
      String free(name);
      free.MakeLower();  // as GeoPackage wants it
      return {free.str(), true};
    }
    name = domain.name + L"_" + std::to_wstring(number);
  }
}

// The domain must be one for which saidOf has an answer, as its result is used below unchecked;
// both callers ask beforehand. Rows are only added, so the name must be free or its old rows
// deleted.
void enterRule(Database& database, const std::wstring& rule, const DomainRecord& domain) {
  if (domain.kind == qiroDTRange) {
    const StoredValue least(domain.minimum, domain.fieldType), most(domain.maximum, domain.fieldType);
    return database
        .prepare("INSERT INTO gpkg_data_column_constraints (constraint_name, constraint_type, min, max, " +
                 inclusiveColumn(database, "min") + ", " + inclusiveColumn(database, "max") +
                 ", description) VALUES (?, 'range', ?, ?, 1, 1, ?)")
        .bind(1, rule)
        .bind(2, least.cell())
        .bind(3, most.cell())
        .bind(4, domain.description)
        .run();
  }
  // A code that the table's own unique key refuses, because another one is written alike, is
  // passed over and the first name stays.
  Statement enter = database.prepare(
      "INSERT OR IGNORE INTO gpkg_data_column_constraints (constraint_name, constraint_type, value, description) "
      "VALUES (?, 'enum', ?, ?)");
  const auto said = saidOf(domain);
  for (const auto& [code, name] : said->texts) enter.bind(1, rule).bind(2, code).bind(3, name).run();
}

// Nobody else sees what lies in memory, and a database without GeoPackage's lists is none.
bool isForOthers(GeoPackageStore& store) {
  return store.type() != qiroInMemoryWorkspace && store.findListed(L"gpkg_contents");
}

bool hasRules(GeoPackageStore& store) { return store.findListed(kRules) && store.findListed(kColumns); }

// Empty for a domain that cannot be said there.
std::wstring neededRule(GeoPackageStore& store, const DomainRecord& domain) {
  // Asked before anything is created, so a domain that cannot be said leaves the file without new
  // tables.
  if (!saidOf(domain)) return {};
  if (!hasRules(store)) {
    needDescribedColumns(store.database());
    store.touchSchema();
  }
  const Place place = placeOf(store.database(), domain);
  // A rule that says the same already is shared and gets no further rows.
  if (place.isFree) enterRule(store.database(), place.rule, domain);
  return place.rule;
}

// The rows of the table's columns have its name in the letters of who wrote them.
std::wstring nameThere(GeoPackageStore& store, std::wstring_view table) {
  if (!store.isNoted(table) || !store.findListed(kColumns)) return std::wstring(table);
  Statement find = store.database().prepare("SELECT " + nameInList("gpkg_data_columns", "?1"));
  find.bind(1, table).step();
  return find.isNull(0) ? std::wstring(table) : find.text(0);
}

// One that names a rule already keeps it.
void nameRule(Database& database, const std::wstring& table, const std::wstring& column,
              const std::wstring& rule) {
  // The order matters little, but both are needed: the first fills a row that describes the column
  // without naming a rule, the second adds a row where there is none. The table's name is compared
  // letter by letter, which is why callers pass it through nameThere.
  for (
      const char* const statement :
      {"UPDATE gpkg_data_columns SET constraint_name = ?3 WHERE table_name = ?1 AND column_name = ?2 COLLATE NOCASE "
       "AND coalesce(constraint_name, '') = ''",
       "INSERT INTO gpkg_data_columns (table_name, column_name, constraint_name) SELECT ?1, ?2, ?3 WHERE NOT EXISTS "
       "(SELECT 1 FROM gpkg_data_columns WHERE table_name = ?1 AND column_name = ?2 COLLATE NOCASE)"})
    database.prepare(statement).bind(1, table).bind(2, column).bind(3, rule).run();
}

}  // namespace

bool standsFor(std::wstring_view rule, std::wstring_view domain) {
  if (domain.empty() || !String(rule).StartsWithNoCase(domain)) return false;
  // For the domain "Use" the rule "use_12" leaves "_12" and stands for it, while "Users" leaves
  // "rs" and does not.
  const std::wstring_view rest = rule.substr(domain.size());
  return rest.empty() || (rest.front() == L'_' && numberIn<int>(toUtf8(rest.substr(1))));
}

RulesOfColumns rulesOfColumns(GeoPackageStore& store, std::wstring_view table) {
  if (!store.isNoted(table) || !hasRules(store)) return {};
  Statement each = store.database().prepare(
      "SELECT column_name, constraint_name FROM gpkg_data_columns WHERE constraint_name <> '' AND table_name = " +
      nameInList("gpkg_data_columns", "?1"));
  RulesOfColumns rules;
  // The map ignores case, so of two rows whose columns differ only in letters the first one read
  // counts.
  for (each.bind(1, table); each.step();) rules.emplace(each.text(0), each.text(1));
  return rules;
}

std::wstring standingRule(GeoPackageStore& store, std::wstring_view domain) {
  // The query joins qiro_fields, which is there only when the store has its own tables.
  if (!hasRules(store) || !store.hasOwnTables()) return {};
  // Fields are gone through, and columns found by their index, as long as it is their letters that count.
  Statement each = store.database().prepare(
      "SELECT c.constraint_name FROM qiro_fields f CROSS JOIN gpkg_data_columns c ON c.table_name = f.table_name AND "
      "c.column_name = f.column_name WHERE f.domain = ? AND c.constraint_name <> ''");
  // A column may have our domain and still name a rule of somebody else; standsFor passes over
  // those.
  for (each.bind(1, domain); each.step();)
    if (std::wstring rule = each.text(0); standsFor(rule, domain)) return rule;
  return {};
}

bool readCodesThere(Database& database, const std::wstring& rule, DomainRecord& domain) {
  if (rule.empty()) return false;
  // Nothing is assigned until the rule has been read, so after a false the domain is unchanged and
  // the caller can fill in its own codes.
  auto there = readRule(database, rule, domain.fieldType);
  if (!there) return false;
  domain.kind = there->kind, domain.codes = std::move(there->codes);
  domain.minimum = there->minimum, domain.maximum = there->maximum;
  return true;
}

ComPtr<IDomain> DomainsThere::of(const FieldInfo& field, const std::wstring& rule) {
  if (standsFor(rule, nameOfDomain(field.domain.get()))) return field.domain;  // it was read from there
  // The entry starts as null and stays so when the rule cannot be read, which saves reading it
  // again. The field's domain is part of the key because the answer may be that very object.
  const auto [known, isNew] = known_.try_emplace({rule, field.type, field.domain.get()});
  if (!isNew) return known->second;
  if (field.domain) {
    const DomainRecord own = recordOf(field.domain.get());
    // Read in the type of the field's domain for the comparison, which may differ from the field's
    // own type used further down.
    const auto there = readRule(database_, rule, own.fieldType);
    if (there && saysSame(*there, own)) return known->second = field.domain;
  }
  const auto there = readRule(database_, rule, field.type);
  return there ? known->second = domainOf(*there) : nullptr;
}

bool isDomainThere(Database& database, const std::wstring& rule) {
  // Lists of codes can be read as texts. Ranges are accepted for number types alone, hence the
  // second try.
  return readRule(database, rule, qiroFieldTypeString) || readRule(database, rule, qiroFieldTypeDouble);
}

void leaveDomainsThere(GeoPackageStore& store, const TableInfo& before, TableInfo& info) {
  if (!store.isNoted(info.name) || !hasRules(store)) return;
  Database& database = store.database();
  Statement named = database.prepare(
      "SELECT column_name, constraint_name, rowid FROM gpkg_data_columns WHERE table_name = ? COLLATE NOCASE "
      "AND constraint_name <> ''");
  const auto hasOurs = [&](const FieldInfo& field) {
    if (!store.hasOwnTables()) return false;
    Statement own =
        database.prepare("SELECT 1 FROM qiro_fields WHERE table_name = ? AND column_name = ? AND domain = ?");
    return own.bind(1, info.name).bind(2, field.name).bind(3, nameOfDomain(field.domain.get())).step();
  };
  // Having the name is not enough: a domain of ours that differs in anything recorded is another
  // one.
  const auto isOurs = [&](IDomain* domain) {
    const auto known = store.domains(nameOfDomain(domain));
    return !known.empty() && recordOf(known.front().get()) == recordOf(domain);
  };
  std::vector<std::int64_t> others;
  for (named.bind(1, info.name); named.step();) {
    const std::int32_t at = info.find(named.text(0)), old = before.find(named.text(0));
    if (at < 0 || old < 0) continue;
    FieldInfo& field = info.fields[static_cast<std::size_t>(at)];
    const ComPtr<IDomain>& domain = before.fields[static_cast<std::size_t>(old)].domain;
    // Nothing to do where the field has no domain before and after, or where qiro_fields already
    // records the one it keeps.
    if (field.domain == domain && (!domain || hasOurs(field))) continue;
    const auto rule = readRule(database, named.text(1), field.type);
    if (!rule) continue;  // ours may stand beside a rule that no domain can say
    const bool isKept = field.domain == domain ||
                        (field.domain && domain && recordOf(field.domain.get()) == recordOf(domain.get()));
    // A dropped or exchanged domain loses its link, because nameRule would not replace it later. A
    // kept one that our tables do not know is taken off the field instead, so that the rule
    // remains its only source.
    if (!isKept)
      others.push_back(named.integer(2));
    else if (field.domain && !isOurs(field.domain.get()))
      field.domain = nullptr;
  }
  // Done after the loop, so the table is not changed while the query above is still going through
  // it.
  for (const std::int64_t row : others)
    database.prepare("UPDATE gpkg_data_columns SET constraint_name = NULL WHERE rowid = ?")
        .bind(1, row)
        .run();
}

void sayDomainsThere(GeoPackageStore& store, std::wstring_view table, std::span<const FieldInfo> fields) {
  const auto hasDomain = [](const FieldInfo& field) { return field.domain != nullptr; };
  if (std::ranges::none_of(fields, hasDomain) || !isForOthers(store)) return;
  const std::wstring there = nameThere(store, table);
  // Fields that share a domain share one search. An empty entry is remembered too, so a domain
  // that cannot be said is tried once.
  std::map<String, std::wstring, LessNoCase> rules;  // by domains
  for (const FieldInfo& field : fields) {
    if (!hasDomain(field)) continue;
    const std::wstring name = nameOfDomain(field.domain.get());
    const auto [rule, isNew] = rules.try_emplace(String(name));
    // A rule already standing for the domain is used even if its codes have been changed there
    // since; only without one is a rule looked for by content.
    if (isNew) rule->second = standingRule(store, name);
    if (isNew && rule->second.empty()) {
      // Ours is the one of that name, whatever came with the field.
      const auto known = store.domains(name);
      if (!known.empty()) rule->second = neededRule(store, recordOf(known.front().get()));
    }
    if (!rule->second.empty()) nameRule(store.database(), there, field.name, rule->second);
  }
  store.notesChanged(table, true);  // it may be new, and then nobody reads the lists of the file again
}

void changeDomainThere(GeoPackageStore& store, const DomainRecord& before, const DomainRecord& now) {
  if (!isForOthers(store)) return;
  Database& database = store.database();
  if (hasRules(store)) {
    std::wstring rule = standingRule(store, now.name);
    // Without a linked column to go by, the rule is recognised by what the domain said before the
    // change.
    if (rule.empty()) rule = ruleOf(store, before);
    if (!rule.empty() && saidOf(now)) {
      // Old rows go and new ones come under the same name, so the columns that name the rule need
      // no update.
      database.prepare("DELETE FROM gpkg_data_column_constraints WHERE constraint_name = ?")
          .bind(1, rule)
          .run();
      enterRule(database, rule, now);
    } else if (!rule.empty()) {
      eraseRule(database, rule);
    }
  }
  // Some fields have it that say nothing there yet: it may have had no codes before.
  std::vector<std::pair<std::wstring, std::wstring>> users;
  // Fields whose table or column is gone from the database are left out, or they would get rows
  // describing nothing.
  Statement each = database.prepare(
      "SELECT table_name, column_name FROM qiro_fields f WHERE domain = ? AND EXISTS (SELECT 1 FROM "
      "pragma_table_xinfo(f.table_name) c WHERE c.name = f.column_name COLLATE NOCASE)");
  for (each.bind(1, now.name); each.step();) users.emplace_back(each.text(0), each.text(1));
  const std::wstring rule = users.empty() ? L"" : neededRule(store, now);
  for (const auto& [table, column] : users)
    if (!rule.empty()) nameRule(database, nameThere(store, table), column, rule);
}

std::wstring ruleOf(GeoPackageStore& store, const DomainRecord& domain) {
  if (!hasRules(store)) return {};
  const Place place = placeOf(store.database(), domain);
  // A free place means that the search met no rule with this content.
  return place.isFree ? std::wstring() : place.rule;
}

bool isRuleOfOthers(GeoPackageStore& store, const DomainRecord& domain) {
  if (!hasRules(store)) return false;
  const std::vector<std::wstring> taken = rulesCalled(store.database(), domain.name);
  // Only the plain name is looked at, not numbered ones, and one rule among those found that says
  // the same is enough for false.
  return !taken.empty() && sameOf(store.database(), taken, domain).empty();
}

void eraseRule(Database& database, const std::wstring& rule) {
  // Links are cleared before the rows go, so at no step does a column name a rule that has
  // vanished.
  for (const char* const statement :
       {"UPDATE gpkg_data_columns SET constraint_name = NULL WHERE constraint_name = ?",
        "DELETE FROM gpkg_data_column_constraints WHERE constraint_name = ?"})
    database.prepare(statement).bind(1, rule).run();
}

}  // namespace qiro::store
