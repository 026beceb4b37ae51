// What costs more than its share when there is more of it: the races of benchmarks/growth, or those alone
// whose names hold the argument.
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "benchmarks/growth/race.h"
#include "platform/os/memoryshare.h"

namespace {

constexpr double kMostMegabytes = 500;

struct Cost {
  double time;
  double megabytes;
};

// In a child, so that no run finds what another one has left.
Cost costOf(const GrowthRace& race, GrowthRace::Work work, int size) {
  Cost cost{};
  int ends[2];
  need(pipe(ends), "pipe");
  const pid_t child = fork();
  if (child == 0) {
    qiro::limitMemoryShare(
        16 << 20);  // as on the smallest machine: what a larger one has to spare does not count
    const double time = work(size);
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
  const int size = sized(race.size, std::max(race.size / 100, 10));
  Cost small = costOf(race, race.work, size);
  for (int again = 0; again < sized(2, 0); ++again)
    small.time = std::min(small.time, costOf(race, race.work, size).time);
  const Cost large = costOf(race, race.work, 10 * size);
  const double measure = race.bySqlite ? costOf(race, race.bySqlite, 10 * size).time : 10 * small.time;
  std::printf("%s: %d in %.3f s, %d in %.3f s and %.0f MB\n", race.name, size, small.time, 10 * size,
              large.time, large.megabytes);
  if (race.bySqlite) std::printf("  SQLite alone: %d in %.3f s\n", 10 * size, measure);
  std::printf("race growth_%s ratio %.2f goal %.2f\n", race.name, large.time / measure, race.goal);
  std::printf("race growth_%s_memory ratio %.2f goal 1.00\n", race.name, large.megabytes / kMostMegabytes);
  std::fflush(stdout);
}

}  // namespace

int main(int count, char** arguments) {
  for (const GrowthRace* race : GrowthRace::all()) {
    if (count < 2 || std::strstr(race->name, arguments[1])) run(*race);
  }
}
