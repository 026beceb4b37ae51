// The files that make up one shapefile or dBASE table, beside its base: the path without an ending.
#pragma once

#include <string>

namespace qiro::store {

bool isThere(const std::wstring& path);  // by its exact name

// The path of a part as it lies there: programs write endings and whole names in any letters. The rows of another name in
// other letters are a table of their own as long as there are no shapes of this one.
std::wstring partOf(const std::wstring& base, const wchar_t* ending);

// Indexes that other programs have made and that no longer fit the rows. They would miss rows by them. To look for names in
// any letters takes many questions, and the whole folder where it has changed: who writes row by row does so once.
void dropShapeIndexes(const std::wstring& base, bool inAnyLetters = true);
void dropAttributeIndexes(const std::wstring& base, bool inAnyLetters = true);

}  // namespace qiro::store
