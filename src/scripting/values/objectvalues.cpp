/*
 * Turns COM objects into geoprocessing values. valueOfObject tries the kinds of object in a fixed
 * order: finished values, results, spatial references, envelopes, map layers and tables, and at
 * last whatever has a name. travellingForm replaces a dataset by its name object, but leaves map
 * objects as they are. A null value means that no conversion was possible.
 */
#include "qiro/scripting/objectvalues.h"

#include "platform/carto/layer.h"
#include "platform/com/createinstance.h"
#include "platform/geodatabase/workspace.h"
#include "platform/geometry/geometry.h"
#include "platform/gp/gpdatatype.h"
#include "platform/gp/layerobjects.h"
#include "platform/gp/result.h"
#include "platform/gp/utilities.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// The first output decides even if it holds no value: the result is then null, and later outputs
// are not tried.
ComPtr<IGPValue> firstOutputOf(IGeoProcessorResult* result) {
  ComPtr<IArray> parameters;
  result->get_Parameters(parameters.out());
  for (const auto& parameter : elementsOf<IGPParameter>(parameters)) {
    ComPtr<IGPValue> value;
    if (!isOutput(parameter.get())) continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    return value;
  }
  return nullptr;
}

ComPtr<IGPValue> valueOfReference(ISpatialReference* reference, IGPDataType* type) {
  // Only a type that asks for a spatial reference gets one; otherwise, also without a type, a
  // coordinate system is made.
  if (query<IGPSpatialReferenceType>(type)) {
    const auto value = create<IGPSpatialReference>(CLSID_GPSpatialReference);
    if (value) value->putref_SpatialReference(reference);
    return query<IGPValue>(value);
  }
  const auto value = create<IGPCoordinateSystem>(CLSID_GPCoordinateSystem);
  if (value) value->putref_CoordinateSystem(reference);
  return query<IGPValue>(value);
}

ComPtr<IGPValue> valueOfEnvelope(IEnvelope* envelope, IGPDataType* type) {
  // An envelope value is made just for this very type name; otherwise it becomes an extent, marked
  // as given.
  if (type && dataTypeName(type) == L"GPEnvelope") {
    const auto value = create<IGPEnvelope>(CLSID_GPEnvelope);
    if (value) value->putref_Envelope(envelope);
    return query<IGPValue>(value);
  }
  const auto value = create<IGPExtent>(CLSID_GPExtent);
  if (value) value->PutExtent(qiroGPExtentGiven, envelope);
  return query<IGPValue>(value);
}

bool isOfMap(IUnknown* object) { return query<ILayer>(object) || query<IStandaloneTable>(object); }

}  // namespace

ComPtr<IUnknown> travellingForm(IUnknown* object) {
  if (isOfMap(object)) return object;  // the name of its data would say nothing of its selection
  const auto name = told(object, &IDataset::get_FullName);
  return name ? query<IUnknown>(name) : ComPtr<IUnknown>(object);
}

ComPtr<IGPValue> valueOfObject(IUnknown* object, IGPDataType* type) {
  if (auto value = query<IGPValue>(object)) return value;
  if (const auto result = query<IGeoProcessorResult>(object)) return firstOutputOf(result.get());
  if (const auto reference = query<ISpatialReference>(object)) return valueOfReference(reference.get(), type);
  if (const auto envelope = query<IEnvelope>(object)) return valueOfEnvelope(envelope.get(), type);
  ComPtr<IGPValue> value;
  // Has to come before the step by name: travellingForm returns map objects unchanged, so they
  // would be lost there unless they were names themselves.
  if (isOfMap(object)) {
    const auto layers = create<IGPLayerObjects>(CLSID_GPUtilities);
    if (layers) layers->MakeValueOfLayer(object, value.out());
    return value;
  }
  const auto name = query<IName>(travellingForm(object));
  const auto data = name ? create<IGPUtilitiesData>(CLSID_GPUtilities) : nullptr;
  if (data) data->MakeValueFromName(name.get(), value.out());
  return value;
}

}  // namespace qiro
