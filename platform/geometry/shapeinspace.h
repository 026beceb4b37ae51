// ShapeInSpace: a shape with heights, asked how far others are from it in all three dimensions. Polygons are
// surfaces with their holes, of any slope; walls are too.
//
//   ShapeInSpace bridge(road), pipe(line);
//   bridge.distanceTo(pipe)
//   bridge.isWithin(pipe, 5)                        // less work
//
// Every part has its box, and is taken apart only when something comes near it.
#pragma once

#include <array>
#include <vector>

#include "platform/geometry/boxtree.h"
#include "platform/geometry/shape.h"

namespace qiro {

// Whether each of its points has one.
bool hasHeights(const Shape& shape);

class ShapeInSpace {
 public:
  // `heightUnit`: a unit of the heights in that of x and y.
  explicit ShapeInSpace(const Shape& shape, double heightUnit = 1);

  const Box<3>& extent() const { return extent_; }
  double distanceTo(ShapeInSpace& other);  // infinite when one of them is empty
  bool isWithin(ShapeInSpace& other, double distance);

 private:
  // A point, a straight edge or a triangle.
  struct Piece {
    Box<3> extent;
    std::array<WKSPointZ, 3> corners;
    int count = 0;

    Piece(std::initializer_list<WKSPointZ> places);
    int edges() const { return count == 3 ? 3 : 1; }
    const WKSPointZ& from(int edge) const { return corners[edge]; }
    const WKSPointZ& to(int edge) const { return corners[(edge + 1) % count]; }
  };
  struct Part {
    Box<3> extent;
    Shape shape;                // of this part alone
    std::vector<Piece> pieces;  // none until they are asked for
    BoxTree<3> tree;

    void takeApart();
  };

  static double squaredDistance(const Piece& a, const Piece& b);
  // Lowers the squared distance to that of a nearer place, and is content with one at `enough`.
  static void approach(Part& a, Part& b, double& squared, double enough);
  double nearest(ShapeInSpace& other, double squared, double enough);

  std::vector<Part> parts_;
  Box<3> extent_;
};

}  // namespace qiro
