// Rasters of many places on many maps: each cell that a tool puts there is the one that gdalwarp puts there, nothing is
// lost on the way, and no copy is far larger than its source without a word.
//
//   randomruns_tests --gtest_filter=OtherMaps.* COUNT SEED
#include <cmath>
#include <cstdlib>
#include <fstream>

#include "tests/randomruns/model.h"
#include "tests/raster/scripttools.h"
#include "tests/support/arguments.h"

namespace qiro::test {
namespace {

struct Source {
  const char* name;
  Relief cells;
};
// The position in this list names the files of a source, and the seeds draw from it, so a new
// order gives old seeds other cases. Some sources cross 180 degrees: the Bering Sea reaches from
// 165 to 195.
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
// 0 leaves the system unset, and the source's own is then expected.
constexpr std::int32_t kSystems[] = {0, 4326, 3857, 3035, 25832, 2193, 3832, 3031, 3413, 8857, 32760};
enum class Extent : std::uint8_t { none, middle, corner };
// none stands here twice, so half of the cases set no extent.
constexpr Extent kExtents[] = {Extent::none, Extent::none, Extent::middle, Extent::corner};
constexpr const wchar_t* kTools[] = {L"CopyRaster_management", L"MovingWindow_raster",
                                     L"ReplaceValues_raster"};

// One choice of all.
struct Case {
  unsigned seed = 0;
  std::string about = {}, wrong = {};
  // The system of the output, or 0 once the tool has failed and there are no cells to compare.
  std::int32_t system = 0;
  bool isMasked = false;

  std::string output() const { return "ours" + std::to_string(seed) + ".tif"; }
};

// Systems make no difference to what a raster is read from, so each is written once: "3.tif", and "mask3.tif", which
// covers its western half in degrees.
class OtherMaps : public RasterTools {
 protected:
  void SetUp() override {
    RasterTools::SetUp();
    const auto globe = CoordinateSystem::fromCode(4326);
    for (const Source& source : kSources) {
      // The mask is laid out in degrees, whatever the source's system. Its cell is a hundredth of
      // the width and it has 50 columns, hence the western half: a box 360 degrees wide gives
      // cells of 3.6 and a mask 180 degrees wide.
      const WKSEnvelope box = raster::projected(
          gridOf(source.cells).extent(), CoordinateSystem::fromCode(source.cells.code).get(), globe.get());
      const double cell = box.Width() / 100;
      save(relief(source.cells).get(), nameOf(source).c_str(), L"TIFF");
      save(relief({.columns = 50,
                   .rows = static_cast<std::int32_t>(box.Height() / cell),
                   .code = 4326,
                   .cell = cell,
                   .xMin = box.XMin,
                   .yMax = box.YMax})
               .get(),
           (L"mask" + nameOf(source)).c_str(), L"TIFF");
    }
  }
  // Takes the index from the address, so it needs an element of kSources itself and not a copy.
  static std::wstring nameOf(const Source& source) { return std::to_wstring(&source - kSources) + L".tif"; }
  // Missing cells are alike, whatever number stands for them.
  std::vector<double> shown(const std::string& name) {
    // Turns the raster's own number for missing cells into NAN, so that rasters with different
    // numbers can be compared. Since NAN equals nothing, callers must ask with isnan.
    std::vector<double> cells = cellsOf(name.c_str());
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

  Case make(unsigned seed);
  static std::vector<WKSPoint> placesOnMap(const CoordinateSystem& from, const WKSEnvelope& extent,
                                           const CoordinateSystem& to);
  std::string lossesOf(const Case& one, std::vector<WKSPoint> places, const CoordinateSystem& map);
  std::string growthOf(const Case& one, double before, double inUse);
  void askGdal(const Case& one, const std::wstring& source);
  std::string differencesOf(const Case& one);

  // The test opens it before the first case is made and closes it before the questions are read.
  std::ofstream questions_;  // for one process of GDAL's, which takes longer to start than to answer
};

// Places of an extent on the map of another system, where that is meant to be used.
std::vector<WKSPoint> OtherMaps::placesOnMap(const CoordinateSystem& from, const WKSEnvelope& extent,
                                             const CoordinateSystem& to) {
  const auto globe = from.geographic();
  const WKSEnvelope use = to.areaOfUse();
  std::vector<WKSPoint> places;
  // Takes the centres of 15 by 15 equal parts of the extent, i % 15 being the column and i / 15
  // the row. The outermost lie a thirtieth of the width or height inside.
  for (int i = 0; i < kPlaces * kPlaces; ++i) {
    WKSPoint onGlobe{std::lerp(extent.XMin, extent.XMax, (i % kPlaces + 0.5) / kPlaces),
                     std::lerp(extent.YMin, extent.YMax, (i / kPlaces + 0.5) / kPlaces)},
        there = onGlobe;
    // Both copies start from the same place and are changed where they are: one becomes degrees,
    // to be held against the area of use, the other the place on the target map.
    transformPlaces({&onGlobe, 1}, from, *globe);
    transformPlaces({&there, 1}, from, to);
    // Adds the fewest whole turns that bring the longitude to XMin or beyond. With XMin 165, -170
    // becomes 190, which lies inside an area of use that runs across 180 degrees.
    onGlobe.X += 360 * std::ceil((use.XMin - onGlobe.X) / 360);
    if (onGlobe.X <= use.XMax && onGlobe.Y >= use.YMin && onGlobe.Y <= use.YMax) places.push_back(there);
  }
  return places;
}

// Checks that the output's grid reaches every place, whether or not a cell there has a value. The
// places are a copy because they are shifted here.
std::string OtherMaps::lossesOf(const Case& one, std::vector<WKSPoint> places, const CoordinateSystem& map) {
  const raster::CellGrid grid = qiro::cellsOf(open(fromUtf8(one.output()).c_str()).get())->layout().grid;
  WKSEnvelope room = grid.extent();
  // Leaves a cell's margin, so that a place just past the edge does not count as lost.
  room.Expand(grid.cellX, grid.cellY, false);
  const double turn = raster::turnOf(&map);
  for (WKSPoint& at : places) {
    // On a map that repeats itself, a place may lie a whole turn away from the grid and still be
    // the same, so it is first moved to the grid's western edge or beyond. An infinite turn means
    // no such repetition.
    if (std::isfinite(turn)) at.X += turn * std::ceil((room.XMin - at.X) / turn);
    if (!room.Contains(WKSEnvelope{at.X, at.Y, at.X, at.Y}))
      return "the place " + std::to_string(at.X) + " " + std::to_string(at.Y) + " is lost";
  }
  return {};
}

// A copy has about as many cells as its source had there, or says why not.
std::string OtherMaps::growthOf(const Case& one, double before, double inUse) {
  const auto cells = shown(one.output());
  const auto there =
      static_cast<double>(std::ranges::count_if(cells, [](double cell) { return !std::isnan(cell); }));
  // A message that names 'extent' excuses a large grid but not an empty one. With 16200 cells
  // before, more than 129600 need that message, while fewer than an eighth of the cells in use is
  // wrong in either case.
  const bool isTold = messages.find("'extent'") != std::string::npos;
  if (there < inUse / 8 || (static_cast<double>(cells.size()) > 8 * before && !isTold))
    return std::to_string(there) + " of " + std::to_string(cells.size()) + " cells are there, " +
           std::to_string(before) + " before";
  return {};
}

void OtherMaps::askGdal(const Case& one, const std::wstring& source) {
  const std::string seed = std::to_string(one.seed);
  // Asked for the way back, it has nothing beyond 180 degrees.
  const bool isRound = std::isfinite(raster::turnOf(CoordinateSystem::fromCode(one.system).get()));
  // Writes the end of a question: the setting for the way back, a tab, and the options. Tabs part
  // the fields because the options hold spaces. onCellsOf is given our output, so the tool must
  // have run before.
  const std::string how =
      std::string(isRound ? "NO" : "YES") +
      "\t-q -wo SAMPLE_GRID=YES -wo SAMPLE_STEPS=64 -t_srs EPSG:" + std::to_string(one.system) +
      onCellsOf(fromUtf8(one.output()).c_str()) + "\n";
  questions_ << file(toUtf8(source)) << "\t" << file("theirs" + seed + ".tif") << "\t" << how;
  // The mask is put on the same cells by the same options. differencesOf then blanks GDAL's cells
  // wherever this second raster has none.
  if (one.isMasked)
    questions_ << file("mask" + toUtf8(source)) << "\t" << file("covered" + seed + ".tif") << "\t" << how;
}

// Each line holds four fields: source, target, way back and options. With exceptions on, the first
// failing question ends the script, and the rasters after it are not made.
constexpr const char* kAnswers = R"(
import sys
from osgeo import gdal
gdal.UseExceptions()
for question in open(sys.argv[1]):
    source, target, way_back, how = question.rstrip().split('\t')
    gdal.SetConfigOption('CHECK_WITH_INVERT_PROJ', way_back)
    gdal.Warp(target, source, options=how)
)";

// Needs the rasters that the script makes, so it cannot run before all questions are answered.
std::string OtherMaps::differencesOf(const Case& one) {
  const std::string seed = std::to_string(one.seed);
  const auto ours = shown(one.output()), theirs = shown("theirs" + seed + ".tif");
  // Without a mask GDAL's raster stands in for it, and the test for NAN below then changes
  // nothing.
  const auto mask = one.isMasked ? shown("covered" + seed + ".tif") : theirs;
  if (ours.size() != theirs.size()) return "another number of cells";
  std::size_t others = 0, valid = 0;
  for (std::size_t i = 0; i < ours.size(); ++i) {
    const double wanted = std::isnan(mask[i]) ? NAN : theirs[i];
    valid += !std::isnan(wanted);
    // Where one side is missing, the first test counts it. Where both are, the difference is NAN,
    // the comparison is false and the cells count as alike.
    others += std::isnan(ours[i]) != std::isnan(wanted) || std::abs(ours[i] - wanted) > 1e-3;
  }
  // Other blocks have other neighbours to take a place from.
  if (others > 3 + valid / 20)
    return std::to_string(others) + " of " + std::to_string(ours.size()) + " cells are others, " +
           std::to_string(valid) + " are there";
  return {};
}

// Runs a tool, and says what is wrong with the grid that it chose.
Case OtherMaps::make(unsigned seed) {
  // All choices come from this one generator, so the seed alone brings a case back, as long as the
  // draws keep their number and order.
  Chance chance(seed);
  // Returns a reference into the list. nameOf takes an index from the source's address, and a copy
  // would have another one.
  const auto any = [&](const auto& list) -> auto& {
    return list[static_cast<std::size_t>(chance.below(static_cast<int>(std::size(list))))];
  };
  const Source& source = any(kSources);
  const std::int32_t system = any(kSystems);
  const Extent extent = any(kExtents);
  const wchar_t* const name = any(kTools);
  // The tool is told by its pointer, so name must come from kTools. Copies are neither coarse nor
  // masked, since growthOf counts their cells against those of the source.
  const bool copies = name == kTools[0], isCoarse = !copies && chance.once(3);
  Case one{
      .seed = seed, .system = system ? system : source.cells.code, .isMasked = !copies && chance.once(3)};
  const Relief& cells = source.cells;
  WKSEnvelope wanted = gridOf(cells).extent();
  if (extent == Extent::middle) wanted.Expand(0.4, 0.4, true);
  // Leaves the upper right corner, 0.4 of each side. For the world that is 36 to 180 degrees east
  // and 18 to 90 north.
  if (extent == Extent::corner) wanted.XMin += wanted.Width() * 0.6, wanted.YMin += wanted.Height() * 0.6;
  one.about = std::string(source.name) + " to " + std::to_string(system) + " by " + toUtf8(name) +
              (extent == Extent::none ? "" : ", extent " + toUtf8(textOf(wanted))) +
              (isCoarse ? ", coarse" : "") + (one.isMasked ? ", masked" : "");

  const auto own = CoordinateSystem::fromCode(cells.code), map = CoordinateSystem::fromCode(one.system);
  const double size = raster::projected(gridOf(cells), own.get(), map.get()).cellX;
  const std::wstring input = nameOf(source), output = fromUtf8(one.output());
  // Each setting is put for each case, empty ones too, because gp serves all cases and would
  // otherwise keep what the last one set.
  gp.put(L"cellSize", isCoarse ? ToString(9.7 * size).c_str() : L"");
  gp.put(L"outputCoordinateSystem", system ? std::to_wstring(system).c_str() : L"");
  gp.put(L"extent", extent == Extent::none ? L"" : textOf(wanted).c_str());
  gp.put(L"mask", one.isMasked ? (L"mask" + input).c_str() : L"");
  const HRESULT hr = copies              ? tool(name, {input.c_str(), output.c_str()})
                     : name == kTools[1] ? tool(name, {input.c_str(), output.c_str(), 1})
                                         : tool(name, {input.c_str(), L"-9 -8 -9", output.c_str()});
  const auto places = placesOnMap(*own, wanted, *map);
  // A failure is accepted when no place of the extent lies where the target map is meant to be
  // used. Otherwise it is an error, told with the tool's messages.
  if (hr != S_OK) {
    one.system = 0;  // there is nothing to compare
    one.wrong = places.empty() ? "" : "fails: " + messages;
    return one;
  }
  // The source's cells within the extent, and the share of the 225 places that the target map can
  // show. Their product is what growthOf expects to find again.
  const double before = wanted.Area() / cells.cell / cells.cell,
               share = 1.0 * static_cast<double>(places.size()) / kPlaces / kPlaces;
  one.wrong = lossesOf(one, places, *map);
  if (one.wrong.empty() && copies) one.wrong = growthOf(one, before, before * share);
  askGdal(one, input);
  return one;
}

TEST_F(OtherMaps, HaveTheCellsThatGdalPutsThere) {
  const auto count = static_cast<unsigned>(argument(0, 200)), first = static_cast<unsigned>(argument(1, 1));
  std::vector<Case> cases;
  questions_.open(file("questions.txt"));
  for (unsigned i = 0; i < count; ++i) cases.push_back(make(first + i));
  questions_.close();
  // The temporary stream closes at the end of the statement, so the script is written in full
  // before Python starts.
  std::ofstream(file("answers.py")) << kAnswers;
  run("/usr/bin/python3 " + file("answers.py") + " " + file("questions.txt"));
  for (Case& one : cases) {
    // The cells are compared only where the grid was found right and a system is left. An earlier
    // finding is kept as it is.
    if (one.wrong.empty() && one.system) one.wrong = differencesOf(one);
    EXPECT_EQ(one.wrong, "") << one.about << "\nAgain: randomruns_tests --gtest_filter=OtherMaps.* 1 "
                             << one.seed;
  }
}

}  // namespace
}  // namespace qiro::test
