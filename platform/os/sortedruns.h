// Brings many values into an order, in little memory: what does not fit into one run goes sorted to a
// scratch file, one for all runs, which are merged when they are read.
//
//   SortedRuns<Entry, LessById> entries;
//   entries.add(entry);                                    // as many as the disk holds
//   entries.inOrder([&](const Entry& entry) { … });        // equal ones in any order
//
// When a run cannot be written, add throws and the value is in all the same.
#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "platform/os/scratchfile.h"

namespace qiro {

template <class T, class Less, std::size_t valuesOfARun = (6U << 20) / sizeof(T)>
class SortedRuns {
 public:
  SortedRuns() = default;
  // For so many values, as far as it is known.
  explicit SortedRuns(std::uint64_t expected) {
    run_.reserve(std::min<std::uint64_t>(expected, valuesOfARun));
  }

  std::uint64_t size() const { return written_.size() + run_.size(); }

  void add(const T& value) {
    run_.push_back(value);
    if (run_.size() >= valuesOfARun) writeRun();
  }

  template <class Visit>
  void inOrder(Visit visit) {
    sortRun();
    if (ends_.empty()) {
      for (const T& value : run_) visit(value);
      return;
    }
    std::vector<std::span<const T>> runs = writtenRuns();
    if (!run_.empty()) runs.emplace_back(run_);
    // A heap with the run on top whose first value is the least.
    const auto later = [](std::span<const T> a, std::span<const T> b) {
      return Less()(b.front(), a.front());
    };
    std::make_heap(runs.begin(), runs.end(), later);
    while (!runs.empty()) {
      std::pop_heap(runs.begin(), runs.end(), later);
      std::span<const T>& least = runs.back();
      // As long as this run is ahead of all others no order has to be restored.
      do {
        visit(least.front());
        least = least.subspan(1);
      } while (!least.empty() && (runs.size() == 1 || !Less()(runs.front().front(), least.front())));
      if (least.empty())
        runs.pop_back();
      else
        std::push_heap(runs.begin(), runs.end(), later);
    }
  }

 private:
  void sortRun() {
    if (!std::is_sorted(run_.begin(), run_.end(), Less())) std::sort(run_.begin(), run_.end(), Less());
  }
  void writeRun() {
    sortRun();
    written_.append(run_);
    ends_.push_back(written_.size());
    run_.clear();
  }

  std::vector<std::span<const T>> writtenRuns() {
    const std::span<const T> all = written_.read();
    std::vector<std::span<const T>> runs;
    std::uint64_t start = 0;
    for (const std::uint64_t end : ends_) runs.push_back(all.subspan(std::exchange(start, end), end - start));
    return runs;
  }

  std::vector<T> run_;
  ScratchArray<T> written_;
  std::vector<std::uint64_t> ends_;  // of the runs in written_
};

}  // namespace qiro
