// "a.prj" tells the coordinate system of "a.shp" and of "a.bil". Who writes one of them must not move the
// other.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qiro {

// Throws when a dataset that gets a system (its text; empty for none) would give it to another one beside it,
// or get that one's.
void refuseOtherSystem(const std::filesystem::path& dataset, const std::string& system);
// The same for a new dataset, and for whatever else of its name may need the file there: it would read that, too. `going`
// are files that make room for it. Answers whether one stays, which says the same.
bool sharesSystemOfOthers(const std::filesystem::path& dataset, const std::string& system,
                          const std::vector<std::string>& going = {});
// Both for a dataset that is to come from a draft, with the system file beside it. That one takes over the words of a file
// that is there and means the same, which others may go on reading.
void shareSystemFile(const std::filesystem::path& dataset, const std::filesystem::path& draft,
                     const std::vector<std::string>& going = {});

}  // namespace qiro
