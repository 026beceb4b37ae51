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

// The cells as a list of their own; null when there is no memory.
ComPtr<IArray> ArrayOf(const Record& record);
// An array whose items have the name and the type name given when it is written as XML.
ComPtr<IArray> TypedArray(const wchar_t* itemType);
// Records as XML: an array, with items of the type name given, of arrays of values.
HRESULT AddXmlRecords(IXMLSerializeData* data, const wchar_t* recordType, const std::vector<Record>& records);
HRESULT ReadXmlRecords(IXMLSerializeData* data, std::vector<Record>& records);

}  // namespace qiro
