// The domains of a geodatabase in its tables.
#include "platform/com/createinstance.h"
#include "platform/geodatabase/sqlite/geopackagestore.h"
#include "platform/geodatabase/store/cellvalue.h"

namespace qiro::store {
namespace {

struct Head {
  BString name, description;
  qiroFieldType fieldType = qiroFieldTypeString;
  qiroDomainType kind = qiroDTCodedValue;
  std::int32_t mergePolicy = 1, splitPolicy = 1;
};
Head headOf(IDomain* domain) {
  Head head;
  check(domain->get_Name(head.name.out()));
  check(domain->get_Description(head.description.out()));
  check(domain->get_FieldType(&head.fieldType));
  check(domain->get_Type(&head.kind));
  check(domain->get_MergePolicy(&head.mergePolicy));
  check(domain->get_SplitPolicy(&head.splitPolicy));
  return head;
}

void writeCodes(Database& database, const Head& head, ICodedValueDomain* domain) {
  Statement enter = database.prepare("INSERT INTO qiro_domain_codes VALUES (?, ?, ?, ?)");
  std::int32_t count = 0;
  check(domain->get_CodeCount(&count));
  for (std::int32_t i = 0; i < count; ++i) {
    Variant code;
    BString name;
    check(domain->get_Value(i, code.out()));
    check(domain->get_Name(i, name.out()));
    const StoredValue value(code, head.fieldType);
    enter.bind(1, head.name.view()).bind(2, std::int64_t{i}).bind(3, value.cell()).bind(4, name.view()).run();
  }
}

void eraseDomain(Database& database, std::wstring_view name) {
  database.prepare("DELETE FROM qiro_domain_codes WHERE domain = ?").bind(1, name).run();
  database.prepare("DELETE FROM qiro_domains WHERE name = ?").bind(1, name).run();
}

}  // namespace

std::vector<ComPtr<IDomain>> GeoPackageStore::domains() {
  const auto lock = database_.guard();
  std::vector<ComPtr<IDomain>> result;
  if (!hasOwnTables()) return result;
  Statement rows = database_.prepare(
      "SELECT name, description, kind, field_type, merge_policy, split_policy, minimum, maximum "
      "FROM qiro_domains ORDER BY id");
  Statement codes =
      database_.prepare("SELECT code, name FROM qiro_domain_codes WHERE domain = ? ORDER BY position");
  while (rows.step()) {
    const auto type = static_cast<qiroFieldType>(rows.integer(3));
    const bool range = rows.integer(2) == qiroDTRange;
    const auto domain = create<IDomain>(range ? CLSID_RangeDomain : CLSID_CodedValueDomain);
    if (!domain) throw E_FAIL;
    check(domain->put_Name(rows.text(0).c_str()));
    check(domain->put_Description(rows.text(1).c_str()));
    check(domain->put_FieldType(type));
    check(domain->put_MergePolicy(static_cast<std::int32_t>(rows.integer(4))));
    check(domain->put_SplitPolicy(static_cast<std::int32_t>(rows.integer(5))));
    if (const auto limits = query<IRangeDomain>(domain)) {
      check(limits->put_MinValue(valueFromCell(rows.cell(6), type)));
      check(limits->put_MaxValue(valueFromCell(rows.cell(7), type)));
    } else if (const auto coded = query<ICodedValueDomain>(domain)) {
      codes.bind(1, rows.text(0));
      while (codes.step()) check(coded->AddCode(valueFromCell(codes.cell(0), type), codes.text(1).c_str()));
    }
    result.push_back(domain);
  }
  return result;
}

void GeoPackageStore::putDomain(IDomain* domain, bool replace) {
  const auto lock = turn();
  const Head head = headOf(domain);
  if (head.name.IsEmpty()) throw Failure{E_INVALIDARG, L"A domain needs a name."};
  change([&] {
    needOwnTables();
    Statement find = database_.prepare("SELECT id FROM qiro_domains WHERE name = ?");
    const bool known = find.bind(1, head.name.view()).step();
    const std::int64_t id = known ? find.integer(0) : 0;
    find.reset();
    if (known != replace) {
      throw Failure{E_INVALIDARG, L"There is " + std::wstring(known ? L"a" : L"no") + L" domain '" +
                                      std::wstring(head.name.view()) + (known ? L"' already." : L"'.")};
    }
    if (known) eraseDomain(database_, head.name.view());
    Variant minimum, maximum;
    if (const auto limits = query<IRangeDomain>(domain)) {
      check(limits->get_MinValue(minimum.out()));
      check(limits->get_MaxValue(maximum.out()));
    }
    const StoredValue least(minimum, head.fieldType);
    const StoredValue most(maximum, head.fieldType);
    Statement enter = database_.prepare("INSERT INTO qiro_domains VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)");
    if (known) enter.bind(1, id);
    enter.bind(2, head.name.view())
        .bind(3, head.description.view())
        .bind(4, std::int64_t{head.kind})
        .bind(5, std::int64_t{head.fieldType})
        .bind(6, std::int64_t{head.mergePolicy})
        .bind(7, std::int64_t{head.splitPolicy})
        .bind(8, least.cell())
        .bind(9, most.cell())
        .run();
    if (const auto coded = query<ICodedValueDomain>(domain)) writeCodes(database_, head, coded.get());
  });
}

void GeoPackageStore::deleteDomain(std::wstring_view name) {
  const auto lock = turn();
  change([&] {
    needOwnTables();
    Statement users = database_.prepare(
        "SELECT table_name FROM qiro_fields WHERE domain = ?1 UNION SELECT table_name FROM "
        "qiro_subtype_rules "
        "WHERE domain = ?1");
    if (users.bind(1, name).step()) {
      throw Failure{E_INVALIDARG,
                    L"The table '" + users.text(0) + L"' uses the domain '" + std::wstring(name) + L"'."};
    }
    eraseDomain(database_, name);
  });
}

}  // namespace qiro::store
