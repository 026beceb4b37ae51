// The last stop of the tour: a raster as each kind of renderer shows it.
#pragma once

#include "platform/text/string.h"

// Writes classes.png, zones.png and stretched.png into a folder, and prints what the colours mean. False when
// one of them fails.
bool paintPictures(const qiro::String& slopes, const qiro::String& folder);
