/*
 * Projects grids between a polar system and longitude and latitude, and checks that the new
 * extents include what the corners do not show.
 */
#include "platform/raster/cellgrid.h"

#include <gtest/gtest.h>

namespace qiro::raster {
namespace {

// The pole lies inside, and so no corner tells of it.
TEST(CellGrids, AroundAPoleReachIt) {
  const auto polar = CoordinateSystem::fromCode(3031), world = CoordinateSystem::fromCode(4326);
  const CellGrid antarctica = CellGrid::over({-3e6, -3e6, 3e6, 3e6}, 700, 700);
  const WKSEnvelope there = projected(antarctica, polar.get(), world.get()).extent();
  EXPECT_EQ(there.XMin, -180);
  EXPECT_NEAR(there.XMax, 180, 0.5);
  EXPECT_LE(there.XMax, 180 + 1e-6);
  EXPECT_NEAR(there.YMin, -90, 0.5);
  // A corner is 3e6 times the root of 2, about 4.24e6, from the pole at 0, 0; that is near
  // latitude -52.
  EXPECT_NEAR(there.YMax, -52, 2);

  const WKSEnvelope back =
      projected(CellGrid::over({-180, -90, 180, -60}, 720, 60), world.get(), polar.get()).extent();
  // The circle of latitude -60 has a radius of about 3.33e6 around the pole.
  EXPECT_NEAR(back.XMin, -3.33e6, 1e5);
  EXPECT_NEAR(back.YMax, 3.33e6, 1e5);
  EXPECT_NEAR(back.Width(), back.Height(), 1e5);
}

}  // namespace
}  // namespace qiro::raster
