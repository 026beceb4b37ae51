// Whether values that go from row to row as they are stored keep to the limits of their new field. Files of
// other programs hold numbers and texts that are too large for their own columns: nothing there refuses them.
#pragma once

#include "platform/geodatabase/cursor.h"

namespace qiro {

// Of rows of ours, beside IRowValueTransfer.
struct IFieldLimits : IUnknown {
  static constexpr GUID iid = "{0C5B6C1E-6A0F-4D0B-9C39-5B1F0E1A7D42}"_guid;
  // The first of the pairs that were taken, from `*index` on, whose value the target's field would refuse; -1 for none.
  virtual HRESULT FindBeyond(std::int32_t count, const FieldPair* fields, std::int32_t* index) = 0;
};

}  // namespace qiro
