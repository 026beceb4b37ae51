// Cells and where they lie: what all parts of rasters speak of.
//
// A CellSource is anything that has cells: an open file, a view of another source, or values that are
// computed when somebody reads them. Whoever computes cells derives from it and is asked for one block after
// the other; rasterOf (raster.h) makes a raster of it, and saving that raster is the only pass.
//
//   class Doubled final : public raster::CellSource {
//     const raster::Layout& layout() const override { return source_->layout(); }
//     void read(int band, const raster::Window& window, void* cells) override { … }
//   };
#pragma once

#include <memory>
#include <optional>

#include "platform/raster/cellgrid.h"
#include "platform/raster/pixeltype.h"

namespace qiro::raster {

struct Layout {
  CellGrid grid;
  std::shared_ptr<const CoordinateSystem> system;  // null for none
  rstPixelType type = PixelU8;
  std::int32_t bands = 1;
  std::optional<double> noData;
};

struct Window {
  std::int32_t column = 0, row = 0, columns = 0, rows = 0;
  std::size_t cells() const { return static_cast<std::size_t>(columns) * static_cast<std::size_t>(rows); }
};

// Bytes of a cell in memory; cells of one, two and four bits take one each.
std::size_t cellBytes(rstPixelType type);

// Read by one thread at a time. Failures are thrown (platform/com/answer.h).
class CellSource {
 public:
  virtual ~CellSource() = default;
  virtual const Layout& layout() const = 0;
  // The window lies inside the grid. Cells come row by row, as the layout's pixel type. Bands count from 0.
  virtual void read(std::int32_t band, const Window& window, void* cells) = 0;
};

// What a new raster shows before it has cells: its NoData value, or 0 without one.
class MissingCells final : public CellSource {
 public:
  explicit MissingCells(const Layout& layout) : layout_(layout) { layout_.type = PixelF64; }
  const Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const Window& window, void* cells) override;

 private:
  Layout layout_;
};

// One cell that reaches beyond every place on earth: whatever part of it is shown has the value.
class EndlessCell final : public CellSource {
 public:
  EndlessCell(double value, rstPixelType type);
  const Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const Window& window, void* cells) override;

 private:
  Layout layout_;
  double value_;
};
bool isEndless(const CellGrid& grid);

// Reads numbers whatever the pixel type is.
void readNumbers(CellSource& source, std::int32_t band, const Window& window, double* numbers);

}  // namespace qiro::raster
