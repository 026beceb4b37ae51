// What is told of a request that has failed. A tool in Python says where it happened, with the lines of its source, in which
// there may be passwords.
//
//   response = toldToClient(words);                 // the reason, without paths of this machine
//   std::fputs(withoutSource(words), stderr);       // with the places, for who runs the service
#pragma once

#include <string>
#include <string_view>

std::wstring toldToClient(std::wstring_view words);
std::wstring withoutSource(std::wstring_view words);
