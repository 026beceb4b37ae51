// A value that was made when nothing had its name yet means what has it when it is used: that layer's value, with its
// rows. All others are answered as they are.
#pragma once

#include "platform/com/comptr.h"
#include "platform/gp/value.h"

namespace qiro {

ComPtr<IGPValue> valueByNow(const ComPtr<IGPValue>& value);

}  // namespace qiro
