// Values of JSON as the types of interfaces, and back.
#pragma once

#include "platform/json/jsonobjects.h"

namespace qiro::json {

// They write the value and answer true, or answer false for one that has no such meaning. `out` owns nothing
// yet. A value of another kind throws.
bool readBoolean(const Value& value, VARIANT_BOOL* out);
bool readLong(const Value& value, std::int32_t* out);
bool readDouble(const Value& value, double* out);
bool readDate(const Value& value, DATE* out);
bool readText(const Value& value, BSTR* out);
bool readObject(const Value& value, IJSONObject** out);
bool readArray(const Value& value, IJSONArray** out);
bool readVariant(const Value& value, VARIANT* out);

Value valueOf(double number);  // null for what is no number
Value valueOf(double number, int decimals);
Value valueOfDate(DATE date);
Value valueOf(const wchar_t* text);
Value valueOf(IJSONObject* object);
Value valueOf(IJSONArray* array);
Value valueOf(const VARIANT& value);

}  // namespace qiro::json
