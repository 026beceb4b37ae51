// Cells of value tables and data tables: values, or null.
#pragma once

#include <vector>

#include "platform/gp/parameter.h"
#include "platform/xml/xmlserialize.h"

namespace qiro {

using Cell = ComPtr<IGPValue>;
using Record = std::vector<Cell>;

// A copy of a cell for another table: model variables are shared, everything else is cloned; a value
// that has no copy is E_FAIL.
HRESULT CopyCell(const Cell& cell, Cell& copy);
// The cell with its inline variables filled in; the cell itself when there are none.
Cell ResolveCell(IInlineVariableExpander* expander, const Cell& cell, IGPVariableManager* variables);

// Records as XML: an array of arrays of values.
HRESULT AddXmlRecords(IXMLSerializeData* data, const std::vector<Record>& records);
HRESULT ReadXmlRecords(IXMLSerializeData* data, std::vector<Record>& records);

}  // namespace qiro
