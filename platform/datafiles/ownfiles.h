// The files that belong to a dataset: they lie in its own folder and are plain files there. Data may come
// from strangers, so nothing else that lies beside it is read, renamed or deleted.
//
//   if (isOwnFile(L"maps/relief.tif", L"maps/relief.tif.ovr")) …
//   std::string system;
//   readOwnFile(L"maps/roads.shp", L"maps/roads.prj", system);
//
// A dataset may be a link, and its folder is then the one where it leads. Its other files may be links into
// that folder too; those that lead anywhere else do not belong to it.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace qiro {

// Whole paths; false also for a file that does not exist.
bool isOwnFile(std::wstring_view dataset, std::wstring_view file);

// Reads such a file, which may not be longer than `most`. False when there is none, and for all others.
inline constexpr std::size_t kLargestText = 64 << 20;
bool readOwnFile(std::wstring_view dataset, std::wstring_view file, std::string& bytes,
                 std::size_t most = kLargestText);

// The same for a text without which the dataset would mean something else: empty when there is none, and
// throws when it is there and cannot be read.
std::string readOwnText(std::wstring_view dataset, std::wstring_view file);

// Whether a plain file can be opened and read at all.
bool isReadable(std::wstring_view file);

// The dataset's own path, where all links have been followed; the path as it is when there is no such file.
std::wstring placeOfData(std::wstring_view dataset);

// Whether two files lie in one folder, or would; links are followed.
bool isSameFolder(std::wstring_view one, std::wstring_view other);

// Whether the path itself is a link, wherever it leads. Links are deleted and renamed as links.
bool isLink(std::wstring_view path);

}  // namespace qiro
