// Files that several datasets of one name read: "a.prj" tells the coordinate system of "a.shp" and "a.bil".
// They stay until the last of these goes.
#pragma once

#include <filesystem>
#include <string>
#include <vector>

namespace qiro {

// Whether another dataset beside this one reads the file too.
bool isReadByOthers(const std::filesystem::path& dataset, const std::filesystem::path& file);
// Of the files that a dataset has left which is gone, those that are nobody else's. "relief.wld" may belong to whatever else is
// called "relief", known here or not; "relief.tif.ovr" does not.
std::vector<std::string> leftToNobody(const std::filesystem::path& dataset, std::vector<std::string> left);
// Whether the file can come to lie beside a dataset, in place of one that is there, and nothing else changes.
bool canComeBeside(const std::filesystem::path& dataset, const std::filesystem::path& file);

// Throws when a dataset would bring a file that another one in its new place reads too, and finds changed then: a header
// of cells, or a place on the map. Of coordinate systems `refuseOtherSystem` knows which say the same.
void refuseOtherHeader(const std::filesystem::path& dataset, const std::filesystem::path& comingFrom);

// Whether a dataset takes its coordinate system from its ".prj". Many pictures bring it themselves.
bool readsSystemFile(const std::filesystem::path& dataset);
// Another one beside this that does so from the same file; empty for none.
std::filesystem::path otherReaderOfSystemFile(const std::filesystem::path& dataset);

}  // namespace qiro
