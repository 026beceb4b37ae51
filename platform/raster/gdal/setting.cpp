/*
 * Sets an option for this thread and puts back the one before, so nested objects must end in
 * reverse order.
 */
#include "platform/raster/gdal/setting.h"

#include <cpl_conv.h>

namespace qiro::raster {

Setting::Setting(const char* name, const char* value) : name_(name) {
  if (const char* const own = CPLGetThreadLocalConfigOption(name, nullptr)) before_ = own;
  if (value) CPLSetThreadLocalConfigOption(name, value);
}
// Null takes the thread's own value away, so that the general one counts again.
Setting::~Setting() { CPLSetThreadLocalConfigOption(name_, before_ ? before_->c_str() : nullptr); }

}  // namespace qiro::raster
