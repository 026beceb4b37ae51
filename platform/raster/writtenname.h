// What a copy of a raster is called whose cells are written anew. Nobody writes some formats: out of
// "climate.nc:rain" comes "climate_rain.tif".
#pragma once

#include <string>
#include <string_view>

namespace qiro {

std::wstring writtenNameOf(std::wstring_view raster);  // the name itself for most

}  // namespace qiro
