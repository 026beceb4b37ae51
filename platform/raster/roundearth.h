// A raster around the whole earth has no ends: where its longitudes begin is a matter of its file. Who wants cells
// beyond its last column gets those of its first ones. A smaller one lies where whole turns bring it, which may be on
// both sides of what is wanted.
//
//   view.source = beginningFor(view.layout, view.source);
#pragma once

#include <memory>

#include "platform/raster/cells.h"

namespace qiro::raster {

// The source, or the same cells where `wanted` has more of them. They are read where they lie.
std::shared_ptr<CellSource> beginningFor(const Layout& wanted, const std::shared_ptr<CellSource>& source);

// With a column more at both ends, for who looks at neighbours: beside the first column lies the last one.
std::shared_ptr<CellSource> withoutSeam(const std::shared_ptr<CellSource>& source);

}  // namespace qiro::raster
