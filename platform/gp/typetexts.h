// What people write for a value of each data type: in scripts, in toolbox files and on command lines.
#pragma once

#include <span>

#include "platform/gp/datatype.h"
#include "platform/text/string.h"

namespace qiro {

struct TypeText {
  const wchar_t* type;  // "GPLinearUnit"
  const wchar_t* words;
  const wchar_t* example = L"";
};
std::span<const TypeText> typeTexts();

// "a number, like 12.5"; of a list that of its members. Empty for types of somebody's own.
String textsOf(IGPDataType* type);

}  // namespace qiro
