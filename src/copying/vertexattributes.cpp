#include "qiro/copying/vertexattributes.h"

#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "qiro/copying/awareness.h"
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
  }
}

HRESULT VertexAttributes::SetVertexAttributes(IGeometry* geometry) const {
  if (!geometry) return E_POINTER;
  if (const auto m = query<IMAware>(geometry)) m->put_MAware(hasM_);
  if (const auto z = query<IZAware>(geometry)) z->put_ZAware(hasZ_);
  if (hasZ_) SetNaNZsToDefault(geometry, zValue_);
  return S_OK;
}

}  // namespace qiro
