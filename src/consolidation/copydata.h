// Every dataset that something in a package uses comes here, and is kept where it lies or copied by the road
// that fits it.
//
//   const Packed roads = copyData(run, dataset);
//   layer->put_DataSource(roads.dataset) …
//
// PackageRun::routes says which road was taken.
#pragma once

#include "src/consolidation/packagerun.h"
#include "src/consolidation/source.h"

namespace qiro::consolidation {

struct Packed {
  ComPtr<IDataset>
      dataset;          // what is to be used from now on; null where a warning says that nothing was copied
  bool isKept = false;  // the source itself, since it stays where it lies
  String path = {};     // by which values name it in the package, where only others can open it there
  bool isPrivate = false;  // kept since it is nobody else's: documents do not name it either
};

Packed copyData(PackageRun& run, const ComPtr<IDataset>& dataset);

// Records a copy that was made of a source, and hands it on. `fields`: what they are called in the copy; none
// where all keep their names.
Packed recordCopy(PackageRun& run, const Source& source, const ComPtr<IDataset>& copy,
                  NamesInCopy fields = {});

}  // namespace qiro::consolidation
