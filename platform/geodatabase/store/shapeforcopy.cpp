/*
 * Reads stored shapes for a copy and counts what the copy cannot keep. What readWkb takes passes
 * as it is; for the rest a plain shape may stand in, with each kind of change counted under
 * "Shape".
 */
#include "platform/geodatabase/shapeforcopy.h"

#include <algorithm>
#include <cmath>

#include "platform/com/losses.h"
#include "platform/geometry/plainshape.h"
#include "platform/geometry/wkb.h"

namespace qiro::store {

bool readShapeForCopy(std::string_view wkb, Shape& shape) {
  if (readWkb(wkb, shape)) return true;
  if (!Losses::areHeard()) return false;
  auto plain = plainShapeOf(wkb);
  if (!plain) return false;
  if (plain->hadCurves) Losses::count(L"Shape", L"drawn with short lines in place of curves");
  if (plain->wasJoined)
    Losses::count(L"Shape", L"stored as one plain shape in place of a collection or surface");
  shape = std::move(plain->shape);
  return true;
}

void countLostValues(const Shape& shape, bool keepsZ, bool keepsM) {
  const auto isAnyIn = [](const std::vector<double>& values) {
    // Values that are all NaN, or none at all, hold nothing to lose, so dropping them is not
    // counted.
    return !std::ranges::all_of(values, [](double value) { return std::isnan(value); });
  };
  if (!Losses::areHeard()) return;
  if (!keepsZ && shape.hasZ && isAnyIn(shape.z)) Losses::count(L"Shape", L"stored without Z values");
  if (!keepsM && shape.hasM && isAnyIn(shape.m)) Losses::count(L"Shape", L"stored without M values");
}

}  // namespace qiro::store
