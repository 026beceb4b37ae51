// Dates that travel between machines are Greenwich's time, wherever who reads and writes them is.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/fields.h"

namespace qiro {

// The same field, for dates that are that.
ComPtr<IField> inWorldTime(IField& date);

}  // namespace qiro
