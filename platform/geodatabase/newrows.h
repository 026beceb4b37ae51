// Offered by insert cursors: rows that have the fields which the cursor has told, by the same numbers. Those that the table
// makes have its fields as they are by now, and others may have made it anew since.
#pragma once

#include "platform/com/guid.h"
#include "platform/com/unknown.h"

namespace qiro {

struct IRowBuffer;

struct INewRows : IUnknown {
  static constexpr GUID iid = "{B0C6E1D4-93A7-4D0F-8E52-6A1F7C3B2D98}"_guid;
  virtual HRESULT CreateRowBuffer(IRowBuffer** buffer) = 0;
};

}  // namespace qiro
