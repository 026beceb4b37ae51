#include "platform/raster/roundearth.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <vector>

#include "platform/com/answer.h"
#include "platform/raster/rasterengine.h"

namespace qiro::raster {
namespace {

// Whether it reaches once around the earth.
bool isRound(const CellGrid& grid, double turn) {
  constexpr double kNearly = 1e-3;  // of a cell
  return std::abs(grid.columns * grid.cellX - turn) < kNearly * grid.cellX;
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
std::shared_ptr<CellSource> turned(const WKSEnvelope& wanted, const std::shared_ptr<CellSource>& source) {
  CellGrid grid = outlineOf(*source).grid;
  const double steps = stepsTo(wanted, grid, grid.cellX);
  if (steps == 0) return source;
  const auto first = static_cast<std::int32_t>(std::fmod(steps, grid.columns));
  const std::int32_t before = first < 0 ? first + grid.columns : first;
  grid.xMin += steps * grid.cellX;
  return engine().placed(source, grid, {-before, grid.columns - before});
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
    if (column + grid.columns > std::numeric_limits<std::int32_t>::max())
      throw Failure{E_INVALIDARG,
                    L"A raster lies across the ends of another one's map, and its cells are too small to be "
                    L"shown on both sides. Give an extent that holds it on one side."};
    columns.push_back(static_cast<std::int32_t>(column));
  }
  grid.xMin += turns.front() * turn;
  grid.columns += columns.back();
  return engine().placed(source, grid, columns);
}

}  // namespace

std::shared_ptr<CellSource> beginningFor(const Layout& wanted, const std::shared_ptr<CellSource>& source) {
  const Layout& layout = outlineOf(*source);
  const WKSEnvelope extent = wanted.grid.extent(), own = layout.grid.extent();
  const bool isCovered = extent.XMin >= own.XMin && extent.XMax <= own.XMax;
  const double turn = turnOf(layout.system.get());
  if (isCovered || !std::isfinite(turn)) return source;
  if (wanted.system && !wanted.system->sameAs(*layout.system)) return source;
  return isRound(layout.grid, turn) ? turned(extent, source) : placed(extent, turn, source);
}

}  // namespace qiro::raster
