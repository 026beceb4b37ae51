// Short ways to what parameters say, and to the texts that scripts hand over for them.
#pragma once

#include "platform/gp/parameter.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"

namespace qiro::scripting {

// The text of an argument; converts it in place, as scripts expect. A yes is "True", and no number for tools.
inline bool takeText(VARIANT* argument, String& text) {
  if (!argument || FAILED(VariantChangeType(argument, argument, VARIANT_ALPHABOOL, VT_BSTR))) return false;
  text = argument->bstrVal;
  return true;
}

inline qiroGPParameterType typeOf(IGPParameter* parameter) {
  return told(parameter, &IGPParameter::get_ParameterType);
}
inline bool isDerived(IGPParameter* parameter) { return typeOf(parameter) == qiroGPParameterTypeDerived; }

}  // namespace qiro::scripting
