/*
 * Starts helper processes on this machine, waits for them and reports those that failed, with what
 * they wrote to standard error. The process ids and the read handles lie in two lists at the same
 * index, so both are filled and cleared together. Forgetting the processes closes the handles but
 * does not stop them; kill does.
 */
#include "src/toolbase/partition/workers.h"

#include <algorithm>
#include <array>

#include "platform/os/files.h"
#include "platform/os/process.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/partition/machinesettings.h"

namespace qiro {
namespace {

constexpr DWORD kPause = 20;  // milliseconds

bool isRunning(std::uint32_t process) { return exitCodeOf(process) == STILL_ACTIVE; }

// A file without a name: one end to write to it, one that reads it from its beginning.
struct Words {
  Words() {
    // The two handles have separate positions, so reading begins at the start however much was
    // written. The name is deleted at once, and the system drops the content when the last handle
    // is closed.
    const std::wstring path = GetTempFileNameW(temporaryFolder(), L"worker");
    if (path.empty()) return;
    written = createFile(path), read = openFile(path);
    DeleteFileW(path);
  }
  HANDLE written = INVALID_HANDLE_VALUE, read = INVALID_HANDLE_VALUE;
};

void close(HANDLE handle) {
  if (handle != INVALID_HANDLE_VALUE) CloseHandle(handle);
}

String lastWordsOf(HANDLE words) {
  // Output beyond the first 2000 bytes is not told.
  std::array<char, 2000> text;
  DWORD bytes = 0;
  if (words == INVALID_HANDLE_VALUE || !ReadFile(words, text.data(), text.size(), &bytes)) return {};
  String told = fromUtf8({text.data(), bytes});
  told.Trim();
  return told.IsEmpty() ? told : L" " + told;
}

}  // namespace

void Workers::start(int count, const String& jobFile, IGPMessages* messages) {
  const String program = workerProgram();
  forget();
  for (int i = 1; i <= count; ++i) {
    if (messages) messages->AddMessage(String::formatted(L"Creating process %i...", i));
    // Opened anew for each process, because a shared handle would share its read position and
    // leave later processes nothing to read.
    const HANDLE job = openFile(jobFile.view());
    std::uint32_t process = 0, error = GetLastError();
    const Words words;
    if (job != INVALID_HANDLE_VALUE) {
      process = startProcess(program.view(), {}, job, words.written);
      // Taken before the handles are closed, as that could change the last error.
      error = GetLastError();
    }
    close(job), close(words.written);
    if (process) {
      processes_.push_back(process), words_.push_back(words.read);
      continue;
    }
    close(words.read);
    if (messages) messages->AddMessage(String::formatted(L"Failed to create process (%ld)", error));
  }
}

bool Workers::areRunning() const { return std::ranges::any_of(processes_, isRunning); }

HRESULT Workers::wait(ITrackCancel* cancel, IGPMessages* messages) {
  bool isTold = false;
  while (areRunning()) {
    // A cancelled wait ends the processes before it returns.
    if (GPFunctionBase::CheckTrackCancel(cancel, messages) != S_OK) return kill(), E_ABORT;
    if (messages && !std::exchange(isTold, true))
      messages->AddWarning(L"Waiting for other processes to be done...");
    Sleep(kPause);
  }
  for (std::size_t i = 0; i < processes_.size(); ++i) {
    const DWORD code = exitCodeOf(processes_[i]);
    if (code == 0 || !messages) continue;
    const String told = String::formatted(L"Process %d ended before its time (%d).", processes_[i], code);
    // The words are read after the processes have ended, and before forget closes their handles.
    messages->AddWarning(told + lastWordsOf(words_[i]));
  }
  return forget(), S_OK;
}

void Workers::kill() {
  for (const std::uint32_t process : processes_) terminateProcess(process);
  while (areRunning()) Sleep(1);  // the system still has them until they are asked after
  forget();
}

void Workers::forget() {
  for (const HANDLE words : words_) close(words);
  words_.clear(), processes_.clear();
}

}  // namespace qiro
