// Domains as stores keep them: a record, and a list of codes with their names.
#pragma once

#include <vector>

#include "platform/geodatabase/store/cellvalue.h"

namespace qiro::store {

struct DomainRecord {
  std::wstring name, description;
  qiroDomainType kind = qiroDTCodedValue;
  qiroFieldType fieldType = qiroFieldTypeString;
  std::int32_t mergePolicy = 1, splitPolicy = 1;
  Variant minimum, maximum;  // of a range
  struct Code {
    Variant value;
    std::wstring name;
    friend bool operator==(const Code&, const Code&) = default;
  };
  std::vector<Code> codes;
  friend bool operator==(const DomainRecord&, const DomainRecord&) = default;
};

DomainRecord recordOf(IDomain* domain);
ComPtr<IDomain> domainOf(const DomainRecord& record);
std::wstring nameOfDomain(IDomain* domain);  // empty for null

}  // namespace qiro::store
