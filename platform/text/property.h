// A named value, as property sets keep them and hand all of them out.
#pragma once

#include <vector>

#include "platform/com/propertyset.h"
#include "platform/text/variantvalue.h"

namespace qiro {

struct Property {
  String name;
  Variant value;
};

// Of a property set; empty for null, and where there is no such value.
String textIn(IPropertySet* properties, const wchar_t* name);

// All of a set, which is not null.
std::vector<Property> propertiesOf(IPropertySet& set);

// Two arrays of the same length, as IPropertySet::GetAllProperties answers them.
HRESULT answerProperties(const std::vector<Property>& properties, VARIANT* names, VARIANT* values);

}  // namespace qiro
