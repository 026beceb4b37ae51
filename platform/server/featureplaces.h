// The coordinates of one feature on their way into a shape, however deeply their places are nested.
//
//   FeaturePlaces places;
//   places.begin();                                                   // of each feature
//   places.open(), places.add(1), places.add(2), places.close();      // "[1, 2]"; close() is false for the last
//   places.shape(qiroGeometryPoint, false, column)                    // what they are may be said behind them
#pragma once

#include "platform/geodatabase/store/shapes.h"
#include "platform/geometry/shape.h"

namespace qiro {

class FeaturePlaces {
 public:
  void begin();
  void open();
  void add(double number);  // not a number for what is missing
  bool close();             // whether coordinates are still open

  // With the z and m of the column; an empty shape is one, too.
  const Shape& shape(qiroGeometryType type, bool hasM, const store::ShapeColumn& column);

 private:
  void closePlace();

  static constexpr std::size_t kMostLevels = 4;  // of several polygons
  std::vector<double> numbers_;
  std::vector<Shape::Part> parts_;
  std::vector<bool> open_;  // the arrays that are open, and whether they have had a place or a part
  std::uint32_t places_ = 0;
  std::size_t size_ = 0, inPlace_ = 0;  // numbers in a place
  Shape shape_;
};

}  // namespace qiro
