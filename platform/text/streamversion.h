// The word before the stream of an object, for its later forms. There is one form of each so far, and others are
// refused. Some classes have words of their own.
#pragma once

#include "platform/com/stream.h"

namespace qiro {

HRESULT WriteVersion(IStream* stream);
HRESULT ReadVersion(IStream* stream);

}  // namespace qiro
