// Texts in an array of JSON.
#pragma once

#include <vector>

#include "platform/json/json.h"
#include "platform/text/bstring.h"
#include "platform/text/string.h"

namespace qiro {

// Empty when there is no such array.
inline std::vector<String> textsIn(IJSONObject* object, const wchar_t* name) {
  std::vector<String> texts;
  const auto array = arrayIn(object, name);
  for (std::int32_t i = 0; array; ++i) {
    BString text;
    VARIANT_BOOL found = VARIANT_FALSE;
    if (FAILED(array->GetText(i, text.out(), &found)) || !found) break;
    texts.emplace_back(text.c_str());
  }
  return texts;
}

}  // namespace qiro
