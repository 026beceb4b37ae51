// A race of `./dev bench growth`: the same work at two sizes, ten times apart. Every file of this folder
// brings its own:
//
//   const GrowthRace points("overlay_points", 10'000, [](int size) {
//     … prepare …
//     return seconds([&] { … });                   // what counts
//   });
//
// Each size runs in a process of its own, whose memory is measured too. Where SQLite itself grows faster than
// the work, `bySqlite` times it alone with the same changes, and the larger time by SQLite's counts.
#pragma once

#include <vector>

#include "benchmarks/measure.h"

struct GrowthRace {
  using Work = double (*)(int size);

  // `smaller`: the smaller size; `most`: how much more than its share the larger may take.
  GrowthRace(const char* raceName, int smaller, Work its, Work sqlite = nullptr, double most = 1.5)
      : name(raceName), size(smaller), work(its), bySqlite(sqlite), goal(most) {
    all().push_back(this);
  }
  GrowthRace(const GrowthRace&) = delete;
  GrowthRace& operator=(const GrowthRace&) = delete;

  static std::vector<const GrowthRace*>& all() {
    static std::vector<const GrowthRace*> races;
    return races;
  }

  const char* name;
  int size;
  Work work;
  Work bySqlite;
  double goal;
};
