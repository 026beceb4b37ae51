// Where the cells of the outputs lie, as the settings and the inputs have it.
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/fields.h"
#include "platform/geodatabase/joinedtable.h"
#include "platform/geometry/geometry.h"
#include "platform/raster/analysisutil.h"
#include "platform/text/told.h"
#include "qiro/raster/gprasterfuncbase.h"
#include "qiro/toolbase/givenextent.h"
#include "src/raster/values.h"

namespace qiro {

using namespace rastertools;

namespace {

// A point or a line has a place too.
bool isDegenerate(IEnvelope* extent) {
  const WKSEnvelope box = envelopeOf(extent);
  return !box.IsEmpty() && (box.Width() == 0 || box.Height() == 0);
}
bool isUsable(IEnvelope* extent) { return GEOUTIL_IsValidExtent(extent) || isDegenerate(extent); }

// Grids of the world often run from 0 to 360 degrees, and others lie across 180: what meets them is taken to lie so,
// too. An extent that is given keeps its longitudes beside rasters that have none of their own.
ComPtr<ISpatialReference> asFirstRasterLies(ISpatialReference* reference, IArray* inputs,
                                            IRasterSupport& helper, bool isForGiven) {
  // The first raster whose extent can be read decides, and later ones are not asked. Without one,
  // the very pointer passed in comes back, which CalcExtent relies on when it compares the two.
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    VARIANT_BOOL isRaster = VARIANT_FALSE;
    ComPtr<IEnvelope> there;
    const auto own = told(input, &IDEGeoDataset::get_SpatialReference);
    // A raster without a coordinate system is treated as if it had longitudes, so only those with
    // a known system that is not geographic are passed over.
    const bool hasLongitudes = !coordinateSystemOf(own.get()) || query<IGeographicCoordinateSystem>(own);
    if (isForGiven && !hasLongitudes) continue;
    helper.IsRaster(input.get(), &isRaster);
    if (isRaster && SUCCEEDED(helper.GetExtent(input.get(), reference, there.out())))
      return asItLies(reference, envelopeOf(there.get()));
  }
  return ComPtr<ISpatialReference>(reference);
}

}  // namespace

HRESULT GPRasterFuncBase::ProjectExtent(IEnvelope* extent, ISpatialReference* reference,
                                        IEnvelope** projected) {
  return GEOUTIL_ProjectExtent(extent, reference, projected);
}

// The environment's output reference comes first, then that of the first raster with a valid one,
// then that of the first other input. With a feature class before a raster, the raster's reference
// is taken.
HRESULT GPRasterFuncBase::DetermineSpatialReference(IArray* inputs, IRasterAnalysisEnvironment* environment,
                                                    ISpatialReference** reference) {
  if (!reference) return E_POINTER;
  *reference = nullptr;
  ComPtr<ISpatialReference> first;
  if (const auto reader = query<IAnalysisEnvironmentReader>(environment))
    reader->get_OutSpatialReference(first.out());
  if (first) return first.copyTo(reference);
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    ComPtr<ISpatialReference> own;
    VARIANT_BOOL isRaster = VARIANT_FALSE;
    if (const auto element = query<IDEGeoDataset>(input)) element->get_SpatialReference(own.out());
    if (!GEOUTIL_IsValidSpatialReference(own.get())) continue;
    m_rasterHelper->IsRaster(input.get(), &isRaster);
    if (isRaster) return own.copyTo(reference);
    if (!first) first = own;
  }
  return first.copyTo(reference);
}

HRESULT GPRasterFuncBase::CalcCellSize(IArray* inputs, ISpatialReference* reference,
                                       IRasterAnalysisEnvironment* environment, double* size) {
  if (!size) return E_POINTER;
  std::int32_t kind = 0;
  double given = 0;
  *size = 0;
  if (!environment) return E_POINTER;
  RETURN_IF_FAILED(environment->GetCellSize(&kind, &given));
  // A given size is final: if it is not above 0 the call fails, and the inputs are not asked
  // instead.
  if (kind == qiroGivenSetting) return given > 0 ? (*size = given, S_OK) : E_FAIL;
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    VARIANT_BOOL isRaster = VARIANT_FALSE;
    double own = 0;
    m_rasterHelper->IsRaster(input.get(), &isRaster);
    if (!isRaster) continue;
    // An input that can take the kind is told it before its size is asked, so that its answer can
    // follow the same rule.
    if (const auto receiver = query<ICellSizeKindReceiver>(input)) receiver->put_CellSizeKind(kind);
    if (FAILED(m_rasterHelper->GetCellSize(input.get(), reference, &own)) || !(own > 0)) continue;
    // Zero means that none has been found yet. Sizes 10, 30 and 20 end at 30 for the largest and
    // at 10 for the smallest; with any other kind the first size stays.
    const bool isBetter = *size == 0 || (kind == qiroLargestCellSize && own > *size) ||
                          (kind == qiroSmallestCellSize && own < *size);
    if (isBetter) *size = own;
  }
  return *size > 0 ? S_OK : E_FAIL;
}

// Computes the extent in a reference that lies as the first raster does, and then labels it with
// the one asked for. A given extent is only projected; otherwise those of the inputs are combined
// by the environment's kind.
HRESULT GPRasterFuncBase::CalcExtent(IArray* inputs, ISpatialReference* reference,
                                     IRasterAnalysisEnvironment* environment, IEnvelope** extent) {
  if (!extent) return E_POINTER;
  std::int32_t kind = 0;
  ComPtr<IEnvelope> result;
  *extent = nullptr;
  if (!environment) return E_POINTER;
  RETURN_IF_FAILED(environment->GetExtent(&kind, result.out()));
  const auto lying = asFirstRasterLies(reference, inputs, *m_rasterHelper, kind == qiroGivenSetting);
  // The numbers of the box are kept and only its reference is exchanged, so longitudes beyond 180
  // are not wrapped back by another projection.
  const auto answerIn = [&](const ComPtr<IEnvelope>& found) {
    return (lying.get() == reference ? found : makeEnvelope(envelopeOf(found.get()), reference))
        .copyTo(extent);
  };
  if (kind == qiroGivenSetting) {
    if (!GEOUTIL_IsValidExtent(result.get())) return E_FAIL;
    if (!reference) return result.copyTo(extent);
    const auto given =
        told(areaOver(query<IGeometry>(result).get(), lying.get(), {}), &IGeometry::get_Envelope);
    ComPtr<IEnvelope> placed;
    RETURN_IF_FAILED(GEOUTIL_ProjectExtent(given.get(), lying.get(), placed.out()));
    const WKSEnvelope box = envelopeOf(placed.get());
    // A box as wide as the map is not returned as it is: extentOver works it out again from the
    // extent as it was given, with this box as a guide.
    if (!isAsWideAsMap(box, reference)) return answerIn(placed);
    return makeEnvelope(extentOver(result.get(), reference, box), reference).copyTo(extent);
  }
  for (const auto& input : elementsOf<IUnknown>(inputs)) {
    ComPtr<IEnvelope> own;
    if (const auto receiver = query<IExtentKindReceiver>(input)) receiver->put_ExtentKind(kind);
    // An input without a readable or usable extent is skipped, so it neither fails the call nor
    // empties an intersection.
    if (FAILED(m_rasterHelper->GetExtent(input.get(), lying.get(), own.out())) || !isUsable(own.get()))
      continue;
    own = told(areaOver(query<IGeometry>(own).get(), lying.get(), {}), &IGeometry::get_Envelope);
    // The first usable extent is the start, and later ones are merged into that same object. For a
    // kind that is neither union nor intersection, the first one stays.
    if (!result) {
      result = own;
    } else if (kind == qiroUnionOfExtents) {
      GEOUTIL_UnionExtents(result.get(), own.get());
    } else if (kind == qiroIntersectionOfExtents) {
      GEOUTIL_IntersectExtents(result.get(), own.get());
    }
  }
  // A lone point still succeeds, with an extent of no width or height.
  return isUsable(result.get()) ? answerIn(result) : E_FAIL;
}

void GPRasterFuncBase::GetPopulationFieldName(IGPValue* value, BSTR* name) {
  if (!name) return;
  // By rank: the very name, one that begins with it, and the same for the short one.
  String found[4];
  ComPtr<IFields> fields;
  std::int32_t count = 0;
  if (value) m_utilities->GetFields(value, fields.out());
  if (fields) fields->get_FieldCount(&count);
  for (std::int32_t i = 0; i < count; ++i) {
    ComPtr<IField> field;
    BString text;
    if (FAILED(fields->get_Field(i, field.out())) || FAILED(field->get_Name(text.out()))) continue;
    // The rank goes by the field's name within its own table, if it has one there, while the
    // answer is the full name. A prefix from a join thus doesn't hide a match.
    const String one(text.c_str()), inJoin = nameInOwnTable(field.get());
    const String& own = inJoin.IsEmpty() ? one : inJoin;
    // The longer word is tested first, because each name that begins with POPULATION also begins
    // with POP. Fields POP2000, POPULATION_90 and POP get ranks 3, 1 and 2, so POPULATION_90 is
    // the answer.
    const int rank = own.CompareNoCase(L"POPULATION") == 0 ? 0
                     : own.StartsWithNoCase(L"POPULATION") ? 1
                     : own.CompareNoCase(L"POP") == 0      ? 2
                     : own.StartsWithNoCase(L"POP")        ? 3
                                                           : -1;
    // Among fields of equal rank, the first in the table's order is kept.
    if (rank >= 0 && found[rank].IsEmpty()) found[rank] = one;
  }
  for (const String& one : found) {
    if (!one.IsEmpty()) return answerText(one.view(), name), void();
  }
  answerText(L"NONE", name);
}

// Tells whether a number is whole and fits 32 bits: 2.0 does, 2.5 does not. The range is
// symmetric, so -2147483648 is turned down, and so are infinities and NaN.
BOOL GPRasterFuncBase::TestDoubleIsInteger(double value) {
  return std::nearbyint(value) == value && std::abs(value) <= 2147483647;
}

}  // namespace qiro
