// Gives conditions the meaning that they have in files, where PostgreSQL refuses them or answers otherwise:
//
//   NAME = 5          a column of texts is compared with the text '5'
//   POP = '5'         a column of numbers with the number that the text has
//   POP < 'many'      a text that has none is greater than every number
//   NAME < 'b'        texts have the order of their letters' numbers, whatever the database's collation is
//   POP * 100000 > 5  whole numbers have no end
#pragma once

#include "platform/geodatabase/postgres/serverdialect.h"

namespace qiro::store::postgres {

Expression withMeaningOfFiles(Expression condition, const ServerDialect& dialect);
std::vector<OrderTerm> withMeaningOfFiles(std::vector<OrderTerm> order, const ServerDialect& dialect);

}  // namespace qiro::store::postgres
