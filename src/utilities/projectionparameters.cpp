/*
 * Works out projection parameters that suit a place: those of a UTM zone, or a centre and standard
 * parallels fitted to a geometry. BuildUTMZone turns a zone designator into a projected system
 * over a given geographic one. QueryIdealProjectionParams finds the centre of a geometry in
 * longitude and latitude and either sets the parallels a fraction of its height away or reads them
 * from its own system. CheckProjectionParams tells which of these parameters a projection has.
 * Helpers throw on failure, so they are called inside answer() where an HRESULT is due.
 */
#include "qiro/utilities/projectionparameters.h"

#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geometry/spatialreferenceenvironment.h"

namespace qiro {
namespace {

constexpr std::int32_t kMetre = 9001;
constexpr std::int32_t kTransverseMercator = 43006;

// Zones that others have made narrower or wider.
struct OddZone {
  const wchar_t* designator;
  double centralMeridian;
};
// The usual rule would give 3 for 31V, whose zone only reaches from 0 to 3 degrees east. 33X and
// 35X grew on both sides and so keep the meridians of the rule, 15 and 27.
constexpr OddZone kOddZones[] = {{L"31V", 1.5},  {L"32V", 7.5},  {L"31X", 4.5},
                                 {L"33X", 15.0}, {L"35X", 27.0}, {L"37X", 37.5}};

// Projections whose one standard parallel lies below the centre, whatever the fraction's sign.
constexpr std::int32_t kParallelBelow[] = {43002, 43004, 43018, 43019, 43034, 43042};

ComPtr<IArray> parametersOfZone(const String& designator) {
  // The band letter is expected at index 2, so the zone number must fill two places, as in "05N".
  // Without a letter the zone counts as southern.
  const bool north = designator.GetLength() > 2 && designator.GetAt(2) >= L'N';
  // South of the equator northings would be negative, so 10000000 metres are added there.
  const std::pair<const wchar_t*, double> values[] = {
      {L"False_Easting", 500000},
      {L"False_Northing", north ? 0 : 1.0e7},
      {L"Central_Meridian", UTMCalculator::GetCentralMeridian(designator)},
      {L"Scale_Factor", 0.9996},
      {L"Latitude_Of_Origin", 0}};
  const auto parameters = create<IArray>(CLSID_Array);
  for (const auto& [name, value] : values) {
    const auto parameter = create<IProjectionParameter>(CLSID_ProjectionParameter);
    check(parameter->put_Name(name));
    check(parameter->put_Value(value));
    check(parameters->Add(parameter.get()));
  }
  return parameters;
}

// The geographic system of a geometry: its own, or the one below its projected system.
ComPtr<ISpatialReference> geographicOf(ISpatialReference* reference) {
  if (const auto projected = query<IProjectedCoordinateSystem>(reference)) {
    ComPtr<IGeographicCoordinateSystem> geographic;
    check(projected->get_GeographicCoordinateSystem(geographic.out()));
    return query<ISpatialReference>(geographic);
  }
  if (!query<IGeographicCoordinateSystem>(reference))
    throw Failure{E_INVALIDARG, L"The geometry has no coordinate system to take parameters from."};
  return ComPtr<ISpatialReference>(reference);
}

WKSPoint centreOf(IGeometry* geometry, ISpatialReference* geographic) {
  ComPtr<IPoint> centre;
  double area = 0;
  // A centroid needs an area; lines, points and surfaces without area take the middle of their
  // envelope instead.
  if (const auto surface = query<IArea>(geometry);
      surface && SUCCEEDED(surface->get_Area(&area)) && area != 0) {
    check(surface->get_Centroid(centre.out()));
  } else {
    ComPtr<IEnvelope> envelope;
    ComPtr<ISpatialReference> reference;
    check(geometry->get_Envelope(envelope.out()));
    check(geometry->get_SpatialReference(reference.out()));
    const WKSEnvelope box = envelopeOf(envelope.get());
    if (box.IsEmpty()) throw Failure{E_INVALIDARG, L"An empty geometry lies nowhere."};
    centre = makePoint((box.XMin + box.XMax) / 2, (box.YMin + box.YMax) / 2, reference.get());
  }
  // The centre is found in the geometry's own coordinates, and only this point is projected.
  check(query<IGeometry>(centre)->Project(geographic));
  WKSPoint at;
  check(centre->QueryCoords(&at.X, &at.Y));
  return at;
}

double heightOf(IGeometry* geometry, ISpatialReference* geographic) {
  // Project changes the geometry it is called on, so it must work on a copy and not on the
  // caller's.
  const auto copy = cloneOf(geometry);
  if (!copy) throw Failure{E_FAIL, L"The geometry cannot be copied."};
  check(copy->Project(geographic));
  ComPtr<IEnvelope> envelope;
  check(copy->get_Envelope(envelope.out()));
  double low = 0, high = 0;
  check(envelope->get_YMin(&low));
  check(envelope->get_YMax(&high));
  return high - low;
}

bool liesAlwaysBelow(IProjectedCoordinateSystem* system) {
  ComPtr<IProjection> projection;
  std::int32_t code = 0;
  return system && SUCCEEDED(system->get_Projection(projection.out())) &&
         SUCCEEDED(projection->get_FactoryCode(&code)) &&
         std::find(std::begin(kParallelBelow), std::end(kParallelBelow), code) != std::end(kParallelBelow);
}

}  // namespace

double UTMCalculator::GetCentralMeridian(const String& designator) {
  for (const OddZone& zone : kOddZones) {
    if (designator == zone.designator) return zone.centralMeridian;
  }
  // Zones are six degrees wide and start at 180 west: zone 1 gives -177, zone 31 gives 3 and zone
  // 60 gives 177.
  return 6 * designator.Left(2).AsLong() - 183;
}

// The designator decides the parameters, while the label only goes into the name.
HRESULT UTMCalculator::BuildUTMZone(const String& designator, const String& label,
                                    IGeographicCoordinateSystem* geographic,
                                    IProjectedCoordinateSystem** result) {
  if (!result) return E_POINTER;
  *result = nullptr;
  if (!geographic) return E_POINTER;
  return answer([&] {
    BString geographicName;
    check(query<ISpatialReference>(geographic)->get_Name(geographicName.out()));
    const String name =
        String::formatted(L"%s%s%s%s", geographicName, L"_UTM_Zone_", label, L"_(Calculated)");
    String alias = name;
    alias.Replace(L'_', L' ');

    const auto factory = create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
    ComPtr<ILinearUnit> metre;
    ComPtr<IProjection> projection;
    check(factory->CreateUnit(kMetre, metre.out()));
    check(factory->CreateProjection(kTransverseMercator, projection.out()));

    const auto zone = create<IProjectedCoordinateSystemEdit>(CLSID_ProjectedCoordinateSystem);
    RETURN_IF_FAILED(zone->Define(name, alias, L"", L"", L"", geographic, metre.get(), projection.get(),
                                  parametersOfZone(designator).get()));
    return query<IProjectedCoordinateSystem>(zone).copyTo(result);
  });
}

// Each result pointer may be null, and which parallels are asked for changes the outcome. The
// centre is written before the parallels are tried, so it is there even when they fail.
HRESULT ParamCalculator::QueryIdealProjectionParams(IGeometry* geometry, double* centralMeridian,
                                                    double* standardParallel1, double* standardParallel2,
                                                    double* centralParallel, double fraction,
                                                    bool fromCoordinateSystem) {
  if (!geometry) return E_POINTER;
  return answer([&]() -> HRESULT {
    ComPtr<ISpatialReference> reference;
    check(geometry->get_SpatialReference(reference.out()));
    const auto geographic = geographicOf(reference.get());
    const auto projected = query<IProjectedCoordinateSystem>(reference);
    const WKSPoint centre = centreOf(geometry, geographic.get());
    if (centralMeridian) *centralMeridian = centre.X;
    if (centralParallel) *centralParallel = centre.Y;
    // Without parallels the height is not needed, which saves copying and projecting the geometry.
    if (!standardParallel1 && !standardParallel2) return S_OK;

    if (fromCoordinateSystem) {
      if (!projected) return reportError(E_INVALIDARG, L"The geometry's coordinate system is not projected.");
      if (standardParallel1) RETURN_IF_FAILED(projected->get_StandardParallel1(standardParallel1));
      return standardParallel2 ? projected->get_StandardParallel2(standardParallel2) : S_OK;
    }
    const double height = heightOf(geometry, geographic.get());
    if (standardParallel1) {
      // For a centre at 50 degrees, a height of 12 and a fraction of 0.25 the first parallel is
      // 47. A fraction of -0.25 puts it at 53, unless a second one is wanted too or the projection
      // is in kParallelBelow: then the sign is dropped and it stays at 47.
      const bool below = standardParallel2 || liesAlwaysBelow(projected.get());
      *standardParallel1 = centre.Y - (below ? std::abs(fraction) : fraction) * height;
      // Written so that NaN fails as well. The value has already been stored when the error is
      // returned.
      if (!(std::abs(*standardParallel1) < 90)) return kParallelBeyondPole;
    }
    if (standardParallel2) {
      *standardParallel2 = centre.Y + std::abs(fraction) * height;
      // Nothing is subtracted here, so only the northern pole can be passed.
      if (!(*standardParallel2 < 90)) return kParallelBeyondPole;
    }
    return S_OK;
  });
}

// Flags are only raised here and not lowered, so the caller sets them to false first; without a
// projection or its parameters they stay as they were.
void ParamCalculator::CheckProjectionParams(IProjection* projection, bool& hasCentralMeridian,
                                            bool& hasStandardParallel1, bool& hasStandardParallel2,
                                            bool& hasCentralParallel) {
  const std::pair<const wchar_t*, bool*> flags[] = {{L"Central_Meridian", &hasCentralMeridian},
                                                    {L"Standard_Parallel_1", &hasStandardParallel1},
                                                    {L"Standard_Parallel_2", &hasStandardParallel2},
                                                    {L"Central_Parallel", &hasCentralParallel}};
  ComPtr<IArray> parameters;
  if (!projection || FAILED(projection->get_Parameters(parameters.out()))) return;
  for (const auto& parameter : elementsOf<IProjectionParameter>(parameters)) {
    BString name;
    if (FAILED(parameter->get_Name(name.out()))) continue;
    for (const auto& [wanted, flag] : flags) {
      if (name.CompareNoCase(wanted) == 0) *flag = true;
    }
  }
}

}  // namespace qiro
