#include "qiro/copying/awareness.h"

#include <algorithm>
#include <cmath>

#include "platform/com/createinstance.h"
#include "platform/geodatabase/geometrydef.h"
#include "platform/geodatabase/table.h"
#include "platform/geometry/geometry.h"
#include "platform/geometry/shape.h"
#include "qiro/support/gpenvconstants.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Smaller heights stand for "none" in files of older systems.
constexpr double kLeastZ = -1e38;

struct Awareness {
  VARIANT_BOOL m = VARIANT_FALSE;
  VARIANT_BOOL z = VARIANT_FALSE;
};

Awareness awarenessOf(IGeometry* geometry) {
  Awareness answer;
  if (const auto m = query<IMAware>(geometry)) m->get_MAware(&answer.m);
  if (const auto z = query<IZAware>(geometry)) z->get_ZAware(&answer.z);
  return answer;
}
void give(IGeometry* geometry, const Awareness& awareness) {
  if (const auto m = query<IMAware>(geometry)) m->put_MAware(awareness.m);
  if (const auto z = query<IZAware>(geometry)) z->put_ZAware(awareness.z);
}

template <class Source>
HRESULT giveReferenceOf(Source* source, IGeometry* target) {
  ComPtr<ISpatialReference> reference;
  RETURN_IF_FAILED(source->get_SpatialReference(reference.out()));
  return target->putref_SpatialReference(reference.get());
}

}  // namespace

IGeometryDef* GetGeometryDef(IFeatureClass* featureClass) {
  BString name;
  ComPtr<IFields> fields;
  ComPtr<IField> field;
  ComPtr<IGeometryDef> definition;
  std::int32_t index = -1;
  if (!featureClass || FAILED(featureClass->get_ShapeFieldName(name.out())) ||
      FAILED(featureClass->get_Fields(fields.out())) || !fields || FAILED(fields->FindField(name, &index)) ||
      index < 0 || FAILED(fields->get_Field(index, field.out())) || !field ||
      FAILED(field->get_GeometryDef(definition.out()))) {
    return nullptr;
  }
  return definition.detach();
}

HRESULT FeatureClassHasZM(IFeatureClass* featureClass, VARIANT_BOOL* hasZ, VARIANT_BOOL* hasM) {
  if (!hasZ || !hasM) return E_POINTER;
  *hasZ = *hasM = VARIANT_FALSE;
  if (!featureClass) return S_OK;
  const auto definition = ComPtr<IGeometryDef>::attach(GetGeometryDef(featureClass));
  const bool told =
      definition && SUCCEEDED(definition->get_HasZ(hasZ)) && SUCCEEDED(definition->get_HasM(hasM));
  return told ? S_OK : E_FAIL;
}

HRESULT TransferAwarenessAndSpRef(IGeometryDef* definition, IGeometry* geometry) {
  if (!definition || !geometry) return E_POINTER;
  Awareness awareness;
  RETURN_IF_FAILED(definition->get_HasM(&awareness.m));
  RETURN_IF_FAILED(definition->get_HasZ(&awareness.z));
  give(geometry, awareness);
  return giveReferenceOf(definition, geometry);
}

HRESULT TransferAwarenessAndSpRef(IGeometry* source, IGeometry* target) {
  RETURN_IF_FAILED(TransferAwareness(source, target));
  return TransferSpRef(source, target);
}

HRESULT TransferAwareness(IGeometry* source, IGeometry* target) {
  if (!source || !target) return E_POINTER;
  give(target, awarenessOf(source));
  return S_OK;
}

HRESULT TransferSpRef(IGeometry* source, IGeometry* target) {
  return source && target ? giveReferenceOf(source, target) : E_POINTER;
}

HRESULT StripAwareness(IGeometry* geometry, VARIANT_BOOL stripM, VARIANT_BOOL stripZ) {
  if (!geometry) return E_POINTER;
  if (const auto m = query<IMAware>(geometry); m && stripM == VARIANT_TRUE) m->put_MAware(VARIANT_FALSE);
  if (const auto z = query<IZAware>(geometry); z && stripZ == VARIANT_TRUE) z->put_ZAware(VARIANT_FALSE);
  return S_OK;
}

double GetDefaultZ(IGPEnvironmentManager* environments, IFeatureClass* featureClass) {
  const double given = GPFunctionBase::GetDoubleEnv(environments, GPEnvConstants::c_outputZValue);
  if (!std::isnan(given)) return given;
  const auto dataset = query<IGeoDataset>(featureClass);
  ComPtr<ISpatialReference> reference;
  VARIANT_BOOL hasDomain = VARIANT_FALSE;
  double least = 0, greatest = 0;
  if (!dataset || FAILED(dataset->get_SpatialReference(reference.out())) || !reference ||
      FAILED(reference->HasZPrecision(&hasDomain)) || !hasDomain ||
      FAILED(reference->GetZDomain(&least, &greatest))) {
    return 0;
  }
  return least > 0 || greatest < 0 ? least : 0;
}

bool isMissingZ(double z) { return std::isnan(z) || z < kLeastZ; }

bool isWithoutZ(IGeometry* geometry) {
  const Shape* const shape = shapeOf(geometry);
  return shape && (!shape->hasZ || std::ranges::all_of(shape->z, isMissingZ));
}

bool lacksSomeZ(IGeometry* geometry) {
  const Shape* const shape = shapeOf(geometry);
  return shape && shape->hasZ && std::ranges::any_of(shape->z, isMissingZ);
}

void SetPointNaNZsToDefault(IPoint* point, double z) {
  double own = 0;
  if (point && SUCCEEDED(point->get_Z(&own)) && isMissingZ(own)) point->put_Z(z);
}

void SetNaNZsToDefault(IGeometry* geometry, double z) {
  VARIANT_BOOL isEmpty = VARIANT_FALSE;
  if (!geometry || FAILED(geometry->IsEmpty(&isEmpty)) || isEmpty || !awarenessOf(geometry).z) return;
  if (std::isnan(z)) {
    if (isWithoutZ(geometry)) return;
    z = 0;
  }
  const auto points = query<IPointCollection>(geometry);
  if (!points) return SetPointNaNZsToDefault(query<IPoint>(geometry).get(), z);

  VARIANT_BOOL complete = VARIANT_FALSE;
  double least = 0;
  const auto range = query<IZValue>(geometry);
  if (SUCCEEDED(query<IZAware>(geometry)->get_ZSimple(&complete)) && complete && range &&
      SUCCEEDED(range->get_ZMin(&least)) && !isMissingZ(least)) {
    return;
  }
  ComPtr<IEnumVertex> vertices;
  const auto vertex = create<IPoint>(CLSID_Point);
  if (!vertex || FAILED(points->get_EnumVertices(vertices.out())) || !vertices) return;
  vertices->Reset();
  while (vertices->QueryNext(vertex.get(), nullptr, nullptr) == S_OK) {
    double own = 0;
    if (SUCCEEDED(vertex->get_Z(&own)) && isMissingZ(own)) vertices->put_Z(z);
  }
}

}  // namespace qiro
