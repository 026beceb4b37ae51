// Short ways to what parameters say.
#pragma once

#include "platform/gp/parameter.h"
#include "platform/text/bstring.h"

namespace qiro::scripting {

// No parameter gives an empty name.
inline String nameOf(IGPParameter* parameter) {
  BString name;
  if (parameter) parameter->get_Name(name.out());
  return name.c_str();
}
// Required is also the answer for no parameter, and where the call fails without writing a type.
inline qiroGPParameterType typeOf(IGPParameter* parameter) {
  qiroGPParameterType type = qiroGPParameterTypeRequired;
  if (parameter) parameter->get_ParameterType(&type);
  return type;
}
// False for no parameter and for a direction that cannot be read, so only a clear answer makes an
// output.
inline bool isOutput(IGPParameter* parameter) {
  qiroGPParameterDirection direction = qiroGPParameterDirectionInput;
  return parameter && SUCCEEDED(parameter->get_Direction(&direction)) &&
         direction == qiroGPParameterDirectionOutput;
}
inline bool isDerived(IGPParameter* parameter) { return typeOf(parameter) == qiroGPParameterTypeDerived; }

}  // namespace qiro::scripting
