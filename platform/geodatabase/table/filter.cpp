/*
 * Registers both kinds of filter under their class ids, and has the comparison and the setters of
 * the spatial one.
 */
#include "platform/com/createinstance.h"
#include "platform/geodatabase/table/filterobject.h"

namespace qiro {
namespace {
const ClassRegistration queryRegistration =
    registerClass<QueryFilter>(CLSID_QueryFilter, L"qiro.QueryFilter");
const ClassRegistration spatialRegistration =
    registerClass<SpatialFilter>(CLSID_SpatialFilter, L"qiro.SpatialFilter");
}  // namespace

bool SpatialFilter::equals(const SpatialFilter& other) const {
  if (!sameBase(other) || field_ != other.field_ || matrix_ != other.matrix_ ||
      relation_ != other.relation_) {
    return false;
  }
  const auto geometry = query<IClone>(geometry_.get());
  const auto otherGeometry = query<IClone>(other.geometry_.get());
  // Two filters without a geometry agree here; one with and one without do not.
  if (!geometry || !otherGeometry) return !geometry && !otherGeometry;
  VARIANT_BOOL equal = VARIANT_FALSE;
  // If the comparison fails, the value from above stands and the filters count as different.
  geometry->IsEqual(otherGeometry.get(), &equal);
  return equal;
}

HRESULT SpatialFilter::putref_Geometry(IGeometry* geometry) {
  // Keeps the caller's object itself; a clone is made only when the filter is copied.
  geometry_.set(geometry);
  return S_OK;
}
HRESULT SpatialFilter::put_GeometryField(const wchar_t* name) {
  return answer([&] { field_ = name ? name : L""; });
}
HRESULT SpatialFilter::put_SpatialRel(qiroSpatialRelEnum relation) {
  // A caller may pass any integer as the enum, so the range is checked before it is kept.
  if (relation < qiroSpatialRelUndefined || relation > qiroSpatialRelRelation) return E_INVALIDARG;
  relation_ = relation;
  return S_OK;
}
HRESULT SpatialFilter::put_SpatialRelDescription(const wchar_t* matrix) {
  return answer([&] { matrix_ = matrix ? matrix : L""; });
}
HRESULT SpatialFilter::put_SearchOrder(std::int32_t order) {
  order_ = order;
  return S_OK;
}

}  // namespace qiro
