// Sets of properties in the form in which a workspace keeps them (IWorkspaceKeptProperties).
#pragma once

#include <string>
#include <utility>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/com/propertyset.h"

namespace qiro {

std::string bytesOf(IPropertySet* properties);
ComPtr<IPropertySet> propertiesFrom(std::string bytes);
// The same, but null where a set holds objects of classes that nobody here knows.
ComPtr<IPropertySet> propertiesIfKnown(const std::string& bytes);

// The fields of its table that a set names, each behind its property: texts whose names end in "Field".
std::vector<std::pair<std::wstring, std::wstring>> fieldsNamedIn(IPropertySet* properties);

}  // namespace qiro
