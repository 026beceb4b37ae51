// Coordinate systems and the way between them.
//
//   const auto world = CoordinateSystem::fromCode(4326);
//   const auto metric = CoordinateSystem::fromCode(3035);
//   transformed(shape, *world, *metric);       // in place; longitude first, always
//
// A system is made once and shared; a way between two systems is found once a thread.
#pragma once

#include <cmath>
#include <limits>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/geometry/shape.h"

namespace qiro {

class CoordinateSystem {
 public:
  // Places of a geocentric system are points in space: x and y alone say nothing.
  enum class Kind { geographic, projected, geocentric, other };

  // Null for a code or a text that is not known. Codes are those of the EPSG register.
  static std::shared_ptr<const CoordinateSystem> fromCode(std::int32_t code);
  // Well-known text in any of its dialects, or what else names a system ("EPSG:4326").
  static std::shared_ptr<const CoordinateSystem> fromText(const std::string& text);
  // On the datum of a geographic system. `projection` is its definition, as "+proj=tmerc +lon_0=9",
  // with lengths in metres; null when they make no system.
  static std::shared_ptr<const CoordinateSystem> projectedOn(const CoordinateSystem& geographic,
                                                             const std::string& name,
                                                             const std::string& projection,
                                                             double metresPerUnit);

  const std::string& name() const { return name_; }
  // "EPSG", or empty. A system whose text has a datum shift of its own is none of the register's.
  const std::string& authority() const { return authority_; }
  std::int32_t code() const { return code_; }  // 0 when it has none
  Kind kind() const { return kind_; }
  double unit() const { return unit_; }  // metres, or radians for a geographic system
  const std::string& unitName() const { return unitName_; }
  std::int32_t unitCode() const { return unitCode_; }  // of the register; 0 when it has none
  // Metres, of the heights beside its coordinates; not a number when it says nothing about heights.
  double heightUnit() const { return heightUnit_; }
  // Whether heights mean the same in both; so they do where one of them says nothing about them.
  bool hasSameHeights(const CoordinateSystem& other) const;
  // This one with the heights of another beside it; null when it has its own, or the other has none.
  std::shared_ptr<const CoordinateSystem> withHeightsOf(const CoordinateSystem& other) const;
  // Of a projected system, with the register's codes of the method and its parameters. Angles are in
  // degrees, lengths in the system's unit.
  struct Parameter {
    std::int32_t code;
    double value;
  };
  std::int32_t method() const { return method_; }
  const std::vector<Parameter>& parameters() const { return parameters_; }
  double semiMajorAxis() const { return semiMajor_; }
  double semiMinorAxis() const { return semiMinor_; }
  const std::string& datumName() const { return datum_; }
  const std::string& wkt2() const { return wkt2_; }
  // The system with its heights, as it was given; empty when it has none.
  const std::string& withHeights() const { return withHeights_; }
  const std::string& whole() const { return withHeights_.empty() ? wkt2_ : withHeights_; }
  // What files keep, so that whoever reads them finds all of it: the heights too.
  struct Entry {
    std::string name, authority;
    std::int32_t code = 0;
    // In the older dialect, which files beside shapefiles use. It has two forms: systems for which the common one has
    // no words (those of the Equal Earth projection, say) are written in the other one.
    std::string text;
  };
  const Entry& entry() const { return entry_; }
  // The geographic system below a projected one; itself for a geographic one; null for others.
  std::shared_ptr<const CoordinateSystem> geographic() const;
  // The area that it is meant for, in degrees; empty when unknown.
  const WKSEnvelope& areaOfUse() const { return areaOfUse_; }

  // Where the map of a geographic system begins, in its unit: at -180 degrees, unless its data lie otherwise, as those
  // of climate and ocean grids do, which run from 0 to 360. For everybody who projects or compares this is another map.
  double west() const;
  std::shared_ptr<const CoordinateSystem> beginningAt(double west) const;
  bool isTurned() const { return !std::isnan(west_); }

  bool sameAs(const CoordinateSystem& other) const;  // whatever their heights are
  // Unlike those of all others that this process made.
  std::uint64_t number() const { return number_; }

 private:
  static std::shared_ptr<CoordinateSystem> described(void* object, double heightUnit);

  std::uint64_t number_ = 0;
  std::string name_, authority_, unitName_, datum_, wkt1_, wkt2_, withHeights_;
  std::string heights_;  // their own system; empty when it says nothing about heights
  std::int32_t code_ = 0;
  std::int32_t unitCode_ = 0;
  std::int32_t method_ = 0;
  std::vector<Parameter> parameters_;
  Kind kind_ = Kind::other;
  double unit_ = 1;
  double heightUnit_ = kNoValue;
  double semiMajor_ = kNoValue;
  double semiMinor_ = kNoValue;
  double west_ = kNoValue;  // where that is not the usual one
  WKSEnvelope areaOfUse_;
  Entry entry_;
};

// Places alone, one by one. Those that the target cannot show come out as no finite numbers.
void transformPlaces(std::span<WKSPoint> places, const CoordinateSystem& from, const CoordinateSystem& to);

// The deviation for who compares shapes of several maps, in metres.
inline constexpr double kAsCompared = 0.1;

// Takes a whole shape over, with all its rings: this is the function for every shape that is wanted in
// another system. Where the other map ends (180° of longitude, say), the shape is cut, and a polygon that its
// own map had cut is whole again: Fiji comes in two parts, Antarctica around the pole in one.
//
// Vertices stay those of the shape, so that neighbours still share their edges; only sides of 45 degrees and
// more, of a box around a pole say, get some between them. Who measures or compares
// gives a `deviation`, in metres: edges then follow the way they run on their own map, with vertices added,
// to within it.
//
// Heights go along where both systems name theirs: feet become metres. Where one does not, they stay.
//
// Throws a Failure for coordinates that the target cannot show; the shape is as it was then.
void transformed(Shape& shape, const CoordinateSystem& from, const CoordinateSystem& to,
                 double deviation = std::numeric_limits<double>::infinity());
// Many programs cut polygons at 180° and leave the numbers of the other side in their rings, which then go
// around the globe. This is such a polygon as it was meant; nothing for any other shape. `transformed` does
// so by itself: this is for who compares shapes in the system that they came in.
std::optional<Shape> mendedAt180(const Shape& shape, const CoordinateSystem& system);
// A box that holds the mended shape, from that of the shape.
WKSEnvelope boxWhenMended(WKSEnvelope box, const CoordinateSystem& system);
// The box around an area in another system. Places that the target cannot show are left out; throws when it
// shows none.
WKSEnvelope transformed(const WKSEnvelope& area, const CoordinateSystem& from, const CoordinateSystem& to);

// On the ellipsoid of a geographic system, whose coordinates the shapes have.
double geodesicDistance(WKSPoint a, WKSPoint b, const CoordinateSystem& system);  // metres
double geodesicArea(const Shape& polygon, const CoordinateSystem& system);        // square metres

}  // namespace qiro
