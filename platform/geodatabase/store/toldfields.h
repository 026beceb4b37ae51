// The fields of a table as somebody was told them. Others may have made it anew since, with its columns in another order, of
// other types, or without some: values go by names, and never into what has become another field.
#pragma once

#include "platform/geodatabase/store/rowstore.h"

namespace qiro::store {

// Where the field lies by now; -1 when it is gone, or has values of another type.
std::int32_t placeNow(const FieldInfo& told, const TableInfo& now);

// The same for who writes into these fields of `told`: refused by their names.
std::vector<std::int32_t> placesToWrite(const TableInfo& told, std::span<const std::int32_t> fields,
                                        const TableInfo& now);
// For new rows, which have all fields of `told`.
std::vector<std::int32_t> placesToWrite(const TableInfo& told, const TableInfo& now);

}  // namespace qiro::store
