#include "qiro/copying/mapwarnings.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/messages.h"
#include "platform/os/utf8.h"
#include "platform/raster/onmap.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"
#include "qiro/copying/spatialreferences.h"

namespace qiro {
namespace {

void warn(const String& text, IGPMessages* messages) {
  if (messages)
    messages->AddWarning(text);
  else if (const auto service = create<IGPErrorService>(CLSID_GPErrorService))
    service->AddWithText(qiroGPMessageTypeWarning, 0, text, nullptr);
}

// How large the ground is on a map: 1.5 for lengths in Austria as Web Mercator shows them.
struct Scale {
  double length = 1, area = 1;
};
bool isFartherFromOne(double a, double b) { return std::fabs(std::log(a)) > std::fabs(std::log(b)); }

// By what steps to the east and towards the equator become there. Nothing where the map has no place, or its end.
std::optional<Scale> scaleAt(WKSPoint place, const CoordinateSystem& globe, const CoordinateSystem& map) {
  constexpr double kStep = 1e-4, kTorn = 1000;
  const double step = kStep / globe.unit();
  WKSPoint places[] = {place, {place.X + step, place.Y}, {place.X, place.Y - std::copysign(step, place.Y)}};
  const double toEast = geodesicDistance(places[0], places[1], globe) / map.unit(),
               toEquator = geodesicDistance(places[0], places[2], globe) / map.unit();
  transformPlaces(places, globe, map);
  const WKSPoint east = (1 / toEast) * (places[1] - places[0]),
                 equator = (1 / toEquator) * (places[2] - places[0]);
  // A circle becomes an ellipse, whose half axes have this product and this sum of their squares.
  const double area = std::fabs(east.X * equator.Y - east.Y * equator.X);
  const double squares = std::pow(east.Norm(), 2) + std::pow(equator.Norm(), 2);
  const double sum = std::sqrt(squares + 2 * area), difference = std::sqrt(std::max(squares - 2 * area, 0.0));
  const double longest = (sum + difference) / 2, shortest = (sum - difference) / 2;
  if (!(longest < kTorn && shortest > 1 / kTorn)) return std::nullopt;
  return Scale{isFartherFromOne(shortest, longest) ? shortest : longest, area};
}

// Where it is farthest from 1, among places all over an area. Tools measure wherever the map has places, also far from
// where it is used; what lies there alone may say nothing, as a damaged vertex does.
Scale scaleWithin(const WKSEnvelope& area, const CoordinateSystem& from, const CoordinateSystem& map) {
  Scale result;
  const auto globe = map.geographic();
  constexpr double kParts[] = {0.1, 0.5, 0.9};
  for (const WKSEnvelope& shown : {area, raster::OnMap(area, from, map).measured()}) {
    for (const double x : kParts) {
      for (const double y : kParts) {
        WKSPoint at{std::lerp(shown.XMin, shown.XMax, x), std::lerp(shown.YMin, shown.YMax, y)};
        transformPlaces({&at, 1}, from, *globe);
        const std::optional<Scale> scale = scaleAt(at, *globe, map);
        if (!scale) continue;
        if (isFartherFromOne(scale->length, result.length)) result.length = scale->length;
        if (isFartherFromOne(scale->area, result.area)) result.area = scale->area;
      }
    }
  }
  return result;
}

// Of a dataset, or an envelope. What the map cannot show at all is for others to tell.
Scale scaleOn(ISpatialReference* reference, IUnknown* place) {
  Scale result;
  const KeptError quiet;
  answer([&] {
    const auto map = coordinateSystemOf(reference);
    if (!map || map->kind() != CoordinateSystem::Kind::projected) return;
    auto area = query<IEnvelope>(place);
    if (!area) area = ExtentOnGround(place);
    const WKSEnvelope extent = envelopeOf(area.get());
    const auto own = coordinateSystemOf(told(area, &IGeometry::get_SpatialReference).get());
    if (!extent.IsEmpty()) result = scaleWithin(extent, own ? *own : *map, *map);
  });
  return result;
}

void warnOfScale(const wchar_t* what, double scale, ISpatialReference* reference, IGPMessages* messages) {
  constexpr double kMuch = 0.05;
  if (std::fabs(scale - 1) < kMuch) return;
  warn(String::formatted(
           L"%s are measured on the map of '%s', where they are %s %s times as large as on the ground. "
           L"Set outputCoordinateSystem to a system that is made for this region.",
           what, fromUtf8(coordinateSystemOf(reference)->name()), scale > 1 ? L"up to" : L"down to",
           Variant(std::round(scale * 100) / 100).text()),
       messages);
}

}  // namespace

void WarnOfUnknownSystems(const std::vector<ComPtr<ISpatialReference>>& inputs, IGPMessages* messages) {
  constexpr wchar_t text[] =
      L"Some of the inputs have no coordinate system: their coordinates are taken for those of the others.";
  const auto known = std::ranges::count_if(
      inputs, [](const auto& input) { return coordinateSystemOf(input.get()) != nullptr; });
  if (known == 0 || known == std::ssize(inputs)) return;
  warn(text, messages);
}

void WarnOfDistance(double distance, ISpatialReference* reference, IUnknown* place, IGPMessages* messages) {
  if (distance == 0) return;
  if (!query<IGeographicCoordinateSystem>(reference))
    return warnOfScale(L"Distances", scaleOn(reference, place).length, reference, messages);
  if (distance < 0) return;
  warn(
      String::formatted(
          L"The distance %s is in degrees. For another unit, set outputCoordinateSystem to a projected system.",
          Variant(distance).text()),
      messages);
}

void WarnOfMeasures(const wchar_t* measures, std::int32_t dimension, ISpatialReference* reference,
                    IUnknown* place, IGPMessages* messages) {
  if (dimension == 0) return;
  if (!query<IGeographicCoordinateSystem>(reference)) {
    const Scale scale = scaleOn(reference, place);
    return warnOfScale(measures, dimension == 2 ? scale.area : scale.length, reference, messages);
  }
  warn(String::formatted(
           L"%s are measured in degrees, which are shorter towards the poles. To measure on the ground, "
           L"set outputCoordinateSystem to a projected system.",
           measures),
       messages);
}

}  // namespace qiro
