// Offered by insert cursors. Where a workspace has no transactions, this takes back what a failed tool has
// written: the rows that this cursor has inserted go, and no others.
#pragma once

#include "platform/com/guid.h"
#include "platform/com/unknown.h"

namespace qiro {

struct IInsertUndo : IUnknown {
  static constexpr GUID iid = "{5E0C1B6B-6B53-4C43-9B1E-0D6C2B2F7A64}"_guid;
  virtual HRESULT UndoInserts() = 0;
};

}  // namespace qiro
