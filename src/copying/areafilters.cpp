/*
 * Narrows a query filter to the features that intersect an area. The area comes from the caller or
 * from the tool's environment settings, and is first put into the numbers of the data's own
 * spatial reference. The result is a new spatial filter that takes over what the given one asked
 * for; without an area the given filter itself is returned.
 */
#include "qiro/copying/areafilters.h"

#include "platform/com/answer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/text/told.h"
#include "qiro/copying/spatialreferences.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

constexpr std::int32_t kRowsNotFound = 225;

// An empty clause is not set, so the new filter keeps its own default.
void copyOrder(IQueryFilter& from, IQueryFilter& to) {
  BString order;
  if (SUCCEEDED(from.get_PostfixClause(order.out())) && !order.IsEmpty()) to.put_PostfixClause(order);
}

// A filter for exactly the rows that another one finds, in its order.
HRESULT filterOfIds(IFeatureClass* featureClass, IQueryFilter* filter, ComPtr<ISpatialFilter>& result) {
  // The rows are looked up now and held by their ids, so later changes to the table do not alter
  // the choice. Only the order has to be copied besides, as an id set has none.
  ComPtr<ISelectionSet> found;
  const HRESULT selected =
      featureClass->Select(filter, qiroSelectionTypeIDSet, qiroSelectionOptionNormal, nullptr, found.out());
  if (FAILED(selected)) {
    const auto service = create<IGPErrorService>(CLSID_GPUtilities);
    if (service) service->ReportByCode(qiroGPMessageTypeError, kRowsNotFound);
    return selected;
  }
  result = create<ISpatialFilter>(CLSID_SpatialFilter);
  if (!result) return E_FAIL;
  copyOrder(*filter, *result);
  return answer([&] { return query<IFilterFIDSet>(result)->putref_FIDSet(idSetOf(found.get()).get()); });
}

bool carriesIds(IQueryFilter* filter) {
  ComPtr<IFIDSet> set;
  const auto carrier = query<IFilterFIDSet>(filter);
  return carrier && SUCCEEDED(carrier->get_FIDSet(set.out())) && set;
}

}  // namespace

// The extent is asked for only with geographic coordinates; for other data areaOver gets none.
ComPtr<IGeometry> InNumbersOf(IFeatureClass* featureClass, IGeometry* area) {
  const auto reference = told(featureClass, &IGeoDataset::get_SpatialReference);
  ComPtr<IEnvelope> data;  // finding it out costs a question to the table
  if (query<IGeographicCoordinateSystem>(reference)) data = told(featureClass, &IGeoDataset::get_Extent);
  return areaOver(area, reference.get(), envelopeOf(data.get()));
}

HRESULT UpdateQueryFilterByAOIEx(IFeatureClass* featureClass, IQueryFilter* filter, IGeometry* areaOfInterest,
                                 IQueryFilter** result) {
  if (!featureClass || !result) return E_POINTER;
  VARIANT_BOOL empty = VARIANT_TRUE;
  // If the question fails, the area counts as empty. With neither area nor filter the answer is
  // S_OK and *result is not written, so callers set it beforehand.
  if (areaOfInterest) areaOfInterest->IsEmpty(&empty);
  if (empty) return filter ? ComPtr<IQueryFilter>(filter).copyTo(result) : S_OK;

  BString shapeField;
  ComPtr<ISpatialFilter> made;
  RETURN_IF_FAILED(featureClass->get_ShapeFieldName(shapeField.out()));
  // A filter that already has a shape or ids cannot simply take the new area, which would replace
  // its own shape. It is turned into the ids it finds, and the area is added to those.
  if (!filter)
    made = create<ISpatialFilter>(CLSID_SpatialFilter);
  else if (query<ISpatialFilter>(filter) || carriesIds(filter))
    RETURN_IF_FAILED(filterOfIds(featureClass, filter, made));
  else
    CopyQFtoSF(filter, made.out());
  // CopyQFtoSF returns no code; a null filter is how its failure shows.
  if (!made) return E_FAIL;
  ComPtr<ISpatialReference> output;
  if (filter && SUCCEEDED(filter->get_OutputSpatialReference(shapeField, output.out())))
    made->putref_OutputSpatialReference(shapeField, output.get());
  made->put_GeometryField(shapeField);
  made->putref_Geometry(InNumbersOf(featureClass, areaOfInterest).get());
  made->put_SpatialRel(qiroSpatialRelIntersects);
  return made.copyTo(result);
}

HRESULT UpdateQueryFilterByAOI(IFeatureClass* featureClass, IQueryFilter* filter,
                               IGPEnvironmentManager* environments, IQueryFilter** result) {
  // Settings that give no geometry lead to a null area, and so to the unchanged filter.
  const auto area = givenExtentFor(environments, query<IUnknown>(featureClass).get());
  return UpdateQueryFilterByAOIEx(featureClass, filter, query<IGeometry>(area).get(), result);
}

// *result is null until the copy is complete.
void CopyQFtoSF(IQueryFilter* filter, ISpatialFilter** result) {
  if (!result) return;
  *result = nullptr;
  const auto made = create<ISpatialFilter>(CLSID_SpatialFilter);
  if (!made || !filter) return;
  BString fields, clause;
  if (SUCCEEDED(filter->get_SubFields(fields.out())) && !fields.IsEmpty()) made->put_SubFields(fields);
  if (SUCCEEDED(filter->get_WhereClause(clause.out())) && !clause.IsEmpty()) made->put_WhereClause(clause);
  copyOrder(*filter, *made);
  const auto from = query<IFilterExtended>(filter), to = query<IFilterExtended>(made);
  double tolerance = 0;
  if (from && to && SUCCEEDED(from->get_FilterTolerance(&tolerance))) to->put_FilterTolerance(tolerance);
  // A filter without ids gives null here, which leaves the new one unrestricted.
  if (const auto target = query<IFilterFIDSet>(made))
    target->putref_FIDSet(told(filter, &IFilterFIDSet::get_FIDSet).get());
  made.copyTo(result);
}

}  // namespace qiro
