/*
 * Keeps where the steps of X and Y, M and Z begin and how many of them make one unit, and converts
 * between that and ranges of coordinates. X and Y share their units, while M and Z have their own.
 * The functions work on a record that QeshCoordRefCreate or coordRefOf allocates and
 * QeshCoordRefFree deletes.
 */
#include "platform/topology/coordref.h"

#include <algorithm>

#include "platform/geometry/spatialreference.h"

namespace qiro {
namespace {

// Coordinates are whole steps from the origin, as many as a double tells apart.
constexpr double kSteps = 9007199254740992.0;

struct Axis {
  double origin = 0;
  double units = 1;
};

// A range without length would mean a division by zero; it gets 8388608 steps per unit instead,
// one divided by the epsilon of a float.
Axis axisOf(double low, double high) {
  const double length = high - low;
  return {low, length > 0 ? kSteps / length : 1 / std::numeric_limits<float>::epsilon()};
}

}  // namespace

struct _QeshCoordRefRecord {
  double originX = 0;
  double originY = 0;
  double units = 1;
  Axis m;
  Axis z;
};

void QeshCoordRefCreate(_QeshCoordRefRecord** record) { *record = new _QeshCoordRefRecord; }
void QeshCoordRefFree(_QeshCoordRefRecord* record) { delete record; }
void QeshCoordRefDuplicate(const _QeshCoordRefRecord* source, _QeshCoordRefRecord* target) {
  *target = *source;
}

void QeshCoordRefSetXYByEnvelope(_QeshCoordRefRecord* record, const double box[4]) {
  // The longer side decides, as both axes share the units: a box 100 wide and 50 high comes back
  // from QeshCoordRefGetXYEnvelope as 100 by 100.
  const double length = std::max(box[2] - box[0], box[3] - box[1]);
  QeshCoordRefSetXY(record, box[0], box[1], axisOf(0, length).units);
}
void QeshCoordRefSetXY(_QeshCoordRefRecord* record, double originX, double originY, double units) {
  record->originX = originX, record->originY = originY, record->units = units;
}
void QeshCoordRefSetMByRange(_QeshCoordRefRecord* record, double low, double high) {
  record->m = axisOf(low, high);
}
void QeshCoordRefSetZByRange(_QeshCoordRefRecord* record, double low, double high) {
  record->z = axisOf(low, high);
}

void QeshCoordRefGetXYEnvelope(const _QeshCoordRefRecord* record, double box[4]) {
  const double length = kSteps / record->units;
  box[0] = record->originX, box[1] = record->originY;
  box[2] = record->originX + length, box[3] = record->originY + length;
}
void QeshCoordRefGetXY(const _QeshCoordRefRecord* record, double* originX, double* originY, double* units) {
  *originX = record->originX, *originY = record->originY, *units = record->units;
}
void QeshCoordRefGetM(const _QeshCoordRefRecord* record, double* origin, double* units) {
  *origin = record->m.origin, *units = record->m.units;
}
void QeshCoordRefGetZ(const _QeshCoordRefRecord* record, double* origin, double* units) {
  *origin = record->z.origin, *units = record->z.units;
}

_QeshCoordRefRecord* coordRefOf(ISpatialReference* reference) {
  double x = 0, y = 0, units = 0, low = 0, high = 0;
  // Written as `!(units > 0)`, the test rejects NaN too. The record belongs to the caller; M or Z
  // keeps origin 0 and units 1 if its domain cannot be read.
  if (!reference || FAILED(reference->GetFalseOriginAndUnits(&x, &y, &units)) || !(units > 0)) return nullptr;
  auto* const record = new _QeshCoordRefRecord{x, y, units, {}, {}};
  if (SUCCEEDED(reference->GetMDomain(&low, &high))) record->m = axisOf(low, high);
  if (SUCCEEDED(reference->GetZDomain(&low, &high))) record->z = axisOf(low, high);
  return record;
}

}  // namespace qiro
