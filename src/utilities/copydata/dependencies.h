// What a dataset needs that is copied alone out of a feature dataset: the classes related to it, and the
// classes inside it.
#pragma once

#include <set>

#include "src/utilities/copydata/datasetlists.h"

namespace qiro {

// One walk over related classes. It puts the datasets that it needs back into a mapping that they were taken
// out of.
struct DependencyWalk {
  IArray* removed = nullptr;            // names of what was taken out
  INameMapping* mapping = nullptr;      // the one that lost them
  IArray* keepAll = nullptr;            // collects what stays; may be null
  IEnumNameMapping* tree = nullptr;     // all mappings of the transfer
  IWorkspace* source = nullptr;         // datasets of other workspaces are left alone
  std::set<String, LessNoCase> seen{};  // relationships may run in circles
};

void CollectDependentDatasets(IDatasetName* dataset, DependencyWalk& walk);
void AddRelatedClasses(IObjectClass* objectClass, DependencyWalk& walk, bool recursing);

}  // namespace qiro
