// Conditions over fields that are called otherwise.
//
//   BString now;
//   RETURN_IF_FAILED(renameFieldsInClause(L"lots.NAME = 'a'", newName, now.out()));
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/com/bstr.h"
#include "platform/com/comptr.h"

namespace qiro {

// Asked for each field as it stands in the condition, "lots.NAME"; answers the parts of the new name, and
// none for a field that keeps its own.
using NewFieldName = std::function<std::vector<std::wstring>(const std::wstring& name)>;

// A table that a query in the condition reads.
struct RenamedTable {
  std::vector<std::wstring> name;  // the parts of the new one; none: it keeps its own
  // The new name of a field, and nothing for one that the table has not. Null: nobody knows its fields.
  std::function<std::wstring(const std::wstring& name)> field = nullptr;
  // Whether a field is called so now.
  std::function<bool(const std::wstring& name)> has = nullptr;
};
// Asked for each table as it stands in the condition; without a name for the one that the condition is about.
using NewTableName = std::function<RenamedTable(const std::wstring& name)>;

// A condition in which nothing changes stays as it was written. E_INVALIDARG for a text that is no condition.
// Without `newTable` queries keep their names.
HRESULT renameFieldsInClause(const wchar_t* clause, const NewFieldName& newName, BSTR* renamed,
                             const NewTableName& newTable = nullptr);

}  // namespace qiro
