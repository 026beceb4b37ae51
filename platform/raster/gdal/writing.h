// Writing raster files, and what stands beside their cells.
#pragma once

#include "platform/raster/gdal/datasets.h"

namespace qiro::raster {

void createFile(const TargetFile& file, const Layout& layout);
// Answers what the view's file says of its cells and the new one does not.
std::vector<std::wstring> saveFile(const View& view, const TargetFile& file, const Extras& extras,
                                   const Progress& progress);

// What the engine says of these (rasterengine.h).
void copyFile(const std::wstring& from, const std::wstring& to, const Progress& progress);
bool namesParts(const std::wstring& path);
bool renameWithParts(const std::wstring& from, const std::wstring& to);
std::vector<std::wstring> completeCopy(const std::wstring& copy, const std::wstring& original);

void buildPyramids(const std::wstring& path, const Pyramids& pyramids, const Progress& progress);
void computeStatistics(const std::wstring& path, const StatisticsRequest& request, const Progress& progress);
void putStatistics(const std::wstring& path, const std::vector<std::optional<BandStatistics>>& statistics);

// Changes a file that is there; `change` gets its dataset.
void changeFile(const std::wstring& path, const std::function<void(DatasetHandle)>& change);
// Leaves the file itself as it is: what is new stands in the one beside it, which may also say where the
// raster lies.
void changeBeside(const std::wstring& path, const std::function<void(DatasetHandle)>& change);

void burn(const CellGrid& grid, std::span<const NumberedShape> shapes, std::int32_t* cells);

}  // namespace qiro::raster
