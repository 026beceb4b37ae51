// NoData values: which one an output has, and room for it among the values of its cells.
#include <array>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/classid.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/cells.h"
#include "platform/text/numbers.h"
#include "platform/text/stringarray.h"
#include "qiro/outputs/rasters.h"
#include "qiro/support/texthelpers.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/workspaces.h"

namespace qiro {
namespace {

constexpr std::int32_t kBlock = 256;

// "nan" is a value for floating-point cells. A text without a number is none.
std::optional<double> numberFrom(const wchar_t* text, rstPixelType type) {
  if (!text || !*text) return std::nullopt;
  wchar_t* end = nullptr;
  const double value = leadingNumber(text, &end);
  if (end == text || (std::isnan(value) && isInteger(type))) return std::nullopt;
  return value;
}

bool isSame(double value, double missing) {
  return value == missing || (std::isnan(value) && std::isnan(missing));
}

// Stops at the first block with a missing cell.
bool hasMissingCells(IRaster* raster) {
  const auto cells = cellsOf(raster);
  if (!cells || !cells->layout().noData) return false;
  const double missing = *cells->layout().noData;
  const raster::CellGrid& grid = cells->layout().grid;
  std::vector<double> block(kBlock * kBlock);
  const auto isMissing = [&](double value) { return isSame(value, missing); };
  for (std::int32_t band = 0; band < cells->layout().bands; ++band) {
    for (std::int32_t row = 0; row < grid.rows; row += kBlock) {
      for (std::int32_t column = 0; column < grid.columns; column += kBlock) {
        const raster::Window window{column, row, std::min(kBlock, grid.columns - column),
                                    std::min(kBlock, grid.rows - row)};
        raster::readNumbers(*cells, band, window, block.data());
        if (std::any_of(block.begin(), block.begin() + static_cast<std::ptrdiff_t>(window.cells()),
                        isMissing))
          return true;
      }
    }
  }
  return false;
}

// Databases keep what is missing by themselves.
bool keepsMissingCells(IWorkspace* workspace) {
  qiroWorkspaceType type = qiroFileSystemWorkspace;
  if (workspace) workspace->get_Type(&type);
  return type == qiroRemoteDatabaseWorkspace ||
         outputs::factoryClassOf(workspace) == CLSID_FileGeodatabaseWorkspaceFactory;
}

rstPixelType twoStepsUp(rstPixelType type) { return static_cast<rstPixelType>(type + 2); }

// The first type that holds the value, from the raster's own upwards. Signs stay as they are; above the whole
// numbers comes the type that holds them all.
std::optional<rstPixelType> typeFor(rstPixelType type, double value) {
  for (; type <= PixelF64; type = type == PixelU32 ? PixelF64 : twoStepsUp(type)) {
    Variant number(value);
    if (ChangeType(&number, type) == 0) return type;
  }
  return std::nullopt;
}

// One value gives way to its neighbour, so that it is free for missing cells.
class FreedValue final : public raster::CellSource {
 public:
  FreedValue(std::shared_ptr<raster::CellSource> source, double value, double neighbour)
      : source_(std::move(source)), value_(value), neighbour_(neighbour), layout_(source_->layout()) {
    layout_.noData = value;
    layout_.type = PixelF64;
  }
  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const raster::Window& window, void* cells) override {
    auto* const numbers = static_cast<double*>(cells);
    const std::optional<double>& missing = source_->layout().noData;
    raster::readNumbers(*source_, band, window, numbers);
    std::for_each(numbers, numbers + window.cells(), [&](double& number) {
      if (missing && isSame(number, *missing))
        number = value_;
      else if (number == value_)
        number = neighbour_;
    });
  }

 private:
  std::shared_ptr<raster::CellSource> source_;
  double value_, neighbour_;
  raster::Layout layout_;
};

// The cells with a number for missing ones that no other has, also where a mask tells them.
std::shared_ptr<raster::CellSource> cellsWithNoData(IRaster* raster, rstPixelType type) {
  const auto properties = query<IRasterProps>(raster);
  Variant own;
  check(properties->get_NoDataValue(own.out()));
  if (!own.isEmpty()) return cellsOf(raster);
  check(properties->put_PixelType(PixelF64));
  check(properties->put_NoDataValue(Variant(rangeOf(PixelF64)->smallest)));
  auto cells = cellsOf(raster);
  check(properties->put_NoDataValue(own));
  check(properties->put_PixelType(type));
  return cells;
}

ComPtr<IRaster> withFreedValue(IRaster* raster, rstPixelType type, double value, double neighbour) {
  auto result =
      rasterOf(std::make_shared<FreedValue>(cellsWithNoData(raster, type), value, neighbour), raster);
  check(query<IRasterProps>(result)->put_PixelType(type));
  return result;
}

}  // namespace

HRESULT GPFunctionBase::SetRasterNoData(IRaster* raster, IWorkspace* workspace, const wchar_t* noData,
                                        const wchar_t* mapping, IRaster** result) {
  const auto properties = query<IRasterProps>(raster);
  if (!properties || !result) return E_POINTER;
  *result = nullptr;
  return answer([&]() -> HRESULT {
    const ComPtr<IRaster> same(raster);
    const String rule(mapping);
    const auto is = [&](const wchar_t* keyword) { return rule.CompareNoCase(keyword) == 0; };
    const bool maps =
        is(L"MAXIMUM") || is(L"MINIMUM") || is(L"PROMOTION") || is(L"MAP_UP") || is(L"MAP_DOWN");
    rstPixelType type = PixelUnknown;
    check(properties->get_PixelType(&type));
    std::optional<double> value = numberFrom(noData, type);
    // Without a rule the raster keeps its own value whatever its cells are: they need not be looked at.
    if (!value && maps && !keepsMissingCells(workspace) && hasMissingCells(raster)) {
      Variant own;
      check(properties->get_NoDataValue(own.out()));
      value = own.number();
    }
    const auto range = rangeOf(type);
    const auto holding = value && range ? typeFor(type, *value) : std::nullopt;
    if (!holding) return same.copyTo(result);

    // The extremes of floating-point numbers have no neighbour that differs: they are free as they are.
    const double step = isInteger(type) ? 1 : 0;
    ComPtr<IRaster> written = same;
    if (is(L"MAXIMUM")) value = range->largest;
    if (is(L"MINIMUM")) value = range->smallest;
    if (is(L"PROMOTION")) check(properties->put_PixelType(*holding));
    if (is(L"MAP_UP")) {
      value = range->smallest;
      written = withFreedValue(raster, type, *value, *value + step);
    }
    if (is(L"MAP_DOWN")) {
      value = range->largest;
      written = withFreedValue(raster, type, *value, *value - step);
    }
    check(query<IRasterProps>(written)->put_NoDataValue(Variant(*value)));
    return written.copyTo(result);
  });
}

void GPFunctionBase::UpdateNoDataValue(IRaster* raster, double value) {
  const auto properties = query<IRasterProps>(raster);
  rstPixelType type = PixelUnknown;
  if (!properties || FAILED(properties->get_PixelType(&type)) || std::trunc(value) != value) return;
  if (type < PixelF32) {
    if (const auto holding = typeFor(type, value)) properties->put_PixelType(*holding);
  }
  properties->put_NoDataValue(Variant(value));
}

Variant GPFunctionBase::ParseIgnoreValueList(const wchar_t* list) {
  std::vector<std::int32_t> numbers;
  for (const String& item : DelimitedList(list ? list : L"", L';'))
    numbers.push_back(static_cast<std::int32_t>(std::strtol(TextConversion(item).Narrow(), nullptr, 10)));
  return Variant::array(numbers.data(), static_cast<std::int32_t>(numbers.size()));
}

bool NoDataValue(rstPixelType type, double smallest, double largest, VARIANT* value) {
  if (!value) return false;
  constexpr double least = -2147483648.0, most = 2147483647.0;
  const auto range = rangeOf(type);
  if ((type != PixelF32 && (smallest < least || largest > most)) || type < PixelU8 || !range) return false;
  VariantClear(value);
  value->vt = variantTypeOf(type);
  std::optional<double> found;
  if (!isInteger(type))
    found = range->smallest;
  else if (type == PixelU32 && smallest >= 0)  // readers of old know no larger number
    found = largest < most ? std::optional(most) : smallest > 0 ? std::optional(0.0) : std::nullopt;
  else
    found = freeValue(type, smallest, largest);
  if (found) *value = pixelValue(*found, type);
  return found.has_value();
}

rstPixelType PixelTypeAndNoDataValue(bool isInteger, double smallest, double largest, VARIANT* value) {
  Variant noData;
  const rstPixelType type = GEOUTIL_GetPixelTypeFromMinMax2(
      smallest, largest, isInteger ? VARIANT_FALSE : VARIANT_TRUE, noData, VARIANT_TRUE);
  if (value) noData.copyTo(value);
  return type;
}

}  // namespace qiro
