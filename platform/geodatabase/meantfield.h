// Which field a text means, and which the fields of rows that come from elsewhere.
#pragma once

#include <memory>
#include <vector>

#include "platform/geodatabase/fields.h"
#include "platform/text/string.h"

namespace qiro {

// What scripts and tools say of fields, as conditions and filters have it (store/namedfields.h): "Nr" is no "Haus.Nr".
//
//   const NamedFields fields(*list, L"lots");
//   fields.find(L"lots.NAME")         // as "NAME"; the place in the list, or -1
//   fields.list(L"ID;'Haus Nr'")      // what is no field is refused by its name
class NamedFields {
 public:
  struct Ordered {
    std::int32_t field = -1;
    bool isDescending = false;
  };

  explicit NamedFields(IFields& fields, const String& table = {});  // which are read with the first question

  std::int32_t find(const String& name) const;
  std::vector<std::int32_t> list(const String& names) const;     // empty for "*", which are all
  std::vector<Ordered> order(const String& order) const;         // "NAME D;ID"
  String listOf(const std::vector<std::int32_t>& fields) const;  // as filters take it: "NAME,ID"

 private:
  struct Names;
  std::shared_ptr<Names> names_;
};

// For names that were written down when the data lay elsewhere, as maps and packages have them: "town.dbo.lots.NAME" for
// "NAME". The whole name counts first, then that which a joined field has in its own table, then the longest end that both
// have; the first of equals. -1 for none.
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
