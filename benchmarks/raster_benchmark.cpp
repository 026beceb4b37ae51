// Saves a raster of 20,000 × 20,000 cells with pyramids and statistics, and once more with a projection, and
// compares with what GDAL's own programs need for the same. Prints the times, their ratios and the memory;
// below 1 we are faster. The first argument is another number of columns and rows.
#include <sys/resource.h>
#include <unistd.h>

#include <filesystem>
#include <string>
#include <thread>

#include "benchmarks/measure.h"
#include "benchmarks/relief.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/environment.h"
#include "platform/raster/rasterdataset.h"
#include "platform/raster/rasterutil.h"
#include "platform/text/variantvalue.h"
#include "qiro/toolbase/gpfunctionbase.h"

using namespace qiro;

namespace {

// Saves one relief with the project's own code and with GDAL's programs, first with pyramids and
// statistics, then projected, and prints how the times compare. settings turns names and texts
// into an environment manager, save opens the source and hands it on with those settings, and race
// prints the result. The outputs lie in one temporary folder under different names, so no run
// overwrites that of another, and main removes the folder at the end.
ComPtr<IGPEnvironmentManager> settings(std::initializer_list<std::pair<const wchar_t*, std::wstring>> texts) {
  const auto environments = create<IGPEnvironmentManager>(CLSID_GPEnvironmentManager);
  for (const auto& [name, text] : texts) {
    ComPtr<IGPEnvironment> setting;
    need(environments->FindEnvironment(name, setting.out()), "setting");
    need(environments->SetEnvironmentValue(setting.get(), Variant(std::wstring_view(text))), "setting");
  }
  return environments;
}

// Opening the source is part of the time, as it is for GDAL's programs, which open it too. main
// passes a null reference where no projection is wanted.
void save(const std::filesystem::path& from, const std::filesystem::path& to,
          IGPEnvironmentManager* environments, ISpatialReference* reference) {
  const auto utilities = create<IGPUtilities>(CLSID_GPUtilities);
  const auto element = create<IDataElement>(CLSID_DERasterDataset);
  ComPtr<IRasterDataset> dataset;
  ComPtr<IRaster> raster;
  need(RasterUtil::OpenRasterDataset(from.wstring().c_str(), dataset.out()), "open");
  need(dataset->CreateFullRaster(raster.out()), "raster");
  need(element->put_CatalogPath(to.wstring().c_str()), "path");
  need(GPFunctionBase::SaveRasterAsRasterDataset(utilities.get(), environments, element.get(), raster.get(),
                                                 nullptr, reference, nullptr, nullptr, -1, nullptr, nullptr),
       "save");
}

// The memory is the most that this process has had so far.
void race(const char* name, double ours, double theirs) {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  // Linux counts ru_maxrss in kilobytes, so 2,097,152 prints as 2048 MB. RUSAGE_SELF leaves out
  // other processes, so GDAL's programs do not add to it.
  std::printf("memory %ld MB\n", usage.ru_maxrss / 1024);
  std::printf("%s: %.1f s, GDAL %.1f s\nrace %s ratio %.2f goal 1.10\n", name, ours, theirs, name,
              ours / theirs);
}

}  // namespace

int main(int argc, char** argv) {
  const std::string size = argc > 1 ? argv[1] : std::to_string(sized(20000, 500));
  // hardware_concurrency may return 0 where the number is not known; gdalwarp then gets one
  // thread.
  const std::string threads = std::to_string(std::max(std::thread::hardware_concurrency(), 1u));
  const auto folder = std::filesystem::temp_directory_path() / ("rasters" + std::to_string(::getpid()));
  std::filesystem::create_directory(folder);
  const auto file = [&](const char* name) { return (folder / name).string(); };

  const std::string source = makeRelief(folder, size);

  // Mirrors the GDAL commands below: nearest neighbour for the pyramids, statistics, no
  // compression and tiles of 256 cells. A change on one side needs the same on the other, or the
  // ratio compares unlike work.
  const auto all = settings({{L"pyramid", L"PYRAMIDS -1 NEAREST DEFAULT 75 NO_SKIP"},
                             {L"rasterStatistics", L"STATISTICS 1 1"},
                             {L"compression", L"NONE"},
                             {L"tileSize", L"256 256"}});
  // The spaces at both ends keep the options apart from the words that they are joined to.
  // IF_SAFER lets GDAL turn to BigTIFF when the file might grow past 4 GB.
  const auto tiles =
      std::string(" -co TILED=YES -co BLOCKXSIZE=256 -co BLOCKYSIZE=256 -co BIGTIFF=IF_SAFER ");
  // The order counts, since the second and third program read what the first has written. With -ro
  // gdaladdo leaves that file as it is and puts the pyramids into one beside it.
  const double theirs = secondsFromRest([&] {
    run("gdal_translate -q" + tiles + source + " " + file("theirs.tif"));
    run("gdaladdo -q -ro -r nearest " + file("theirs.tif"));
    run("gdalinfo -stats " + file("theirs.tif"));
  });
  const double ours = secondsFromRest([&] { save(source, file("ours.tif"), all.get(), nullptr); });
  race("rastersave", ours, theirs);

  // Pyramids and statistics are off, so that the projection and the writing are what is compared.
  // The factor of 100% stands against the threads that gdalwarp is given.
  const auto plain = settings({{L"pyramid", L"NONE"},
                               {L"rasterStatistics", L"NONE"},
                               {L"compression", L"NONE"},
                               {L"tileSize", L"256 256"},
                               {L"parallelProcessingFactor", L"100%"}});
  const double oursProjected = secondsFromRest(
      [&] { save(source, file("projected.tif"), plain.get(), spatialReferenceOf(3035).get()); });
  // Uses the same target reference, 3035, and the same tiles as the run above; -ovr NONE has
  // gdalwarp read the cells at full resolution.
  const double theirsProjected = secondsFromRest([&] {
    run("gdalwarp -q -overwrite -t_srs EPSG:3035 -ovr NONE -multi -wo NUM_THREADS=" + threads + tiles +
        source + " " + file("warped.tif"));
  });
  race("rasterproject", oursProjected, theirsProjected);

  std::filesystem::remove_all(folder);
}
