/*
 * Finds the Python program with which scripts run. The program set for the thread goes before that
 * of the process, and the chosen one counts only if it can be executed. Otherwise PATH is
 * searched, and a script found there is run once to learn which program stands behind it.
 */
#include "framework/scripting/python.h"

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <mutex>
#include <sstream>
#include <utility>

#include "platform/os/childtalk.h"
#include "platform/os/process.h"
#include "platform/os/utf8.h"

namespace qiro {
namespace {

constexpr const char* kName = "python3";

const OfCaller<const std::wstring> pythonOfThread;
std::wstring pythonOfProcess;  // before it calls anything

std::filesystem::path foundInPath() {
  std::wstring folders;
  readEnvironment("PATH", folders, 1 << 16);
  std::istringstream all(toUtf8(folders));
  for (std::string folder; std::getline(all, folder, ':');)
    if (const auto file = std::filesystem::path(folder) / kName; ::access(file.c_str(), X_OK) == 0)
      return file;
  return {};
}

// An empty path or a file shorter than two bytes cannot be read so far, and is no script.
bool isScript(const std::filesystem::path& file) {
  char begin[2] = {};
  return std::ifstream(file).read(begin, 2) && begin[0] == '#' && begin[1] == '!';
}

// Python writes its own path to descriptor 0, over which this side listens. Without a usable
// answer the plain name is returned, so the result is not empty.
std::wstring programBehind() {
  std::string program;
  ChildTalk talk(L"/usr/bin/env", {L"python3", L"-I", L"-S", L"-c",
                                   L"import os, sys; os.write(0, os.fsencode(sys.executable) + b'\\n')"});
  const bool isTold = talk.ask("", program) && ::access(program.c_str(), X_OK) == 0;
  talk.exitCode();
  return fromUtf8(isTold ? program : kName);
}

}  // namespace

void setPythonOfProcess(std::wstring program) { pythonOfProcess = std::move(program); }

PythonOfScript::PythonOfScript(std::shared_ptr<const std::wstring> program)
    : scope_(pythonOfThread, program ? std::move(program) : pythonOfThread.shared()) {}

// Which one of PATH is right may depend on the folder.
std::wstring pythonProgram() {
  const std::wstring* const caller = pythonOfThread.get();
  const std::wstring& own = caller ? *caller : pythonOfProcess;
  if (!own.empty() && ::access(toUtf8(own).c_str(), X_OK) == 0) return own;
  static std::mutex mutex;
  static std::map<std::pair<std::filesystem::path, std::filesystem::path>, std::wstring> known;
  const std::filesystem::path found = foundInPath();
  if (!isScript(found)) return fromUtf8(kName);
  std::error_code ignored;
  const std::lock_guard lock(mutex);
  // A new entry is empty, which means not asked yet. The lock is held while asking, so that a
  // second thread waits for the answer.
  std::wstring& program = known[{found, std::filesystem::current_path(ignored)}];
  if (program.empty()) program = programBehind();
  return program;
}

}  // namespace qiro
