// The tool Slope, as a script runs it, on a raster of 20,000 × 20,000 cells, beside GDAL's own program.
// Prints the times and their ratio; below 1 we are faster. The first argument is another number of columns
// and rows.
#include <unistd.h>

#include "benchmarks/measure.h"
#include "benchmarks/relief.h"
#include "platform/com/createinstance.h"
#include "platform/gp/scriptobject.h"
#include "qiro/support/latebound.h"

using namespace qiro;

int main(int argc, char** argv) {
  const auto folder = std::filesystem::temp_directory_path() / ("slope" + std::to_string(::getpid()));
  std::filesystem::create_directory(folder);
  const std::string relief = makeRelief(folder, argc > 1 ? argv[1] : std::to_string(sized(20000, 500)));

  LateBound gp{create<IDispatch>(CLSID_GeoprocessorObject)};
  gp.put(L"workspace", folder.wstring().c_str());
  for (const wchar_t* setting : {L"compression", L"pyramid", L"rasterStatistics"}) gp.put(setting, L"NONE");

  const double theirs =
      secondsFromRest([&] { run("gdaldem slope -q " + relief + " " + (folder / "theirs.tif").string()); });
  const double ours = secondsFromRest([&] {
    Variant result;
    need(gp.call(L"Slope_raster", {L"relief.tif", L"ours.tif"}, result), "slope");
  });
  std::printf("slope: %.1f s, GDAL %.1f s\nrace slope ratio %.2f goal 1.20\n", ours, theirs, ours / theirs);
  std::filesystem::remove_all(folder);
}
