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

bool KnownShapes::areIn(const ShpFile& file) {
  const ShpFile::State now = file.state();
  if (now == state_) return true;
  if (now.writes == state_.writes) {  // somebody else has changed it
    ShpRecords records = file.records();
    const auto changed = std::ranges::count_if(
        shapes_, [&](const Shape& shape) { return beginningOf(records, shape.number) != shape.record; });
    if (2 * static_cast<std::size_t>(changed) > shapes_.size()) return false;
  }
  take(file);
  state_ = now;
  return true;
}

void KnownShapes::take(const ShpFile& file) {
  shapes_.clear();
  ShpRecords records = file.records();
  const std::uint32_t step = std::max(file.count() / kShapes, 1U);
  for (std::uint32_t number = 0; number < file.count(); number += step)
    shapes_.push_back({number, beginningOf(records, number)});
}

}  // namespace qiro::store
