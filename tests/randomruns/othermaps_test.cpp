// Rasters of many places on many maps: each cell that a tool puts there is the one that gdalwarp puts there, nothing is
// lost on the way, and no copy is far larger than its source without a word.
//
//   randomruns_tests --gtest_filter=OtherMaps.* SECONDS SEED
#include <chrono>
#include <cmath>
#include <cstdlib>

#include "tests/randomruns/model.h"
#include "tests/raster/scripttools.h"
#include "tests/support/arguments.h"

namespace qiro::test {
namespace {

struct Source {
  const char* name;
  Relief cells;
};
const Source kSources[] = {
    {"world", {.columns = 180, .rows = 90, .code = 4326, .cell = 2, .xMin = -180, .yMax = 90}},
    {"world from 0", {.columns = 180, .rows = 90, .code = 4326, .cell = 2, .xMin = 0, .yMax = 90}},
    {"world without poles", {.columns = 120, .rows = 50, .code = 4326, .cell = 3, .xMin = -180, .yMax = 75}},
    {"Mercator", {.columns = 100, .rows = 100, .code = 3857, .cell = 400000, .xMin = -2e7, .yMax = 2e7}},
    {"Bavaria", {.columns = 80, .rows = 60, .code = 4326, .cell = 0.05, .xMin = 10, .yMax = 50}},
    {"Bavaria in metres",
     {.columns = 90, .rows = 70, .code = 25832, .cell = 4000, .xMin = 600000, .yMax = 5540000}},
    {"New Zealand",
     {.columns = 110, .rows = 150, .code = 2193, .cell = 10000, .xMin = 1000000, .yMax = 6300000}},
    {"Fiji", {.columns = 110, .rows = 100, .code = 32760, .cell = 4000, .xMin = 500000, .yMax = 8230000}},
    {"Bering Sea", {.columns = 60, .rows = 40, .code = 4326, .cell = 0.5, .xMin = 165, .yMax = 70}},
    {"Arctic", {.columns = 120, .rows = 120, .code = 3413, .cell = 50000, .xMin = -3e6, .yMax = 3e6}},
};
constexpr std::int32_t kSystems[] = {0, 4326, 3857, 3035, 25832, 2193, 3832, 3031, 3413, 8857, 32760};
enum class Extent : std::uint8_t { none, middle, corner };
constexpr Extent kExtents[] = {Extent::none, Extent::none, Extent::middle, Extent::corner};
constexpr const wchar_t* kTools[] = {L"CopyRaster_management", L"MovingWindow_raster",
                                     L"ReplaceValues_raster"};

class OtherMaps : public RasterTools {
 protected:
  template <class List>
  auto& any(const List& list) {
    return list[static_cast<std::size_t>(chance_->below(static_cast<int>(std::size(list))))];
  }
  // Missing cells are alike, whatever number stands for them.
  std::vector<double> shown(const char* name) {
    std::vector<double> cells = cellsOf(name);
    Variant missing;
    query<IRasterProps>(open(fromUtf8(name).c_str()))->get_NoDataValue(missing.out());
    for (double& cell : cells) {
      if (!missing.isEmpty() && cell == missing.number()) cell = NAN;
    }
    return cells;
  }
  static raster::CellGrid gridOf(const Relief& cells) {
    return {cells.xMin, cells.yMax, cells.cell, cells.cell, cells.columns, cells.rows};
  }
  static std::wstring textOf(const WKSEnvelope& box) {
    return String::formatted(L"%s %s %s %s", ToString(box.XMin), ToString(box.YMin), ToString(box.XMax),
                             ToString(box.YMax))
        .str();
  }

  static constexpr int kPlaces = 15;  // on each side

  // What is wrong with one choice of all; empty when nothing is.
  std::string tryOne();
  static std::vector<WKSPoint> placesOnMap(const CoordinateSystem& from, const WKSEnvelope& extent,
                                           const CoordinateSystem& to);
  std::string lossesOf(std::vector<WKSPoint> places, const CoordinateSystem& map);
  std::string growthOf(double before, double inUse);
  std::string differences(const std::string& system, bool isMasked);

  std::optional<Chance> chance_;
  std::string case_;
};

// Places of an extent on the map of another system, where that is meant to be used.
std::vector<WKSPoint> OtherMaps::placesOnMap(const CoordinateSystem& from, const WKSEnvelope& extent,
                                             const CoordinateSystem& to) {
  const auto globe = from.geographic();
  const WKSEnvelope use = to.areaOfUse();
  std::vector<WKSPoint> places;
  for (int i = 0; i < kPlaces * kPlaces; ++i) {
    WKSPoint onGlobe{std::lerp(extent.XMin, extent.XMax, (i % kPlaces + 0.5) / kPlaces),
                     std::lerp(extent.YMin, extent.YMax, (i / kPlaces + 0.5) / kPlaces)},
        there = onGlobe;
    transformPlaces({&onGlobe, 1}, from, *globe);
    transformPlaces({&there, 1}, from, to);
    onGlobe.X += 360 * std::ceil((use.XMin - onGlobe.X) / 360);
    if (onGlobe.X <= use.XMax && onGlobe.Y >= use.YMin && onGlobe.Y <= use.YMax) places.push_back(there);
  }
  return places;
}

std::string OtherMaps::lossesOf(std::vector<WKSPoint> places, const CoordinateSystem& map) {
  const raster::CellGrid grid = qiro::cellsOf(open(L"ours.tif").get())->layout().grid;
  WKSEnvelope room = grid.extent();
  room.Expand(grid.cellX, grid.cellY, false);
  const double turn = raster::turnOf(&map);
  for (WKSPoint& at : places) {
    if (std::isfinite(turn)) at.X += turn * std::ceil((room.XMin - at.X) / turn);
    if (!room.Contains(WKSEnvelope{at.X, at.Y, at.X, at.Y}))
      return "the place " + std::to_string(at.X) + " " + std::to_string(at.Y) + " is lost";
  }
  return {};
}

// A copy has about as many cells as its source had there, or says why not.
std::string OtherMaps::growthOf(double before, double inUse) {
  const auto cells = shown("ours.tif");
  const auto there =
      static_cast<double>(std::ranges::count_if(cells, [](double cell) { return !std::isnan(cell); }));
  const bool isTold = messages.find("'extent'") != std::string::npos;
  if (there < inUse / 8 || (static_cast<double>(cells.size()) > 8 * before && !isTold))
    return std::to_string(there) + " of " + std::to_string(cells.size()) + " cells are there, " +
           std::to_string(before) + " before";
  return {};
}

std::string OtherMaps::differences(const std::string& system, bool isMasked) {
  // Asked for the way back, gdalwarp has nothing beyond 180 degrees.
  const bool isRound = std::isfinite(raster::turnOf(CoordinateSystem::fromText("EPSG:" + system).get()));
  const std::string warp = std::string("gdalwarp -q -overwrite ") +
                           (isRound ? "" : "--config CHECK_WITH_INVERT_PROJ YES ") + "-t_srs EPSG:" + system +
                           onCellsOf(L"ours.tif");
  run(warp + file("source.tif") + " " + file("theirs.tif"));
  const auto ours = shown("ours.tif"), theirs = shown("theirs.tif");
  std::vector<double> mask;
  if (isMasked) run(warp + file("mask.tif") + " " + file("covered.tif")), mask = shown("covered.tif");
  if (ours.size() != theirs.size()) return "another number of cells";
  std::size_t others = 0, valid = 0;
  for (std::size_t i = 0; i < ours.size(); ++i) {
    const double wanted = isMasked && std::isnan(mask[i]) ? NAN : theirs[i];
    valid += !std::isnan(wanted);
    others += std::isnan(ours[i]) != std::isnan(wanted) || std::abs(ours[i] - wanted) > 1e-3;
  }
  // Other blocks have other neighbours to take a place from.
  if (others > 3 + valid / 20)
    return std::to_string(others) + " of " + std::to_string(ours.size()) + " cells are others, " +
           std::to_string(valid) + " are there";
  return {};
}

std::string OtherMaps::tryOne() {
  const Source& source = any(kSources);
  const std::int32_t system = any(kSystems);
  const Extent extent = any(kExtents);
  const wchar_t* const name = any(kTools);
  const bool copies = name == kTools[0], isCoarse = !copies && chance_->once(3),
             isMasked = !copies && chance_->once(3);
  const Relief& cells = source.cells;
  WKSEnvelope wanted = gridOf(cells).extent();
  if (extent == Extent::middle) wanted.Expand(0.4, 0.4, true);
  if (extent == Extent::corner) wanted.XMin += wanted.Width() * 0.6, wanted.YMin += wanted.Height() * 0.6;
  case_ = std::string(source.name) + " to " + std::to_string(system) + " by " + toUtf8(name) +
          (extent == Extent::none ? "" : ", extent " + toUtf8(textOf(wanted))) +
          (isCoarse ? ", coarse" : "") + (isMasked ? ", masked" : "");

  save(relief(cells).get(), L"source.tif", L"TIFF");
  const std::int32_t there = system ? system : cells.code;
  const auto own = CoordinateSystem::fromCode(cells.code), map = CoordinateSystem::fromCode(there),
             globe = CoordinateSystem::fromCode(4326);
  if (isMasked) {  // the western half, in degrees
    const WKSEnvelope box = raster::projected(gridOf(cells).extent(), own.get(), globe.get());
    char place[200];
    std::snprintf(place, sizeof place, " %.9g %.9g %.9g %.9g ", box.XMin, box.YMax,
                  box.XMin + box.Width() / 2, box.YMin);
    run("rm -f " + file("mask.tif") + " && gdal_create -q -outsize 50 60 -burn 1 -a_srs EPSG:4326 -a_ullr" +
        place + file("mask.tif"));
  }
  const double size = raster::projected(gridOf(cells), own.get(), map.get()).cellX;
  gp.put(L"cellSize", isCoarse ? ToString(9.7 * size).c_str() : L"");
  gp.put(L"outputCoordinateSystem", system ? std::to_wstring(system).c_str() : L"");
  gp.put(L"extent", extent == Extent::none ? L"" : textOf(wanted).c_str());
  gp.put(L"mask", isMasked ? L"mask.tif" : L"");
  const HRESULT hr = copies              ? tool(name, {L"source.tif", L"ours.tif"})
                     : name == kTools[1] ? tool(name, {L"source.tif", L"ours.tif", 1})
                                         : tool(name, {L"source.tif", L"-9 -8 -9", L"ours.tif"});
  const auto places = placesOnMap(*own, wanted, *map);
  if (hr != S_OK) return places.empty() ? "" : "fails: " + messages;
  if (const std::string lost = lossesOf(places, *map); !lost.empty()) return lost;
  const double before = wanted.Area() / cells.cell / cells.cell,
               share = 1.0 * places.size() / kPlaces / kPlaces;
  if (const std::string grown = copies ? growthOf(before, before * share) : ""; !grown.empty()) return grown;
  return differences(std::to_string(there), isMasked);
}

TEST_F(OtherMaps, HaveTheCellsThatGdalPutsThere) {
  const auto argument = [](std::size_t at, const char* otherwise) {
    return at < programArguments.size() ? programArguments[at] : std::string(otherwise);
  };
  constexpr int kUsually = 50;
  const std::chrono::duration<double> time(std::atof(argument(0, "0").c_str()));
  auto seed = static_cast<unsigned>(std::atoi(argument(1, "1").c_str()));
  const auto end = std::chrono::steady_clock::now() + time;
  int count = 0;
  for (; time.count() > 0 ? std::chrono::steady_clock::now() < end : count < kUsually; ++seed, ++count) {
    chance_.emplace(seed);
    const std::string wrong = tryOne();
    EXPECT_EQ(wrong, "") << case_ << "\nAgain: randomruns_tests --gtest_filter=OtherMaps.* 0.1 " << seed;
  }
  std::printf("%d rasters on other maps\n", count);
}

}  // namespace
}  // namespace qiro::test
