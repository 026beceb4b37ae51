#include "qiro/copying/spatialreferences.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/geometry/units.h"
#include "platform/gp/messages.h"
#include "platform/os/utf8.h"
#include "platform/raster/onmap.h"
#include "platform/text/told.h"
#include "platform/text/variantvalue.h"

namespace qiro {
namespace {

HRESULT projectWith(IGeometry* geometry, ISpatialReference* from, ISpatialReference* to,
                    IGeoTransformation& transformation) {
  ComPtr<ISpatialReference> first, second;
  transformation.GetSpatialReferences(first.out(), second.out());
  const bool reverse = !CompareSRDatum(from, first.get()) && CompareSRDatum(from, second.get());
  const auto projected = query<IProjectWithTransformation>(geometry);
  return projected ? projected->ProjectWith(to, reverse, &transformation, VARIANT_FALSE, 0, 0) : E_FAIL;
}

// Also when a damaged one keeps it from being found out.
bool mayHaveFeatureIn(IUnknown* dataset, IEnvelope* area) {
  const auto features = query<IFeatureClass>(dataset);
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  BString shapeField;
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> feature;
  if (!features || !filter) return false;
  const KeptError quiet;
  check(features->get_ShapeFieldName(shapeField.out()));
  check(filter->put_SubFields(shapeField));
  check(filter->putref_Geometry(query<IGeometry>(area).get()));
  check(filter->put_SpatialRel(qiroSpatialRelIntersects));
  check(features->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  return cursor->NextFeature(feature.out()) != S_FALSE;
}

struct Unit {
  double factor = 1;
  qiroUnits unit = qiroMeters;
};

Unit unitOf(ISpatialReference* reference) {
  double longitude = 0, latitude = 0;
  if (const auto horizon = query<IGeographicHorizon>(reference)) {
    const bool known = SUCCEEDED(horizon->GetHorizon(&longitude, &latitude)) && longitude != 0;
    return {known ? 180 / longitude : 1, qiroDecimalDegrees};
  }
  ComPtr<ILinearUnit> linear;
  Unit unit;
  const auto projected = query<IProjectedCoordinateSystem>(reference);
  if (projected && SUCCEEDED(projected->get_CoordinateUnit(linear.out())) && linear)
    linear->get_MetersPerUnit(&unit.factor);
  return unit;
}

// Changes the reference.
double usualToleranceOf(ISpatialReference* reference) {
  if (const auto owner = query<ISpatialReferenceTolerance>(reference)) owner->SetDefaultXYTolerance();
  return told(reference, &ISpatialReferenceTolerance::get_XYTolerance);
}

double smallestToleranceOf(ISpatialReference* reference) {
  VARIANT_BOOL high = VARIANT_FALSE;
  if (const auto precision = query<ISpatialReferencePrecision>(reference))
    precision->get_IsHighPrecision(&high);
  if (high) return told(reference, &ISpatialReferenceTolerance::get_XYTolerance);
  double tolerance = 0;
  const auto calculator = create<IToleranceCalculator>(CLSID_ToleranceCalculator);
  if (calculator) calculator->GetMinimumTolerance(reference, &tolerance);
  return tolerance;
}

bool isKnown(const ComPtr<ISpatialReference>& reference) {
  return coordinateSystemOf(reference.get()) != nullptr;
}

}  // namespace

int CompareSRDatum(ISpatialReference* first, ISpatialReference* second) {
  const auto a = query<ISpatialReferenceDatum>(first), b = query<ISpatialReferenceDatum>(second);
  if (isSameObject(a, b)) return 1;
  if (!a || !b) return 0;
  VARIANT_BOOL same = VARIANT_FALSE;
  a->SameDatum(second, &same);
  return same ? 1 : 0;
}

HRESULT ProjectFeature(IGeometry* geometry, ISpatialReference* target) {
  if (!geometry) return E_FAIL;
  ComPtr<ISpatialReference> own;
  geometry->get_SpatialReference(own.out());
  VARIANT_BOOL equal = VARIANT_FALSE;
  const auto comparable = query<IClone>(own), wanted = query<IClone>(target);
  if (comparable && wanted && SUCCEEDED(comparable->IsEqual(wanted.get(), &equal)) && equal) return S_OK;

  const auto defaults = create<ITransformationDefaults>(CLSID_SpatialReferenceEnvironment);
  ComPtr<IGeoTransformation> transformation;
  const HRESULT found =
      defaults ? defaults->GetDefaultTransformation(own.get(), target, transformation.out()) : E_FAIL;
  if (found == S_OK && transformation)
    RETURN_IF_FAILED(projectWith(geometry, own.get(), target, *transformation));
  else if (found == S_FALSE)
    RETURN_IF_FAILED(geometry->Project(target));
  else
    return E_FAIL;
  VARIANT_BOOL empty = VARIANT_FALSE;
  geometry->IsEmpty(&empty);
  return empty ? E_FAIL : S_OK;
}

double ConversionFactor(ISpatialReference* first, ISpatialReference* second) {
  const Unit from = unitOf(first), to = unitOf(second);
  return ConvertUnits(to.factor / from.factor, from.unit, to.unit);
}

double GetMinClusterTolerance(ISpatialReference* reference) {
  if (!reference) return usualToleranceOf(unknownSpatialReference().get());
  const double tolerance = smallestToleranceOf(reference);
  if (!std::isnan(tolerance) && tolerance != 0) return tolerance;
  return usualToleranceOf(cloneOf(ComPtr<ISpatialReference>(reference)).get());
}

ISpatialReference* FirstKnownSystem(const std::vector<ComPtr<ISpatialReference>>& inputs) {
  const auto known = std::ranges::find_if(inputs, isKnown);
  return known == inputs.end() ? nullptr : known->get();
}

ComPtr<ISpatialReference> ReferenceAsItLies(IUnknown* dataset) {
  const auto own = told(dataset, &IGeoDataset::get_SpatialReference);
  if (!query<IGeographicCoordinateSystem>(own)) return own;
  return asItLies(own.get(), envelopeOf(told(dataset, &IGeoDataset::get_Extent).get()));
}

WKSEnvelope ExtentAsItLies(IUnknown* dataset) {
  WKSEnvelope extent = envelopeOf(told(dataset, &IGeoDataset::get_Extent).get());
  const auto reference = told(dataset, &IGeoDataset::get_SpatialReference);
  const auto system = coordinateSystemOf(asItLies(reference.get(), extent).get());
  if (!system || extent.IsEmpty() || system->kind() != CoordinateSystem::Kind::geographic) return extent;
  const double turn = 2 * std::numbers::pi / system->unit(), west = system->west();
  if (!(extent.Width() < 2 * turn)) extent.XMin = west, extent.XMax = west + turn;
  if (!(extent.Height() < turn)) extent.YMin = -turn / 4, extent.YMax = turn / 4;
  const WKSEnvelope whole = boxWhenMended(extent, *system);
  const double beyond = turn * 1e-9;
  for (const WKSEnvelope& side : {WKSEnvelope{whole.XMin, extent.YMin, extent.XMin - beyond, extent.YMax},
                                  WKSEnvelope{extent.XMax + beyond, extent.YMin, whole.XMax, extent.YMax}}) {
    if (side.XMin < side.XMax && mayHaveFeatureIn(dataset, makeEnvelope(side, reference.get()).get()))
      return whole;
  }
  return extent;
}

ComPtr<IEnvelope> ExtentOnGround(IUnknown* dataset) {
  const auto extent = told(dataset, &IGeoDataset::get_Extent);
  const auto reference = told(dataset, &IGeoDataset::get_SpatialReference);
  const auto system = coordinateSystemOf(reference.get());
  const WKSEnvelope box = envelopeOf(extent.get());
  auto features = query<IFeatureClass>(dataset);
  if (!features) features = told(dataset, &IFeatureLayer::get_FeatureClass);
  if (!features || !system || system->kind() != CoordinateSystem::Kind::geographic) return extent;
  const double turn = 2 * std::numbers::pi / system->unit();
  if (!(box.Width() > turn / 2 && box.Width() <= turn)) return extent;
  const auto isEmptyBetween = [&](double from, double to) {
    return !mayHaveFeatureIn(features.get(),
                             makeEnvelope({from, box.YMin, to, box.YMax}, reference.get()).get());
  };
  double west = box.Width() / 8, east = west;
  if (!isEmptyBetween(box.XMin + west, box.XMax - east)) return extent;
  const double least = turn / 360;
  while (west > least && isEmptyBetween(box.XMin + west / 2, box.XMin + west)) west /= 2;
  while (east > least && isEmptyBetween(box.XMax - east, box.XMax - east / 2)) east /= 2;
  return makeEnvelope({box.XMax - east, box.YMin, box.XMin + west + turn, box.YMax}, reference.get());
}

ComPtr<IFeatureClass> TakenToLieIn(ISpatialReference* system, IFeatureClass* features) {
  const auto table = query<ITable>(features);
  ComPtr<ISpatialReference> lying = ReferenceAsItLies(features);
  const auto own = coordinateSystemOf(lying.get());
  if (!own) lying = system;
  const bool isAsItSays = own ? !own->isTurned() : !system;
  if (isAsItSays || !table || !isViewable(*table)) return ComPtr<IFeatureClass>(features);
  TableView view;
  view.allFields = view.isForOwner = true;
  view.reference = lying;
  return query<IFeatureClass>(viewOf(*table, view));
}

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
  const auto known = std::ranges::count_if(inputs, isKnown);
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
