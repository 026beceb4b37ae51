// Views: how a source becomes cells in another grid, system or type.
#pragma once

#include "platform/raster/gdal/datasets.h"

namespace qiro::raster {

// The two ways of showing a source: as whole cells of it, or computed. `source` is its dataset. Whole cells
// may be of a GDALDataType that the view has no name for.
Dataset wholeCells(const View& view, DatasetHandle source, std::int32_t dataType = 0);
Dataset computedCells(const View& view, DatasetHandle source);
// Whole cells that lie as another dataset's do, which may be rotated or have control points alone.
Dataset wholeCellsLike(DatasetHandle placed, const View& view, DatasetHandle source, double aside = 0);
// Whole cells with their first column at each of these ones of the layout's grid. `hides`: a mask tells what is missing.
Dataset wholeCellsAt(const std::vector<std::int32_t>& columns, const Layout& layout, DatasetHandle source,
                     bool hides);

// A file may have a mask and a number for missing cells. A JPEG changes that number in them: what the mask hides gets it
// back.
std::shared_ptr<void> withoutHidden(std::shared_ptr<void> source, const Layout& layout);

// What the warper is to read: these bands of a dataset, or all, with missing cells that are told apart from others.
// `aside` moves them to the upper left by this part of a cell.
std::shared_ptr<void> forWarper(std::shared_ptr<void> source, const Layout& layout,
                                const std::vector<std::int32_t>& bands = {}, double aside = 0);

// A dataset together with the one that it reads from, which must outlive it.
std::shared_ptr<void> above(std::shared_ptr<void> source, Dataset dataset);

// Whether the view's cells are whole cells of the source: then they are copied, not computed.
bool showsWholeCells(const View& view);

// The view as a dataset, with all that it reads from.
std::shared_ptr<void> datasetOfView(const View& view, std::int32_t dataType = 0);

// Computes the view's cells straight into a file, in several threads.
void warpInto(DatasetHandle target, const View& view, std::int32_t threads, const Progress& progress);

// The warper loses some of a raster around a pole where it computes the cells up to the other pole with them, which has
// no place there. So many rows are safe.
std::int32_t rowsAtOnce(const View& view);
// The same cells, computed when they are read, with little memory however many of the source lie below each.
std::shared_ptr<CellSource> cellsByParts(const View& view);
// Of each cell the one of the source that lies below its centre, in the source's own type, where it has some:
// others are not read. Null where the source has none, or its cells have to be told apart by more than their values.
std::shared_ptr<CellSource> pickedCells(const View& view);

// As the engine says it (rasterengine.h).
std::shared_ptr<RasterFile> placedCells(const std::shared_ptr<CellSource>& source, const CellGrid& grid,
                                        const std::vector<std::int32_t>& columns);

}  // namespace qiro::raster
