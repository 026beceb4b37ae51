#include "src/toolbase/partition/partitionshape.h"

#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/operations.h"
#include "tests/toolbase/partition/partitions.h"

namespace qiro::test {
namespace {

class PartitionShapes : public Partitions {};

// One large square beside four small ones, 400 km wide, far from the middle of the other map.
TEST_F(PartitionShapes, FitTogetherInAnotherSystem) {
  const auto grid = createGrid(0);
  const double x = 1e6, y = 6e6, size = 400000;
  addPartition(grid.get(), Shape::envelope({x, y, x + size, y + size}));
  for (int i = 0; i < 4; ++i) {
    const double left = x + size + i % 2 * size / 2, low = y + i / 2 * size / 2;
    addPartition(grid.get(), Shape::envelope({left, low, left + size / 2, low + size / 2}));
  }
  const auto reference = spatialReferenceOf(3035);
  std::vector<Shape> shapes;
  for (int id = 1; id <= 5; ++id) {
    ComPtr<IFeature> row;
    ComPtr<IGeometry> shape;
    ASSERT_OK(grid->GetFeature(id, row.out()));
    ASSERT_OK(row->get_ShapeCopy(shape.out()));
    shapes.push_back(*shapeOf(partitionIn(reference.get(), shape.get(), grid.get()).get()));
  }
  double sum = 0;
  for (std::size_t i = 0; i < shapes.size(); ++i) {
    sum += areaOf(shapes[i]);
    for (std::size_t k = 0; k < i; ++k)
      EXPECT_EQ(areaOf(intersectionOf(shapes[i], shapes[k], 2)), 0) << i << k;
  }
  const Shape all = unionOfAll(shapes);
  EXPECT_EQ(all.parts.size(), 1u);
  EXPECT_NEAR(areaOf(all) / sum, 1, 1e-12);
  // The map that they come from keeps areas, and so does the other one.
  EXPECT_NEAR(sum / (2 * size * size), 1, 1e-6);
}

}  // namespace
}  // namespace qiro::test
