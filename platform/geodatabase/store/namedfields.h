// Reads lists of fields and orders, as scripts, filters and tools write them.
//
//   ID;'Haus Nr'       fields, between semicolons or commas, in quotes or without
//   ID, a,b            "a,b" is one field where there is no "a"
//   NAME D;'Haus Nr'   an order; "Klasse A" goes by "Klasse" where there is one
//
// Each name means what TableInfo::meant says. What is no field is refused by its name, that of another table's too.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

std::vector<std::int32_t> fieldsIn(const TableInfo& table,
                                   std::wstring_view names);  // none for "*", which are all

struct OrderedField {
  std::int32_t field = -1;
  bool isDescending = false;
};
std::vector<OrderedField> orderIn(const TableInfo& table, std::wstring_view order);

}  // namespace qiro::store
