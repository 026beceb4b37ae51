// A filter turned into what a store understands and what is left to test row by row.
#pragma once

#include "platform/geodatabase/idset.h"
#include "platform/geodatabase/table/rowobject.h"

namespace qiro {

struct Search {
  store::RowQuery query;
  std::unique_ptr<store::ShapeTest> test;  // null when the query says it all
  std::shared_ptr<RowLayout> layout;
  std::optional<std::int64_t> filling;  // in which selected rows were found, where it is known

  // `ids` narrows the search to a selection.
  Search(std::shared_ptr<const store::TableInfo> info, IQueryFilter* filter, const SortedIds* ids = nullptr);

  // Whether the row at which a reader stands belongs to the result.
  bool passes(store::RowReader& reader) const;
  // For who has found rows by their ids: throws where these mean others by now.
  void requireFilling(TableObject& table) const;

 private:
  void keepTo(const SortedIds& ids);
};

// What the rows that a filter selects are changed and deleted by.
std::vector<std::int64_t> rowsFound(TableObject& table, IQueryFilter* filter,
                                    const SortedIds* within = nullptr);
// The same for who changes them in his transaction. Nobody else does before it ends, or `held` goes.
std::vector<std::int64_t> rowsHeld(TableObject& table, IQueryFilter* filter, std::shared_ptr<void>& held,
                                   const SortedIds* within = nullptr);
// The same as a selection has them.
SortedIds idsOf(TableObject& table, IQueryFilter* filter, const SortedIds* within = nullptr);

}  // namespace qiro
