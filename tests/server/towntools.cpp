/*
 * Registers the town toolbox as a function factory during static initialisation.
 */
#include "tests/server/towntools.h"

namespace qiro::test {
namespace {
const ClassRegistration registration =
    registerClass<TownTools<kTownTools>>(kTownTools, L"test.TownTools", {CATID_GPFunctionFactories});
}
}  // namespace qiro::test
