/*
 * Draws polygons into a square grid of cells, so that a box can be answered by looking at a few
 * cells instead of at outlines. For each ring shape the cells touched by its edges become
 * undecided, then the cells between pairs of crossings get its number. A cell claimed twice
 * becomes undecided as well. An empty cells_ is the shared sign that the grid decides nothing, and
 * the other methods test for it before they touch a row.
 */
#include "src/overlay/polygongrid.h"

namespace qiro {
namespace {

constexpr double kCellsOfAPolygon = 64;
constexpr double kLeastSide = 512, kMostSide = 2048;
constexpr int kMostAsked = 16;           // cells in a row: larger boxes nearly always meet an outline
constexpr std::size_t kMostLayers = 16;  // how often all cells may be written

// The cell of a place, or the one at the edge.
int cellOf(double place, int cells) {
  return place > 0 ? place < cells ? static_cast<int>(place) : cells - 1 : 0;
}

}  // namespace

PolygonGrid::PolygonGrid(const WKSEnvelope& area, std::size_t polygons) : origin_{area.XMin, area.YMin} {
  if (!(area.Width() > 0 && area.Height() > 0)) return;
  // 10000 polygons give the root of 640000, so 800 cells a side; up to 4096 polygons get the least
  // side of 512.
  const double side =
      std::clamp(std::sqrt(kCellsOfAPolygon * static_cast<double>(polygons)), kLeastSide, kMostSide);
  side_ = static_cast<int>(side);
  scale_ = {side_ / area.Width(), side_ / area.Height()};
  const double largest =
      std::max({std::fabs(area.XMin), std::fabs(area.XMax), std::fabs(area.YMin), std::fabs(area.YMax)});
  slack_ = 1e-6 + 8 * std::numeric_limits<double>::epsilon() * largest * std::max(scale_.X, scale_.Y);
  // When coordinates are huge compared with a cell, rounding could shift outlines noticeably. The
  // cells then stay empty and all answers are undecided.
  if (slack_ < 0.1) cells_.assign(static_cast<std::size_t>(side_) * side_, kNone);
}

// A cell is either on an outline, or all of it is where its middle is.
void PolygonGrid::add(std::uint32_t number, const Shape& polygon) {
  if (!polygon.isRing()) return addUnknown(polygon.extent());
  if (cells_.empty()) return;
  crossings_.clear();
  for (std::size_t part = 0; part < polygon.parts.size(); ++part) {
    const std::size_t from = polygon.parts[part].start, to = polygon.partEnd(part);
    if (from == to) continue;
    WKSPoint before = placed(polygon.xy[to - 1]);  // a ring may be open
    for (std::size_t i = from; i < to; ++i) {
      const WKSPoint at = placed(polygon.xy[i]);
      addEdge(before, at);
      before = at;
    }
  }
  // Sorted by row, then by place. A closed ring crosses the middle of a row an even number of
  // times, so neighbours pair up within one row, and holes fall between the pairs.
  std::ranges::sort(crossings_);
  for (std::size_t i = 1; i < crossings_.size(); i += 2)
    fill(crossings_[i].row, crossings_[i - 1].at, crossings_[i].at, number);
  giveUpWhenFull();
}

void PolygonGrid::addEdge(WKSPoint from, WKSPoint to) {
  if (from.Y > to.Y) std::swap(from, to);
  if (!(to.Y + slack_ >= 0 && from.Y - slack_ <= side_)) return;
  const double slope = to.Y > from.Y ? (to.X - from.X) / (to.Y - from.Y) : 0;
  const int last = cellOf(to.Y + slack_, side_);
  for (int y = cellOf(from.Y - slack_, side_); y <= last; ++y) {
    const double middle = y + 0.5;
    // The lower end counts and the upper does not, so a corner exactly on the middle is not
    // counted twice and level edges give no crossing. It is noted even if the edge lies beside the
    // grid, as fill needs both ends.
    if (from.Y <= middle && middle < to.Y) crossings_.push_back({y, from.X + (middle - from.Y) * slope});
    // Where it is within the row.
    const double low = from.Y < y - slack_ ? from.X + (y - slack_ - from.Y) * slope : from.X;
    const double high = to.Y > y + 1 + slack_ ? from.X + (y + 1 + slack_ - from.Y) * slope : to.X;
    const double left = std::min(low, high) - slack_, right = std::max(low, high) + slack_;
    if (!(right >= 0 && left <= side_)) continue;
    const int begin = cellOf(left, side_), end = cellOf(right, side_) + 1;
    std::fill(row(y) + begin, row(y) + end, kUndecided);
    written_ += static_cast<std::size_t>(end - begin);
  }
}

void PolygonGrid::fill(int y, double from, double to, std::uint32_t number) {
  if (!(to >= 0.5 && from <= side_ - 0.5)) return;
  // Takes the cells whose middles lie between the ends: from 2.2 to 5.7 gives cells 2 to 5.
  // Outline cells are already undecided and stay so.
  const int begin = cellOf(std::ceil(from - 0.5), side_), end = cellOf(to - 0.5, side_) + 1;
  for (std::uint32_t* cell = row(y) + begin; cell < row(y) + end; ++cell)
    *cell = *cell == kNone ? number : kUndecided;
  written_ += static_cast<std::size_t>(std::max(end - begin, 0));
}

void PolygonGrid::addUnknown(const WKSEnvelope& box) {
  if (cells_.empty() || box.IsEmpty()) return;
  const WKSPoint low = placed({box.XMin, box.YMin}), high = placed({box.XMax, box.YMax});
  if (!(high.X + slack_ >= 0 && high.Y + slack_ >= 0 && low.X - slack_ <= side_ && low.Y - slack_ <= side_))
    return;
  const int begin = cellOf(low.X - slack_, side_), end = cellOf(high.X + slack_, side_) + 1;
  for (int y = cellOf(low.Y - slack_, side_); y <= cellOf(high.Y + slack_, side_); ++y) {
    std::fill(row(y) + begin, row(y) + end, kUndecided);
    written_ += static_cast<std::size_t>(end - begin);
  }
  giveUpWhenFull();
}

void PolygonGrid::giveUpWhenFull() {
  // Counts writes, not filled cells: with 512 cells a side it gives up after more than 4194304 of
  // them. Later additions then return early.
  if (written_ > kMostLayers * cells_.size()) cells_ = {};
}

std::uint32_t PolygonGrid::around(const WKSEnvelope& box) const {
  if (cells_.empty()) return kUndecided;
  const WKSPoint low = placed({box.XMin, box.YMin}), high = placed({box.XMax, box.YMax});
  // A box that reaches over the edge is undecided, since nothing is known out there.
  if (!(low.X >= 0 && low.Y >= 0 && high.X < side_ && high.Y < side_)) return kUndecided;
  const int left = static_cast<int>(low.X), right = static_cast<int>(high.X);
  const int bottom = static_cast<int>(low.Y), top = static_cast<int>(high.Y);
  if (right - left >= kMostAsked || top - bottom >= kMostAsked) return kUndecided;
  const std::uint32_t* line = cells_.data() + static_cast<std::size_t>(bottom) * side_;
  // All cells under the box must agree with this one; if it is undecided itself, that is what
  // comes back.
  const std::uint32_t answer = line[left];
  for (int y = bottom; y <= top; ++y, line += side_) {
    for (int x = left; x <= right; ++x) {
      if (line[x] != answer) return kUndecided;
    }
  }
  return answer;
}

}  // namespace qiro
