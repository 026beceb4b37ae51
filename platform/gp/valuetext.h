// What values and parameters say of themselves, for callers to whom no answer is an empty one.
#pragma once

#include "platform/gp/parameter.h"
#include "platform/gp/value.h"
#include "platform/text/told.h"

namespace qiro {

inline String textOf(IGPValue* value) { return told(value, &IGPValue::GetAsText); }
inline bool isFilled(IGPValue* value) {
  VARIANT_BOOL empty = VARIANT_TRUE;
  return value && SUCCEEDED(value->IsEmpty(&empty)) && !empty;
}
inline String nameOf(IGPParameter* parameter) { return told(parameter, &IGPParameter::get_Name); }
inline bool isInput(IGPParameter* parameter) {
  auto direction = qiroGPParameterDirectionOutput;
  return parameter && SUCCEEDED(parameter->get_Direction(&direction)) &&
         direction == qiroGPParameterDirectionInput;
}
inline bool isOutput(IGPParameter* parameter) {
  return told(parameter, &IGPParameter::get_Direction) == qiroGPParameterDirectionOutput;
}

}  // namespace qiro
