// A drive that knows less than others: below its folder this program's calls are refused. It may also end the process
// before one of the changes there.
#pragma once

#include <filesystem>
#include <string>

namespace qiro::test {

struct PoorDrive {
  std::string folder = {};  // empty for none
  bool hasLinks = true, hasSymbolicLinks = true, hasModes = true, hasTimes = true, savesFolders = true,
       sendsFiles = true;
  int lockError = 0;           // of locks on bytes
  int closeError = 0;          // of files that were written
  int changesUntilDeath = -1;  // never
  int foldersTakenAway = 0;    // by another machine, as soon as they are made
};
extern PoorDrive poorDrive;
extern std::string machine;  // what this process takes for its machine's name; empty for the true one

bool isOnPoorDrive(const std::filesystem::path& path);
bool isOnPoorDrive(int file);
void countChange(const std::filesystem::path& path);

}  // namespace qiro::test
