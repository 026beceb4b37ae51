// Statistics of files. They are kept beside the file, so that every format has them.
#include <cpl_string.h>
#include <gdal.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/views.h"
#include "platform/raster/gdal/writing.h"

namespace qiro::raster {
namespace {

// Mean and squared distances are carried along from value to value, so no second pass is needed.
// For 2, 4 and 9 the mean goes 2, 3, 5 and the squares 0, 2, 26.
struct Sums {
  double minimum = INFINITY, maximum = -INFINITY, mean = 0, squares = 0;
  std::int64_t count = 0;

  void add(double value) {
    minimum = std::min(minimum, value), maximum = std::max(maximum, value);
    const double distance = value - mean;
    mean += distance / static_cast<double>(++count);
    // One distance is from the old mean and one from the new: for the 9 above, 6 * 4 = 24. The
    // order of these lines matters.
    squares += distance * (value - mean);
  }
  // Needs at least one value, as it divides by their count.
  BandStatistics result() const {
    return {minimum, maximum, mean, std::sqrt(squares / static_cast<double>(count))};
  }
};

// Looks at some of the cells, or passes over some values: row by row.
Sums sumsOf(GDALRasterBandH band, const StatisticsRequest& request, const Progress& progress) {
  const int columns = GDALGetRasterBandXSize(band), rows = GDALGetRasterBandYSize(band);
  const std::set<double> ignored(request.ignored.begin(), request.ignored.end());
  int hasMissing = FALSE;
  const double missing = GDALGetRasterNoDataValue(band, &hasMissing);
  const bool isSigned = isSignedByte(band);  // they are read without their sign
  std::vector<double> line(static_cast<std::size_t>(columns));
  Sums sums;
  // Rows passed over are not read at all, while a row looked at is read whole, whatever skipX is.
  for (int row = 0; row < rows; row += request.skipY) {
    if (progress && !progress(static_cast<double>(row) / rows))
      throw Failure{E_ABORT, L"The statistics were stopped."};
    const Errors errors;
    if (GDALRasterIO(band, GF_Read, 0, row, columns, 1, line.data(), columns, 1, GDT_Float64, 0, 0) !=
        CE_None)
      errors.fail(L"The cells cannot be read");
    for (int column = 0; column < columns; column += request.skipX) {
      const double read = line[static_cast<std::size_t>(column)];
      // A stored 200 stands for -56. This comes before the comparisons, which are made with signed
      // numbers.
      const double value = isSigned && read > 127 ? read - 256 : read;
      // NaN is asked for by itself, since it equals nothing, not even a missing value that is NaN.
      if (std::isnan(value) || (hasMissing && value == missing) || ignored.contains(value)) continue;
      sums.add(value);
    }
  }
  return sums;
}

void computeAll(GDALRasterBandH band, const Progress& progress) {
  Errors errors(progress);
  double none = 0;
  // FALSE asks for all cells instead of a sample. The library keeps the result with the band, so
  // the four numbers given back are not needed.
  GDALComputeRasterStatistics(band, FALSE, &none, &none, &none, &none, &tellProgress, &errors);
  // A band without any valid cell has no statistics; that is no failure of the file.
  if (progress && !progress(1)) errors.fail(L"The statistics cannot be computed");
}

}  // namespace

void computeStatistics(const std::wstring& path, const StatisticsRequest& request, const Progress& progress) {
  // Even with steps of 1, a single ignored value leads to the sums made here.
  const bool all = request.skipX <= 1 && request.skipY <= 1 && request.ignored.empty();
  changeBeside(path, [&](GDALDatasetH dataset) {
    for (int number = 1; number <= GDALGetRasterCount(dataset); ++number) {
      const GDALRasterBandH band = GDALGetRasterBand(dataset, number);
      if (all) {
        computeAll(band, progress);
        continue;
      }
      const Sums sums = sumsOf(band, request, progress);
      // Nothing is set for a band of which no value was left.
      if (sums.count == 0) continue;
      const BandStatistics found = sums.result();
      GDALSetRasterStatistics(band, found.minimum, found.maximum, found.mean, found.deviation);
    }
  });
}

// Those that another program wrote into the file itself go only with a change of it, and in some formats
// never.
void removeStatistics(const std::wstring& path) {
  // Opens the file anew each time, to see what was really kept. It looks at the first band only,
  // and the FALSE keeps the library from computing what it does not find.
  const auto remain = [&] {
    double none = 0;
    const Errors quiet;
    const Dataset dataset = openDataset(path, false);
    return GDALGetRasterStatistics(GDALGetRasterBand(dataset.get(), 1), TRUE, FALSE, &none, &none, &none,
                                   &none) == CE_None;
  };
  // First without changing the file itself, and only if some remain, with it open for writing. The
  // dataset closes at the end of its line, so its changes are written before the next look.
  for (const bool update : {false, true}) {
    GDALDatasetClearStatistics(openDataset(path, update).get());
    if (!remain()) return;
  }
  throw Failure{E_ACCESSDENIED, L"The statistics inside of '" + path + L"' cannot be removed."};
}

// Entries go by position, the first to band 1. With two entries for three bands the third stays as
// it is, and so does a band whose entry is empty; a list without entries removes statistics
// instead.
void putStatistics(const std::wstring& path, const std::vector<std::optional<BandStatistics>>& statistics) {
  if (statistics.empty()) return removeStatistics(path);
  const Errors errors;
  Dataset dataset = openDataset(path, false);
  const std::size_t bands = static_cast<std::size_t>(GDALGetRasterCount(dataset.get()));
  for (std::size_t band = 0; band < std::min(bands, statistics.size()); ++band) {
    if (const auto& one = statistics[band])
      GDALSetRasterStatistics(GDALGetRasterBand(dataset.get(), static_cast<int>(band) + 1), one->minimum,
                              one->maximum, one->mean, one->deviation);
  }
  // Closing writes what was set, so errors are looked at only after it.
  dataset.reset();
  errors.check(L"The statistics of '" + path + L"' cannot be kept");
}

}  // namespace qiro::raster
