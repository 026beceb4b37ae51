// What a map document or a layer file shows, as text: every layer and table with its rows, in the order of
// their ids, and for each row its values, its shape, the class that it is drawn with and its labels.
//
//   const std::string before = mapContent(L"/tmp/a/town.mxd");
//   …                                                          // everything moves
//   EXPECT_EQ(mapContentElsewhere(L"/tmp/b/town.mxd"), before);
#pragma once

#include <string>

namespace qiro::test {

std::string mapContent(const std::wstring& document);
std::string mapContentElsewhere(const std::wstring& document);  // as another process sees it

}  // namespace qiro::test
