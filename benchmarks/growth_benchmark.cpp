// What costs more than its share when there is more of it: the races of benchmarks/growth, or those alone
// whose names hold the argument.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "benchmarks/growth/race.h"

namespace {

constexpr double kMostMegabytes = 500;

struct Cost {
  double time;
  double megabytes;
};

// In a child, so that no run finds what another one has left.
Cost costOf(const GrowthRace& race, int size) {
  Cost cost{};
  int ends[2];
  need(pipe(ends), "pipe");
  const pid_t child = fork();
  if (child == 0) {
    const double time = race.work(size);
    _exit(write(ends[1], &time, sizeof time) == sizeof time ? 0 : 1);
  }
  close(ends[1]);
  const bool finished = read(ends[0], &cost.time, sizeof cost.time) == sizeof cost.time;
  close(ends[0]);
  rusage used{};
  wait4(child, nullptr, 0, &used);
  need(finished ? 0 : 1, race.name);
  cost.megabytes = static_cast<double>(used.ru_maxrss) / 1024;
  return cost;
}

void run(const GrowthRace& race) {
  Cost small = costOf(race, race.size);
  for (int again = 0; again < 2; ++again) small.time = std::min(small.time, costOf(race, race.size).time);
  const Cost large = costOf(race, 10 * race.size);
  std::printf("%s: %d in %.3f s, %d in %.3f s and %.0f MB\n", race.name, race.size, small.time,
              10 * race.size, large.time, large.megabytes);
  std::printf("race growth_%s ratio %.2f goal %.2f\n", race.name, large.time / (10 * small.time), race.goal);
  std::printf("race growth_%s_memory ratio %.2f goal 1.00\n", race.name, large.megabytes / kMostMegabytes);
  std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
  for (const GrowthRace* race : GrowthRace::all()) {
    if (count < 2 || std::strstr(race->name, arguments[1])) run(*race);
  }
}
