// Other programs write tables anew while somebody has them open, or has rows of them selected. Such rows are
// no more, and their ids mean others in the new data: who uses them is told so.
#pragma once

#include "platform/com/comptr.h"

namespace qiro {

struct IFIDSet;
struct ITable;

// Whether new data lies where this open table was found, or none. Who opens its place gets what is there.
bool isReplaced(IUnknown* table);
// The table in which these rows were selected, if it is replaced; else null.
ComPtr<ITable> replacedTableOf(IFIDSet* rows);

// Throw when they are.
void refuseReplaced(IUnknown* selectedIn);
void refuseReplaced(IFIDSet* rows);

}  // namespace qiro
