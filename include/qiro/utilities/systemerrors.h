// Failures of the system by the ids of the messages that describe them.
#pragma once

#include "platform/base/hresult.h"

namespace qiro::GeoprocessingUtil {

// For an error number of the system or a result code. Codes without a message of their own share the last
// one.
HRESULT GetSystemErrorMessage(std::int32_t code, std::int32_t* id);

}  // namespace qiro::GeoprocessingUtil
