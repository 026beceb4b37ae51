// The attribute table of a raster on its way to another machine. It lies beside the raster as a file, and
// only one file travels: so it goes behind the cells, where programs that read the TIFF do not look.
#pragma once

#include "platform/text/string.h"

namespace qiro {

// Puts the table that lies beside the raster behind its cells, if there is one. Throws.
void attachTable(const String& raster);
// Takes the table that came with the raster, and puts it beside it. Throws.
void detachTable(const String& raster);

}  // namespace qiro
