// A race of `./dev bench growth`: the same work at two sizes, ten times apart. Every file of this folder
// brings its own:
//
//   const GrowthRace points("overlay_points", 10'000, [](int size) {
//     … prepare …
//     return seconds([&] { … });                   // what counts
//   });
//
// Each size runs in a process of its own, whose memory is measured too.
#pragma once

#include <vector>

#include "benchmarks/measure.h"

struct GrowthRace {
  using Work = double (*)(int size);

  // `size`: the smaller one. `goal`: the time of the larger one by ten times that of the smaller one.
  GrowthRace(const char* raceName, int smaller, Work its, double ratio = 1.5)
      : name(raceName), size(smaller), work(its), goal(ratio) {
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
  double goal;
};
