#pragma once

#include <vector>

namespace qiro {

// The names of all types that the framework has; lists and choices are made of them.
std::vector<const wchar_t*> dataTypeNames();

}  // namespace qiro
