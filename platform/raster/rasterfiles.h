// The files that a raster is kept in: itself, and what lies beside it under its name.
//
// Some are not its own: "e.hdr" describes "e.bsq" and "e.bil", "e.prj" is also a shapefile's. They are read
// and copied with each of them, and go with none.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "platform/os/asidefiles.h"
#include "platform/os/draftfiles.h"
#include "platform/raster/rasterengine.h"

namespace qiro {

// All that it is read from, itself first. Where the raster is a link, these are the links beside it.
std::vector<std::wstring> filesOfRaster(const std::wstring& path);

// Returns when they are on the disk; throws when they cannot be.
void saveRasterFiles(const std::vector<std::wstring>& files);

// The files of a raster by name, for when it goes: those that another dataset needs too stay.
AsideFiles::Names namesOfRaster(const std::wstring& path);
// What a raster that is gone has left: statistics, masks, pyramids, a place. They go as if the old one lay there. Empty
// where one does.
std::vector<std::string> leftBesideRaster(const std::wstring& path);

// The files of a new raster take their places, and the old ones there go in the same step.
void keepRaster(DraftFiles& files, const std::filesystem::path& target, const std::vector<std::string>& old);

// All or none. Throws when a name is taken.
void renameRasterFiles(const std::wstring& from, const std::wstring& to);
// Writes the same files under another name, where nobody looks yet. Answers what the copy does not say.
std::vector<std::wstring> copyRasterFiles(const std::wstring& from, const std::wstring& to,
                                          const raster::Progress& progress);

// What lies beside a raster but leads out of its folder, and the end that a picture has lost, in words: whoever
// writes the cells anew cannot bring it.
std::vector<std::wstring> missingAtSource(const std::wstring& path);

}  // namespace qiro
