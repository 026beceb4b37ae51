/*
 * Holds one flag per thread; each scope sets it and restores the earlier value, so scopes nest.
 */
#include "platform/os/withoutwaiting.h"

#include <utility>

namespace qiro {

static thread_local bool isHurried = false;

WithoutWaiting::WithoutWaiting() : before_(std::exchange(isHurried, true)) {}
WithoutWaiting::~WithoutWaiting() { isHurried = before_; }
bool WithoutWaiting::isOn() { return isHurried; }

}  // namespace qiro
