// ShapePool: many shapes in few arrays, by number. Measures are left out.
//
//   ShapePool pool(1'000'000);
//   const std::uint32_t number = pool.add(shape);
//   pool.read(number, shape);                             // into a shape that is used again and again
#pragma once

#include "platform/geometry/shape.h"

namespace qiro {

class ShapePool {
 public:
  // Once there are many, room for so many points is set aside, and taken from the system as it fills: nothing is
  // moved on the way.
  explicit ShapePool(std::size_t points) : room_(points) {}

  std::uint32_t add(const Shape& shape) {
    if (xy_.size() >= kMany && xy_.capacity() < room_) xy_.reserve(room_), entries_.reserve(room_);
    const bool hasZ = shape.hasZ && !shape.z.empty();
    const auto place = [](const auto& list) { return static_cast<std::uint32_t>(list.size()); };
    entries_.push_back({place(xy_), place(parts_), hasZ ? place(z_) : kNoHeights, shape.type});
    xy_.insert(xy_.end(), shape.xy.begin(), shape.xy.end());
    parts_.insert(parts_.end(), shape.parts.begin(), shape.parts.end());
    if (hasZ) z_.insert(z_.end(), shape.z.begin(), shape.z.end());
    return static_cast<std::uint32_t>(entries_.size() - 1);
  }
  void read(std::uint32_t number, Shape& shape) const {
    const Entry& entry = entries_[number];
    const bool last = number + 1 == entries_.size();
    const std::size_t end = last ? xy_.size() : entries_[number + 1].xy;
    shape.type = entry.type;
    shape.hasZ = entry.z != kNoHeights;
    shape.xy.assign(xy_.data() + entry.xy, xy_.data() + end);
    shape.parts.assign(parts_.data() + entry.parts,
                       parts_.data() + (last ? parts_.size() : entries_[number + 1].parts));
    shape.z.clear();
    if (shape.hasZ) shape.z.assign(z_.data() + entry.z, z_.data() + entry.z + (end - entry.xy));
  }
  std::size_t points() const { return xy_.size(); }
  std::size_t points(std::uint32_t number) const {
    return (number + 1 == entries_.size() ? xy_.size() : entries_[number + 1].xy) - entries_[number].xy;
  }
  void clear() { entries_.clear(), xy_.clear(), z_.clear(), parts_.clear(); }

  static constexpr std::size_t kMany = 1000;

 private:
  static constexpr std::uint32_t kNoHeights = UINT32_MAX;
  struct Entry {                 // small: there are as many as points, where shapes are points
    std::uint32_t xy, parts, z;  // where they begin
    qiroGeometryType type;
  };
  const std::size_t room_;
  std::vector<Entry> entries_;
  std::vector<WKSPoint> xy_;
  std::vector<double> z_;
  std::vector<Shape::Part> parts_;
};

}  // namespace qiro
