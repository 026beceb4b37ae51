/*
 * Turns domain objects into plain records and back. Both ways handle what all domains have first,
 * then ask the object for the interface of ranges and for that of coded values, and copy limits or
 * codes where it is there. The results of these calls go through check().
 */
#include "platform/geodatabase/store/domaincells.h"

#include "platform/com/createinstance.h"

namespace qiro::store {

std::wstring nameOfDomain(IDomain* domain) {
  BString name;
  if (domain) domain->get_Name(name.out());
  return std::wstring(name.view());
}

DomainRecord recordOf(IDomain* domain) {
  DomainRecord record;
  BString description;
  record.name = nameOfDomain(domain);
  // A null domain ends here as well, as its name is empty, so the calls below have an object.
  if (record.name.empty()) throw Failure{E_INVALIDARG, L"A domain needs a name."};
  check(domain->get_Description(description.out()));
  record.description = description.view();
  check(domain->get_FieldType(&record.fieldType));
  check(domain->get_Type(&record.kind));
  check(domain->get_MergePolicy(&record.mergePolicy));
  check(domain->get_SplitPolicy(&record.splitPolicy));
  if (const auto limits = query<IRangeDomain>(domain)) {
    check(limits->get_MinValue(record.minimum.out()));
    check(limits->get_MaxValue(record.maximum.out()));
  }
  if (const auto coded = query<ICodedValueDomain>(domain)) {
    std::int32_t count = 0;
    check(coded->get_CodeCount(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      // New in each round, because the value is moved into the record.
      Variant value;
      BString name;
      check(coded->get_Value(i, value.out()));
      check(coded->get_Name(i, name.out()));
      record.codes.push_back({std::move(value), std::wstring(name.view())});
    }
  }
  return record;
}

ComPtr<IDomain> domainOf(const DomainRecord& record) {
  // The kind is not set on the object but chosen with its class: whatever is no range becomes a
  // domain of coded values.
  const bool range = record.kind == qiroDTRange;
  const auto domain = create<IDomain>(range ? CLSID_RangeDomain : CLSID_CodedValueDomain);
  if (!domain) throw E_FAIL;
  check(domain->put_Name(record.name.c_str()));
  check(domain->put_Description(record.description.c_str()));
  check(domain->put_FieldType(record.fieldType));
  check(domain->put_MergePolicy(record.mergePolicy));
  check(domain->put_SplitPolicy(record.splitPolicy));
  if (const auto limits = query<IRangeDomain>(domain)) {
    check(limits->put_MinValue(record.minimum));
    check(limits->put_MaxValue(record.maximum));
  }
  if (const auto coded = query<ICodedValueDomain>(domain)) {
    // Added in the order of the record.
    for (const DomainRecord::Code& code : record.codes) check(coded->AddCode(code.value, code.name.c_str()));
  }
  return domain;
}

}  // namespace qiro::store
