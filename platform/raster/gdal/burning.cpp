// Shapes as cells, by GDAL's geometry class and its rasterizer. No vector driver takes part.
#include <cpl_conv.h>
#include <gdal.h>
#include <gdal_alg.h>
#include <ogr_api.h>

#include "platform/geometry/wkb.h"
#include "platform/raster/gdal/errors.h"
#include "platform/raster/gdal/writing.h"

namespace qiro::raster {
namespace {

// Lets a unique_ptr release a geometry through the library that made it, also when an exception
// leaves burn.
struct DestroyGeometry {
  void operator()(void* geometry) const { OGR_G_DestroyGeometry(static_cast<OGRGeometryH>(geometry)); }
};
using Geometry = std::unique_ptr<void, DestroyGeometry>;

// The shape goes over as well-known binary, and the caller owns the result.
Geometry geometryOf(const Shape& shape) {
  std::string bytes;
  OGRGeometryH geometry = nullptr;
  appendWkb(shape, bytes);
  if (OGR_G_CreateFromWkb(bytes.data(), nullptr, &geometry, static_cast<int>(bytes.size())) != OGRERR_NONE)
    throw Failure{E_INVALIDARG, L"A shape cannot become cells."};
  return Geometry(geometry);
}

// From places to columns and rows.
int toCells(void* arg, int backwards, int count, double* x, double* y, double*, int* success) {
  // With xMin 100, yMax 200 and cells of 10, the place (125, 185) becomes column 2.5 and row 1.5.
  // This is plain arithmetic, so every point succeeds.
  const auto& grid = *static_cast<const CellGrid*>(arg);
  for (int i = 0; i < count; ++i) {
    x[i] = backwards ? grid.xMin + x[i] * grid.cellX : (x[i] - grid.xMin) / grid.cellX;
    y[i] = backwards ? grid.yMax - y[i] * grid.cellY : (grid.yMax - y[i]) / grid.cellY;
    success[i] = 1;
  }
  return 1;
}

}  // namespace

// Shapes are burnt in the order given, and a later one overwrites an earlier one; FeatureCells
// depends on that. Cells that no shape reaches keep what the caller put there.
void burn(const CellGrid& grid, std::span<const NumberedShape> shapes, std::int32_t* cells) {
  const Errors errors;
  const Dataset dataset(
      GDALCreate(GDALGetDriverByName("MEM"), "", grid.columns, grid.rows, 0, GDT_Int32, nullptr));
  // The band works directly on the caller's cells, which must therefore hold rows * columns
  // numbers.
  char place[64] = "DATAPOINTER=";
  // The prefix has 12 characters, and CPLPrintPointer adds no final zero, so one place is left for
  // it.
  place[12 + CPLPrintPointer(place + 12, cells, sizeof place - 13)] = 0;
  char* options[] = {place, nullptr};
  if (!dataset || GDALAddBand(dataset.get(), GDT_Int32, options) != CE_None)
    errors.fail(L"Shapes cannot become cells");

  // `geometries` holds bare handles, so their owners must live until the rasterizer is done.
  std::vector<Geometry> owned;
  std::vector<OGRGeometryH> geometries;
  std::vector<double> numbers;
  for (const NumberedShape& one : shapes) {
    if (one.shape.isEmpty()) continue;
    owned.push_back(geometryOf(one.shape));
    geometries.push_back(static_cast<OGRGeometryH>(owned.back().get()));
    numbers.push_back(one.number);
  }
  int band = 1;
  if (!geometries.empty() &&
      GDALRasterizeGeometries(dataset.get(), 1, &band, static_cast<int>(geometries.size()), geometries.data(),
                              &toCells, const_cast<CellGrid*>(&grid), numbers.data(), nullptr, nullptr,
                              nullptr) != CE_None)
    errors.fail(L"Shapes cannot become cells");
  // Writes out what may still be in the block cache before the caller looks at the cells.
  GDALFlushCache(dataset.get());
}

}  // namespace qiro::raster
