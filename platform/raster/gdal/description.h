// What a file says of its cells: their place, what their numbers stand for, names, colours, tables, texts.
// All of it goes from file to file, also when the cells change.
#pragma once

#include <string>
#include <vector>

#include "platform/raster/gdal/datasets.h"

namespace qiro::raster {

// How the cells of a file became those of another.
struct Origin {
  DatasetHandle file = nullptr;
  std::vector<std::int32_t> bands;  // which of the file's; counted from 0
  bool isWhole = false;             // all cells lie as they do in the file: so the place goes along too
  bool hasSystem = false;           // they lie in the same coordinate system
};

// Gives a dataset what its origin says and it does not. What the format has no room for stays away.
void describe(DatasetHandle target, const Origin& origin);

// The same for a file that is written: what the format itself has no room for may have some in the file
// beside it. Answers what is still missing, as words for users.
std::vector<std::wstring> complete(const std::wstring& path, const Origin& origin);

// What the file says that has a place in files alone, as words for users: a table of tiles has none for it.
std::vector<std::wstring> saidInFilesAlone(const std::wstring& path);

// Whether both lie in the same place, by corners and angles or by control points.
bool isSamePlace(DatasetHandle one, DatasetHandle other);
// Whether one or the other tells where the cells lie: a picture may have no place.
bool hasPlace(DatasetHandle dataset);
// Puts cells that have no place yet where those of the source lie, or `aside` to the upper left by this part of one.
void putSamePlace(DatasetHandle target, DatasetHandle source, double aside = 0);

}  // namespace qiro::raster
