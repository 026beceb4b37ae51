// Fields as texts: NAME ALIAS TYPE LENGTH PRECISION SCALE, for values that are made of fields.
#pragma once

#include <span>
#include <vector>

#include "platform/geodatabase/fields.h"
#include "platform/text/string.h"

namespace qiro {

inline constexpr std::size_t kFieldTexts = 6;

std::vector<String> textsOfField(IField* field);
// A new field from its texts; null when they are too few or name no type.
ComPtr<IField> fieldFromTexts(std::span<const String> texts);

// A new field of which only the name is known.
ComPtr<IField> fieldNamed(const String& name);
String nameOfField(IField* field);  // empty for none

}  // namespace qiro
