// The rows of a new output that each come from one row of one source keep their object ids: other tables refer to
// rows by them, and so do services and their clients.
//
//   KeptIds ids(input, output, buffer);    // before the first row
//   ids.take(row);                         // for every row, before the buffer is inserted
//
// Only databases have ids that mean something. Files number rows by their places, and some views for as long as
// somebody looks: such rows are numbered by the output, and so are all rows of an output that is a file.
#pragma once

#include "platform/com/comptr.h"
#include "platform/geodatabase/cursor.h"
#include "platform/geodatabase/filter.h"
#include "platform/geodatabase/table.h"
#include "platform/text/bstring.h"

namespace qiro {

class KeptIds {
 public:
  KeptIds(ITable& source, ITable& output, const ComPtr<IRowBuffer>& buffer);
  ~KeptIds();
  KeptIds(const KeptIds&) = delete;
  KeptIds& operator=(const KeptIds&) = delete;

  bool areKept() const { return transfer_ != nullptr; }
  HRESULT take(IRow* row) const;
  // The filter, which may be null, with the rows in the order of their ids where the source is a server: files take
  // them many times as fast so.
  ComPtr<IQueryFilter> inOrder(const ComPtr<IQueryFilter>& filter) const;

 private:
  FieldPair ids_{-1, -1};
  BString order_;
  ComPtr<IRowValueTransfer> transfer_;  // of the buffer; null where ids are the output's to give
  ComPtr<ITableKeepIds> output_;
};

}  // namespace qiro
