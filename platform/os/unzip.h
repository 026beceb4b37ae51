// Unpacking zip archives, which may come from strangers.
//
//   const std::wstring folder = newTemporaryFolder();
//   unpackZip(L"/home/ann/towns.lpk", folder);
//
// Both throw a Failure that names the archive or the file in it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace qiro {

// The names of all files in an archive, with "/" between folders.
std::vector<std::string> filesInZip(std::wstring_view archive);
// Writes them all into a folder, which must be there. An archive with a name that leads out of it is refused
// before anything is written, and so is one that would fill the disk; links in it become plain files.
// Of one that turns out to be damaged no file is left, and what lay there before is as it was.
void unpackZip(std::wstring_view archive, std::wstring_view folder);

}  // namespace qiro
