/*
 * Keeps one environment manager pointer a thread; scopes nest, because each object puts back on
 * destruction the pointer it displaced.
 */
#include "platform/gp/runningsettings.h"

#include <utility>

namespace qiro {
namespace {
thread_local IGPEnvironmentManager* current = nullptr;
}  // namespace

RunningSettings::RunningSettings(IGPEnvironmentManager* environments)
    : outer_(std::exchange(current, environments)) {}
RunningSettings::~RunningSettings() { current = outer_; }

IGPEnvironmentManager* RunningSettings::ofThread() { return current; }

}  // namespace qiro
