// Rows that were chosen by their ids before they come. Once others have written, it is asked again which of them still do:
// of some at a time, and of ever more as long as nobody writes.
//
//   if (haveOthersWritten) rows.doubt();
//   if (!rows.isSure()) asked = rows.toAsk(), rows.keepOnly(fittingOf(asked), asked.size());
//   isThere(rows.next()) ? rows.take() : rows.miss();
#pragma once

#include <algorithm>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class ChosenRows {
 public:
  ChosenRows() = default;
  explicit ChosenRows(std::vector<std::int64_t> ids) : ids_(std::move(ids)) {}
  void add(std::int64_t id) { ids_.push_back(id); }
  void sort() { std::ranges::sort(ids_); }

  std::size_t size() const { return ids_.size(); }  // with those that have come
  std::int64_t first() const { return ids_.front(); }
  std::size_t place() const { return next_; }  // of the next one
  void go(std::size_t place) { next_ = place; }
  bool isAtEnd() const { return next_ == ids_.size(); }

  std::int64_t next() const { return ids_[next_]; }  // noId for one that is known to be missed
  void take() { ++next_; }
  void miss() {
    if (next() != noId) missed_.push_back(next());
    ++next_;
  }
  // The row that has come; those before it do not. One that is not among those that are sure changes nothing.
  void comeTo(std::int64_t id) {
    const auto sure = std::span(ids_).subspan(next_, sure_ - next_);
    if (std::ranges::find(sure, id) == sure.end()) return;
    while (next() != id) miss();
    take();
  }
  // Those that are gone, or are not what was asked for any more.
  const std::vector<std::int64_t>& missed() const { return missed_; }

  // Others may have changed those that are still to come.
  void doubt() { sure_ = next_, atOnce_ = 1; }
  bool isSure() const { return next_ < sure_; }
  // Those to ask for next; they are sure as soon as there is an answer.
  std::span<const std::int64_t> toAsk(bool all = false) const {
    const std::size_t left = ids_.size() - next_;
    return std::span(ids_).subspan(next_, all ? left : std::min(left, atOnce_));
  }
  void beSureOf(std::size_t count) {
    constexpr std::size_t kMostAtOnce = 1024;
    sure_ = next_ + count;
    atOnce_ = std::min(atOnce_ * 2, kMostAtOnce);
  }
  // Of the next `count` ones only these come, which are in ascending order.
  void keepOnly(std::span<const std::int64_t> fitting, std::size_t count) {
    for (std::int64_t& id : std::span(ids_).subspan(next_, count))
      if (id != noId && !std::ranges::binary_search(fitting, id)) missed_.push_back(std::exchange(id, noId));
    beSureOf(count);
  }

 private:
  std::vector<std::int64_t> ids_;
  std::size_t next_ = 0;
  std::size_t sure_ = std::string::npos;  // up to here they still are what was asked for
  std::size_t atOnce_ = 1;
  std::vector<std::int64_t> missed_;
};

}  // namespace qiro::store
