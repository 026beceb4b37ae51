// The column of a table that has its shapes: what it says of them, and what they are where it says nothing.
//
// A column without a declaration takes shapes of any kind in any system. They are read in the one that most
// of them have, and go back to their own.
#pragma once

#include "platform/geodatabase/postgres/tableschema.h"

namespace qiro::store::postgres {

void readShapeColumn(References& references, Connection& connection, const ShapeDeclaration& declaration,
                     ServerSchema& schema);

// A new shape for a row of the table that the statement calls so, in the system of the row's old one.
std::string inSystemOfRow(const ServerSchema& schema, const std::string& table, const std::string& value);

}  // namespace qiro::store::postgres
