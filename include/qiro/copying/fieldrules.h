// What a field mapping may send where, and the messages when it does not work.
#pragma once

#include "platform/gp/fieldvalues.h"
#include "platform/gp/messages.h"
#include "platform/text/variantvalue.h"

namespace qiro {

// E_FAIL, with error 278, for an input field that cannot fill the output field by this rule.
HRESULT CheckFieldConversionRules(IField* inputField, qiroGPFieldMapMergeRule rule, IField* outputField,
                                  IGPMessages* messages);
// Error 1156: the value of a row does not fit its output field. Always answers E_FAIL.
HRESULT VariantChangeTypeError(const Variant& value, std::int32_t objectId, const String& fieldName,
                               IGPMessages* messages);
String ConvertVariantToString(const Variant& value);  // empty for null

}  // namespace qiro
