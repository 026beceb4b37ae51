// The field that a text means which names it with more or less than its list does: "NAME", "lots.NAME",
// "town.dbo.lots.NAME". Names may have points of their own: "Petal.Length" is not "Sepal.Length".
#pragma once

#include <vector>

#include "platform/geodatabase/fields.h"
#include "platform/text/string.h"

namespace qiro {

// The whole name counts first, then that which a joined field has in its own table, then the longest end that both have;
// the first of equals. -1 for none.
std::int32_t meantField(IFields& fields, const String& name);

// A field of a source whose rows go into a table that is there already.
struct SourceField {
  // What the table may call it, the best first: what its own table or the user calls it; what a copy that is made now
  // would, "NAME_1", "Haus_Nr", "populati_1"; what one would that keeps the names of tables, "owners_NAME", "owners_NAM".
  std::vector<String> names;
  std::size_t rank = 0;   // 0: of the source's own table; others are joined to it, or of further sources
  String withTable = {};  // what the last of three names was made from: "owners.NAME"
};

// Where each leads: to one field at most, and one at most leads to each; -1 for none. Names count whole, "Haus.Nr" is
// not "Nr". Fields that could take each other's places are looked at together: the first way to call them that gives
// each a place of its own counts; where none does, the source's own choose first. Ids and shapes take no values.
std::vector<std::int32_t> meantFields(IFields& target, const std::vector<SourceField>& fields);

}  // namespace qiro
