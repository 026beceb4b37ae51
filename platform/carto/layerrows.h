// What a layer or a standalone table shows of its data. Both kinds say the same under interfaces of their
// own; here it is asked for once.
//
//   LayerRows rows = rowsOf(layer);   // where the definition holds, and among the ids
#pragma once

#include "platform/carto/layer.h"
#include "platform/text/string.h"

namespace qiro {

struct IFIDSet;

struct LayerRows {
  String where;         // empty for no condition
  ComPtr<IFIDSet> ids;  // null for all; an empty set for a selection that found nothing
};
// The rows that a tool works on: those that the layer is about and, when something was selected, of them the
// selected ones.
LayerRows rowsOf(IUnknown* layer);

// The selection that the layer shows: its own or, where it says so, the one that defines it. Null for none.
ComPtr<ISelectionSet> selectionOf(IUnknown* layer);
String definitionOf(IUnknown* layer);
ComPtr<IUnknown> dataOf(IUnknown* layer);  // its feature class or table; null when it is not there
String nameOfLayer(IUnknown* layer);

}  // namespace qiro
