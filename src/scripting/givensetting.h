// What a script gives a setting, as it counts from then on, whatever changes later.
#pragma once

#include <algorithm>

#include "platform/gp/wholeplace.h"
#include "platform/text/variantvalue.h"
#include "qiro/support/gpenvconstants.h"
#include "src/utilities/variabletexts.h"

namespace qiro {

// A workspace that is given by a variable is the place that this stands for: "%scratchGDB%" depends on the
// scratch workspace itself, and names of data are looked for in a folder. A relative one begins in the script's
// own folder, wherever its host is. Data of settings may be given so, too: "%workspace%/dem".
inline Variant givenSetting(IGPEnvironment& setting, const VARIANT& given, IGPEnvironmentManager* settings) {
  using namespace GPEnvConstants;
  BString name;
  const Variant value(given);
  const auto isOneOf = [&](std::initializer_list<const wchar_t*> names) {
    return std::ranges::any_of(names, [&](const wchar_t* each) { return name.CompareNoCase(each) == 0; });
  };
  if (!value.isText() || FAILED(setting.get_Name(name.out()))) return value;
  if (isOneOf({c_workspace, c_scratchWorkspace}))
    return Variant(wholePlace(withVariables(value.text(), settings)));
  const bool namesData = isOneOf({c_snapRaster, c_mask, c_cellSize, c_extent, c_outputCoordinateSystem,
                                  c_cartographicCoordinateSystem, c_cartographicPartitions});
  return namesData ? Variant(withVariables(value.text(), settings)) : value;
}

}  // namespace qiro
