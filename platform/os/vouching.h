// Tells what this user's programs have written from what only looks like it: a folder that a stranger has packed may
// bring files of any name and content.
//
//   const std::string seal = vouchFor(text);              // kept beside the text
//   const bool isOwn = vouchFor(text) == seal;            // later, also in another process
//
// The secret behind it is the file .config/qiro/records.key in the user's home. Who has lost it finds that nothing is his.
#pragma once

#include <string>
#include <string_view>

namespace qiro {

std::string vouchFor(std::string_view text);  // 16 letters, which may stand in a file's name

}  // namespace qiro
