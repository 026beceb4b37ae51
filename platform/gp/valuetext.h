// What values and parameters say of themselves, for callers to whom no answer is an empty one.
#pragma once

#include "platform/gp/parameter.h"
#include "platform/gp/value.h"
#include "platform/text/bstring.h"

namespace qiro {

inline String textOf(IGPValue* value) {
  BString text;
  if (value) value->GetAsText(text.out());
  return text.c_str();
}
inline bool isFilled(IGPValue* value) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  return value && SUCCEEDED(value->IsEmpty(&empty)) && !empty;
}
inline String nameOf(IGPParameter* parameter) {
  BString name;
  if (parameter) parameter->get_Name(name.out());
  return name.c_str();
}

}  // namespace qiro
