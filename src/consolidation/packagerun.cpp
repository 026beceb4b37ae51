/*
 * Sets up the state that a run shares, and tells at the end the warnings gathered on the way.
 */
#include "src/consolidation/packagerun.h"

#include "platform/com/createinstance.h"
#include "platform/text/documentplace.h"
#include "qiro/utilities/copydata.h"
#include "src/consolidation/warnings.h"

namespace qiro::consolidation {

PackageRun::PackageRun() : utilities(create<IGPUtilities>(CLSID_GPUtilities)) {}

// Forgetting comes last: the run lives on for those who add to the package, and a second call must
// not repeat these texts.
void LateWarnings::tell() {
  for (const StringArray* const texts : {&excludedLayerNames, &offlineWarnings})
    for (const String& text : *texts) report(qiroGPMessageTypeWarning, kNotEverythingPackaged, text);
  for (const String& path : schemaOnlyPaths) GeoprocessingUtil::GenerateSchemaWarningMessage(path);
  for (const String& address : TravellingFolder::takeCleanedAddresses())
    warn(L"The address '" + address +
         L"' goes along without the login that it had. Who uses it logs in anew.");
  *this = {};
}

}  // namespace qiro::consolidation
