// B_plus_tree: entries in the order of their keys, more of them than memory holds.
//
//   B_plus_tree<Piece> tree;
//   tree.insert(key, piece);                             // in any order; equal keys are all kept
//   tree.walk([](std::uint64_t key, const Piece& piece) { … });
//   if (const Piece* piece = tree.find(key)) …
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
    isSorted_ = isSorted_ && (gathered_.empty() || gathered_.back().key <= key);
    gathered_.push_back({key, value});
    ++size_;
  }

  // Takes all entries of two other trees.
  void merge(B_plus_tree&& a, B_plus_tree&& b) {
    for (B_plus_tree* const other : {&a, &b}) {
      for (auto& run : other->written_) {
        size_ += run.size();
        written_.push_back(std::move(run));
      }
      for (const Entry& entry : other->gathered_) insert(entry.key, entry.value);
      *other = B_plus_tree();
    }
  }

  // The value of an entry with the key, or null. Good until the tree changes.
  const Value* find(std::uint64_t key) {
    const Found found = search(key);
    return found.entry ? &found.entry->value : nullptr;
  }
  // Gives the entry that find() finds another value; false when there is none.
  bool replace_value(std::uint64_t key, const Value& value) {
    const Found found = search(key);
    if (!found.entry) return false;
    if (found.run) {
      found.run->replace(found.number, {key, value});
    } else {
      gathered_[found.number].value = value;
    }
    return true;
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

  struct Found {
    const Entry* entry = nullptr;
    std::size_t number = 0;
    ScratchArray<Entry>* run = nullptr;  // null: in memory
  };

  Found search(std::uint64_t key) {
    const auto within = [&](std::span<const Entry> entries, ScratchArray<Entry>* run) -> Found {
      const auto at =
          std::lower_bound(entries.begin(), entries.end(), key,
                           [](const Entry& entry, std::uint64_t sought) { return entry.key < sought; });
      if (at == entries.end() || at->key != key) return {};
      return {&*at, static_cast<std::size_t>(at - entries.begin()), run};
    };
    for (auto& run : written_) {
      if (const Found found = within(run.read(), &run); found.entry) return found;
    }
    sortGathered();
    return within(gathered_, nullptr);
  }

  void sortGathered() {
    if (isSorted_) return;
    isSorted_ = true;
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
  bool isSorted_ = true;
  std::vector<ScratchArray<Entry>> written_;
};

}  // namespace qiro::Geometry_index
