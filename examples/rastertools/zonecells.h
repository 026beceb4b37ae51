// Zones: which zone a cell belongs to. Zones are the cells of a raster or features, told apart by a field.
#pragma once

#include <map>
#include <set>

#include "operators.h"
#include "platform/raster/featurecells.h"

namespace rastertools {

// Where a tool has its zones: data, and the name of a field of it.
struct ZoneInput {
  IGeoDataset* data;
  IFeatureClass* features;  // null for a raster
  IQueryFilter* selection;  // of the features; may be null
  String field;
};

class ZoneCells {
 public:
  ZoneCells(const ZoneInput& input, IRasterAnalysisEnvironment* environment);

  // For each cell of a block its place in `values`, or -1; valid until the next call.
  const std::int32_t* read(const raster::Window& block);
  // Whether a cell of that block lies in several zones. It has the one whose feature has the greatest id.
  bool isShared(std::size_t cell) const { return features_ && features_->isShared(cell); }
  // Features that the blocks have met, or rows of the attribute table, whose field is empty: they are no zones.
  std::size_t withoutZone() const { return withoutZone_.size() + emptyRows_; }
  // Values that the blocks have met, and the attribute table has not.
  std::size_t unlisted() const { return unlisted_; }
  // What the field holds, by zone.
  const std::vector<Variant>& values() const { return values_; }

 private:
  std::int32_t zoneOf(const Variant& value);
  std::int32_t zoneOfCell(double cell);
  void readTable(IRaster* raster, const String& field);

  std::unique_ptr<FeatureCells> features_;  // one of them
  std::unique_ptr<BasicInputCells<double>> numbers_;
  std::vector<Variant> values_;
  std::map<std::wstring, std::int32_t, std::less<>> zones_;  // by the text of the value
  std::map<double, std::int32_t> zonesOfCells_;              // of a raster
  bool hasTable_ = false;                                    // which says all of them
  std::set<std::int64_t> withoutZone_;                       // ids of features
  std::size_t emptyRows_ = 0, unlisted_ = 0;                 // of the attribute table, which may have no ids
  std::vector<std::int32_t> block_;
};

}  // namespace rastertools
