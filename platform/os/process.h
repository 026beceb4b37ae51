// This process, and others that it starts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "platform/os/handle.h"

namespace qiro {

DWORD GetCurrentProcessId();
std::wstring GetComputerNameW();
std::wstring currentUser();  // his login name; empty when the system knows none
// A variable of the process's environment; false when it is not set or longer than `most` characters.
bool readEnvironment(const char* name, std::wstring& value, std::size_t most = 259);

// Milliseconds since the machine started; goes round after 49 days.
DWORD GetTickCount();
void Sleep(DWORD milliseconds);

// Starts a program with this process's environment and folder; its id, or 0 and lastError().
// The program is named by its path and run without a shell. It reads `input` as its standard input, from
// where that stands, and writes its standard error to `errors`; without them it shares this process's. It gets nothing else
// that is open here: a client of a service would wait for the end of his connection until the program has ended, too.
DWORD startProcess(std::wstring_view program, const std::vector<std::wstring>& arguments = {},
                   HANDLE input = INVALID_HANDLE_VALUE, HANDLE errors = INVALID_HANDLE_VALUE);
// Programs that are started from now on have this value of a variable. In this process it stays as it is.
void setForPrograms(const std::string& variable, std::wstring_view value);

inline constexpr DWORD STILL_ACTIVE = 259;
// STILL_ACTIVE while a process that was started here runs; then its exit code, 128 and the signal's
// number for one that was killed. An id that was not started here counts as ended, with 0.
DWORD exitCodeOf(DWORD process);
// Ends a process that was started here, at once. False when it does not run.
bool terminateProcess(DWORD process);

// Shows a document with the program that the user has for its kind; false when none can be started.
bool openDocument(std::wstring_view path);

struct MEMORYSTATUSEX {
  DWORD dwLength = sizeof(MEMORYSTATUSEX);
  DWORD dwMemoryLoad = 0;  // per cent in use
  std::uint64_t ullTotalPhys = 0, ullAvailPhys = 0;
  std::uint64_t ullTotalPageFile = 0, ullAvailPageFile = 0;
  std::uint64_t ullTotalVirtual = 0, ullAvailVirtual = 0;
  std::uint64_t ullAvailExtendedVirtual = 0;
};
static_assert(sizeof(MEMORYSTATUSEX) == 64);
bool GlobalMemoryStatusEx(MEMORYSTATUSEX* status);

// A line for developers: written to standard error when QIRO_TRACE is set, else nowhere.
void OutputDebugStringW(std::wstring_view text);
// Tells the user, on standard error, of a failure that no caller can be told of. Waits for no answer.
void ReportError(std::wstring_view text, std::wstring_view title);

}  // namespace qiro
