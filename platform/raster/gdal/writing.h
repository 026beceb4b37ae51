// Writing raster files, and what stands beside their cells.
#pragma once

#include "platform/raster/gdal/datasets.h"

namespace qiro::raster {

void createFile(const NewFile& file, const Layout& layout);
void saveFile(const View& view, const NewFile& file, const Extras& extras, const Progress& progress);

void buildPyramids(const std::wstring& path, const Pyramids& pyramids, const Progress& progress);
void computeStatistics(const std::wstring& path, const StatisticsRequest& request, const Progress& progress);
void putStatistics(const std::wstring& path, const std::vector<std::optional<BandStatistics>>& statistics);

// Changes a file that is there; `change` gets its dataset.
void changeFile(const std::wstring& path, const std::function<void(DatasetHandle)>& change);

void burn(const CellGrid& grid, std::span<const NumberedShape> shapes, std::int32_t* cells);

}  // namespace qiro::raster
