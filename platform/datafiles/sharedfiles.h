// Which files of a folder belong to which data there.
//
// - "relief.tif.ovr" has the whole name of its raster: it is nobody else's.
// - "a.prj" tells the coordinate system of "a.shp" and "a.bil", and "a.wld" may say something of whatever data is called
//   "a", known here or not. Such files stay until the last of these goes. Documents read none of them.
// - In other letters, "A.tif.ovr" is read with "a.tif" as long as there is no "A.tif". Then it is that one's.
#pragma once

#include <filesystem>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace qiro {

// Whether the file belongs to another dataset, which is called like this one in other letters.
bool isOfNamesake(const std::filesystem::path& dataset, const std::filesystem::path& file);
// The same for all others that read the file too.
bool isReadByOthers(const std::filesystem::path& dataset, const std::filesystem::path& file);
// What a dataset that is gone has left, and would be read with the next one: of the names that files beside it may have,
// those that lie there, in any letters, and are nobody else's. Empty where the dataset lies there.
std::vector<std::string> leftToNobody(const std::filesystem::path& dataset,
                                      const std::vector<std::string>& beside);
// Whether the file can come to lie beside a dataset, in place of one that is there, and nothing else changes.
bool canComeBeside(const std::filesystem::path& dataset, const std::filesystem::path& file);

// Whether the file is something else and only has the ending of data: a disk image may be called ".img", too. Data that is
// damaged begins as it did, or is empty.
bool isOnlyCalledLikeData(const std::filesystem::path& file);

// Whether a file that only lacks the dataset's ending is read with it: what describes cells or shapes says nothing to
// most pictures.
bool isReadWith(const std::filesystem::path& dataset, const std::filesystem::path& file);

// Throws when a dataset would bring a file that another one in its new place reads too, and finds changed then: a header
// of cells, or a place on the map. Of coordinate systems `refuseOtherSystem` knows which say the same.
void refuseOtherHeader(const std::filesystem::path& dataset, const std::filesystem::path& comingFrom);

// Whether a dataset takes its coordinate system from its ".prj". Many pictures bring it themselves.
bool readsSystemFile(const std::filesystem::path& dataset);
// Another one beside this that does so from the same file; empty for none.
std::filesystem::path otherReaderOfSystemFile(const std::filesystem::path& dataset);
// The ".prj" that is read with the dataset, or would be, in any letters; empty for none.
std::filesystem::path systemFileBeside(const std::filesystem::path& dataset);
// Whether a dataset may tell its own system there, as far as readers count that are not known here. Pictures bring theirs,
// unless a file beside them says where they lie. What tells no system is another program's.
bool mayChangeSystemFile(const std::filesystem::path& dataset);

}  // namespace qiro
