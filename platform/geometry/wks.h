// Plain points and envelopes.
#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

namespace qiro {

// Not equal even to itself, so it has to be tested for with std::isnan and not with ==.
inline constexpr double kNoValue = std::numeric_limits<double>::quiet_NaN();

// wkb.cpp copies points and whole arrays of them as raw bytes, so this must stay two doubles, X
// before Y.
struct WKSPoint {
  double X = 0;
  double Y = 0;

  double Norm() const { return std::hypot(X, Y); }
  double Distance(const WKSPoint& other) const { return std::hypot(X - other.X, Y - other.Y); }
  friend WKSPoint operator+(const WKSPoint& a, const WKSPoint& b) { return {a.X + b.X, a.Y + b.Y}; }
  friend WKSPoint operator-(const WKSPoint& a, const WKSPoint& b) { return {a.X - b.X, a.Y - b.Y}; }
  friend WKSPoint operator*(double factor, const WKSPoint& at) { return {factor * at.X, factor * at.Y}; }
  friend bool operator==(const WKSPoint&, const WKSPoint&) = default;
};

struct WKSPointZ {
  double X = 0;
  double Y = 0;
  double Z = 0;
  friend bool operator==(const WKSPointZ&, const WKSPointZ&) = default;
};

// Empty when new: XMin is not a number then.
struct WKSEnvelope {
  double XMin = kNoValue;
  double YMin = kNoValue;
  double XMax = kNoValue;
  double YMax = kNoValue;

  // Only XMin is looked at, so the four bounds have to be set and cleared together.
  bool IsEmpty() const { return std::isnan(XMin); }
  double Width() const { return IsEmpty() ? 0 : XMax - XMin; }
  double Height() const { return IsEmpty() ? 0 : YMax - YMin; }
  double Area() const { return Width() * Height(); }
  double MinDimension() const { return std::min(Width(), Height()); }
  double MaxDimension() const { return std::max(Width(), Height()); }

  // The first point makes an envelope of no size at that place.
  void Union(double x, double y) {
    if (IsEmpty()) {
      *this = {x, y, x, y};
    } else {
      // The old bound comes first in each call, so it stays when the new value is not a number.
      XMin = std::min(XMin, x), XMax = std::max(XMax, x);
      YMin = std::min(YMin, y), YMax = std::max(YMax, y);
    }
  }
  void Union(const WKSEnvelope& other) {
    if (other.IsEmpty()) return;
    Union(other.XMin, other.YMin);
    Union(other.XMax, other.YMax);
  }
  // Touching is meeting.
  bool Disjoint(const WKSEnvelope& other) const {
    return IsEmpty() || other.IsEmpty() || other.XMin > XMax || other.XMax < XMin || other.YMin > YMax ||
           other.YMax < YMin;
  }
  // Envelopes that share just an edge give one without width or height, not an empty one: 0 to 2
  // and 2 to 5 meet in 2 to 2.
  void Intersect(const WKSEnvelope& other) {
    *this = Disjoint(other) ? WKSEnvelope()
                            : WKSEnvelope{std::max(XMin, other.XMin), std::max(YMin, other.YMin),
                                          std::min(XMax, other.XMax), std::min(YMax, other.YMax)};
  }
  // Shared edges count as inside. An empty envelope neither contains another nor is contained.
  bool Contains(const WKSEnvelope& other) const {
    return !IsEmpty() && !other.IsEmpty() && other.XMin >= XMin && other.XMax <= XMax && other.YMin >= YMin &&
           other.YMax <= YMax;
  }
  // By a distance on every side, or to a multiple of the size around the centre. An envelope that
  // shrinks beyond nothing is empty.
  void Expand(double dx, double dy, bool asRatio) {
    if (IsEmpty()) return;
    // A width of 10 and a ratio of 1.5 give 2.5 for each side, so 15 in all.
    if (asRatio) dx = Width() * (dx - 1) / 2, dy = Height() * (dy - 1) / 2;
    XMin -= dx, XMax += dx, YMin -= dy, YMax += dy;
    // A width of 10 with both sides moved in by 5 is still a line; by 6 they cross, 6 against 4,
    // and it becomes empty.
    if (XMin > XMax || YMin > YMax) *this = WKSEnvelope();
  }
  // Not-a-number plus a distance stays so, which keeps an empty envelope empty.
  void Move(double dx, double dy) { XMin += dx, XMax += dx, YMin += dy, YMax += dy; }
  double Distance(const WKSEnvelope& other) const {
    // The gap along x, or 0 where the two overlap there. Gaps of 3 and 4 make a distance of 5.
    const double dx = std::max({0.0, other.XMin - XMax, XMin - other.XMax});
    const double dy = std::max({0.0, other.YMin - YMax, YMin - other.YMax});
    return std::hypot(dx, dy);
  }
};

struct WKSEnvelopeZ {
  double XMin = kNoValue;
  double YMin = kNoValue;
  double ZMin = kNoValue;
  double XMax = kNoValue;
  double YMax = kNoValue;
  double ZMax = kNoValue;
};

}  // namespace qiro
