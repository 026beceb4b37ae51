// FeatureCells: features as cells. Each cell has the number of the feature that its centre lies in; where
// there are several, that with the greatest object id. Points and lines mark the cells that they touch.
//
//   const auto cells = std::make_shared<FeatureCells>(filter, layout, [](IFeature& feature) { … });
//
// Nothing is read before somebody asks for a block; then the features around it are, through their index. So
// memory holds the shapes of one block.
#pragma once

#include <functional>
#include <memory>
#include <set>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/geometry/shape.h"
#include "platform/raster/cells.h"

namespace qiro {

struct IFeature;
struct IFeatureClass;
struct IGeometry;
struct ISpatialFilter;
struct ISpatialReference;
namespace raster {
struct NumberedShape;
}

class FeatureCells final : public raster::CellSource {
 public:
  static constexpr std::int32_t kNone = -1;
  using Number = std::function<std::int32_t(IFeature& feature)>;  // from 0; kNone leaves the feature out

  // The filter chooses the features; its geometry is set here. `reference` is that of the layout, and may be
  // null.
  FeatureCells(ComPtr<IFeatureClass> features, ComPtr<ISpatialFilter> filter, const raster::Layout& layout,
               ComPtr<ISpatialReference> reference, Number number);

  const raster::Layout& layout() const override { return layout_; }
  void read(std::int32_t band, const raster::Window& window, void* cells) override;

  // From then on it is known which cells of the block that was read last lie in features of several numbers.
  void findShared() { findsShared_ = true; }
  bool isShared(std::size_t cell) const {
    return !winners_.empty() && winners_[cell] != winnersTheOtherWay_[cell];
  }

 private:
  void leaveOut(IFeature& feature);
  void findSharedCells(const raster::CellGrid& grid, std::vector<raster::NumberedShape>& shapes,
                       const std::int32_t* cells);
  Shape shapeAmongCells(const ComPtr<IGeometry>& shape) const;

  ComPtr<IFeatureClass> features_;
  ComPtr<ISpatialFilter> filter_;
  raster::Layout layout_;
  ComPtr<ISpatialReference> reference_;
  bool isProjected_ = false;  // the features have another reference
  Number number_;
  std::set<std::int64_t> leftOut_;  // and told
  bool findsShared_ = false;
  std::vector<std::int32_t> winners_, winnersTheOtherWay_;  // of the block; empty where no two numbers are
};

}  // namespace qiro
