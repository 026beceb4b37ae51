// What a bin index file holds, for those who write and read one (binindexbuilder.h, BinIndex2).
//
// The extent of the index is a grid of 0..255 in each direction. An entry has a box on it and an id, and lies
// in a cell that holds its box. The cells are a binary tree in heap order: cell 1 is the whole grid, the
// children of cell c are 2c and 2c + 1, halves of it, in x first, then in y, and so on. Both halves contain
// the line between them.
//
//   user header   int32 value, xMin, yMin, xMax, yMax: float64 where the user type is negative, else float32
//   record 0      for each cell: int32 number of its first record + 1, int32 number of entries
//   others        entries: uint8 xMin, yMin, xMax, yMax, int32 id; those of a cell fill records that follow
//                 each other
#pragma once

#include <cstdint>

#include "platform/geometry/wks.h"

namespace qiro::Geometry_index {

struct BinBox {
  std::uint8_t xMin = 0, yMin = 0, xMax = 255, yMax = 255;

  // Touching is meeting.
  bool meets(const BinBox& other) const {
    return xMin <= other.xMax && other.xMin <= xMax && yMin <= other.yMax && other.yMin <= yMax;
  }
  bool contains(const BinBox& other) const {
    return xMin <= other.xMin && yMin <= other.yMin && xMax >= other.xMax && yMax >= other.yMax;
  }
};

struct BinEntry {
  BinBox box;
  std::int32_t id = 0;
};

class BinGrid {
 public:
  explicit BinGrid(const WKSEnvelope& extent)
      : extent_(extent), xScale_(scaleOf(extent.Width())), yScale_(scaleOf(extent.Height())) {}

  const WKSEnvelope& extent() const { return extent_; }
  // What meets a window has a box that meets the window's: of an entry these are the last lines before its
  // sides, a window goes one line further.
  BinBox entryBoxOf(const WKSEnvelope& box) const {
    return {low((box.XMin - extent_.XMin) * xScale_), low((box.YMin - extent_.YMin) * yScale_),
            low((box.XMax - extent_.XMin) * xScale_), low((box.YMax - extent_.YMin) * yScale_)};
  }
  BinBox windowBoxOf(const WKSEnvelope& box) const {
    return {low((box.XMin - extent_.XMin) * xScale_), low((box.YMin - extent_.YMin) * yScale_),
            box.XMax > extent_.XMax ? kLast : high((box.XMax - extent_.XMin) * xScale_),
            box.YMax > extent_.YMax ? kLast : high((box.YMax - extent_.YMin) * yScale_)};
  }

  // The half of a cell that its child `cell` is, at a depth from 1 on.
  static BinBox half(BinBox whole, std::uint64_t cell, int depth) {
    const bool isUpper = cell % 2 == 0;
    std::uint8_t& from = depth % 2 ? whole.xMin : whole.yMin;
    std::uint8_t& to = depth % 2 ? whole.xMax : whole.yMax;
    const auto middle = static_cast<std::uint8_t>(from + (to - from) / 2);
    (isUpper ? from : to) = middle;
    return whole;
  }

 private:
  static constexpr std::uint8_t kLast = 255;

  // Without width everything lies on the first line.
  static double scaleOf(double size) { return size > 0 ? kLast / size : 0; }
  static std::uint8_t low(double place) {
    return place > 0 ? static_cast<std::uint8_t>(std::min(place, 255.0)) : 0;
  }
  static std::uint8_t high(double place) { return low(place + 1); }

  WKSEnvelope extent_;
  double xScale_, yScale_;
};

}  // namespace qiro::Geometry_index
