// Gives conditions the meaning that they have in files, where PostgreSQL refuses them or answers otherwise. What is
// written beside a field has its type already (store/typedcondition.h).
//
//   NAME = POP        a text is compared by the number that it has, and equal to none if it has none
//   NAME < 'b'        texts have the order of their letters' numbers, whatever the database's collation is
//   POP * 100000 > 5  whole numbers have no end
#pragma once

#include "platform/geodatabase/postgres/serverdialect.h"

namespace qiro::store::postgres {

Expression withMeaningOfFiles(Expression condition, const ServerDialect& dialect);
std::vector<OrderTerm> withMeaningOfFiles(std::vector<OrderTerm> order, const ServerDialect& dialect);

}  // namespace qiro::store::postgres
