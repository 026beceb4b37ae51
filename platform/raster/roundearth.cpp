#include "platform/raster/roundearth.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "platform/com/answer.h"
#include "platform/raster/rasterengine.h"

namespace qiro::raster {
namespace {

// How many columns reach once around the earth; 0 where it has fewer, or they do not meet. Who has more is round, too.
double columnsAround(const CellGrid& grid, double turn) {
  constexpr double kNearly = 1e-3;  // of a cell
  const double columns = std::round(turn / grid.cellX);
  const bool isRound =
      grid.columns >= columns && std::abs(columns * grid.cellX - turn) < kNearly * grid.cellX;
  return isRound ? columns : 0;
}

std::int32_t counted(double columns) {
  if (columns > std::numeric_limits<std::int32_t>::max())
    throw Failure{E_INVALIDARG,
                  L"A raster lies across the ends of another one's map, and its cells are too small to be "
                  L"shown on both sides. Give an extent that holds it on one side."};
  return static_cast<std::int32_t>(columns);
}

// Its columns from one to another, which may lie before its first and behind its last one: there it begins anew.
std::shared_ptr<CellSource> goingOn(const std::shared_ptr<CellSource>& source, double around, double first,
                                    double end) {
  CellGrid grid = outlineOf(*source).grid;
  grid.xMin += first * grid.cellX, grid.columns = counted(end - first);
  std::vector<std::int32_t> columns;
  for (double at = std::floor(first / around) * around; at < end; at += around)
    columns.push_back(static_cast<std::int32_t>(at - first));
  return engine().placed(source, grid, columns);
}

double commonWidth(const CellGrid& grid, double west, const WKSEnvelope& wanted) {
  return std::min(west + grid.columns * grid.cellX, wanted.XMax) - std::max(west, wanted.XMin);
}

// How many steps bring the middle of a raster as near to that of what is wanted as can be; none where that is no gain.
double stepsTo(const WKSEnvelope& wanted, const CellGrid& grid, double step) {
  const WKSEnvelope own = grid.extent();
  const double steps = std::round(((wanted.XMin + wanted.XMax) / 2 - (own.XMin + own.XMax) / 2) / step);
  const bool hasMore = commonWidth(grid, grid.xMin + steps * step, wanted) >
                       std::max(commonWidth(grid, grid.xMin, wanted), 0.0) + grid.cellX / 2;
  return hasMore ? steps : 0;
}

// It has no ends, and begins at any of its columns.
std::shared_ptr<CellSource> turned(const WKSEnvelope& wanted, double around,
                                   const std::shared_ptr<CellSource>& source) {
  const CellGrid& grid = outlineOf(*source).grid;
  const double steps = stepsTo(wanted, grid, grid.cellX);
  return steps == 0 ? source : goingOn(source, around, steps, steps + grid.columns);
}

// Other maps ask for longitudes from half a turn in the west to half a turn in the east, those in degrees also for
// their own ones, from which these are some degrees away at most. One that is as wide as the earth is found wherever it
// begins; of a wider one the rest would be missing. A column more at both ends tells what lies between them.
std::shared_ptr<CellSource> turnedForMap(const Layout& wanted, double turn, double around,
                                         const std::shared_ptr<CellSource>& source) {
  const CellGrid& grid = outlineOf(*source).grid;
  if (grid.columns <= around) return source;
  double west = -turn / 2, east = turn / 2;
  if (const double there = turnOf(wanted.system.get()); std::isfinite(there)) {
    const WKSEnvelope extent = wanted.grid.extent();
    west = std::clamp(extent.XMin / there * turn, -2 * turn, west) - turn / 8;
    east = std::clamp(extent.XMax / there * turn, east, 2 * turn) + turn / 8;
  }
  return goingOn(source, around, wholeStepsBelow(west - grid.xMin, grid.cellX) - 1,
                 wholeStepsAbove(east - grid.xMin, grid.cellX) + 1);
}

// A smaller one lies wherever whole turns bring it to what is wanted, which may be on both sides of that.
std::vector<double> turnsTo(WKSEnvelope wanted, const CellGrid& grid, double turn) {
  const double nearest = stepsTo(wanted, grid, turn);
  if (grid.extent().Width() > turn + 2 * grid.cellX) return {nearest};
  if (wanted.Width() > turn) wanted.Expand((turn - wanted.Width()) / 2, 0, false);
  std::vector<double> turns;
  for (const double each : {nearest - 1, nearest, nearest + 1})
    if (commonWidth(grid, grid.xMin + each * turn, wanted) > grid.cellX / 2) turns.push_back(each);
  return turns.empty() ? std::vector{nearest} : turns;
}

std::shared_ptr<CellSource> placed(const WKSEnvelope& wanted, double turn,
                                   const std::shared_ptr<CellSource>& source) {
  CellGrid grid = outlineOf(*source).grid;
  const std::vector<double> turns = turnsTo(wanted, grid, turn);
  if (turns.size() == 1 && turns.front() == 0) return source;
  std::vector<std::int32_t> columns;
  for (const double each : turns) {
    const double column = std::round((each - turns.front()) * turn / grid.cellX);
    columns.push_back(counted(column + grid.columns) - grid.columns);
  }
  grid.xMin += turns.front() * turn;
  grid.columns += columns.back();
  return engine().placed(source, grid, columns);
}

}  // namespace

std::shared_ptr<CellSource> beginningFor(const Layout& wanted, const std::shared_ptr<CellSource>& source) {
  const Layout& layout = outlineOf(*source);
  const double turn = turnOf(layout.system.get());
  if (!std::isfinite(turn)) return source;
  const double around = columnsAround(layout.grid, turn);
  if (wanted.system && !wanted.system->sameAs(*layout.system))
    return around > 0 ? turnedForMap(wanted, turn, around, source) : source;
  const WKSEnvelope extent = wanted.grid.extent(), own = layout.grid.extent();
  if (extent.XMin >= own.XMin && extent.XMax <= own.XMax) return source;
  return around > 0 ? turned(extent, around, source) : placed(extent, turn, source);
}

std::shared_ptr<CellSource> withoutSeam(const std::shared_ptr<CellSource>& source) {
  const Layout& layout = outlineOf(*source);
  const double around = columnsAround(layout.grid, turnOf(layout.system.get()));
  return around > 0 ? goingOn(source, around, -1, layout.grid.columns + 1) : source;
}

}  // namespace qiro::raster
