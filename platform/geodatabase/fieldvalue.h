// Values as the rows of a table keep them, where there is no row yet.
#pragma once

#include <string>

#include "platform/com/comptr.h"
#include "platform/com/variant.h"
#include "platform/geodatabase/fields.h"

namespace qiro {

// Converts a value to the type of a field. Fails, with words, when the field does not take it.
HRESULT valueForField(IField* field, const VARIANT& value, VARIANT* kept);
// Whether the database keeps true and false in a field, which is one of numbers here.
bool holdsTruth(IField* field);
// Whether its column has whole numbers of 64 bits. Rows have them as doubles, as long as these can hold them:
// `makeWhole` turns such a value into what it is.
bool holdsLargeNumbers(IField* field);
void makeWhole(VARIANT& value);
// Whether the table works out its values by itself, and takes none. Ids are no such field.
bool isComputed(IField* field);
[[noreturn]] void refuseComputed(const std::wstring& field);
// A new one, such as for ids of another table.
ComPtr<IField> largeNumberField(const wchar_t* name);

}  // namespace qiro
