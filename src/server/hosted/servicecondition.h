// Conditions of hosted layers with the meaning that they have for the layer's service, which hands them to its
// database as they are. Here they are read in the language of conditions (platform/geodatabase/condition.h),
// where LIKE ignores letter case, and much of what databases know is missing.
#pragma once

#include <optional>
#include <string>

#include "platform/geodatabase/table.h"

namespace qiro {

// What the layer itself says: which of the table's rows it shows. Nothing for a query that the database might
// answer in another way than the table's readers.
std::optional<std::wstring> definitionQueryHere(const std::wstring& query, ITable& table);

// What the layer's users ask for. Nothing where that depends on the order of texts, which is the database's own.
std::optional<std::wstring> conditionHere(const std::wstring& condition, ITable& table);

}  // namespace qiro
