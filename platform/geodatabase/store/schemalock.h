// Schema locks as callers see them.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro {

HRESULT changeSchemaLock(store::WorkspaceStore& store, std::wstring_view dataset, qiroSchemaLock lock);
HRESULT currentSchemaLocks(store::WorkspaceStore& store, std::wstring_view dataset,
                           IEnumSchemaLockInfo** locks);

}  // namespace qiro
