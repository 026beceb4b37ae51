// A text of the system in small letters, by Unicode: for who compares names in any letter case.
#pragma once

#include <string>

namespace qiro {

std::string inSmallLetters(std::string text);  // in UTF-8

}  // namespace qiro
