// Runs a program as a script of this process: what it asks the geoprocessor to do is done here, and its
// messages are written here.
//
//   scripthost python3 script.py
#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "framework/scripting/scripthost.h"
#include "platform/os/process.h"
#include "platform/os/utf8.h"

using namespace qiro;

namespace {

void print(IGPMessage* message) {
  BString text;
  message->get_Description(text.out());
  std::printf("script: %s\n", toUtf8(text.view()).c_str());
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) return std::fprintf(stderr, "usage: scripthost PROGRAM ARGUMENTS...\n"), 2;
  const std::string name = "script" + std::to_string(GetCurrentProcessId());
  ScriptServer server(fromUtf8(name), print);
  if (!server.isListening()) return std::fprintf(stderr, "The pipe cannot be opened.\n"), 1;
  setenv("GP_PIPE_NAME", name.c_str(), 1);
  setenv("GP_PROXY_OPS", "TRUE", 1);

  std::vector<std::wstring> arguments;
  for (int i = 1; i < argc; ++i) arguments.push_back(fromUtf8(argv[i]));
  // "env" looks for the program, and tells when there is none.
  const DWORD script = startProcess(L"/usr/bin/env", arguments);
  if (!script) return std::fprintf(stderr, "%s cannot be started.\n", argv[1]), 1;
  unsetenv("GP_PIPE_NAME");

  // Ctrl+C comes to both: it cancels the tool that runs here, and the script decides what becomes of itself.
  std::signal(SIGINT, [](int) {});
  DWORD code = STILL_ACTIVE;
  while ((code = exitCodeOf(script)) == STILL_ACTIVE) Sleep(20);
  if (wasKilled(code)) server.breakOff();
  return static_cast<int>(code);
}
