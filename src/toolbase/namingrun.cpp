/*
 * Counts the live NamingRun objects per thread, so runs may nest.
 */
#include "qiro/toolbase/namingrun.h"

namespace qiro {

static thread_local int naming = 0;

NamingRun::NamingRun() { ++naming; }
NamingRun::~NamingRun() { --naming; }
bool NamingRun::isOn() { return naming > 0; }

}  // namespace qiro
