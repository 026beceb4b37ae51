#include "framework/tools/claimednames.h"

#include "framework/environment/setvalues.h"
#include "framework/tools/toolmodel.h"
#include "framework/utilities/meantvalue.h"
#include "platform/com/answer.h"
#include "platform/com/elements.h"
#include "platform/com/errorinfo.h"
#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/place.h"
#include "platform/gp/valuetext.h"
#include "platform/text/told.h"
#include "qiro/toolbase/gpfunctionbase.h"

namespace qiro {
namespace {

// Nowhere for what names no data, and for names that were proposed themselves.
Place namedOutput(IGPParameter* output, IGPEnvironmentManager* settings) {
  ComPtr<IGPValue> given;
  if (!told(output, &IGPParameter::get_Altered) ||
      told(output, &IGPParameter::get_ParameterType) == qiroGPParameterTypeDerived)
    return {};
  check(GPFunctionBase::UnpackGPValue(output, given.out()));
  if (!isFilled(given.get())) return {};
  const auto value = meantValue(output, given.get(), settings);
  if (!query<IDataElement>(value)) return {};
  return Place::at(textOf(value.get()), GPFunctionBase::GetCurrentWorkspace(settings),
                   kindOfElement(value.get()));
}

}  // namespace

// What cannot be found out now is said by the step itself.
void claimNamesOfOutputs(std::span<const ComPtr<IMdProcess>> steps, IGPEnvironmentManager* settings) {
  const KeptError quiet;
  const auto names = query<IGPClaimedOutputs>(settings);
  forEachStep(steps, [&](const ComPtr<IMdProcess>& step, std::size_t) {
    const auto own = settingsWithin(settings, told(step, &IMdProcess::get_EnvironmentManager).get());
    for (const auto& parameter : elementsOf<IGPParameter>(told(step, &IMdProcess::get_Parameters)))
      answer([&] {
        if (!parameter || !isOutput(parameter.get())) return;
        if (const Place place = namedOutput(parameter.get(), own.get())) check(names->Claim(place.path()));
      });
  });
}

}  // namespace qiro
