// Relations between shapes of every kind against brute force.
//
// Random shapes lie on a grid, so that they share edges and corners, have holes and several parts. The plane
// is taken apart into the corners, edges and cells of that grid; each of these lies in the interior of a
// shape, on its boundary or outside, and what they have in common tells every relation by its definition.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <map>
#include <random>

#include "platform/geometry/operations.h"

namespace qiro {
namespace {

constexpr int kCells = 4;  // in a row

enum Place { inside, boundary, outside };

// Corners have even numbers, cells odd ones, edges one of each. There is room around the shapes.
struct Piece {
  int x, y;
  int dimension() const { return (x & 1) + (y & 1); }
  friend auto operator<=>(const Piece&, const Piece&) = default;
};
std::vector<Piece> allPieces() {
  std::vector<Piece> pieces;
  for (int x = -1; x <= 2 * kCells + 1; ++x)
    for (int y = -1; y <= 2 * kCells + 1; ++y) pieces.push_back({x, y});
  return pieces;
}

struct Model {
  Shape shape;
  std::map<Piece, Place> places;  // outside for all others
  Place place(const Piece& piece) const {
    const auto found = places.find(piece);
    return found == places.end() ? outside : found->second;
  }
};

class Shapes {
 public:
  explicit Shapes(unsigned seed) : random_(seed) {}

  Model any() {
    if (upTo(12) == 0)
      return {Shape(std::array{qiroGeometryPoint, qiroGeometryMultipoint, qiroGeometryPolyline,
                               qiroGeometryPolygon}[upTo(4)]),
              {}};
    switch (upTo(3)) {
      case 0:
        return points();
      case 1:
        return lines();
      default:
        return polygon();
    }
  }

 private:
  int upTo(int end) { return static_cast<int>(random_() % static_cast<unsigned>(end)); }
  Piece corner() { return {2 * upTo(kCells + 1), 2 * upTo(kCells + 1)}; }
  static WKSPoint at(const Piece& corner) { return {corner.x / 2.0, corner.y / 2.0}; }

  Model points() {
    const int count = upTo(4);
    Model model{Shape(count == 0 ? qiroGeometryPoint : qiroGeometryMultipoint), {}};
    for (int i = 0; i <= count; ++i) {
      const Piece place = corner();
      model.shape.add(at(place));
      model.places[place] = inside;
    }
    return model;
  }

  // Walks over the grid that use no edge twice. An end where an even number of them meet is no boundary.
  Model lines() {
    Model model{Shape(qiroGeometryPolyline), {}};
    std::map<Piece, int> ends;
    for (int part = upTo(3); part >= 0; --part) {
      Piece place = corner();
      std::vector<Piece> path{place};
      for (int step = 1 + upTo(7); step > 0; --step) {
        const auto [dx, dy] = std::array<std::pair<int, int>, 4>{{{1, 0}, {-1, 0}, {0, 1}, {0, -1}}}[upTo(4)];
        const Piece edge{place.x + dx, place.y + dy}, next{place.x + 2 * dx, place.y + 2 * dy};
        const bool fits = next.x >= 0 && next.y >= 0 && next.x <= 2 * kCells && next.y <= 2 * kCells;
        if (!fits || model.places.contains(edge)) continue;
        model.places[edge] = inside;
        path.push_back(place = next);
      }
      if (path.size() < 2) continue;
      model.shape.beginPart();
      for (const Piece& each : path) model.shape.add(at(each)), model.places[each] = inside;
      ++ends[path.front()], ++ends[path.back()];
    }
    for (const auto& [end, count] : ends)
      if (count % 2 == 1) model.places[end] = boundary;
    return model;
  }

  // Any set of cells. A piece lies inside when all cells around it belong to the set.
  Model polygon() {
    const int fill = 1 + upTo(9);
    std::map<Piece, bool> cells;
    for (int x = 1; x < 2 * kCells; x += 2)
      for (int y = 1; y < 2 * kCells; y += 2) cells[{x, y}] = upTo(10) < fill;
    Model model{outlineOf(cells), {}};
    for (const Piece& piece : allPieces()) {
      int around = 0, taken = 0;
      for (const int x : piece.x & 1 ? std::vector{piece.x} : std::vector{piece.x - 1, piece.x + 1})
        for (const int y : piece.y & 1 ? std::vector{piece.y} : std::vector{piece.y - 1, piece.y + 1})
          ++around, taken += cells.contains({x, y}) && cells[{x, y}];
      if (taken > 0) model.places[piece] = taken == around ? inside : boundary;
    }
    return model;
  }

  // Follows the edges with the cells on their left, as close to them as it goes; a ring that comes back to
  // one of its corners is cut there.
  static Shape outlineOf(std::map<Piece, bool>& cells) {
    const auto isTaken = [&](int x, int y) { return cells.contains({x, y}) && cells[{x, y}]; };
    struct Step {
      int dx, dy;
    };
    constexpr Step steps[] = {{2, 0}, {0, 2}, {-2, 0}, {0, -2}};  // each is a turn to the left
    const auto isEdge = [&](const Piece& from, int direction) {
      const Step along = steps[direction], left = steps[(direction + 1) % 4];
      const int x = from.x + along.dx / 2, y = from.y + along.dy / 2;
      return isTaken(x + left.dx / 2, y + left.dy / 2) && !isTaken(x - left.dx / 2, y - left.dy / 2);
    };
    Shape shape(qiroGeometryPolygon);
    std::map<std::pair<Piece, int>, bool> used;
    const auto addRing = [&](const auto from, const auto end) {
      shape.beginPart();
      for (auto corner = from; corner != end; ++corner) shape.add(at(*corner));
      shape.add(at(*from));
    };
    for (const Piece& start : allPieces()) {
      for (int first = 0; first < 4 && start.dimension() == 0; ++first) {
        if (!isEdge(start, first) || used[{start, first}]) continue;
        std::vector<Piece> ring;
        Piece corner = start;
        for (int direction = first; !used[{corner, direction}];) {
          used[{corner, direction}] = true;
          if (const auto before = std::ranges::find(ring, corner); before != ring.end()) {
            addRing(before, ring.end());
            ring.erase(before, ring.end());
          }
          ring.push_back(corner);
          corner = {corner.x + steps[direction].dx, corner.y + steps[direction].dy};
          for (const int turn : {1, 0, 3}) {
            if (!isEdge(corner, (direction + turn) % 4)) continue;
            direction = (direction + turn) % 4;
            break;
          }
        }
        addRing(ring.begin(), ring.end());
      }
    }
    arrangeRings(shape);
    return shape;
  }

  std::mt19937 random_;
};

// The largest dimension of what two shapes have in common, by where it lies in each; -1 for nothing.
using Common = std::array<std::array<int, 3>, 3>;
Common commonOf(const Model& a, const Model& b) {
  static const std::vector<Piece> pieces = allPieces();
  Common common;
  for (auto& row : common) row.fill(-1);
  for (const Piece& piece : pieces) {
    int& dimension = common[a.place(piece)][b.place(piece)];
    dimension = std::max(dimension, piece.dimension());
  }
  return common;
}

bool isRelated(const Model& a, const Model& b, Relation relation) {
  const Common common = commonOf(a, b);
  const auto meet = [&](Place first, Place second) { return common[first][second] >= 0; };
  const int sizeOfA = a.shape.dimension(), sizeOfB = b.shape.dimension();
  const bool meets =
      meet(inside, inside) || meet(inside, boundary) || meet(boundary, inside) || meet(boundary, boundary);
  const bool aIsCovered = meets && !meet(inside, outside) && !meet(boundary, outside);
  const bool bIsCovered = meets && !meet(outside, inside) && !meet(outside, boundary);
  switch (relation) {
    case Relation::intersects:
      return meets;
    case Relation::disjoint:
      return !meets;
    case Relation::touches:
      return meets && !meet(inside, inside);
    case Relation::within:
      return aIsCovered && meet(inside, inside);
    case Relation::contains:
      return bIsCovered && meet(inside, inside);
    case Relation::coveredBy:
      return aIsCovered;
    case Relation::covers:
      return bIsCovered;
    case Relation::equals:
      return (aIsCovered && bIsCovered) || (a.shape.isEmpty() && b.shape.isEmpty());
    case Relation::crosses:
      if (sizeOfA == 1 && sizeOfB == 1) return common[inside][inside] == 0;
      return meet(inside, inside) &&
             ((sizeOfA < sizeOfB && meet(inside, outside)) || (sizeOfA > sizeOfB && meet(outside, inside)));
    case Relation::overlaps:
      return sizeOfA == sizeOfB && common[inside][inside] == sizeOfA && meet(inside, outside) &&
             meet(outside, inside);
  }
  return false;
}

constexpr std::pair<Relation, const char*> kRelations[] = {
    {Relation::intersects, "intersects"}, {Relation::disjoint, "disjoint"}, {Relation::touches, "touches"},
    {Relation::within, "within"},         {Relation::contains, "contains"}, {Relation::covers, "covers"},
    {Relation::coveredBy, "coveredBy"},   {Relation::equals, "equals"},     {Relation::crosses, "crosses"},
    {Relation::overlaps, "overlaps"}};

std::string textOf(const Shape& shape) {
  std::string text = std::to_string(shape.type) + ":";
  std::size_t part = 0;
  for (std::size_t i = 0; i < shape.size(); ++i) {
    if (part < shape.parts.size() && shape.parts[part].start == i)
      text += shape.parts[part++].hole ? " hole" : " part";
    text += " " + std::to_string(static_cast<int>(shape.xy[i].X)) + "," +
            std::to_string(static_cast<int>(shape.xy[i].Y));
  }
  return text;
}

TEST(Relations, OfAllKindsOfShapesAreThoseOfTheirPieces) {
  Shapes shapes(7);
  std::map<std::string, int> held;  // so that no relation is only ever denied
  for (int i = 0; i < 6000; ++i) {
    const Model a = shapes.any(), b = i % 8 ? shapes.any() : a;
    const PreparedShape prepared(a.shape);
    for (const auto& [relation, name] : kRelations) {
      const bool expected = isRelated(a, b, relation);
      held[name] += expected;
      ASSERT_EQ(related(a.shape, b.shape, relation), expected) << textOf(a.shape) << "\n"
                                                               << name << "\n"
                                                               << textOf(b.shape);
      ASSERT_EQ(prepared.related(b.shape, relation), expected) << "prepared " << textOf(a.shape) << "\n"
                                                               << name << "\n"
                                                               << textOf(b.shape);
    }
  }
  for (const auto& [relation, name] : kRelations) EXPECT_GT(held[name], 50) << name;
}

}  // namespace
}  // namespace qiro
