/*
 * Brings geometries to the z and m that a feature class has. The constructor reads from the
 * geometry field what the class holds and may lack, and settles the z for gaps;
 * SetVertexAttributes then applies this to one shape after another, changing the shape but not the
 * object.
 */
#include "qiro/copying/vertexattributes.h"

#include <cmath>

#include "platform/com/losses.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "qiro/copying/awareness.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/outputs/fieldlists.h"

namespace qiro {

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
    // NaN stands for an environment without a z value.
    isZGiven_ = environments &&
                !std::isnan(GPFunctionBase::GetDoubleEnv(environments, GPEnvConstants::c_outputZValue));
    // A z that was given overrules the right to lack one: flat shapes are then filled instead of
    // left without.
    mayLackZ_ = mayLackZ && !isZGiven_;
  }
}

HRESULT VertexAttributes::SetVertexAttributes(IGeometry* geometry) const {
  if (!geometry) return E_POINTER;
  // Must be found out before put_ZAware below changes what the geometry says of itself.
  const bool isFlat = hasZ_ && isWithoutZ(geometry);
  if (const auto m = query<IMAware>(geometry)) m->put_MAware(hasM_);
  if (const auto z = query<IZAware>(geometry)) z->put_ZAware(hasZ_);
  // Without z in the class there is nothing to fill, and a wholly flat shape may stay so where the
  // class allows it.
  if (!hasZ_ || (mayLackZ_ && isFlat)) return S_OK;
  if (isFlat && !isZGiven_)
    Losses::count(L"Shape", zValue_ == 0 ? L"without Z values, and given 0"
                                         : L"without Z values, and given the least that fits");
  else if (!isZGiven_ && lacksSomeZ(geometry))
    Losses::count(L"Shape", zValue_ == 0 ? L"without some Z values, and given 0 there"
                                         : L"without some Z values, and given the least that fits there");
  SetNaNZsToDefault(geometry, zValue_);
  return S_OK;
}

}  // namespace qiro
