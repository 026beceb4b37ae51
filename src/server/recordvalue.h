// Rows as values of tools.
#pragma once

#include "platform/geodatabase/recordset.h"
#include "platform/gp/servicevalues.h"
#include "platform/gp/value.h"

namespace qiro {

// A value with the rows of the table, which it names the fields of: of the kind for features, if it has some and
// they are wanted. Throws.
ComPtr<IGPValue> recordValue(ITable& table, const ComPtr<IRecordSet>& records, bool asFeatures = true);

// The same rows in a value that does not say where they lie on this machine; null for one that does not do so.
ComPtr<IGPValue> withoutPath(IGPValue* value);

// A client may send the address of a layer in place of its rows: the value with these. Null for a value that
// names no layer, or has rows already. Throws.
ComPtr<IGPValue> withLayerRows(IGPValue* value);

}  // namespace qiro
