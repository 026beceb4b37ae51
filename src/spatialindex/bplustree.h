// B_plus_tree: entries in the order of their keys, more of them than memory holds.
//
//   B_plus_tree<Piece> tree;
//   tree.insert(key, piece);                             // in any order; equal keys are all kept
//   tree.walk([](std::uint64_t key, const Piece& piece) { … });
//
// New entries gather in memory. When they reach the budget they are sorted and written to a scratch file
// as a run of leaves; a walk merges the runs. Nothing is ever moved between pages, and a tree that fits
// the budget never touches the disk.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/os/scratchfile.h"

namespace qiro::Geometry_index {

template <class Value>
class B_plus_tree {
 public:
  static constexpr std::size_t kBudget = 16U << 20;  // bytes of entries in memory

  // `expected`: how many entries there will be, as far as it is known.
  explicit B_plus_tree(std::uint64_t expected = 0) {
    gathered_.reserve(std::min<std::uint64_t>(expected, kBudget / sizeof(Entry)));
  }

  std::uint64_t size() const { return size_; }

  void insert(std::uint64_t key, const Value& value) {
    if (gathered_.size() == kBudget / sizeof(Entry)) writeRun();
    gathered_.push_back({key, value});
    ++size_;
  }

  // Visits all entries, the smallest key first.
  template <class Visit>
  void walk(Visit visit) {
    sortGathered();
    std::vector<Run> runs;
    const auto add = [&](std::span<const Entry> entries) {
      if (!entries.empty()) runs.push_back({entries.data(), entries.data() + entries.size()});
    };
    for (auto& run : written_) add(run.read());
    add(gathered_);
    std::make_heap(runs.begin(), runs.end());
    while (!runs.empty()) {
      std::pop_heap(runs.begin(), runs.end());
      Run& smallest = runs.back();
      // As long as this run is ahead of all others no order has to be restored.
      do {
        visit(smallest.next->key, smallest.next->value);
        ++smallest.next;
      } while (smallest.next != smallest.end &&
               (runs.size() == 1 || !(runs.front().next->key < smallest.next->key)));
      if (smallest.next == smallest.end) {
        runs.pop_back();
      } else {
        std::push_heap(runs.begin(), runs.end());
      }
    }
  }

 private:
  struct Entry {
    std::uint64_t key;
    Value value;
  };
  struct Run {
    const Entry *next, *end;
    friend bool operator<(const Run& a, const Run& b) { return b.next->key < a.next->key; }
  };

  void sortGathered() {
    std::sort(gathered_.begin(), gathered_.end(),
              [](const Entry& a, const Entry& b) { return a.key < b.key; });
  }
  void writeRun() {
    sortGathered();
    ScratchArray<Entry> run;
    run.append(gathered_);
    written_.push_back(std::move(run));
    gathered_.clear();
  }

  std::uint64_t size_ = 0;
  std::vector<Entry> gathered_;
  std::vector<ScratchArray<Entry>> written_;
};

}  // namespace qiro::Geometry_index
