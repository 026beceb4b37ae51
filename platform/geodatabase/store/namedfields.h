// What the words of conditions, scripts, filters and tools mean among the fields of a table.
//
//   ID;'Haus Nr'       fields, between semicolons or commas, in quotes or without
//   ID, a,b            "a,b" is one field where there is no "a"
//   NAME D;'Haus Nr'   an order; "Klasse A" goes by "Klasse" where there is one
#pragma once

#include <span>

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// The field that a name in a text means: that of this name; in a join the first that its own table calls so; either with as
// much of the table's name before it as the writer likes, "lots.NAME", "town.dbo.lots.NAME". Never by a part of a name: "Nr"
// is not "Haus.Nr". And databases have names for the ids of rows that no list shows. -1 for none.
std::int32_t fieldMeant(const TableInfo& table, std::wstring_view name);
std::wstring dotted(std::span<const std::wstring> name);  // "lots.NAME"

// Throws for what is no field. None for "*", which are all.
std::vector<std::int32_t> fieldsIn(const TableInfo& table, std::wstring_view names);

struct OrderedField {
  std::int32_t field = -1;
  bool isDescending = false;
};
// The same for what is no order.
std::vector<OrderedField> orderIn(const TableInfo& table, std::wstring_view order);

}  // namespace qiro::store
