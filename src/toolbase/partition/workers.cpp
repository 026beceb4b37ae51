#include "src/toolbase/partition/workers.h"

#include <algorithm>

#include "platform/os/files.h"
#include "platform/os/process.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/partition/machinesettings.h"

namespace qiro {
namespace {

constexpr DWORD kPause = 20;  // milliseconds

bool isRunning(std::uint32_t process) { return exitCodeOf(process) == STILL_ACTIVE; }

}  // namespace

void Workers::start(int count, const String& jobFile, IGPMessages* messages) {
  const String program = workerProgram();
  processes_.clear();
  for (int i = 1; i <= count; ++i) {
    if (messages) messages->AddMessage(String::formatted(L"Creating process %i...", i));
    const HANDLE job = openFile(jobFile.view());
    const std::uint32_t process = job == INVALID_HANDLE_VALUE ? 0 : startProcess(program.view(), {}, job);
    const std::uint32_t error = GetLastError();
    if (job != INVALID_HANDLE_VALUE) CloseHandle(job);
    if (process) {
      processes_.push_back(process);
    } else if (messages) {
      messages->AddMessage(String::formatted(L"Failed to create process (%ld)", error));
    }
  }
}

bool Workers::areRunning() const { return std::ranges::any_of(processes_, isRunning); }

HRESULT Workers::wait(ITrackCancel* cancel, IGPMessages* messages) {
  bool isTold = false;
  while (areRunning()) {
    if (GPFunctionBase::CheckTrackCancel(cancel, messages) != S_OK) return kill(), E_ABORT;
    if (messages && !std::exchange(isTold, true))
      messages->AddWarning(L"Waiting for other processes to be done...");
    Sleep(kPause);
  }
  for (const std::uint32_t process : processes_) {
    const DWORD code = exitCodeOf(process);
    if (code && messages)
      messages->AddWarning(String::formatted(L"Process %d ended before its time (%d).", process, code));
  }
  processes_.clear();
  return S_OK;
}

void Workers::kill() {
  for (const std::uint32_t process : processes_) terminateProcess(process);
  while (areRunning()) Sleep(1);  // the system still has them until they are asked after
  processes_.clear();
}

}  // namespace qiro
