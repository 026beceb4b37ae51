// Rasters by their attribute table, and rasters as their elements describe them.
#include "framework/raster/fieldraster.h"

#include <limits>
#include <unordered_map>

#include "framework/utilities/elements.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/rastersupport.h"
#include "platform/raster/analysisutil.h"
#include "platform/raster/cells.h"
#include "platform/raster/raster.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

using Values = std::unordered_map<double, double>;

// The column that ties table rows to cells. As a field name it also stands for the cells
// themselves.
constexpr const wchar_t* kValue = L"VALUE";

// The field's number for each value of the raster.
Values valuesOf(ITable* table, const wchar_t* fieldName, const wchar_t* whereClause) {
  std::int32_t value = -1, field = -1;
  ComPtr<ICursor> rows;
  Values values;
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  check(filter->put_WhereClause(whereClause));
  check(table->FindField(kValue, &value));
  check(table->FindField(fieldName, &field));
  // Both positions start at -1, so a negative one means that the column was not found.
  if (value < 0 || field < 0)
    throw Failure{E_INVALIDARG, L"The raster's table has no field '" + std::wstring(fieldName) + L"'."};
  check(table->Search(filter.get(), VARIANT_TRUE, rows.out()));
  for (const ComPtr<IRow>& row : elementsOf(rows)) {
    Variant cell, number;
    const auto content = query<IRowBuffer>(row);
    check(content->get_Value(value, cell.out()));
    check(content->get_Value(field, number.out()));
    // A row without one of the two numbers adds nothing, so its cells end up missing.
    if (cell.isEmpty() || number.isEmpty()) continue;
    // Text that reads as a number, such as "12", is converted; a word such as "forest" ends the
    // whole call.
    if (FAILED(number.ChangeType(VT_R8)))
      throw Failure{E_INVALIDARG, L"The field '" + std::wstring(fieldName) + L"' holds no numbers."};
    // When two rows carry the same VALUE, the later one wins.
    values[cell.number()] = number.dblVal;
  }
  return values;
}

// Values that have no row are missing.
class FieldCells final : public raster::CellSource {
 public:
  // The layout is read from the member cells_, since the parameter of that name has been moved
  // from. This relies on cells_ being declared before layout_.
  FieldCells(std::shared_ptr<raster::CellSource> cells, Values values)
      : cells_(std::move(cells)), values_(std::move(values)), layout_(cells_->layout()) {
    // The cells are 64-bit, but the missing number comes from the 32-bit float range, so it still
    // fits if they are narrowed to that type.
    layout_.type = PixelF64, layout_.bands = 1, layout_.noData = rangeOf(PixelF32)->smallest;
  }
  const raster::Layout& layout() const override { return layout_; }
  // There is one band, so the band asked for is ignored and band 0 is read. The caller's buffer
  // first takes the source's numbers and is then overwritten in place, so it needs room for a
  // double per cell. If the table gives 12.5 for VALUE 3 and has no row for 7, the cells 3 and 7
  // become 12.5 and the missing number.
  void read(std::int32_t, const raster::Window& window, void* out) override {
    auto* const numbers = static_cast<double*>(out);
    raster::readNumbers(*cells_, 0, window, numbers);
    for (std::size_t i = 0; i < window.cells(); ++i) {
      const auto found = values_.find(numbers[i]);
      numbers[i] = found == values_.end() ? *layout_.noData : found->second;
    }
  }

 private:
  std::shared_ptr<raster::CellSource> cells_;
  Values values_;
  raster::Layout layout_;
};

// Once it is made it answers all that its raster does.
class FieldRaster final : public Object<IFieldRaster> {
 public:
  // Its own interfaces come first; others are passed on to the raster, which exists only after
  // Create has succeeded.
  HRESULT QueryInterface(REFIID id, void** out) override {
    const HRESULT own = Object::QueryInterface(id, out);
    return FAILED(own) && raster_ ? raster_->QueryInterface(id, out) : own;
  }
  HRESULT Create(IGPEnvironmentManager*, IUnknown* object, const wchar_t* field) override {
    auto raster = query<IRaster>(object);
    // A dataset that is not itself a raster is opened as a full raster first.
    if (const auto stored = query<IRasterDataset>(object); stored && !raster)
      RETURN_IF_FAILED(stored->CreateFullRaster(raster.out()));
    if (!raster || !field) return E_POINTER;
    // rasterByTable throws, so it runs inside answer. The raster is assigned only once that call
    // has returned, so a failure keeps the former one.
    return answer([&] { raster_ = rasterByTable(raster, field, nullptr); });
  }

 private:
  ComPtr<IRaster> raster_;
};

class PropertyCopier final : public Object<IRasterPropertyCopier> {
 public:
  HRESULT CopyBandProperties(IRasterBand* band, IDERasterBand* element) override {
    return describeDataset(band, query<IDataElement>(element).get());
  }
  HRESULT CopyDatasetProperties(IUnknown* object, IDERasterDataset* element) override {
    // The object may be something other than the dataset to describe, so it goes through
    // storedRaster first; a band is described as it comes.
    const auto dataset = storedRaster(object);
    return describeDataset(dataset.get(), query<IDataElement>(element).get());
  }
};

const ClassRegistration fieldRaster = registerClass<FieldRaster>(CLSID_FieldRaster, L"qiro.FieldRaster");
const ClassRegistration copier =
    registerClass<PropertyCopier>(CLSID_RasterPropertyCopier, L"qiro.RasterPropertyCopier");

}  // namespace

ComPtr<IRaster> rasterByTable(const ComPtr<IRaster>& raster, const wchar_t* fieldName,
                              const wchar_t* whereClause) {
  const String clause(whereClause), field(fieldName && *fieldName ? fieldName : kValue);
  const bool isCells = field.CompareNoCase(kValue) == 0;
  // Nothing to look up or filter: the caller gets the same raster object back, not a copy, and no
  // table is needed.
  if (isCells && clause.IsEmpty()) return raster;
  ComPtr<ITable> table;
  check(raster->get_AttributeTable(table.out()));
  if (!table) throw Failure{E_INVALIDARG, L"The raster has no attribute table."};
  const auto cells = cellsOf(raster.get());
  auto result = rasterOf(std::make_shared<FieldCells>(cells, valuesOf(table.get(), field, clause)));
  const rstPixelType type = cells->layout().type;
  // FieldCells yields 64-bit floats, but with VALUE the numbers are the raster's own whole cells,
  // so the result goes back to whole numbers. PixelU32 stays floating, as its values reach
  // 4294967295 and PixelS32 ends at 2147483647.
  if (isCells && isInteger(type) && type != PixelU32) {
    const auto properties = query<IRasterProps>(result);
    check(properties->put_PixelType(PixelS32));
    // The missing number of FieldCells lies far outside the 32-bit integers, so the smallest of
    // these, -2147483648, takes its place.
    check(properties->put_NoDataValue(Variant(std::numeric_limits<std::int32_t>::min())));
  }
  return result;
}

}  // namespace qiro
