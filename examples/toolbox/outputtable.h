// A new plain table at the place that a tool's output names; and the same told before the tool runs.
//
//   constexpr ColumnInfo kColumns[] = {{L"VALUE", qiroFieldTypeString}};
//   describeTable(values, kOutput, kColumns);               // in UpdateParameters
//   createTable(output, utilities, kColumns, table.out());  // in Execute
#pragma once

#include <span>

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/utilities.h"

namespace sample {

struct ColumnInfo {
  const wchar_t* name;
  qiro::qiroFieldType type;
  bool isLarge = false;  // whole numbers of 64 bits
};

// Both with a field of ids before the given ones.
qiro::HRESULT createTable(qiro::IDataElement* output, qiro::IGPUtilities* utilities,
                          std::span<const ColumnInfo> columns, qiro::ITable** table);
void describeTable(qiro::IArray* values, std::int32_t output, std::span<const ColumnInfo> columns);
// With all of its fields given.
void describeTable(qiro::IArray* values, std::int32_t output, qiro::IFields* fields);

}  // namespace sample
