// What people write for a value of each data type: in scripts, in toolbox files and on command lines.
#pragma once

#include <span>
#include <vector>

namespace qiro {

struct TypeText {
  const wchar_t* type;  // "GPLinearUnit"
  const wchar_t* words;
  const wchar_t* example = L"";
};
std::span<const TypeText> typeTexts();

// The names of all types that the framework has; lists and choices are made of them.
std::vector<const wchar_t*> dataTypeNames();  // datatypes.cpp

}  // namespace qiro
