/*
 * Collects the catalog paths of a call's output data and keeps, for each path, what
 * Replacement::helpWith returns. The constructor does this in a worker or on a machine set to act
 * like the service; elsewhere the list stays empty and the values are not looked at.
 */
#include "qiro/toolbase/helpedoutputs.h"

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/replacement.h"
#include "qiro/toolbase/gpfunctionbase.h"
#include "src/toolbase/partition/machinesettings.h"

namespace qiro {

HelpedOutputs::HelpedOutputs(IArray* values) {
  if (!isWorker() && !MachineSettings::read().actLikeService) return;
  for (const Place& output : placesOf(values)) helped_.push_back(Replacement::helpWith(output));
}

std::vector<Place> HelpedOutputs::placesOf(IArray* values) {
  std::vector<Place> places;
  for (const auto& parameter : elementsOf<IGPParameter>(values)) {
    qiroGPParameterDirection direction = qiroGPParameterDirectionInput;
    ComPtr<IGPValue> value;
    if (!parameter || FAILED(parameter->get_Direction(&direction)) ||
        direction != qiroGPParameterDirectionOutput)
      continue;
    GPFunctionBase::UnpackGPValue(parameter.get(), value.out());
    const auto element = query<IDataElement>(value);
    BString path;
    // An output whose value is no data element, or has no path, gives no place.
    if (element && SUCCEEDED(element->get_CatalogPath(path.out())) && !path.IsEmpty())
      places.push_back(Place::at(path.c_str(), L""));
  }
  return places;
}

}  // namespace qiro
