// Coordinate systems and the way between them.
//
//   const auto world = CoordinateSystem::fromCode(4326);
//   const auto metric = CoordinateSystem::fromCode(3035);
//   transformed(shape, *world, *metric);       // in place; longitude first, always
//
// A system is made once and shared; a way between two systems is found once a thread.
#pragma once

#include <memory>
#include <string>

#include "platform/geometry/shape.h"

namespace qiro {

class CoordinateSystem {
 public:
  enum class Kind { geographic, projected, other };

  // Null for a code or a text that is not known. Codes are those of the EPSG register.
  static std::shared_ptr<const CoordinateSystem> fromCode(std::int32_t code);
  // Well-known text in any of its dialects, or what else names a system ("EPSG:4326").
  static std::shared_ptr<const CoordinateSystem> fromText(const std::string& text);

  const std::string& name() const { return name_; }
  const std::string& authority() const { return authority_; }  // "EPSG", or empty
  std::int32_t code() const { return code_; }                  // 0 when it has none
  Kind kind() const { return kind_; }
  double unit() const { return unit_; }  // metres, or radians for a geographic system
  const std::string& unitName() const { return unitName_; }
  double semiMajorAxis() const { return semiMajor_; }
  double semiMinorAxis() const { return semiMinor_; }
  const std::string& datumName() const { return datum_; }
  // Text in the older dialect that files beside shapefiles use, and in the current one.
  const std::string& wkt1() const { return wkt1_; }
  const std::string& wkt2() const { return wkt2_; }
  // The geographic system below a projected one; itself for a geographic one; null for others.
  std::shared_ptr<const CoordinateSystem> geographic() const;
  // The area that it is meant for, in degrees; empty when unknown.
  const WKSEnvelope& areaOfUse() const { return areaOfUse_; }

  bool sameAs(const CoordinateSystem& other) const;

 private:
  std::string name_, authority_, unitName_, datum_, wkt1_, wkt2_;
  std::int32_t code_ = 0;
  Kind kind_ = Kind::other;
  double unit_ = 1;
  double semiMajor_ = kNoValue;
  double semiMinor_ = kNoValue;
  WKSEnvelope areaOfUse_;
};

// Throws a GeometryError for coordinates that the target cannot show.
void transformed(Shape& shape, const CoordinateSystem& from, const CoordinateSystem& to);

// On the ellipsoid of a geographic system, whose coordinates the shapes have.
double geodesicDistance(WKSPoint a, WKSPoint b, const CoordinateSystem& system);  // metres
double geodesicLength(const Shape& line, const CoordinateSystem& system);         // metres
double geodesicArea(const Shape& polygon, const CoordinateSystem& system);        // square metres

}  // namespace qiro
