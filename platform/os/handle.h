// Open files and pipes as plain handles, read and written as bytes. A handle is closed once, with
// CloseHandle. Functions that answer bool leave the system's reason in lastError().
#pragma once

#include <string_view>

#include "platform/base/hresult.h"

namespace qiro {

using HANDLE = void*;
inline const HANDLE INVALID_HANDLE_VALUE = reinterpret_cast<HANDLE>(-1);

// A file for reading and writing, made or emptied. With `scratch` nobody else sees it, and it is
// gone when the handle is closed or the process ends.
HANDLE createFile(std::wstring_view path, bool scratch = false);
// An existing file, for reading.
HANDLE openFile(std::wstring_view path);
HANDLE standardInput();
HANDLE standardOutput();

// Reads at least one byte, at most `bytes`. The end of a file is a success with 0 bytes; that of a
// pipe, when the other side is gone, is a failure: nobody can wait for ever for more.
bool ReadFile(HANDLE handle, void* buffer, DWORD bytes, DWORD* done);
// May take fewer bytes than given. A pipe whose other side is gone is a failure, not a signal.
bool WriteFile(HANDLE handle, const void* buffer, DWORD bytes, DWORD* done);
// Brings a file's bytes to the disk. What is written to a pipe needs no help to arrive.
bool FlushFileBuffers(HANDLE handle);
bool CloseHandle(HANDLE handle);

}  // namespace qiro
