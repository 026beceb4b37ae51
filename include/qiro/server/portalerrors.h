// What went wrong, in the form in which a portal shows it to its users.
#pragma once

#include "platform/com/bstr.h"

namespace qiro::HostedGPUtil {

// The message of a code from 1 to 19 as a text of JSON, {"code": 0, "messageCode": "GPEXT_005", "message": …,
// "params": …}. Its "%1" and "%2" are left for who fills it, each with a text that is escaped for JSON.
HRESULT PortalErrorString(int code, BSTR* json);

}  // namespace qiro::HostedGPUtil
