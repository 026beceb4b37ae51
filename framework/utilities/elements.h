// Data elements made from data: what a dataset looks like, without holding it open.
#pragma once

#include "platform/geodatabase/dataelement.h"
#include "platform/text/string.h"

namespace qiro {

// The element of the thing that a name stands for, with its catalog path; null when it cannot be opened.
ComPtr<IDataElement> elementOfName(IName* name);
// The same for open data. A view of a table has no place of its own: its element has no path.
ComPtr<IDataElement> elementOfData(IUnknown* data);
// Fills an element with what an open dataset says; its path stays.
HRESULT describeDataset(IUnknown* dataset, IDataElement* element);
// The field that a name means to a tool, "NAME" for "lots.NAME" of a join; null for none.
ComPtr<IField> fieldMeant(IDETable& table, const String& name);

}  // namespace qiro
