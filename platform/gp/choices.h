// What the user of a parameter chooses from.
//
//   for (const auto& value : choicesIn(domain)) …   // those of a table's columns too
#pragma once

#include <vector>

#include "platform/com/answer.h"
#include "platform/gp/domain.h"
#include "platform/gp/value.h"

namespace qiro {

inline std::vector<ComPtr<IGPValue>> choicesIn(const ComPtr<IGPDomain>& domain) {
  std::vector<ComPtr<IGPValue>> values;
  std::int32_t count = 0;
  if (const auto choices = query<IGPCodedValueDomain>(domain)) {
    check(choices->get_CodeCount(&count));
    for (std::int32_t i = 0; i < count; ++i)
      if (ComPtr<IGPValue> value; check(choices->get_Value(i, value.out())), value) values.push_back(value);
  }
  if (const auto columns = query<IGPCompositeDomain>(domain)) {
    check(columns->get_Count(&count));
    for (std::int32_t i = 0; i < count; ++i) {
      ComPtr<IGPDomain> column;
      check(columns->get_Domain(i, column.out()));
      for (const auto& value : choicesIn(column)) values.push_back(value);
    }
  }
  return values;
}

}  // namespace qiro
