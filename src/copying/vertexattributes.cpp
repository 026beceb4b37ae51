#include "qiro/copying/vertexattributes.h"

#include <algorithm>
#include <cmath>

#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/shape.h"
#include "qiro/copying/awareness.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {

namespace {

bool isWithoutZ(IGeometry* geometry) {
  const Shape* const shape = shapeOf(geometry);
  return shape && (!shape->hasZ || std::ranges::all_of(shape->z, isMissingZ));
}

}  // namespace

VertexAttributes::VertexAttributes(IFeatureClass* featureClass, IGPEnvironmentManager* environments) {
  if (!featureClass) throw E_POINTER;
  if (environments) zValue_ = GetDefaultZ(environments, featureClass);
  for (const ComPtr<IField>& field : outputs::fieldsIn(outputs::fieldsOf(featureClass))) {
    ComPtr<IGeometryDef> definition;
    if (outputs::typeOf(field) != qiroFieldTypeGeometry || FAILED(field->get_GeometryDef(definition.out())) ||
        !definition) {
      continue;
    }
    definition->get_HasZ(&hasZ_);
    definition->get_HasM(&hasM_);
    VARIANT_BOOL mayLackZ = VARIANT_FALSE, mayLackM = VARIANT_FALSE;
    if (const auto optional = query<IOptionalVertexValues>(definition))
      optional->GetMayLack(&mayLackZ, &mayLackM);
    const bool isZGiven = environments && !std::isnan(GPFunctionBase::GetDoubleEnv(
                                              environments, GPEnvConstants::c_outputZValue));
    mayLackZ_ = mayLackZ && !isZGiven;
  }
}

HRESULT VertexAttributes::SetVertexAttributes(IGeometry* geometry) const {
  if (!geometry) return E_POINTER;
  if (const auto m = query<IMAware>(geometry)) m->put_MAware(hasM_);
  if (const auto z = query<IZAware>(geometry)) z->put_ZAware(hasZ_);
  if (hasZ_ && !(mayLackZ_ && isWithoutZ(geometry))) SetNaNZsToDefault(geometry, zValue_);
  return S_OK;
}

}  // namespace qiro
