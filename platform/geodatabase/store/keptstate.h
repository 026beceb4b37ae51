// For who finds rows first and reads them again in another order: both see one state of the table, where its readers keep
// one.
//
//   KeptState state(table);
//   while (rows->next()) state.keep(rows->id()), …;
//   again.asOf = state.asOf();
//   rows = table.read(again);          // the state may go when it has come to its first row
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

class KeptState {
 public:
  explicit KeptState(TableStore& table) : table_(&table), asOf_(table.changesOfOthers()) {}

  // `row`: the first that was found; others do nothing more.
  void keep(std::int64_t row) {
    if (!asOf_ || reader_) return;
    RowQuery query;
    query.fields = {std::max(table_->info()->oid, 0)};
    query.ids.emplace({row});
    query.inOrderOfIds = true;
    reader_ = table_->read(query);
    reader_->next();
  }
  std::optional<std::int64_t> asOf() const { return asOf_; }
  std::unique_ptr<RowReader> takeReader() { return std::move(reader_); }

 private:
  TableStore* table_;
  std::optional<std::int64_t> asOf_;  // none where nobody can tell
  std::unique_ptr<RowReader> reader_;
};

}  // namespace qiro::store
