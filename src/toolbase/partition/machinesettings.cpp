/*
 * Reads the settings of this machine from the registry, afresh at each call of read, and holds the
 * naming rules that job files, layer files and workers share.
 */
#include "src/toolbase/partition/machinesettings.h"

#include <ctime>

#include "platform/os/registry.h"
#include "qiro/support/library.h"

namespace qiro {
namespace {

constexpr const wchar_t* kKey = L"Software\\QIRO\\ZRM";
constexpr std::wstring_view kWorker = L"svc.exe";

// Without a separator find_last_of gives npos, and adding 1 wraps it to 0: the whole path is the
// name. For C:/bin/svc.exe the answer is 7.
std::size_t startOfName(const std::wstring& path) { return path.find_last_of(L"/\\") + 1; }

}  // namespace

MachineSettings MachineSettings::read() {
  const auto number = [](const wchar_t* name, std::int32_t otherwise) {
    return GetRegInt(kKey, name, otherwise);
  };
  MachineSettings settings;
  settings.useService = number(L"UseService", 0) == 1;
  settings.actLikeService = number(L"ActLikeService", 0) == 1;
  settings.onlyWorkers = number(L"DoNotProcessWhenShared", 0) == 1;
  settings.showWorkers = number(L"ShowJobWindow", 0) != 0;
  settings.processes = number(L"JobCount", 1);
  settings.jobFolder = GetRegString(kKey, L"JobDir", L"");
  // An empty folder stays empty; a slash added to it would mean the root. Either kind of slash
  // counts as an ending.
  if (!settings.jobFolder.IsEmpty() && !settings.jobFolder.view().ends_with(L'/') &&
      !settings.jobFolder.view().ends_with(L'\\'))
    settings.jobFolder += L"/";
  return settings;
}

String workerProgram() {
  const std::wstring library = modulePath(libraryModule());
  return String(library.substr(0, startOfName(library)) + std::wstring(kWorker));
}

// Judged by the name of the running program alone, in any mixture of upper and lower case.
bool isWorker() {
  const std::wstring program = modulePath(nullptr);
  return String(program.substr(startOfName(program))).CompareNoCase(String(kWorker)) == 0;
}

String asFileName(String text) {
  constexpr std::wstring_view forbidden = L"/\\:*?\"<>|";
  for (int i = 0; i < text.GetLength(); ++i) {
    const wchar_t c = text.GetAt(i);
    // Control characters are replaced as well, one for one, so the length stays: "a/b:c" becomes
    // "a_b_c".
    if (c < L' ' || forbidden.find(c) != forbidden.npos) text.SetAt(i, L'_');
  }
  return text;
}

String timeStamp(std::int64_t secondsSince1970) {
  const std::time_t time = secondsSince1970;
  std::tm local{};
  localtime_r(&time, &local);
  wchar_t text[32];
  // wcsftime returns the number of characters written, here 14, which is the length of the text.
  return String(std::wstring(text, std::wcsftime(text, std::size(text), L"%Y%m%d%H%M%S", &local)));
}

}  // namespace qiro
