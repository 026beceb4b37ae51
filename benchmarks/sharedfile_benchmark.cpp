// One program makes a long copy of a geodatabase's rows, into another one or within it, while a second one appends a few
// rows again and again. Prints the longest time that it waits for that, which is to stay below ten seconds.
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "benchmarks/places.h"
#include "platform/os/utf8.h"

using namespace qiro;

namespace {

constexpr int kFew = 400;
constexpr double kMost = 10;

double longestWaitBeside(const char* program, const std::wstring& from, const std::wstring& to,
                         const auto& append) {
  const pid_t copying = ::fork();
  if (copying == 0) {
    ::execl(program, program, "copy", toUtf8(from).c_str(), toUtf8(to).c_str(), nullptr);
    ::_exit(1);
  }
  double longest = 0;
  int ended = 0;
  for (int result = 0; result == 0; result = ::waitpid(copying, &ended, WNOHANG))
    longest = std::max(longest, seconds(append));
  need(ended == 0 ? S_OK : E_FAIL, "the long copy");
  return longest;
}

}  // namespace

int main(int count, char** arguments) {
  const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  if (count == 4) return copyByEngine(fromUtf8(arguments[2]), fromUtf8(arguments[3]), environments.get()), 0;

  const int rows = count > 1 ? std::atoi(arguments[1]) : sized(500'000, 2'000);
  const auto folder = std::filesystem::temp_directory_path() / ("sharedfile" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  {
    const Place shared(folder, L"shared"), few(folder, L"few"), other(folder, L"other");
    fill(*shared.createClass(L"many", qiroGeometryPoint), rows, false);
    fill(*few.createClass(L"few", qiroGeometryPoint), kFew, false);
    const auto append = [&] { copyByEngine(few.path + L"/few", shared.path + L"/lots", environments.get()); };
    append();
    for (const auto& [name, to] : {std::pair{"out", other.path}, {"within", shared.path}}) {
      const double longest =
          longestWaitBeside("/proc/self/exe", shared.path + L"/many", to + L"/copy", append);
      std::printf("a copy %-6s keeps others waiting for %5.2f s\nrace sharedfile_%s ratio %.2f goal 1.00\n",
                  name, longest, name, longest / kMost);
    }
  }
  std::filesystem::remove_all(folder);
}
