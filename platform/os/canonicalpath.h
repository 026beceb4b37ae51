// One text for all ways to write a path, and whether a path lies in a folder.
//
//   liesIn(file, folder)       what a stranger may name, or what comes along: it counts where links lead
//   isWrittenIn(path, folder)  places on other machines, stored texts, and paths that are canonical already
//
// Names are compared letter by letter and part by part: "/data2/x" does not lie in "/data".
#pragma once

#include <string>
#include <string_view>

namespace qiro {

// Links are followed, "." and ".." resolved; what does not exist stays as it is written.
std::wstring canonicalPath(std::wstring_view path);
// Asks no file: "/" between the parts, none at the end; without "." and "..".
std::wstring plainPath(std::wstring_view path);
// The same of what is named as seen from the current folder: whoever asks later, from wherever, finds the same.
std::wstring wholePath(std::wstring_view path);

// Whether a path leads into a folder, or to the folder itself. False where that cannot be found out.
bool liesIn(std::wstring_view path, std::wstring_view folder);
bool liesBelow(std::wstring_view path, std::wstring_view folder);  // the folder itself does not
// Whether a path says so by its letters, wherever its links lead. The folder itself does, too.
bool isWrittenIn(std::wstring_view path, std::wstring_view folder);

}  // namespace qiro
