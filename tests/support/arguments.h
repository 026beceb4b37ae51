// What a test program was called with, beside the options of its framework.
#pragma once

#include <string>
#include <vector>

namespace qiro::test {

extern std::vector<std::string> programArguments;

}  // namespace qiro::test
