// For who finds rows first and reads them again in another order: both see one state of the table, where its readers keep
// one.
//
//   KeptState state(table);            // before the first row is found
//   while (rows->next()) …;
//   again.asOf = state.asOf();
//   rows = table.read(again);          // the state may go when it has come to its first row
#pragma once

#include "platform/geodatabase/store/joinstore.h"

namespace qiro::store {

class KeptState {
 public:
  // A reader that stands at a row keeps its state.
  explicit KeptState(TableStore& table) {
    TableStore& first = firstOf(table);
    if (!first.changesOfOthers()) return;
    RowQuery query;
    query.fields = {std::max(first.info()->oid, 0)};
    reader_ = first.read(query);
    reader_->next();
    asOf_ = first.changesOfOthers();
  }

  std::optional<std::int64_t> asOf() const { return asOf_; }
  std::unique_ptr<RowReader> takeReader() { return std::move(reader_); }

 private:
  // A join would read its other table for that.
  static TableStore& firstOf(TableStore& table) {
    const auto* const join = dynamic_cast<JoinStore*>(&table);
    return join ? firstOf(join->first()) : table;
  }

  std::optional<std::int64_t> asOf_;  // none where nobody can tell
  std::unique_ptr<RowReader> reader_;
};

}  // namespace qiro::store
