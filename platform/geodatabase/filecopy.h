// Copies of files and folders among which geodatabases may be. Those are copied by their database, never as
// plain files: somebody may be writing them, and closing such a file would drop the locks that this process
// has on it.
#pragma once

#include <filesystem>
#include <string_view>

namespace qiro {

// Both throw when they fail, and leave nothing of the copy then.

// A whole folder under a new path. Throws when that is taken, and for a folder that would lie in itself.
void copyFolder(std::wstring_view from, std::wstring_view to);
// Replaces a file that is there, unless it is a geodatabase in use.
void copyFile(std::wstring_view from, std::wstring_view to);
// Throws for a folder that is to be copied into itself or something in it.
void refuseCopyIntoItself(std::wstring_view source, std::wstring_view folder);

// Before a geodatabase is moved to a name: SQLite would play what a program that died has left beside the
// file of that name into the new one. Throws when the old one is in use.
void clearPlaceOfDatabase(std::wstring_view file);

// Copies a file that lies beside a database. What went after it was listed had been given up before the
// database was copied: no row needs it.
void copyFileIfThere(const std::filesystem::path& from, const std::filesystem::path& to);

}  // namespace qiro
