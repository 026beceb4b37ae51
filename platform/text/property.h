// A named value, as property sets keep them and hand all of them out.
#pragma once

#include <vector>

#include "platform/text/variantvalue.h"

namespace qiro {

struct Property {
  String name;
  Variant value;
};

// Two arrays of the same length, as IPropertySet::GetAllProperties answers them.
HRESULT answerProperties(const std::vector<Property>& properties, VARIANT* names, VARIANT* values);

}  // namespace qiro
