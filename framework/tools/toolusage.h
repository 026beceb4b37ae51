// How tools and parameters are called, as one line of text.
#pragma once

#include "platform/gp/toolbox.h"
#include "platform/text/string.h"

namespace qiro {

// "CountFeatures <in_features> {where_clause} <out_count>": optional ones in braces, lists with "...".
String usageOf(IGPTool* tool);
String usageOf(IGPParameter* parameter);

}  // namespace qiro
