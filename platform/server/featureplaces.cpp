/*
 * Gathers the nested brackets of a feature's coordinates into one flat list of numbers, and notes
 * where parts start. After begin, the reader reports brackets and numbers through open, add and
 * close; once close returns false the outermost bracket has ended and shape may be called. The
 * shape it returns is a member, overwritten by the next call.
 */
#include "platform/server/featureplaces.h"

#include <cmath>

#include "platform/com/answer.h"
#include "platform/server/jsongeometry.h"

namespace qiro {
namespace {

[[noreturn]] void refuse() { throw Failure{E_INVALIDARG, L"The coordinates of a feature are damaged."}; }

}  // namespace

void FeaturePlaces::begin() {
  numbers_.clear(), parts_.clear(), open_.clear();
  places_ = 0;
  size_ = inPlace_ = 0;
}

void FeaturePlaces::open() {
  if (open_.size() == kMostLevels || inPlace_ > 0) refuse();
  open_.push_back(false);
}

void FeaturePlaces::add(double number) {
  if (open_.empty()) refuse();
  numbers_.push_back(number), ++inPlace_;
}

bool FeaturePlaces::close() {
  if (open_.empty()) refuse();
  open_.pop_back();
  if (inPlace_ > 0) closePlace();
  return !open_.empty();
}

void FeaturePlaces::closePlace() {
  // The first place sets how many numbers all others must have.
  if (size_ == 0) size_ = inPlace_;
  if (inPlace_ != size_ || size_ < 2 || size_ > 4)
    throw Failure{E_INVALIDARG, L"The coordinates of a feature are incomplete."};
  // The place's own bracket is already gone, so the last flag belongs to the list around it. A
  // second ring after one of 4 places starts at 4 and counts as further.
  if (!open_.empty() && !open_.back()) {
    // Of the rings of one polygon all but the first are holes.
    const bool isFurther = open_.size() > 1 && open_[open_.size() - 2];
    parts_.push_back({places_, isFurther});
    open_.back() = true;
    if (open_.size() > 1) open_[open_.size() - 2] = true;
  }
  ++places_;
  inPlace_ = 0;
}

const Shape& FeaturePlaces::shape(qiroGeometryType type, bool hasM, const store::ShapeColumn& column) {
  if (type == qiroGeometryPoint && places_ > 1) refuse();
  // Three numbers mean x, y, m only for a column with m and without z; otherwise the third is z.
  hasM = hasM || (column.m && (size_ == 4 || (size_ == 3 && !column.z)));
  const bool hasZ = size_ > (hasM ? 3u : 2u);
  shape_.type = type;
  shape_.clear();
  shape_.parts.clear();
  shape_.setAware(hasZ, hasM, false);
  if (shape_.hasParts()) {
    // Further parts of lines are marked too, but only rings can be holes.
    for (const Shape::Part& part : parts_) shape_.parts.push_back({part.start, part.hole && shape_.isRing()});
  }
  // A point whose first number is NaN becomes an empty one.
  const bool isEmptyPoint = type == qiroGeometryPoint && places_ == 1 && std::isnan(numbers_[0]);
  for (std::size_t i = 0; i < numbers_.size() && !isEmptyPoint; i += size_) {
    shape_.xy.push_back({numbers_[i], numbers_[i + 1]});
    if (hasZ) shape_.z.push_back(numbers_[i + 2]);
    if (hasM) shape_.m.push_back(numbers_[i + size_ - 1]);
  }
  if (hasZ != column.z || hasM != column.m) shape_.setAware(column.z, column.m, false);
  partLooseRings(shape_);
  return shape_;
}

}  // namespace qiro
