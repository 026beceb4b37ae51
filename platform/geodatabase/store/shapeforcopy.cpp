#include "platform/geodatabase/store/shapeforcopy.h"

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

}  // namespace qiro::store
