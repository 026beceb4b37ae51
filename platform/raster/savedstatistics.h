// Statistics of a raster that are gathered while its cells are saved, so that nobody reads them again.
#pragma once

#include "platform/raster/rasterengine.h"

namespace qiro {

struct IRasterDataset;

namespace raster {

class SavedStatistics {
 public:
  virtual ~SavedStatistics() = default;
  // Gives the saved raster what was gathered, if all of its cells went by.
  virtual void keep(IRasterDataset* saved) = 0;
};

// Looks at the cells that the view's source delivers from now on. Null when this thread's settings ask for no
// statistics, and for views that show other cells than their source has.
std::shared_ptr<SavedStatistics> gatherStatistics(View& view);

// Reads all cells, or some of them. A band without any value has none.
std::vector<std::optional<BandStatistics>> statisticsOf(CellSource& cells, const StatisticsRequest& request,
                                                        const Progress& progress);

}  // namespace raster
}  // namespace qiro
