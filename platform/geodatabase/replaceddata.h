// Other programs write files anew while somebody has them open: what that one reads and writes is nobody's
// then.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

// Whether new files lie where this open table was found, or none. Who opens its place gets what is there.
bool isReplaced(IUnknown* table);

}  // namespace qiro
