// Extents and cells on other maps, as everybody is told them: what is there, how large, and what is left out.
#include "platform/raster/onmap.h"

#include <gtest/gtest.h>

#include "platform/raster/cellgrid.h"

namespace qiro::raster {
namespace {

// Marks what a row does not tell. The test looks for it with std::isnan, as a NaN equals nothing,
// not even itself.
constexpr double kNone = kNoValue;

// One extent that goes from one system to another, and what must come of it. The extent and cell
// are in units of the first system, size, west and east in those of the second.
struct Case {
  const char* what;
  std::int32_t from, to;
  WKSEnvelope extent;
  double cell;
  // Zero columns leave both numbers unchecked. Otherwise they must fit exactly.
  std::int32_t columns, rows;
  double size;
  bool isWhole, isMostlyBetween;
  // West decides for both: a row that gives east alone would have it ignored.
  double west = kNone, east = kNone;
};
// The same world, cut at 180 degrees and at 0. Rows that differ only in this expect the same
// numbers, such as 110 by 71 cells in Europe.
const WKSEnvelope kWorld{-180, -90, 180, 90}, kWorldFrom0{0, -90, 360, 90};
const WKSEnvelope kFiji{500000, 7760000, 950000, 8230000}, kNewZealand{1000000, 4700000, 2600000, 6300000};

// Some sizes can be worked out: a degree on the equator is 20037508 / 180, or about 111320 metres,
// in Web Mercator. Bounds may run past 180, as for Fiji, which ends at 181.3 and is not torn into
// two ends of the map.
const Case kCases[] = {
    {"the world in Europe", 4326, 3035, kWorld, 2, 110, 71, 144000, false, false},
    {"the same from 0", 4326, 3035, kWorldFrom0, 2, 110, 71, 144000, false, false},
    {"the world in a zone", 4326, 25832, kWorld, 2, 35, 41, kNone, false, false},
    {"the same from 0", 4326, 25832, kWorldFrom0, 2, 35, 41, kNone, false, false},
    {"the world around the Pacific", 4326, 3832, kWorld, 2, 164, 163, 245000, false, false},
    {"the world in Web Mercator", 4326, 3857, kWorld, 2, 141, 141, kNone, false, false},
    {"the world of equal areas", 4326, 8857, kWorld, 2, 262, 128, kNone, true, false},
    {"Fiji in degrees", 32760, 4326, kFiji, 250, 0, 0, 0.0023, true, false, 177, 181.3},
    {"New Zealand in degrees", 2193, 4326, kNewZealand, 1000, 0, 0, 0.0105, true, false, 164.95, 186.3},
    {"around the pole in degrees",
     3413,
     4326,
     {-1.5e6, -1.5e6, 1.5e6, 1.5e6},
     1e4,
     0,
     0,
     kNone,
     true,
     false,
     -180,
     180},
    {"10 km near Munich",
     25832,
     3035,
     {690000, 5330000, 700000, 5340000},
     10,
     1013,
     1011,
     10.0036,
     true,
     false},
    // Corners on one meridian say nothing of what lies between them.
    {"a world without poles around one", 4326, 3031, {-180, -75, 180, 75}, 1, 0, 0, 70000, false, false},
    {"Mercator around a pole",
     3857,
     3031,
     {-20037508, -20037508, 20037508, 20037508},
     50000,
     0,
     0,
     13500,
     false,
     false},
    {"the Antarctic around its pole", 4326, 3031, {-180, -90, 180, -60}, 1, 0, 0, 57000, true, false},
    // Its corners lie at both ends of the other map, or at one place.
    {"across 180 degrees", 4326, 3857, {170, -2, 190, 2}, 1, 0, 0, 111320, true, true},
    {"across -180 degrees", 4326, 3857, {-190, -2, -170, 2}, 1, 0, 0, 111320, true, true},
    {"around the earth from 0", 4326, 3857, {0, -2, 360, 2}, 1, 360, 4, 111320, true, false},
    {"around the earth on a map from -30", 4326, 3832, {-180, -2, 180, 2}, 1, 360, 4, 111320, true, false},
    {"beside the ends", 4326, 3857, {150, -2, 170, 2}, 1, 20, 4, 111320, true, false},
};

TEST(OnMaps, ExtentsAndCellsLieAsTold) {
  for (const Case& each : kCases) {
    // The rows share the same expectations, so only this text tells which of them failed.
    SCOPED_TRACE(each.what);
    const auto from = CoordinateSystem::fromCode(each.from), to = CoordinateSystem::fromCode(each.to);
    const OnMap there(each.extent, *from, *to);
    const CellGrid grid =
        projected(CellGrid::ofSize(each.extent, each.cell, each.cell), from.get(), to.get());
    EXPECT_EQ(there.isWhole(), each.isWhole);
    EXPECT_EQ(there.isMostlyBetween(), each.isMostlyBetween);
    if (each.columns) {
      EXPECT_EQ(std::pair(grid.columns, grid.rows), std::pair(each.columns, each.rows));
    }
    if (!std::isnan(each.size)) {
      // A ratio, so that 2 percent suits degrees and metres alike: 245000 allows 240100 to 249900,
      // and 0.0023 is held just as tightly.
      EXPECT_NEAR(grid.cellX / each.size, 1, 0.02) << grid.cellX;
    }
    // Whatever is checked below this line is skipped for rows without bounds.
    if (std::isnan(each.west)) continue;
    // The rows with bounds all lead to 4326, so 0.3 means degrees.
    EXPECT_NEAR(there.extent().XMin, each.west, 0.3);
    EXPECT_NEAR(there.extent().XMax, each.east, 0.3);
  }
}

}  // namespace
}  // namespace qiro::raster
