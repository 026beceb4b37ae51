// Coordinate reference records: where the coordinates of an overlay begin, and how many steps make one unit.
//
//   _QeshCoordRefRecord* record = nullptr;
//   QeshCoordRefCreate(&record);
//   QeshCoordRefSetXYByEnvelope(record, box);
//   …
//   QeshCoordRefFree(record);
#pragma once

#include "platform/com/unknown.h"

namespace qiro {

struct ISpatialReference;
struct _QeshCoordRefRecord;

void QeshCoordRefCreate(_QeshCoordRefRecord** record);  // the caller frees it
void QeshCoordRefFree(_QeshCoordRefRecord* record);
void QeshCoordRefDuplicate(const _QeshCoordRefRecord* source, _QeshCoordRefRecord* target);

// Boxes are xMin, yMin, xMax, yMax.
void QeshCoordRefSetXYByEnvelope(_QeshCoordRefRecord* record, const double box[4]);
void QeshCoordRefSetXY(_QeshCoordRefRecord* record, double originX, double originY, double units);
void QeshCoordRefSetMByRange(_QeshCoordRefRecord* record, double low, double high);
void QeshCoordRefSetZByRange(_QeshCoordRefRecord* record, double low, double high);

void QeshCoordRefGetXYEnvelope(const _QeshCoordRefRecord* record, double box[4]);
void QeshCoordRefGetXY(const _QeshCoordRefRecord* record, double* originX, double* originY, double* units);
void QeshCoordRefGetM(const _QeshCoordRefRecord* record, double* origin, double* units);
void QeshCoordRefGetZ(const _QeshCoordRefRecord* record, double* origin, double* units);

// The record of a spatial reference; null for one without a range of coordinates. The caller frees it.
_QeshCoordRefRecord* coordRefOf(ISpatialReference* reference);

}  // namespace qiro
