// Messages repeat what somebody has typed, and that may be a connection with its password:
//
//   "'SERVER=db;USER=anna;PASSWORD=secret/roads' does not exist."  →  "'db' does not exist."
#pragma once

#include <string>
#include <string_view>

namespace qiro {

std::wstring withoutPasswords(std::wstring_view message);

}  // namespace qiro
