/*
 * Brings a partition's shape into another coordinate system so that partitions which share an edge
 * still share it there. partitionIn hands a shape to project when the two systems are the same or
 * one of them is unknown. Any other shape is mended at 180 degrees, snapped together with the
 * corners of the partitions around it, and only then converted. Those corners come from a search
 * that reads each neighbour through shapeIn.
 */
#include "src/toolbase/partition/partitionshape.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geometry/operations.h"
#include "platform/geometry/shownarea.h"
#include "platform/geometry/snapping.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/text/bstring.h"
#include "platform/text/errortext.h"

namespace qiro {
namespace {

double toleranceOf(ISpatialReference* reference) {
  const auto known = query<ISpatialReferenceTolerance>(reference);
  double tolerance = 0;
  return known && known->get_XYTolerance(&tolerance) == S_OK ? tolerance : 0;
}

// The corners of all partitions around one, its own among them.
Shape cornersAround(const WKSEnvelope& box, ISpatialReference* reference, IFeatureClass* partitions) {
  const auto filter = create<ISpatialFilter>(CLSID_SpatialFilter);
  BString shapeField;
  check(partitions->get_ShapeFieldName(shapeField.out()));
  check(filter->put_SubFields(shapeField));
  check(filter->putref_Geometry(query<IGeometry>(makeEnvelope(box, reference)).get()));
  check(filter->put_GeometryField(shapeField));
  check(filter->put_SpatialRel(qiroSpatialRelEnvelopeIntersects));
  ComPtr<IFeatureCursor> cursor;
  ComPtr<IFeature> neighbour;
  // The cursor may reuse one feature object for all rows, so each shape is a copy whose points are
  // appended before the next row is read.
  check(partitions->Search(filter.get(), VARIANT_TRUE, cursor.out()));
  Shape corners(qiroGeometryMultipoint);
  HRESULT result = S_OK;
  while ((result = cursor->NextFeature(neighbour.out())) == S_OK) {
    const auto geometry = shapeIn(*neighbour);
    if (const Shape* const shape = shapeOf(geometry.get())) corners.append(*shape, 0, shape->size());
  }
  check(result);
  return corners;
}

}  // namespace

ComPtr<IGeometry> shapeIn(IFeature& partition) {
  ComPtr<IGeometry> shape;
  const HRESULT read = partition.get_ShapeCopy(shape.out());
  // Only E_FAIL counts as a shape that cannot be read; any other failure throws.
  if (read == E_FAIL) return takeErrorText(), nullptr;
  check(read);
  return shape;
}

ComPtr<IGeometry> partitionIn(ISpatialReference* reference, IGeometry* partition, IFeatureClass* partitions) {
  ComPtr<ISpatialReference> own;
  check(partition->get_SpatialReference(own.out()));
  const auto from = coordinateSystemOf(own.get()), to = coordinateSystemOf(reference);
  const Shape* const shape = shapeOf(partition);
  if (!shape || !from || !to || from->sameAs(*to)) {
    check(project(partition, reference, kAsCompared));
    return partition;
  }
  const double tolerance = toleranceOf(own.get());
  Shape fitting = mendedAt180(*shape, *from).value_or(*shape);
  WKSEnvelope box = fitting.extent();
  // Neighbours that touch the shape only within the tolerance must be found as well.
  box.Expand(tolerance, tolerance, false);
  Shape corners = cornersAround(box, own.get(), partitions);
  // This has to precede the conversion: a long edge and the two short ones opposite then carry the
  // same vertices into the other system.
  snapTogether(fitting, corners, tolerance);
  return makeGeometry(shownArea(simplified(fitting), *from, *to), reference);
}

}  // namespace qiro
