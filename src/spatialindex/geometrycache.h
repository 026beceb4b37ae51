// Geometry_cache: values that take time to make, the ones used last kept within a budget of bytes.
//
//   Geometry_cache<Candidate> cache(64 << 20);
//   Candidate& candidate = cache.fetch(key, [&](std::size_t& bytes) { …; return Candidate(…); });
//
// What fetch() answers is good until the next call.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <unordered_map>

namespace qiro::Geometry_index {

template <class Value>
class Geometry_cache {
 public:
  explicit Geometry_cache(std::size_t budget) : budget_(budget) {}

  std::size_t size() const { return entries_.size(); }

  // `make(bytes)` answers a new value and tells its size. A value above the budget is kept alone.
  template <class Make>
  Value& fetch(std::uint64_t key, Make make) {
    if (const auto known = entries_.find(key); known != entries_.end()) {
      used_.splice(used_.end(), used_, known->second);
      return known->second->value;
    }
    std::size_t bytes = 0;
    Value value = make(bytes);
    while (!used_.empty() && bytes_ + bytes > budget_) {
      bytes_ -= used_.front().bytes;
      entries_.erase(used_.front().key);
      used_.pop_front();
    }
    used_.push_back({key, bytes, std::move(value)});
    entries_[key] = std::prev(used_.end());
    bytes_ += bytes;
    return used_.back().value;
  }

 private:
  struct Entry {
    std::uint64_t key;
    std::size_t bytes;
    Value value;
  };

  std::size_t budget_, bytes_ = 0;
  std::list<Entry> used_;  // the one used last at the end
  std::unordered_map<std::uint64_t, typename std::list<Entry>::iterator> entries_;
};

}  // namespace qiro::Geometry_index
