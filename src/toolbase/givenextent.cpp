/*
 * Brings extents and areas into the coordinate system of the data they are held against.
 * placedExtent projects a copy of a box, and givenExtent and givenExtentFor feed it the area of
 * interest of the environments. extentOver goes further where a map closes on itself: it lays the
 * box over the data with areaOver, and if the result fills the whole map it tries inOnePiece and
 * shifts that by whole turns. commonExtent uses this to intersect two datasets in the system of
 * the first.
 */
#include "qiro/toolbase/givenextent.h"

#include <algorithm>
#include <cmath>

#include "platform/com/answer.h"
#include "platform/com/clone.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/coordinatesystem.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/shownarea.h"
#include "platform/geometry/spatialreferenceenvironment.h"
#include "platform/raster/cellgrid.h"
#include "platform/text/told.h"
#include "qiro/copying/spatialreferences.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {

// Works on a clone, so the caller's envelope keeps its numbers and its reference. Null in gives
// null out, which keeps "no extent" apart from an empty one.
ComPtr<IEnvelope> placedExtent(IEnvelope* extent, ISpatialReference* ofData, ISpatialReference* wanted) {
  if (!extent) return nullptr;
  const auto placed = cloneOf(ComPtr<IEnvelope>(extent));
  const auto geometry = query<IGeometry>(placed);
  ComPtr<ISpatialReference> own;
  geometry->get_SpatialReference(own.out());
  // A box without a coordinate system is read as lying in that of the data; this has to come
  // before Project, which needs a system to start from.
  if (!coordinateSystemOf(own.get())) geometry->putref_SpatialReference(ofData);
  if (!coordinateSystemOf(wanted)) return placed;
  const KeptError quiet;
  return SUCCEEDED(geometry->Project(wanted)) ? placed : makeEnvelope({}, wanted);
}

ComPtr<IEnvelope> givenExtent(IGPEnvironmentManager* environments, ISpatialReference* ofData,
                              ISpatialReference* wanted) {
  return placedExtent(GPFunctionBase::GetAOI(environments, nullptr).get(), ofData, wanted);
}

ComPtr<IEnvelope> givenExtentFor(IGPEnvironmentManager* environments, IUnknown* dataset) {
  return givenExtent(environments, told(dataset, &IGeoDataset::get_SpatialReference).get());
}

namespace {

double turnOf(ISpatialReference* reference) { return raster::turnOf(coordinateSystemOf(reference).get()); }

// In the numbers of another system, which go on where its map ends; empty where it has no place there.
WKSEnvelope inOnePiece(IEnvelope* extent, ISpatialReference* reference) {
  ComPtr<ISpatialReference> own = told(query<IGeometry>(extent), &IGeometry::get_SpatialReference);
  if (!coordinateSystemOf(own.get())) own = reference;
  const KeptError quiet;
  WKSEnvelope piece;
  // A failed projection only leaves the piece empty; extentOver tests for that.
  answer([&] {
    piece = raster::projected(envelopeOf(extent), coordinateSystemOf(own.get()).get(),
                              coordinateSystemOf(reference).get());
  });
  return piece;
}

}  // namespace

// The area goes back untouched unless one of the two systems, as found for these extents, is
// turned.
ComPtr<IGeometry> areaOver(IGeometry* area, ISpatialReference* reference, const WKSEnvelope& data) {
  ComPtr<IGeometry> same(area);
  const Shape* const shape = shapeOf(area);
  if (!coordinateSystemOf(reference) || !shape || shape->isEmpty()) return same;
  ComPtr<ISpatialReference> own = told(same, &IGeometry::get_SpatialReference);
  own = asItLies(coordinateSystemOf(own.get()) ? own.get() : reference, shape->extent());
  const auto lying = asItLies(reference, data);
  if (!coordinateSystemOf(lying.get())->isTurned() && !coordinateSystemOf(own.get())->isTurned()) return same;
  // An envelope becomes an outline first, since its sides need not stay parallel to the axes once
  // projected.
  const auto placed = makeGeometry(
      query<IEnvelope>(area) ? outlineOf(shape->extent(), *coordinateSystemOf(own.get())) : *shape,
      own.get());
  const KeptError quiet;
  return SUCCEEDED(project(placed.get(), lying.get(), kAsCompared))
             ? makeGeometry(*shapeOf(placed.get()), reference)
             : same;
}

// Around an area that bends it may end a little before.
bool isAsWideAsMap(const WKSEnvelope& extent, ISpatialReference* reference) {
  // With a turn of 360, a box wider than 359.64 counts as the whole map.
  return extent.Width() > 0.999 * turnOf(reference);
}

WKSEnvelope extentOver(IEnvelope* extent, ISpatialReference* reference, const WKSEnvelope& data) {
  const auto box = told(areaOver(query<IGeometry>(extent).get(), reference, data), &IGeometry::get_Envelope);
  const WKSEnvelope all = envelopeOf(placedExtent(box.get(), reference, reference).get());
  if (!isAsWideAsMap(all, reference)) return all;
  const double turn = turnOf(reference);
  WKSEnvelope piece = inOnePiece(extent, reference);
  if (piece.IsEmpty() || isAsWideAsMap(piece, reference)) return all;
  // By as few whole turns as bring it to the data.
  const WKSEnvelope& over = data.IsEmpty() ? all : data;
  // Example with a turn of 360: a piece from 170 to 190 and data from -180 to -100 give least 1
  // and most 1, so the piece moves by -360 to -190 to -170 and meets the data. If least exceeds
  // most, no whole turn makes them meet and the piece stays; clamp must not be called with such
  // bounds.
  const double least = std::floor((piece.XMin - over.XMax) / turn) + 1,
               most = std::ceil((piece.XMax - over.XMin) / turn) - 1;
  piece.Move(least > most ? 0 : -turn * std::clamp(0.0, least, most), 0);
  return piece;
}

// Falls back on the extent of the first dataset where the two do not overlap or a step fails, so a
// caller cannot tell these cases from a second dataset that covers the first.
ComPtr<IEnvelope> commonExtent(IUnknown* first, IUnknown* second) {
  auto extent = told(first, &IGeoDataset::get_Extent);
  const auto reference = told(first, &IGeoDataset::get_SpatialReference);
  const KeptError quiet;
  WKSEnvelope common;
  answer([&] {
    extent = ExtentOnGround(first);
    common = envelopeOf(extent.get());
    common.Intersect(extentOver(ExtentOnGround(second).get(), reference.get(), common));
  });
  return common.IsEmpty() ? extent : makeEnvelope(common, reference.get());
}

}  // namespace qiro
