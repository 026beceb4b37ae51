// The schema of a table for who appends rows with the fields that he was told (toldfields.h): it has these, in their order.
#pragma once

#include "platform/geodatabase/sqlite/tableschema.h"

namespace qiro::store {

std::shared_ptr<const TableSchema> withFieldsOf(const TableInfo& told,
                                                const std::shared_ptr<const TableSchema>& now);

}  // namespace qiro::store
