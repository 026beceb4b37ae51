// The files that make up one shapefile or dBASE table, beside its base: the path without an ending.
#pragma once

#include <string>

namespace qiro::store {

bool isThere(const std::wstring& path);  // by its exact name

// The path of a part as it lies there: programs write endings and whole names in any letters. The rows of another name in
// other letters are a table of their own as long as there are no shapes of this one.
std::wstring partOf(const std::wstring& base, const wchar_t* ending);

// Indexes that other programs have made and that no longer fit the rows. They would miss rows by them.
void dropShapeIndexes(const std::wstring& base);
void dropAttributeIndexes(const std::wstring& base);

}  // namespace qiro::store
