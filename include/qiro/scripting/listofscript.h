// Texts as a list that scripts go through.
#pragma once

#include "platform/com/dispatch.h"
#include "platform/text/stringarray.h"

namespace qiro {

ComPtr<IDispatch> listOfScript(const StringArray& texts);

}  // namespace qiro
