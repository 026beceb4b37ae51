// ShapePool: many shapes in few arrays, by number. Heights and measures are left out.
//
//   ShapePool pool(1'000'000);
//   const std::uint32_t number = pool.add(shape);
//   … pool.at(number) …                                  // a copy
#pragma once

#include "platform/geometry/shape.h"

namespace qiro {

class ShapePool {
 public:
  // Room for so many points is set aside, and taken from the system as it fills: nothing is moved on the way.
  explicit ShapePool(std::size_t points) { xy_.reserve(points); }

  std::uint32_t add(const Shape& shape) {
    entries_.push_back({xy_.size(), parts_.size(), shape.type});
    xy_.insert(xy_.end(), shape.xy.begin(), shape.xy.end());
    parts_.insert(parts_.end(), shape.parts.begin(), shape.parts.end());
    return static_cast<std::uint32_t>(entries_.size() - 1);
  }
  Shape at(std::uint32_t number) const {
    const Entry& entry = entries_[number];
    const bool last = number + 1 == entries_.size();
    Shape shape(entry.type);
    shape.xy.assign(xy_.data() + entry.xy, xy_.data() + (last ? xy_.size() : entries_[number + 1].xy));
    shape.parts.assign(parts_.data() + entry.parts,
                       parts_.data() + (last ? parts_.size() : entries_[number + 1].parts));
    return shape;
  }
  std::size_t points() const { return xy_.size(); }
  void clear() { entries_.clear(), xy_.clear(), parts_.clear(); }

 private:
  struct Entry {
    std::size_t xy, parts;  // where they begin
    qiroGeometryType type;
  };
  std::vector<Entry> entries_;
  std::vector<WKSPoint> xy_;
  std::vector<Shape::Part> parts_;
};

}  // namespace qiro
