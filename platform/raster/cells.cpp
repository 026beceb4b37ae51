/*
 * Supplies cells that need no file behind them and turns cells of real pixel types into doubles.
 * readNumbers asks a CellSource for a block of raw cells, in a buffer sized by cellBytes, and
 * widens them one by one; a source that already delivers PixelF64 writes straight into the
 * caller's array, which must hold window.cells() numbers.
 */
#include "platform/raster/cells.h"

#include <algorithm>
#include <vector>

#include "platform/com/answer.h"

namespace qiro::raster {
namespace {

template <class Cell>
void widen(const std::vector<std::byte>& bytes, std::size_t count, double* numbers) {
  // The bytes must hold count cells of exactly this type, so Cell and cellBytes have to agree for
  // each pixel type.
  const auto* cells = reinterpret_cast<const Cell*>(bytes.data());
  std::copy(cells, cells + count, numbers);
}

}  // namespace

std::size_t cellBytes(rstPixelType type) {
  switch (type) {
    case PixelU16:
    case PixelS16:
      return 2;
    case PixelU32:
    case PixelS32:
    case PixelF32:
    case PixelComplexInteger:
      return 4;
    case PixelF64:
    case PixelComplexFloat:
      return 8;
    default:
      return 1;
  }
}

void MissingCells::read(std::int32_t, const Window& window, void* cells) {
  std::fill_n(static_cast<double*>(cells), window.cells(), layout_.noData.value_or(0));
}

namespace {
constexpr double kReach = 1e9;
}

EndlessCell::EndlessCell(double value, rstPixelType type) : value_(value) {
  // A grid of one column and one row, whose cell is 2e9 wide. isEndless knows it again by that
  // width, so both must change together.
  layout_.grid = {-kReach, kReach, 2 * kReach, 2 * kReach, 1, 1};
  layout_.type = type == PixelS32 ? type : PixelF64;
}
// One value is enough: a window inside a grid of one cell has no second.
void EndlessCell::read(std::int32_t, const Window&, void* cells) {
  if (layout_.type == PixelS32) {
    *static_cast<std::int32_t*>(cells) = static_cast<std::int32_t>(value_);
  } else {
    *static_cast<double*>(cells) = value_;
  }
}
bool isEndless(const CellGrid& grid) { return grid.cellX >= 2 * kReach; }

void readNumbers(CellSource& source, std::int32_t band, const Window& window, double* numbers) {
  const rstPixelType type = source.layout().type;
  if (type == PixelF64) return source.read(band, window, numbers);
  // Must come before the switch, whose default would take an unlisted type for unsigned bytes.
  if (!rangeOf(type)) throw Failure{E_INVALIDARG, L"Complex cells cannot be read as numbers."};
  std::vector<std::byte> bytes(window.cells() * cellBytes(type));
  source.read(band, window, bytes.data());
  switch (type) {
    case PixelS8:
      return widen<std::int8_t>(bytes, window.cells(), numbers);
    case PixelU16:
      return widen<std::uint16_t>(bytes, window.cells(), numbers);
    case PixelS16:
      return widen<std::int16_t>(bytes, window.cells(), numbers);
    case PixelU32:
      return widen<std::uint32_t>(bytes, window.cells(), numbers);
    case PixelS32:
      return widen<std::int32_t>(bytes, window.cells(), numbers);
    case PixelF32:
      return widen<float>(bytes, window.cells(), numbers);
    default:
      return widen<std::uint8_t>(bytes, window.cells(), numbers);
  }
}

}  // namespace qiro::raster
