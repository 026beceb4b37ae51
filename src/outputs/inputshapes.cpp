/*
 * Finds the extent that a tool should work in and the geometry type that its inputs have in
 * common. GetExtent asks the environment's area of interest first, then an extent given as the
 * value, and last the data behind the value. Both the extent and its spatial reference are read
 * through extentOfData, which copes with datasets, data elements and layer files.
 */
#include "qiro/outputs/inputshapes.h"

#include "platform/com/clone.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/dataset.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/tables.h"
#include "platform/gp/valuetext.h"
#include "qiro/toolbase/givenextent.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

ComPtr<IEnvelope> extentOfData(IGPValue* value) {
  ComPtr<IEnvelope> extent;
  if (const auto dataset = query<IGeoDataset>(value)) {
    dataset->get_Extent(extent.out());
  } else if (query<IDEGeoDataset>(value) || textOf(value).EndsWithNoCase(L".lyr")) {
    // An element may only know where its data is, and a layer file which data it shows.
    const auto utilities = create<IGPUtilities2>(CLSID_GPUtilities);
    if (utilities) utilities->GetExtent(value, extent.out());
  }
  // Callers get a clone, so changing it leaves the dataset's own extent alone.
  return cloneOf(extent);
}

ComPtr<ISpatialReference> referenceOfData(IGPValue* value) {
  ComPtr<ISpatialReference> reference;
  if (const auto extent = extentOfData(value))
    query<IGeometry>(extent)->get_SpatialReference(reference.out());
  return reference;
}

// Only types from point to polygon can be compared as higher or lower; the numbers of other types
// say nothing about rank.
bool isRanked(qiroGeometryType type) { return type >= qiroGeometryPoint && type <= qiroGeometryPolygon; }

}  // namespace

HRESULT GetExtent(IGPEnvironmentManager* environments, IGPValue* value, IEnvelope** extent) {
  if (!extent) return E_POINTER;
  *extent = nullptr;
  ComPtr<IEnvelope> found = GPFunctionBase::GetAOI(environments, nullptr);
  ComPtr<IGPValue> plain;
  GPFunctionBase::UnpackGPValue(value, plain.out());
  if (!found) {
    if (const auto given = query<IGPExtent>(plain)) {
      auto kind = qiroGPExtentUnion;
      given->GetExtent(&kind, extent);
      // A given extent is handed on as it is, without placedExtent. S_FALSE also means that
      // nothing was found, so callers must look at the extent as well as the result.
      return S_FALSE;
    }
    found = extentOfData(plain.get());
  }
  if (!found) return S_FALSE;
  return placedExtent(found.get(), referenceOfData(plain.get()).get(),
                      GPFunctionBase::GetOutputSpatialRef(environments).get())
      .copyTo(extent);
}

qiroGeometryType DetermineGeometryType(IGPValueTable* inputs, bool highest, IGPUtilities* utilities) {
  auto result = static_cast<qiroGeometryType>(0);
  std::int32_t rows = 0;
  if (!inputs || !utilities || FAILED(inputs->get_RecordCount(&rows))) return result;
  for (std::int32_t row = 0; row < rows; ++row) {
    ComPtr<IGPValue> value;
    ComPtr<IDETable> table;
    auto type = static_cast<qiroGeometryType>(0);
    inputs->GetValue(row, 0, value.out());
    if (!value || FAILED(utilities->DecodeDETable(value.get(), table.out()))) continue;
    const auto features = query<IDEFeatureClass>(table);
    if (!features || FAILED(features->get_ShapeType(&type))) continue;
    // For polygon, point and polyline inputs, highest gives polygon and otherwise point wins. If
    // the first type found is unranked, it stays, whatever follows.
    const bool replaces = isRanked(result) && isRanked(type) && (highest ? type > result : type < result);
    if (result == 0 || replaces) result = type;
  }
  return result;
}

}  // namespace qiro
