// Copies of files and folders among which geodatabases may be. Those are copied by their database, never as
// plain files: somebody may be writing them.
#pragma once

#include <filesystem>
#include <functional>
#include <string_view>

#include "platform/geodatabase/inventory.h"

namespace qiro {

// All throw when they fail, and leave nothing of the copy then.

// Whether an entry of a folder goes along. Asked before it is copied; `below` is its path from the folder on.
using TakesEntry =
    std::function<bool(const std::filesystem::path& source, const std::filesystem::path& below)>;

// A whole folder under a new path. Throws when that is taken, and for a folder that would lie in itself.
// Links are copied as what they lead to, and where they lead back into a folder that is being copied they
// end. A geodatabase that has links comes from nobody knows where: these stay links.
void copyFolder(std::wstring_view from, std::wstring_view to, const TakesEntry& takes = {});
// What is in a folder, into one that is there. Folders of the same name become one; a file that has its name
// there already stays, or nothing is copied.
enum class SameNames : std::uint8_t { refuse, keep };
void copyFolderInto(std::wstring_view from, std::wstring_view folder, SameNames taken,
                    const TakesEntry& takes = {});
// Replaces a file that is there, unless it is a geodatabase in use.
void copyFile(std::wstring_view from, std::wstring_view to);
// Throws for a folder that is to be copied into itself or something in it.
void refuseCopyIntoItself(std::wstring_view source, std::wstring_view folder);

// Changes the documents and descriptions that a geodatabase keeps. No byte of the old ones stays. False for
// what has the name of a geodatabase and is none that is read here.
bool changeNotes(std::wstring_view geodatabase, const ChangeOfNote& change);

// Before a geodatabase is moved to a name: SQLite would play what a program that died has left beside the
// file of that name into the new one. Throws when the old one is in use.
void clearPlaceOfDatabase(std::wstring_view file);
// Gives a database another name, with the rows that wait beside it. Throws when that is taken.
void moveDatabase(std::wstring_view from, std::wstring_view to);

// Copies a file that lies beside a database. What went after it was listed had been given up before the
// database was copied: no row needs it.
void copyFileIfThere(const std::filesystem::path& from, const std::filesystem::path& to);
// Returns when all files of a geodatabase's folder are on the disk: its rows name the others. Throws when one cannot be
// saved.
void requireWholeOnDisk(const std::filesystem::path& geodatabase);

}  // namespace qiro
