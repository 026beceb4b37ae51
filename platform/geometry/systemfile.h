// "a.prj" tells the coordinate system of "a.shp" and of "a.bil". Who writes one of them must not move the
// other.
#pragma once

#include <filesystem>
#include <string>

namespace qiro {

// Throws when a dataset that gets a system (its text; empty for none) would give it to another one beside it,
// or get that one's.
void refuseOtherSystem(const std::filesystem::path& dataset, const std::string& system);
// The same for a dataset that comes from elsewhere, with the system file beside it.
void refuseOtherSystem(const std::filesystem::path& dataset, const std::filesystem::path& comingFrom);

}  // namespace qiro
