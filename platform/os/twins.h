// Files with two names: the one counts until the other is there.
#pragma once

#include <filesystem>
#include <functional>

namespace qiro {

// The same file under another name, or a copy where there are no links. Never over a file that is there. A
// link leads where it has led. `made` is called with a copy before that gets its name: it may be younger.
using CopyMade = std::function<void(const std::filesystem::path& copy)>;
void putTwice(const std::filesystem::path& from, const std::filesystem::path& to, const CopyMade& made = {});
// Whether one of the two was made of the other so.
bool areTwins(const std::filesystem::path& one, const std::filesystem::path& other);

}  // namespace qiro
