/*
 * Recognises a shapefile by the first bytes of a few records. learn() takes these samples with the
 * file's state, and areIn() compares them only when the state differs. After own changes,
 * written() takes over the new state and forget() drops the samples of changed places.
 */
#include "platform/geodatabase/files/knownshapes.h"

#include <algorithm>

#include "platform/com/answer.h"

namespace qiro::store {
namespace {

constexpr std::uint32_t kShapes = 7;  // spread over the file
constexpr std::size_t kBytes = 200;   // of each: its box and its first places

// Empty where the file ends before.
std::string beginningOf(ShpRecords& records, std::uint32_t number) {
  try {
    return std::string(records.record(number).substr(0, kBytes));
  } catch (const Failure&) {
    return {};
  }
}

}  // namespace

bool KnownShapes::areIn(const ShpFile& file) const {
  if (shapes_.empty() || file.state() == state_) return true;
  ShpRecords records = file.records();
  const auto changed = std::ranges::count_if(
      shapes_, [&](const Shape& shape) { return beginningOf(records, shape.number) != shape.record; });
  // Half of them may differ: of 8 shapes 4 may have changed, with 5 it is another file.
  return 2 * static_cast<std::size_t>(changed) <= shapes_.size();
}

void KnownShapes::learn(const ShpFile& file) {
  const ShpFile::State now = file.state();
  if (!shapes_.empty() && now == state_) return;
  state_ = now;
  shapes_.clear();
  ShpRecords records = file.records();
  // Seven is no exact number: 100 records give steps of 14 and 8 shapes, 13 records steps of 1 and
  // 13 shapes.
  const std::uint32_t step = std::max(file.count() / kShapes, 1U);
  for (std::uint32_t number = 0; number < file.count(); number += step)
    shapes_.push_back({number, beginningOf(records, number)});
}

void KnownShapes::written(const ShpFile& file) { state_ = file.state(); }
void KnownShapes::forget(std::uint32_t first, std::uint32_t end) {
  std::erase_if(shapes_, [&](const Shape& shape) { return shape.number >= first && shape.number < end; });
}

}  // namespace qiro::store
