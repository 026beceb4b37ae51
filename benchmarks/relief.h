// A raster to race with, and the programs of others that run beside.
#pragma once

#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "benchmarks/measure.h"

inline void run(const std::string& command) {
  if (std::system((command + " >/dev/null").c_str()) != 0) std::exit((std::puts(command.c_str()), 1));
}

// Relief out of a few random heights: whole metres, as many columns as rows, cells of 30 metres.
inline std::string makeRelief(const std::filesystem::path& folder, const std::string& size) {
  const std::string heights = (folder / "heights.asc").string(), relief = (folder / "relief.tif").string();
  std::FILE* const seed = std::fopen(heights.c_str(), "w");
  std::fprintf(seed, "ncols 50\nnrows 50\nxllcorner 400000\nyllcorner %d\ncellsize %.6f\n",
               5600000 - 30 * std::stoi(size), 30.0 * std::stoi(size) / 50);
  for (int at = 0; at < 2500; ++at) std::fprintf(seed, "%d ", (at * 7919 + at * at * 31) % 2900);
  std::fclose(seed);
  run("gdal_translate -q -ot Int16 -a_srs EPSG:32633 -a_nodata -9999 -r cubicspline -outsize " + size + " " +
      size + " " + heights + " " + relief);
  return relief;
}

// The time of work that writes large files. What others wrote before it lies on the disk first: whoever comes next
// would wait for that, too.
double secondsFromRest(const auto& work) {
  ::sync();
  return seconds(work);
}
