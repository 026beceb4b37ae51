// Comparisons of numbers with texts, which PostgreSQL refuses, with the answers that files give:
//
//   NAME = 5        a column of texts is compared with the text '5'
//   POP = '5'       a column of numbers with the number that the text has
//   POP < 'many'    a text that has none is greater than every number
#pragma once

#include "platform/geodatabase/postgres/serverdialect.h"

namespace qiro::store::postgres {

Expression withComparableTypes(Expression condition, const ServerDialect& dialect);

}  // namespace qiro::store::postgres
