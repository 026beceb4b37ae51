// A new plain table at the place that a tool's output names.
//
//   RETURN_IF_FAILED(createTable(output.get(), utilities.get(), {{L"VALUE", qiroFieldTypeString}},
//   table.out()));
#pragma once

#include <initializer_list>

#include "platform/geodatabase/dataelement.h"
#include "platform/geodatabase/table.h"
#include "platform/gp/utilities.h"

namespace sample {

struct ColumnInfo {
  const wchar_t* name;
  qiro::qiroFieldType type;
};

// With a field of ids before the given ones.
qiro::HRESULT createTable(qiro::IDataElement* output, qiro::IGPUtilities* utilities,
                          std::initializer_list<ColumnInfo> columns, qiro::ITable** table);

}  // namespace sample
