// SearchBox: what the envelopes of a table's shapes must meet to be found in a box.
//
// An island across 180 degrees whose ring has the numbers of both sides has an envelope around the rest of the earth. Who
// looks for areas more than a quarter of a turn to the east or west asks for such envelopes as well; whether the shape
// lies there is for who reads it.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

struct SearchBox : Box {
  SearchBox(const TableInfo& table, const Box& box);
  bool meets(const Box& envelope) const {
    return !Disjoint(envelope) || (around && !around->Disjoint(envelope));
  }

  // Its sides are exchanged: who meets it reaches from XMin on to the east, and from XMax on to the west.
  std::optional<Box> around;
};

}  // namespace qiro::store
