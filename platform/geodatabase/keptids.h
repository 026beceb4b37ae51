// New rows keep the object ids of those that they come from: other tables refer to rows by them, and so do services
// and their clients.
//
//   const KeptIds ids(copy);                   // a table that was made like its source: whatever the rows hold
//
//   KeptIds ids(source, output, buffer);       // a new output, each row of which comes from one row of the source
//   ids.take(row);                             // for every row, before the buffer is inserted
//
//   if (KeptIds::areFree(source, …, output)) … // the same for a table that stands, and has no rows
//
// In the second case it is asked whether the ids mean anything. Files number rows by their places, and some views for as
// long as somebody looks: the output numbers such rows anew, and so does every output that is a file.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"

namespace qiro {

class KeptIds {
 public:
  explicit KeptIds(ITable& copy);  // global ids, too
  KeptIds(ITable& source, ITable& output, const ComPtr<IRowBuffer>& buffer);
  // Asked in the transaction that writes the rows: until it ends nobody else gives these ids to others. The selection and
  // the filter say which rows of the source come; both may be null.
  static bool areFree(ITable& source, ISelectionSet* selection, const ComPtr<IQueryFilter>& filter,
                      ITable& output);
  ~KeptIds();
  KeptIds(const KeptIds&) = delete;
  KeptIds& operator=(const KeptIds&) = delete;

  bool areTaken() const { return transfer_ != nullptr; }
  HRESULT take(IRow* row) const;

 private:
  ComPtr<ITableKeepIds> keeper_;  // null where the table numbers its rows
  bool areGlobalKept_ = false;
  FieldPair fields_{-1, -1};            // of the ids
  ComPtr<IRowValueTransfer> transfer_;  // of the buffer
};

// The filter for such rows, which may be null. From a server they come in the order of their ids when a file takes them,
// unless the filter has another one: it does so several times as fast.
ComPtr<IQueryFilter> inOrderOfIds(const ComPtr<IQueryFilter>& filter, ITable& source, ITable& output);

}  // namespace qiro
