// Others may put new rows in the place of those that a cursor is still to change. It ends then as if there were no more,
// and what it has written stays. Who asks for its rows can hear of it:
//
//   const RenewedRows renewed;
//   if (rows->NextRow(row.out()) == S_FALSE && !renewed.table().empty()) …
#pragma once

#include <string>

namespace qiro {

class RenewedRows {
 public:
  RenewedRows() : outer_(ofThread()) { ofThread() = this; }
  ~RenewedRows() { ofThread() = outer_; }
  RenewedRows(const RenewedRows&) = delete;
  RenewedRows& operator=(const RenewedRows&) = delete;

  const std::wstring& table() const { return table_; }  // empty: nothing was told

  // For readers, behind their last row.
  static void tell(const std::wstring& table) {
    if (RenewedRows* const listener = ofThread()) listener->table_ = table;
  }

 private:
  static RenewedRows*& ofThread();

  RenewedRows* const outer_;
  std::wstring table_;
};

}  // namespace qiro
