/*
 * Compares the cells of a source with those of its copy on another map and tells the listening
 * Losses what went missing or swelled. Both entry points return early when nobody listens. They
 * place the source's extent on the other map with OnMap, then weigh it against the extent and cell
 * count of the copy.
 */
#include "platform/raster/lossesonmap.h"

#include <cmath>

#include "platform/com/losses.h"
#include "platform/raster/onmap.h"

namespace qiro::raster {
namespace {

// Whether there is another map, and somebody who wants to know.
bool isOtherMap(const CoordinateSystem* from, const CoordinateSystem* to) {
  // The null tests come before sameAs, and callers dereference both systems only after a true
  // answer.
  return Losses::areHeard() && from && to && !from->sameAs(*to);
}

// Whether the copy has a value of the source. Longitudes go on where their map ends.
bool isShown(const CellGrid& cells, const CoordinateSystem* from, const CellGrid& wanted,
             const CoordinateSystem* to) {
  const WKSEnvelope there = projected(cells.extent(), from, to);
  const double turn = turnOf(to);
  if (!std::isfinite(turn)) return wanted.hasCentreIn(there);
  // In degrees, a source at 190 to 200 misses a copy spanning -180 to 180 until it is moved by
  // -360, to -170 to -160.
  for (const double side : {-turn, 0.0, turn}) {
    WKSEnvelope box = there;
    box.Move(side, 0);
    if (wanted.hasCentreIn(box)) return true;
  }
  return false;
}

}  // namespace

void tellLeftOut(const CellGrid& cells, const CoordinateSystem* from, const CellGrid& wanted,
                 const CoordinateSystem* to) {
  if (!Losses::areHeard()) return;
  if (!isShown(cells, from, wanted, to))
    Losses::tell(L"it shows nothing of a source, as no centre of its cells lies there");
  // A source can miss all centres on its own map too, so that was tested first; missing places
  // need two different maps.
  if (!isOtherMap(from, to)) return;
  const OnMap there(cells.extent(), *from, *to);
  if (there.isWhole()) return;
  // One cell of slack on each side, so that rounding the copy to whole cells does not pass for an
  // extent that someone cut down.
  WKSEnvelope room = wanted.extent();
  room.Expand(wanted.cellX, wanted.cellY, false);
  if (room.Contains(there.extent()))
    Losses::tell(L"the part that has no place in its coordinate system is missing");
}

void tellGrown(const CellGrid& cells, const CoordinateSystem* from, const CellGrid& wanted,
               const CoordinateSystem* to) {
  constexpr double kFew = 4;
  if (!isOtherMap(from, to)) return;
  const OnMap there(cells.extent(), *from, *to);
  // Who gives a smaller cell size wants more of them.
  const double size = there.cellSize(cells.cellX, cells.cellY);
  const double count = static_cast<double>(cells.columns) * cells.rows;
  // Measured in cells of the size that keeps the source's detail, not in those of the copy. A
  // source of 100 by 100 cells with size 10 and a copy of 3000 by 2000 units give 60000 / 10000 =
  // 6 times.
  const double times = wanted.extent().Area() / (size * size) / count;
  // In that example a copy with cells of 20 has only 15000, not above 40000, so nothing is told.
  const bool hasMore = static_cast<double>(wanted.columns) * wanted.rows > kFew * count;
  if (there.isMostlyBetween() && times > 1)
    Losses::tell(
        L"it lies across the ends of its map, and is as wide as that. The setting 'extent' can keep it on "
        L"one side");
  else if (times > kFew && hasMore)
    Losses::tell(
        L"it has " + std::to_wstring(std::lround(times)) +
        L" times as many cells as before, as its map shows them stretched or apart. The setting 'extent' "
        L"can leave out some");
}

}  // namespace qiro::raster
