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
// A condition in which nothing changes stays as it was written. E_INVALIDARG for a text that is no condition.
HRESULT renameFieldsInClause(const wchar_t* clause, const NewFieldName& newName, BSTR* renamed);

}  // namespace qiro
