// For who finds rows by a condition and deletes them later: those that others have changed meanwhile, so that they do not
// fulfil it any more, stay.
//
//   const FoundRows found(table, filter);   // before they are looked for
//   …                                       // a transaction begins
//   const auto held = found.hold(ids);      // takes out the ids of those that stay
//   RETURN_IF_FAILED(deletion->DeleteRows(found.setOf(ids).get()));
//
// As long as it lives, "now" is one moment in all conditions of the thread.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "platform/com/comptr.h"
#include "platform/geodatabase/conditiontime.h"

namespace qiro {

struct IFIDSet;
struct IQueryFilter;
struct ITable;

class FoundRows {
 public:
  // `filter`: what they all fulfil; of a join, which has other names, only their ids count.
  FoundRows(ITable* table, IQueryFilter* filter);

  // Nobody else changes the rows that are left before the transaction ends; where there is none, as long as the answer
  // lives.
  std::shared_ptr<void> hold(std::vector<std::int32_t>& rows) const;
  // Some of them, to be deleted: refused when others have filled the table anew since they were looked for.
  ComPtr<IFIDSet> setOf(std::span<const std::int32_t> rows) const;
  IQueryFilter* condition() const { return condition_.get(); }  // null for none

 private:
  ComPtr<ITable> table_;
  ComPtr<IQueryFilter> condition_;
  std::optional<std::int64_t> asOf_;  // what others had written then
  std::int64_t filling_ = 0;          // which rows the ids meant
  const ConditionTime time_;
};

}  // namespace qiro
