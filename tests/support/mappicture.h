// A map as another program draws it from the data that the document names: the lowest layer first, with its
// condition, its joins and a number for each class of its renderer.
#pragma once

#include <string>

namespace qiro::test {

// The bytes of the picture's cells. Only feature layers in geodatabases of files are drawn.
std::string mapPicture(const std::wstring& document);

}  // namespace qiro::test
