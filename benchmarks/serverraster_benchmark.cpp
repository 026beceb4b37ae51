// Saves a raster of 4,000 × 4,000 cells on a server, in turns with raster2pgsql and psql, and reads windows of
// 1,000 × 1,000 cells out of it, in turns with gdal_translate. Prints the medians and their ratios; below 1 we are
// faster. The first argument is another number of columns and rows, the second how often the raster is saved.
#include <unistd.h>

#include <algorithm>

#include "benchmarks/measure.h"
#include "benchmarks/relief.h"
#include "benchmarks/server.h"
#include "platform/raster/cells.h"
#include "platform/raster/raster.h"
#include "platform/raster/rasterutil.h"
#include "platform/raster/rasterworkspace.h"

using namespace qiro;

namespace {

constexpr int kWindows = 5;
constexpr std::int32_t kWindow = 1000;

struct Race {
  double ours, theirs;
};
// Alternates the two, so that a machine growing slower or faster meets both alike. Needs at least
// one turn, since the median of no times does not exist.
template <class Ours, class Theirs>
Race inTurns(int turns, const Ours& ours, const Theirs& theirs) {
  std::vector<double> own, other;
  for (int turn = 0; turn < turns; ++turn) {
    own.push_back(seconds([&] { ours(turn); }));
    other.push_back(seconds([&] { theirs(turn); }));
  }
  const auto median = [](std::vector<double>& times) {
    std::ranges::sort(times);
    // Of five times this is the third smallest; of an even number it is the upper of the middle
    // two, so of four also the third.
    return times[times.size() / 2];
  };
  return {median(own), median(other)};
}

void tell(const char* name, const char* program, const Race& race) {
  std::printf("%-6s ours %6.3f s, %s %6.3f s\nrace serverraster_%s ratio %.2f goal 1.00\n", name, race.ours,
              program, race.theirs, name, race.ours / race.theirs);
}

ComPtr<IRaster> rasterIn(IRasterDataset* dataset) {
  ComPtr<IRaster> raster;
  need(dataset->CreateFullRaster(raster.out()), "raster");
  return raster;
}

}  // namespace

int main(int count, char** arguments) {
  const std::string size = count > 1 ? arguments[1] : std::to_string(sized(4000, 1100));
  const int times = count > 2 ? std::atoi(arguments[2]) : sized(5, 1);
  const auto folder = std::filesystem::temp_directory_path() / ("serverraster" + std::to_string(getpid()));
  std::filesystem::create_directory(folder);
  {
    const Server server(folder);
    const std::string source = makeRelief(folder, size);
    const auto workspace = server.openByFile(folder);
    ComPtr<IRasterDataset> file, saved;
    need(RasterUtil::OpenRasterDataset(std::filesystem::path(source).wstring().c_str(), file.out()), "open");
    // Cuts the quote and PG: off the front, four characters, and the quote off the end, five in
    // all; what remains is the plain connection text that psql takes.
    const std::string login = server.forGdal().substr(4, server.forGdal().size() - 5);
    tell("save", "raster2pgsql",
         inTurns(
             times,
             [&](int) {
               // The raster is made anew from the file within the measured time. Each turn saves
               // under the same name, and the windows below are read from what the last one left
               // in saved.
               need(query<IRasterSaveAs>(rasterIn(file.get()))
                        ->SaveAs(L"ours", workspace.get(), L"", nullptr, saved.out()),
                    "save");
             },
             [&](int) {
               // -d drops the table of the turn before, so each turn loads into a new one; -Y
               // loads with COPY, -C and -I add the constraints and the spatial index.
               qiro::run("raster2pgsql -d -s 32633 -t 256x256 -C -I -Y " + source +
                         " public.theirs | psql -q '" + login + "'");
             }));

    // How far a window can move and still lie inside, so the raster needs at least kWindow
    // columns. With 4,000 it is 3,000: the five windows begin at columns 0, 600, 1200, 1800 and
    // 2400, all at row 1500.
    const std::int32_t room = std::stoi(size) - kWindow;
    // Four bytes for each cell, 4,000,000 in all, twice what the Int16 cells of the relief take.
    std::vector<char> cells(std::size_t{4} * kWindow * kWindow);
    tell("window", "gdal_translate",
         inTurns(
             kWindows,
             [&](int turn) {
               const auto raster = cellsOf(rasterIn(saved.get()).get());
               raster->read(0, {room * turn / kWindows, room / 2, kWindow, kWindow}, cells.data());
             },
             [&](int turn) {
               // Reads the same windows from the same table, ours, so only the readers differ. The
               // size written out here has to agree with kWindow, and mode=2 takes all tiles of
               // the table as one raster.
               qiro::run("gdal_translate -srcwin " + std::to_string(room * turn / kWindows) + " " +
                         std::to_string(room / 2) + " 1000 1000 'PG:" + login +
                         " schema=public table=ours mode=2' " + (folder / "window.tif").string());
             }));
  }
  std::filesystem::remove_all(folder);
}
