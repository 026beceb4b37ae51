/*
 * Translates between cells in memory and the text of a tile: a header, then for each band a byte
 * of flags, its missing value and its cells, all as hexadecimal digits. Writing goes through
 * begin(), addBand() once for each band and end(), in this order, with bytes_ as the shared
 * buffer. readTile() goes the other way for the first band of a tile, and converts its cells to
 * the type and the missing value that the caller works with.
 */
#include "platform/raster/tiles.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <span>

#include "platform/com/answer.h"

namespace qiro::raster {
namespace {

// The last number is the size of a stored cell in bytes: cells of 1, 2 and 4 bits take a whole
// byte each. "8BSI" has no type of its own in memory and is widened to PixelS16.
constexpr TileKind kKinds[] = {
    {"1BB", PixelU1, 0, 1},    {"2BUI", PixelU2, 1, 1},   {"4BUI", PixelU4, 2, 1},
    {"8BSI", PixelS16, 3, 1},  {"8BUI", PixelU8, 4, 1},   {"16BSI", PixelS16, 5, 2},
    {"16BUI", PixelU16, 6, 2}, {"32BSI", PixelS32, 7, 4}, {"32BUI", PixelU32, 8, 4},
    {"32BF", PixelF32, 10, 4}, {"64BF", PixelF64, 11, 8}};
// One byte holds a kind's number in its lower half and flags above: "32BF" with a missing value is
// 0x40 | 10 = 0x4A.
constexpr std::uint8_t kHasNoData = 0x40, kIsElsewhere = 0x80, kNumber = 0x0F;

// Calls `use` with a null pointer to the type that cells of a kind have in a tile.
template <class Use>
void withStoredType(const TileKind& kind, Use use) {
  switch (kind.number) {
    case 3:
      return use(static_cast<std::int8_t*>(nullptr));
    case 5:
      return use(static_cast<std::int16_t*>(nullptr));
    case 6:
      return use(static_cast<std::uint16_t*>(nullptr));
    case 7:
      return use(static_cast<std::int32_t*>(nullptr));
    case 8:
      return use(static_cast<std::uint32_t*>(nullptr));
    case 10:
      return use(static_cast<float*>(nullptr));
    case 11:
      return use(static_cast<double*>(nullptr));
    // Numbers 0, 1, 2 and 4, which all store one unsigned byte for a cell.
    default:
      return use(static_cast<std::uint8_t*>(nullptr));
  }
}
template <class Use>
void withType(rstPixelType type, Use use) {
  // Asks for no signed bytes, so PixelS16 always gives 16 bits here: this is the form in memory,
  // not that in a tile.
  const TileKind* const kind = tileKindFor(type, false);
  if (!kind) throw Failure{E_INVALIDARG, L"A server keeps no cells of this type."};
  withStoredType(*kind, use);
}

// Copies a number as it lies in memory. Since begin() announces the lowest byte first, this relies
// on a machine that stores numbers that way.
template <class T>
void append(std::vector<char>& bytes, const T& value) {
  const char* const from = reinterpret_cast<const char*>(&value);
  bytes.insert(bytes.end(), from, from + sizeof value);
}

[[noreturn]] void refuseTile() { throw Failure{E_FAIL, L"A tile of the raster cannot be read."}; }

// Each call moves on behind what it has taken, and a tile that ends too early is refused before
// anything is read past its end. The bytes are only referred to and must outlive the reader.
class Reader {
 public:
  explicit Reader(std::span<const char> bytes) : bytes_(bytes) {}
  template <class T>
  T next() {
    T value;
    // Numbers in a tile are not aligned, so they are copied out and not read in place.
    std::memcpy(&value, take(sizeof value).data(), sizeof value);
    return value;
  }
  std::span<const char> take(std::size_t count) {
    if (bytes_.size() < count) refuseTile();
    const auto taken = bytes_.first(count);
    bytes_ = bytes_.subspan(count);
    return taken;
  }

 private:
  std::span<const char> bytes_;
};

std::vector<char> bytesOf(std::string_view text) {
  static const std::array<std::uint8_t, 256> digits = [] {
    std::array<std::uint8_t, 256> values;
    values.fill(0xFF);
    for (int digit = 0; digit < 16; ++digit)
      values[static_cast<std::uint8_t>("0123456789ABCDEF"[digit])] =
          values[static_cast<std::uint8_t>("0123456789abcdef"[digit])] = static_cast<std::uint8_t>(digit);
    return values;
  }();
  std::vector<char> bytes(text.size() / 2);
  // Gathers all errors for one test at the end. Real digits are 0 to 15 and leave the upper half
  // empty, while any other character is 0xFF and fills it. An odd length counts as wrong from the
  // start.
  std::uint8_t wrong = text.size() % 2 ? 0xF0 : 0;
  for (std::size_t i = 0; i < bytes.size(); ++i) {
    const std::uint8_t high = digits[static_cast<std::uint8_t>(text[2 * i])],
                       low = digits[static_cast<std::uint8_t>(text[2 * i + 1])];
    wrong |= high | low;
    // "4A" gives 4 << 4 | 10 = 74.
    bytes[i] = static_cast<char>(high << 4 | low);
  }
  if (wrong & 0xF0) refuseTile();
  return bytes;
}

}  // namespace

const TileKind* tileKind(std::string_view name) {
  const auto found = std::ranges::find(kKinds, name, &TileKind::name);
  return found == std::end(kKinds) ? nullptr : found;
}

// Number 3 is passed over because "8BSI" shares PixelS16 with "16BSI" and stands before it in the
// list. For signed bytes `type` is not looked at. Null if a server has no such kind.
const TileKind* tileKindFor(rstPixelType type, bool isSignedByte) {
  if (isSignedByte) return tileKind("8BSI");
  const auto found = std::ranges::find_if(
      kKinds, [&](const TileKind& kind) { return kind.type == type && kind.number != 3; });
  return found == std::end(kKinds) ? nullptr : found;
}

// PostGIS lists the values of missing cells with 15 digits. The last few numbers would be rounded to ones that are
// none: then nobody could list the database's rasters any more.
static std::optional<double> listableMissing(std::optional<double> value) {
  constexpr double kLargest = 1.79769313486231e308;
  // Infinities and what is no number stay as they are; only finite values are limited.
  if (!value || !std::isfinite(*value)) return value;
  return std::clamp(*value, -kLargest, kLargest);
}

void TileWriter::begin(const Window& window, std::int32_t srid) {
  const CellGrid& grid = layout_.grid;
  bytes_.clear();
  cells_ = window.cells();
  // The header comes to 61 bytes, and readTile() takes it apart in the same order, so both must
  // change together.
  append(bytes_, std::uint8_t{1});  // the lowest byte of a number first
  append(bytes_, std::uint16_t{0});
  append(bytes_, static_cast<std::uint16_t>(layout_.bands));
  // The height is negative as rows run south. Then comes the tile's own corner: with xMin 1000 and
  // cells of 10, column 256 gives 3560. The two zeros say that nothing is skewed.
  for (const double number : {grid.cellX, -grid.cellY, grid.xMin + window.column * grid.cellX,
                              grid.yMax - window.row * grid.cellY, 0.0, 0.0})
    append(bytes_, number);
  append(bytes_, srid);
  // Two bytes hold up to 65535; tiles from TileCutter have at most 2048 columns and rows.
  append(bytes_, static_cast<std::uint16_t>(window.columns));
  append(bytes_, static_cast<std::uint16_t>(window.rows));
}

void TileWriter::addBand(const void* cells) {
  const std::optional<double> noData = listableMissing(layout_.noData);
  append(bytes_, static_cast<std::uint8_t>(kind_.number | (noData ? kHasNoData : 0)));
  withStoredType(kind_, [&](auto* type) {
    using Stored = std::remove_pointer_t<decltype(type)>;
    // Written even if there is no missing value, as 0, because its place in the form is fixed.
    // Only the flag tells whether it counts.
    append(bytes_, static_cast<Stored>(noData.value_or(0)));
    // Except for signed bytes, a cell has the same size in memory and in the tile, so the band is
    // copied in one piece.
    if (kind_.number != 3) {
      const char* const from = static_cast<const char*>(cells);
      bytes_.insert(bytes_.end(), from, from + cells_ * sizeof(Stored));
      // Only if listableMissing() has changed the value: the cells still hold the old one and
      // would no longer count as missing.
      if (std::is_same_v<Stored, double> && noData && std::isfinite(*noData) && noData != layout_.noData)
        renameMissing(*noData);
      return;
    }
    const auto* const numbers = static_cast<const std::int16_t*>(cells);
    // Keeps the lowest byte, which is the same number as long as it is from -128 to 127: -3
    // becomes 0xFD.
    std::transform(numbers, numbers + cells_, std::back_inserter(bytes_),
                   [](std::int16_t number) { return static_cast<char>(number); });
  });
}

// In the band that was added last.
void TileWriter::renameMissing(double name) {
  // The band's cells are the last bytes so far: 256 * 256 doubles begin 524288 bytes before the
  // end. Nothing may be appended between them and this call.
  char* const cells = bytes_.data() + bytes_.size() - cells_ * sizeof name;
  for (std::size_t i = 0; i < cells_; ++i)
    if (std::memcmp(cells + i * sizeof name, &*layout_.noData, sizeof name) == 0)
      std::memcpy(cells + i * sizeof name, &name, sizeof name);
}

void TileWriter::end(std::string& text) const {
  constexpr char digits[] = "0123456789ABCDEF";
  // Two digits for each byte. The caller's text is overwritten, so its memory can serve for tile
  // after tile.
  text.resize(2 * bytes_.size());
  char* to = text.data();
  for (const char byte : bytes_) {
    *to++ = digits[static_cast<std::uint8_t>(byte) >> 4];
    *to++ = digits[byte & 0xF];
  }
}

std::vector<char> cellsOf(double value, std::size_t count, rstPixelType type) {
  std::vector<char> cells;
  withType(type, [&](auto* wantedType) {
    using Wanted = std::remove_pointer_t<decltype(wantedType)>;
    // The value has to fit into the type, as C++ does not define the conversion otherwise.
    const auto wanted = static_cast<Wanted>(value);
    cells.resize(count * sizeof wanted);
    for (std::size_t i = 0; i < count; ++i)
      std::memcpy(cells.data() + i * sizeof wanted, &wanted, sizeof wanted);
  });
  return cells;
}

TileCells readTile(std::string_view text, rstPixelType type, std::optional<double> missing) {
  const std::vector<char> bytes = bytesOf(text);
  Reader reader(bytes);
  // Refuses the other order of bytes and other versions of the form, whose numbers would be
  // misread below.
  if (reader.next<std::uint8_t>() != 1 || reader.next<std::uint16_t>() != 0) refuseTile();
  const auto bands = reader.next<std::uint16_t>();
  TileCells tile;
  reader.take(2 * sizeof(double));  // the cells' size, which all tiles share
  tile.xMin = reader.next<double>();
  tile.yMax = reader.next<double>();
  reader.take(2 * sizeof(double) + sizeof(std::int32_t));
  tile.columns = reader.next<std::uint16_t>();
  tile.rows = reader.next<std::uint16_t>();
  // A tile without bands is no failure. It gets no columns and rows, so that nothing is copied
  // from it.
  if (bands == 0) return tile.columns = tile.rows = 0, tile;
  const auto form = reader.next<std::uint8_t>();
  const auto kind = std::ranges::find(kKinds, form & kNumber, &TileKind::number);
  if (kind == std::end(kKinds) || form & kIsElsewhere) refuseTile();
  const std::size_t count = static_cast<std::size_t>(tile.columns) * static_cast<std::size_t>(tile.rows);
  withStoredType(*kind, [&](auto* storedType) {
    using Stored = std::remove_pointer_t<decltype(storedType)>;
    const auto noData = reader.next<Stored>();
    const auto stored = reader.take(count * sizeof(Stored));
    withType(type, [&](auto* wantedType) {
      using Wanted = std::remove_pointer_t<decltype(wantedType)>;
      tile.cells.resize(count * sizeof(Wanted));
      // Cells are exchanged only if the band has a missing value and the caller wants one;
      // otherwise they are just converted.
      const bool hasMissing = form & kHasNoData && missing;
      const auto wanted = hasMissing ? static_cast<Wanted>(*missing) : Wanted();
      // With the same type and, to the bit, the same missing value there is nothing to translate,
      // and the bytes are taken over as they are.
      if (std::is_same_v<Stored, Wanted> &&
          (!hasMissing || std::memcmp(&noData, &wanted, sizeof noData) == 0)) {
        std::ranges::copy(stored, tile.cells.begin());
        return;
      }
      for (std::size_t i = 0; i < count; ++i) {
        Stored value;
        std::memcpy(&value, stored.data() + i * sizeof value, sizeof value);
        // Compared in the stored type, before conversion: in a band of "8BUI" with 255 for
        // missing, 255 becomes the wanted value and 17 stays 17. What is no number never equals
        // itself and needs a test of its own.
        const bool isMissing = hasMissing && (value == noData || (std::isnan(static_cast<double>(value)) &&
                                                                  std::isnan(static_cast<double>(noData))));
        const Wanted shown = isMissing ? wanted : static_cast<Wanted>(value);
        std::memcpy(tile.cells.data() + i * sizeof shown, &shown, sizeof shown);
      }
    });
  });
  return tile;
}

}  // namespace qiro::raster
