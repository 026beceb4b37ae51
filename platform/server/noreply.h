#pragma once

#include "platform/base/hresult.h"

namespace qiro {

// The answer to a request when the server is silent for too long. It may still do what it was asked.
inline constexpr HRESULT E_NO_REPLY_IN_TIME = HRESULT_FROM_WIN32(1460);

}  // namespace qiro
