/*
 * Keeps one optional moment for each thread, empty until it is set.
 */
#include "platform/geodatabase/conditiontime.h"

namespace qiro {

std::optional<ConditionTime::Moment>& ConditionTime::ofThread() {
  thread_local std::optional<Moment> moment;
  return moment;
}

}  // namespace qiro
