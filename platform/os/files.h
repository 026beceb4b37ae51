// Files and folders, by the wide texts that the library names them with.
//
// Both separators are read, "/" is written. A name is found as the file system has it: where the
// exact name does not exist, one that differs only in letter case is taken. Functions that answer
// bool leave the system's reason in lastError().
#pragma once

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "platform/base/hresult.h"
#include "platform/os/utf8.h"

namespace qiro {

// The path as the operating system takes it, found without regard to case.
std::filesystem::path toSystemPath(std::wstring_view path);

bool FileExists(std::wstring_view path);  // a file or a folder
bool isFolder(std::wstring_view path);
std::int64_t fileSize(std::wstring_view path);  // -1 when there is none

bool CreateDirectories(std::wstring_view path);  // with missing parents; true when it exists already
bool CreateDirectoryW(std::wstring_view path);   // one level; false when it exists
bool RemoveDirectoryW(std::wstring_view path);   // only an empty folder
bool removeTree(std::wstring_view path);
bool DeleteFileW(std::wstring_view path);
bool CopyFileW(std::wstring_view from, std::wstring_view to, bool failIfExists);
bool MoveFileW(std::wstring_view from, std::wstring_view to);  // fails when the target exists
bool setReadOnly(std::wstring_view path, bool readOnly);
bool isWritableFolder(std::wstring_view path);

// A new empty file with a name of its own; an empty text when it cannot be made.
std::wstring GetTempFileNameW(std::wstring_view folder, std::wstring_view prefix);
// A free path in a folder, not created.
std::wstring GetTempName(std::wstring_view folder, std::wstring_view prefix);
// The process's folder for temporary files, without a separator at its end.
std::wstring temporaryFolder();

std::wstring currentDirectory();
bool setCurrentDirectory(std::wstring_view path);

// Replaces a file's content as a whole: readers see the old bytes or the new ones.
bool writeFileWhole(std::wstring_view path, std::string_view bytes);
// All of a plain file, or false. A pipe would wait for somebody who writes, and a device might never end.
bool readFile(std::wstring_view path, std::string& bytes);
// Returns when all are on the disk. Together they get there much faster than one by one. Answers the first
// that cannot be saved; empty when there is none.
std::wstring saveTogether(const std::vector<std::wstring>& paths);

// The system's error number of this thread's last failure, its text, and its result code.
std::uint32_t lastError();
void setLastError(std::uint32_t error);
std::wstring errorText(std::uint32_t error);
// The text of a number that a result code carries; empty for one that has no counterpart here.
std::wstring textOfCodedError(std::uint32_t number);
HRESULT lastErrorCode();
// The same failure by the number that result codes, messages and peers use; 0 for none.
std::uint32_t GetLastError();

}  // namespace qiro
