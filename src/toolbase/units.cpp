// Distances and areas of parameters in the units of a dataset's coordinate system.
#include <cmath>
#include <limits>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr double kRadiansPerDegree = 0.017453292519943295;

// A value that is a bare number; 0 for anything else.
double plainNumber(IGPValue* value) {
  // Stays 0 when neither kind of number is there or the reading fails, so callers cannot tell that
  // from a real 0.
  double number = 0;
  std::int32_t whole = 0;
  if (const auto real = query<IGPDouble>(value)) {
    real->get_Value(&number);
  } else if (const auto integer = query<IGPLong>(value); integer && SUCCEEDED(integer->get_Value(&whole))) {
    number = whole;
  }
  return number;
}

// 0 means that the unit is not known. Callers divide by the result and have to test for that
// first.
double metresPerUnit(IProjectedCoordinateSystem& system) {
  ComPtr<ILinearUnit> unit;
  double metres = 0;
  if (SUCCEEDED(system.get_CoordinateUnit(unit.out())) && unit) unit->get_MetersPerUnit(&metres);
  return metres;
}

// As with metres, 0 stands for an unknown unit and must not be used as a divisor.
double radiansPerUnit(IGeographicCoordinateSystem& system) {
  ComPtr<IAngularUnit> unit;
  double radians = 0;
  if (SUCCEEDED(system.get_CoordinateUnit(unit.out())) && unit) unit->get_RadiansPerUnit(&radians);
  return radians;
}

// The mean of the spheroid's axes; not a number when one is missing.
double meanRadius(IGeographicCoordinateSystem& system) {
  ComPtr<IDatum> datum;
  ComPtr<ISpheroid> spheroid;
  // Both axes start as not a number, and a sum with one of these is again not a number, so one
  // missing axis is enough to spoil the mean. Axes of 6378137 and 6356752 metres give 6367444.5.
  double major = std::nan(""), minor = std::nan("");
  if (SUCCEEDED(system.get_Datum(datum.out())) && datum) datum->get_Spheroid(spheroid.out());
  if (spheroid) spheroid->get_SemiMajorAxis(&major), spheroid->get_SemiMinorAxis(&minor);
  return (major + minor) * 0.5;
}

// The area of a known or unknown unit in squares of a geographic system's own unit.
double areaInGeographic(double number, const double* squareMetres, IGeographicCoordinateSystem& system) {
  const double radians = radiansPerUnit(system);
  if (radians == 0) return number;
  // A number of unknown unit is read as square degrees. In a system of degrees the factor is 1; in
  // one of gons, 0.015708 radians each, it is 1.1111 squared, so 1 becomes about 1.2346.
  if (!squareMetres) return std::pow(kRadiansPerDegree / radians, 2) * number;
  const double radius = meanRadius(system);
  if (std::isnan(radius)) return number;
  // An arc is radius times angle, so a degree at a radius of 6367444.5 metres is about 111133
  // metres long. The factor goes in once for each direction: 1000000 square metres become about
  // 0.000081 square degrees. The same length is used for both directions, at whatever latitude.
  const double unitsPerMetre = 1.0 / radius / radians;
  return unitsPerMetre * *squareMetres * unitsPerMetre;
}

}  // namespace

// The largest double stands for "no distance", since 0 and negative numbers may be real values.
// Bare numbers are taken as metres already.
double GPFunctionBase::GetMetersFromLinearDistance(IGPValue* value) {
  constexpr double kNone = std::numeric_limits<double>::max();
  if (const auto distance = query<IGPLinearUnit>(value)) {
    double metres = kNone;
    qiroUnits units = qiroUnknownUnits;
    distance->get_Units(&units);
    return units != qiroUnknownUnits && SUCCEEDED(distance->ConvertTo(qiroMeters, &metres)) ? metres : kNone;
  }
  return query<IGPDouble>(value) || query<IGPLong>(value) ? plainNumber(value) : kNone;
}

// Turns a distance into the units of the reference. Whatever hinders the conversion, such as an
// unknown unit, a missing reference or a failed call, the plain number comes back unchanged,
// without a sign to the caller.
double GPFunctionBase::GetLinearDistanceFromSR(IGPValue* distance, ISpatialReference* reference) {
  const auto linear = query<IGPLinearUnit>(distance);
  if (!linear) return plainNumber(distance);
  double number = 0, converted = 0;
  qiroUnits unit = qiroUnknownUnits;
  linear->get_Value(&number);
  linear->get_Units(&unit);
  if (unit == qiroUnknownUnits) return number;
  if (const auto projected = query<IProjectedCoordinateSystem>(reference)) {
    const double metres = metresPerUnit(*projected);
    // Goes by way of metres: 1 kilometre in a system of feet of 0.3048 metres is 1000 / 0.3048,
    // about 3280.84.
    if (metres != 0 && SUCCEEDED(linear->ConvertTo(qiroMeters, &converted))) return converted / metres;
  } else if (const auto geographic = query<IGeographicCoordinateSystem>(reference)) {
    const double radians = radiansPerUnit(*geographic);
    if (radians != 0 && SUCCEEDED(linear->ConvertTo(qiroDecimalDegrees, &converted))) {
      // Degrees become radians and then the system's own unit; for a system in degrees the two
      // factors cancel out.
      return converted * kRadiansPerDegree / radians;
    }
  }
  return number;
}

double GPFunctionBase::GetLinearDistance(IGPValue* distance, IGeoDataset* dataset) {
  return GetLinearDistanceFromSR(distance, told(dataset, &IGeoDataset::get_SpatialReference).get());
}

// Areas follow the pattern of distances: what cannot be converted comes back as the plain number.
// In a geographic system the caller chooses between square metres and squares of the angular unit.
double GPFunctionBase::GetAreaAndConvert(IGPValue* area, ISpatialReference* reference,
                                         bool squareMetresInGeographic, bool* unitless) {
  const auto areal = query<IGPArealUnit>(area);
  // Leaves before unitless is written, so the caller has to give it a value beforehand.
  if (!areal) return plainNumber(area);
  double number = 0, squareMetres = 0;
  std::int32_t unit = qiroUnknownAreaUnits;
  areal->get_Value(&number);
  areal->get_Units(&unit);
  if (unitless) *unitless = unit == qiroUnknownAreaUnits;
  const bool known = unit != qiroUnknownAreaUnits;
  // The linear unit given here makes the areal value answer in square metres.
  const bool inMetres = known && SUCCEEDED(areal->ConvertTo(qiroMeters, &squareMetres));
  if (const auto projected = query<IProjectedCoordinateSystem>(reference)) {
    const double metres = metresPerUnit(*projected);
    // The length of the unit counts twice: 1 hectare in a system of feet is 10000 / (0.3048 *
    // 0.3048), about 107639 square feet.
    return inMetres && metres != 0 ? squareMetres / (metres * metres) : number;
  }
  if (const auto geographic = query<IGeographicCoordinateSystem>(reference)) {
    if (known && squareMetresInGeographic) return inMetres ? squareMetres : number;
    if (known && !inMetres) return number;
    // The null pointer is how areaInGeographic learns that the unit is unknown; a known one has
    // been converted by now.
    return areaInGeographic(number, known ? &squareMetres : nullptr, *geographic);
  }
  return number;
}

double GPFunctionBase::GetAreaAndConvert(IGPValue* area, IGeoDataset* dataset, bool squareMetresInGeographic,
                                         bool* unitless) {
  return GetAreaAndConvert(area, told(dataset, &IGeoDataset::get_SpatialReference).get(),
                           squareMetresInGeographic, unitless);
}

// Builds an equal-area system in metres on the given geographic one, centred where the caller
// says. The result stays null unless each step succeeds.
HRESULT GPFunctionBase::CreateEqualAreaPCS(IGeographicCoordinateSystem* geographic, double centralMeridian,
                                           double latitude, IProjectedCoordinateSystem** projected) {
  if (!projected) return E_POINTER;
  *projected = nullptr;
  const auto factory = create<ISpatialReferenceFactory>(CLSID_SpatialReferenceEnvironment);
  const auto parameters = create<IArray>(CLSID_Array);
  const auto system = create<IProjectedCoordinateSystemEdit>(CLSID_ProjectedCoordinateSystem);
  if (!factory || !parameters || !system) return E_FAIL;
  ComPtr<IProjection> equalArea;
  ComPtr<ILinearUnit> metre;
  RETURN_IF_FAILED(factory->CreateProjection(43033, equalArea.out()));
  RETURN_IF_FAILED(factory->CreateUnit(9001, metre.out()));
  // The first two parameters carry the arguments of the caller, the last two are fixed at 0.
  const std::pair<std::int32_t, double> given[] = {
      {100010, centralMeridian}, {100021, latitude}, {100001, 0.0}, {100002, 0.0}};
  for (const auto& [code, value] : given) {
    ComPtr<IProjectionParameter> parameter;
    RETURN_IF_FAILED(factory->CreateParameter(code, parameter.out()));
    RETURN_IF_FAILED(parameter->put_Value(value));
    RETURN_IF_FAILED(parameters->Add(parameter.get()));
  }
  RETURN_IF_FAILED(system->Define(L"EqualAreaPCS", nullptr, nullptr, nullptr, nullptr, geographic,
                                  metre.get(), equalArea.get(), parameters.get()));
  return system->QueryInterface(IProjectedCoordinateSystem::iid, reinterpret_cast<void**>(projected));
}

}  // namespace qiro
