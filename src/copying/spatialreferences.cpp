/*
 * Compares and converts between spatial references, chooses tolerances, and finds out where data
 * in geographic coordinates lies. The extent functions start from the extent that a dataset
 * reports and look for features in the strips that are in doubt, so they may read data. They
 * reckon in the unit of the system: 2 pi divided by that unit is a full turn, 360 for degrees.
 * ProjectFeature changes the geometry it is given, while the tolerance functions work on a clone
 * where they would have to change a caller's reference.
 */
#include "qiro/copying/spatialreferences.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/slowcaller.h"
#include "platform/geodatabase/table.h"
#include "platform/geodatabase/tableview.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/geometry/units.h"
#include "platform/text/told.h"

namespace qiro {
namespace {

// A transformation leads from its first system to its second. It is run backwards only when the
// geometry's datum is that of the second and not of the first: one from A to B serves a geometry
// on B in reverse. If both or neither match, it runs forwards.
HRESULT projectWith(IGeometry* geometry, ISpatialReference* from, ISpatialReference* to,
                    IGeoTransformation& transformation) {
  ComPtr<ISpatialReference> first, second;
  transformation.GetSpatialReferences(first.out(), second.out());
  const bool reverse = !CompareSRDatum(from, first.get()) && CompareSRDatum(from, second.get());
  const auto projected = query<IProjectWithTransformation>(geometry);
  return projected ? projected->ProjectWith(to, reverse, &transformation, VARIANT_FALSE, 0, 0) : E_FAIL;
}

// Changes the filter, so that only the shape field is fetched. The cursor recycles its row: a
// feature from it is good only until the next one is asked for.
ComPtr<IFeatureCursor> shapesOf(IFeatureClass& features, IQueryFilter* filter) {
  BString shapeField;
  ComPtr<IFeatureCursor> cursor;
  check(features.get_ShapeFieldName(shapeField.out()));
  check(filter->put_SubFields(shapeField));
  check(features.Search(filter, VARIANT_TRUE, cursor.out()));
  return cursor;
}

// Also when a damaged one keeps it from being found out.
bool mayHaveFeatureIn(IUnknown* dataset, IEnvelope* area) {
  const ReadsOn readsOn;
  const auto features = query<IFeatureClass>(dataset);
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  ComPtr<IFeature> feature;
  // A dataset that is no feature class cannot be searched, and counts as having nothing there.
  if (!features || !filter) return false;
  const KeptError quiet;
  check(filter->putref_Geometry(query<IGeometry>(area).get()));
  check(filter->put_SpatialRel(qiroSpatialRelIntersects));
  // Only S_FALSE, the regular end of the rows, proves the area empty. A failure to read counts as
  // a feature.
  return shapesOf(*features, filter.get())->NextFeature(feature.out()) != S_FALSE;
}

// Whether one of the first features lies in an area. A search by place gathers all that it finds before it gives one.
bool beginsIn(IFeatureClass& features, const WKSEnvelope& area) {
  // A bounded look that can only confirm: false says nothing about the features after the first
  // hundred, and the caller has to search for those.
  constexpr int kLooks = 100;
  const ReadsOn readsOn;
  const auto filter = create<IQueryFilter>(CLSID_QueryFilter);
  if (!filter) return false;
  const KeptError quiet;
  const auto cursor = shapesOf(features, filter.get());
  ComPtr<IFeature> feature;
  for (int i = 0; i < kLooks && cursor->NextFeature(feature.out()) == S_OK; ++i) {
    ComPtr<IEnvelope> extent;
    if (feature->get_Extent(extent.out()) == S_OK && area.Contains(envelopeOf(extent.get()))) return true;
  }
  return false;
}

// What one unit of the coordinates is worth, in metres or in degrees. The defaults also serve a
// system whose unit cannot be had.
struct Unit {
  double factor = 1;
  qiroUnits unit = qiroMeters;
};

Unit unitOf(ISpatialReference* reference) {
  double longitude = 0, latitude = 0;
  if (const auto horizon = query<IGeographicHorizon>(reference)) {
    // A horizon of 180 gives a factor of 1, one of 200 gives 180 / 200 = 0.9 degrees to the unit.
    // Zero is kept out of the division.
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

// A reference of high precision answers with the tolerance it carries, any other has its minimum
// calculated. The result stays 0 without a calculator, which GetMinClusterTolerance takes for no
// answer.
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

// Gives 0 also when only one of them has a datum, or when the comparison fails.
int CompareSRDatum(ISpatialReference* first, ISpatialReference* second) {
  const auto a = query<ISpatialReferenceDatum>(first), b = query<ISpatialReferenceDatum>(second);
  if (isSameObject(a, b)) return 1;
  if (!a || !b) return 0;
  VARIANT_BOOL same = VARIANT_FALSE;
  a->SameDatum(second, &same);
  return same ? 1 : 0;
}

// Projects in place. Equal systems return at once, before a transformation is looked for and
// before the check for an empty result.
HRESULT ProjectFeature(IGeometry* geometry, ISpatialReference* target) {
  if (!geometry) return E_FAIL;
  ComPtr<ISpatialReference> own;
  geometry->get_SpatialReference(own.out());
  VARIANT_BOOL equal = VARIANT_FALSE;
  const auto comparable = query<IClone>(own), wanted = query<IClone>(target);
  if (comparable && wanted && SUCCEEDED(comparable->IsEqual(wanted.get(), &equal)) && equal) return S_OK;

  const auto defaults = create<ITransformationDefaults>(CLSID_SpatialReferenceEnvironment);
  ComPtr<IGeoTransformation> transformation;
  // S_OK with a transformation means that the datum has to be changed on the way, S_FALSE that
  // plain projecting will do. Everything else, S_OK without a transformation included, is a
  // failure, so that coordinates are not moved without the shift they need.
  const HRESULT found =
      defaults ? defaults->GetDefaultTransformation(own.get(), target, transformation.out()) : E_FAIL;
  if (found == S_OK && transformation)
    RETURN_IF_FAILED(projectWith(geometry, own.get(), target, *transformation));
  else if (found == S_FALSE)
    RETURN_IF_FAILED(geometry->Project(target));
  else
    return E_FAIL;
  // Projecting can succeed and yet leave nothing of the shape, which is a failure to the caller.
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
  // The default is set on a clone, because usualToleranceOf would otherwise change the caller's
  // reference.
  return usualToleranceOf(cloneOf(ComPtr<ISpatialReference>(reference)).get());
}

double ToleranceAmong(const std::vector<WKSEnvelope>& extents, double tolerance) {
  constexpr double kInDegrees = 1e-6;  // a decimetre: many write six decimals
  constexpr double kWidest = 3;
  constexpr double kSea = 4;  // so far from 0, 0 there is no land. Most plans begin there
  // An extent from 13.3, 52.4 to 13.5, 52.6 passes: it is 0.2 wide and reaches 52.6, between 4 and
  // 360. A plan from 0, 0 to 3, 2 does not, as it reaches only 3. Empty extents pass so that they
  // do not spoil the verdict on the others.
  const auto mayBeInDegrees = [](const WKSEnvelope& each) {
    const auto [least, most] = std::minmax({each.XMin, each.YMin, each.XMax, each.YMax});
    const double farthest = std::max(-least, most);
    return each.IsEmpty() ||
           (std::max(each.Width(), each.Height()) <= kWidest && farthest > kSea && farthest <= 360);
  };
  // A room is as narrow. But its plan is drawn to a tenth of a millimetre at most, and what is on a wall lies that far beside it.
  const auto isFinerThanPlans = [](const WKSEnvelope& each) {
    // A bound of 13.123456 becomes 131234.56, which is 0.44 away from a whole number and so finer
    // than four decimals. 13.1235 becomes 131235, and the 1e-6 absorbs its rounding error. Empty
    // extents give no evidence, so at least one real extent is needed.
    return !each.IsEmpty() &&
           std::ranges::any_of(std::array{each.XMin, each.YMin, each.XMax, each.YMax},
                               [](double at) { return std::fabs(std::remainder(at * 1e4, 1)) > 1e-6; });
  };
  // Only the default for an unknown system is replaced. Comparing exactly works for a tolerance
  // that came from the same function; one that differs from it is kept.
  const bool isUsual = tolerance == GetMinClusterTolerance(nullptr);
  const bool areDegrees =
      std::ranges::all_of(extents, mayBeInDegrees) && std::ranges::any_of(extents, isFinerThanPlans);
  return isUsual && areDegrees ? kInDegrees : tolerance;
}

// The pointer is borrowed from the vector and good only as long as that holds the reference. It is
// null when no system is known.
ISpatialReference* FirstKnownSystem(const std::vector<ComPtr<ISpatialReference>>& inputs) {
  const auto known = std::ranges::find_if(inputs, isKnown);
  return known == inputs.end() ? nullptr : known->get();
}

ComPtr<ISpatialReference> ReferenceAsItLies(IUnknown* dataset) {
  const auto own = told(dataset, &IGeoDataset::get_SpatialReference);
  // Only geographic systems depend on where the data lies, so the extent is not read for others.
  if (!query<IGeographicCoordinateSystem>(own)) return own;
  return asItLies(own.get(), envelopeOf(told(dataset, &IGeoDataset::get_Extent).get()));
}

WKSEnvelope ExtentAsItLies(IUnknown* dataset) {
  ComPtr<IEnvelope> own;
  if (const auto data = query<IGeoDataset>(dataset)) check(data->get_Extent(own.out()));
  WKSEnvelope extent = envelopeOf(own.get());
  const auto reference = told(dataset, &IGeoDataset::get_SpatialReference);
  const auto system = coordinateSystemOf(asItLies(reference.get(), extent).get());
  if (!system || extent.IsEmpty() || system->kind() != CoordinateSystem::Kind::geographic) return extent;
  const double turn = 2 * std::numbers::pi / system->unit(), west = system->west();
  // Widths of two turns or more, 720 degrees, say nothing about the place, and are cut down to the
  // one turn that begins at the system's west. Heights of a full turn or more become a quarter
  // turn to either side of the equator, -90 to 90.
  if (!(extent.Width() < 2 * turn)) extent.XMin = west, extent.XMax = west + turn;
  if (!(extent.Height() < turn)) extent.YMin = -turn / 4, extent.YMax = turn / 4;
  const WKSEnvelope whole = boxWhenMended(extent, *system);
  // The strips begin a little beside the extent, 3.6e-7 for degrees, so that features which merely
  // touch its edge are not found in them. One feature in either strip is enough for the whole box.
  const double beyond = turn * 1e-9;
  for (const WKSEnvelope& side : {WKSEnvelope{whole.XMin, extent.YMin, extent.XMin - beyond, extent.YMax},
                                  WKSEnvelope{extent.XMax + beyond, extent.YMin, whole.XMax, extent.YMax}}) {
    if (side.XMin < side.XMax && mayHaveFeatureIn(dataset, makeEnvelope(side, reference.get()).get()))
      return whole;
  }
  return extent;
}

// Data on both sides of the 180th meridian reports an extent around the globe. If its middle is
// empty, the box is laid across the meridian instead, and its XMax may then exceed 180. In all
// other cases the extent comes back as reported.
ComPtr<IEnvelope> ExtentOnGround(IUnknown* dataset) {
  const auto extent = told(dataset, &IGeoDataset::get_Extent);
  const auto reference = told(dataset, &IGeoDataset::get_SpatialReference);
  const auto system = coordinateSystemOf(reference.get());
  const WKSEnvelope box = envelopeOf(extent.get());
  auto features = query<IFeatureClass>(dataset);
  if (!features) features = told(dataset, &IFeatureLayer::get_FeatureClass);
  if (!features || !system || system->kind() != CoordinateSystem::Kind::geographic) return extent;
  const double turn = 2 * std::numbers::pi / system->unit();
  // Up to half a turn there is nothing to gain, and beyond a full one the box cannot be turned
  // sensibly.
  if (!(box.Width() > turn / 2 && box.Width() <= turn)) return extent;
  const auto isEmptyBetween = [&](double from, double to) {
    return !mayHaveFeatureIn(features.get(),
                             makeEnvelope({from, box.YMin, to, box.YMax}, reference.get()).get());
  };
  // With a box from -180 to 180 both strips begin 45 wide, and -135 to 135 has to be empty. The
  // quick look at the first features comes before the search, and often spares it.
  double west = box.Width() / 8, east = west;
  if (beginsIn(*features, {box.XMin + west, box.YMin, box.XMax - east, box.YMax}) ||
      !isEmptyBetween(box.XMin + west, box.XMax - east))
    return extent;
  // Each strip is halved as long as its inner half is empty and it is wider than a degree: 45,
  // 22.5, 11.25 and so on, down to 0.703125 at the narrowest. With 22.5 on both sides the result
  // runs from 157.5 to 202.5.
  const double least = turn / 360;
  while (west > least && isEmptyBetween(box.XMin + west / 2, box.XMin + west)) west /= 2;
  while (east > least && isEmptyBetween(box.XMax - east, box.XMax - east / 2)) east /= 2;
  return makeEnvelope({box.XMax - east, box.YMin, box.XMin + west + turn, box.YMax}, reference.get());
}

// The given system is used only for features that have none of their own. Features come back
// unchanged when their known system is not turned, when no system is known at all, or when the
// table cannot be viewed. Otherwise a view carries the other reference, and the class itself is
// not altered.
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

}  // namespace qiro
