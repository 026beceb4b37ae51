/*
 * Turns the cells of a block into small zone numbers, which are places in a list of field values.
 * The constructor chooses between features, which are drawn into cells, and a raster, whose cell
 * values are looked up directly or through its attribute table. Both ways end in zoneOf, which
 * gives a value its number when it is first met. So the list can grow with each read, and the
 * counts of what was left out are complete only after the last block.
 */
#include "zonecells.h"

#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/com/elements.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/rowkey.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "qiro/copying/areafilters.h"
#include "qiro/copying/spatialreferences.h"

namespace rastertools {
namespace {

constexpr std::int32_t kNoZone = FeatureCells::kNone;

std::int32_t fieldIn(IClass* rows, const String& name) {
  std::int32_t index = -1;
  check(rows->FindField(name, &index));
  if (index < 0) throw Failure{E_INVALIDARG, L"The zones have no field '" + name.str() + L"'."};
  return index;
}

}  // namespace

ZoneCells::ZoneCells(const ZoneInput& input, IRasterAnalysisEnvironment* environment) {
  if (!input.features) {
    const auto raster = query<IRaster>(input.data);
    if (!raster) throw Failure{E_INVALIDARG, L"The zones are neither a raster nor features."};
    // With the field VALUE the cell values are the zones themselves, and no table is needed.
    hasTable_ = input.field.CompareNoCase(L"VALUE") != 0;
    if (hasTable_) readTable(raster.get(), input.field);
    numbers_ = std::make_unique<BasicInputCells<double>>(input.data, environment);
    return;
  }
  ComPtr<ISpatialFilter> filter;
  ComPtr<ISpatialReference> reference;
  CopyQFtoSF(input.selection, filter.out());
  if (!filter) filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  query<IAnalysisEnvironmentReader>(environment)->get_OutSpatialReference(reference.out());
  const auto features = TakenToLieIn(nullptr, input.features);
  const std::int32_t field = fieldIn(features.get(), input.field);
  // The callback keeps `this` and runs during later reads, so the object must not be moved once it
  // is built.
  features_ = std::make_unique<FeatureCells>(features, filter, layoutOf(environment), reference,
                                             [this, field](IFeature& feature) {
                                               Variant value;
                                               check(feature.get_Value(field, value.out()));
                                               const std::int32_t zone = zoneOf(value);
                                               // A feature can be met in several blocks. The set of
                                               // ids counts it once.
                                               if (zone == kNoZone) withoutZone_.insert(keyOf(feature));
                                               return zone;
                                             });
  features_->findShared();
}

// Values with the same text share a zone. Numbers follow the order of meeting and never change, so
// results of earlier blocks stay right while values_ grows.
std::int32_t ZoneCells::zoneOf(const Variant& value) {
  if (value.isEmpty()) return kNoZone;
  const auto [zone, isNew] =
      zones_.try_emplace(value.text().str(), static_cast<std::int32_t>(values_.size()));
  if (isNew) values_.push_back(value);
  return zone->second;
}

// The attribute table tells what the field holds for a cell's value.
void ZoneCells::readTable(IRaster* raster, const String& field) {
  ComPtr<ITable> table;
  ComPtr<ICursor> rows;
  check(raster->get_AttributeTable(table.out()));
  if (!table) throw Failure{E_INVALIDARG, L"The zones have no attribute table with '" + field.str() + L"'."};
  const std::int32_t cell = fieldIn(table.get(), L"VALUE"), zone = fieldIn(table.get(), field);
  check(table->Search(nullptr, VARIANT_TRUE, rows.out()));
  for (const ComPtr<IRow>& row : elementsOf(rows)) {
    Variant number, value;
    check(row->get_Value(cell, number.out()));
    check(row->get_Value(zone, value.out()));
    if (number.isEmpty()) continue;  // a row about no cells
    const std::int32_t found = zoneOf(value);
    // Rows with an empty field are entered too, as kNoZone. Otherwise their cells would later be
    // counted as unlisted.
    zonesOfCells_[number.number()] = found;
    emptyRows_ += found == kNoZone;
  }
}

std::int32_t ZoneCells::zoneOfCell(double cell) {
  // This has to come before the map: a key that is not a number would break its order.
  if (std::isnan(cell)) return kNoZone;
  const auto known = zonesOfCells_.find(cell);
  if (known != zonesOfCells_.end()) return known->second;
  // Reached once for each value, because the next line stores the answer even when it is no zone.
  // unlisted_ therefore counts values and not cells.
  unlisted_ += hasTable_;
  return zonesOfCells_[cell] = hasTable_ ? kNoZone : zoneOf(Variant(cell));
}

const std::int32_t* ZoneCells::read(const raster::Window& block) {
  block_.resize(block.cells());
  if (features_) return features_->read(0, block, block_.data()), block_.data();
  const double* const numbers = numbers_->read(block).cells;
  for (std::size_t i = 0; i < block.cells(); ++i) {
    // Neighbours are mostly of one zone.
    const bool isSame = i > 0 && numbers[i] == numbers[i - 1];
    block_[i] = isSame ? block_[i - 1] : zoneOfCell(numbers[i]);
  }
  return block_.data();
}

}  // namespace rastertools
