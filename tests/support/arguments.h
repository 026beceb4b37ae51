// What a test program was called with, beside the options of its framework.
#pragma once

#include <cstdlib>
#include <string>
#include <vector>

namespace qiro::test {

extern std::vector<std::string> programArguments;

inline std::string argument(std::size_t at, const char* otherwise) {
  return at < programArguments.size() ? programArguments[at] : otherwise;
}
inline double argument(std::size_t at, double otherwise) {
  return at < programArguments.size() ? std::atof(programArguments[at].c_str()) : otherwise;
}

}  // namespace qiro::test
