/*
 * Offers a fixed table of tools as a factory of functions. find is the one lookup by name;
 * GetFunction makes the tool itself, GetFunctionName only describes it, and GetFunctionNames lists
 * such descriptions for the whole table.
 */
#include "qiro/toolbase/tooltable.h"

#include "platform/text/bstring.h"
#include "platform/text/string.h"

namespace qiro {

ToolTable::ToolTable(const CLSID& classId, const wchar_t* name, const wchar_t* alias,
                     std::span<const ToolEntry> tools)
    : classId_(classId), name_(name), alias_(alias), tools_(tools) {}

HRESULT ToolTable::get_CLSID(CLSID* classId) { return classId ? (*classId = classId_, S_OK) : E_POINTER; }
HRESULT ToolTable::get_Name(BSTR* name) { return answerText(name_, name); }
HRESULT ToolTable::get_Alias(BSTR* alias) { return answerText(alias_, alias); }

// Case does not matter, so "Clip" finds "CLIP". Where two entries have the same name, the first
// one wins.
const ToolEntry* ToolTable::find(const wchar_t* name) const {
  for (const ToolEntry& tool : tools_) {
    if (String(name).CompareNoCase(tool.name) == 0) return &tool;
  }
  return nullptr;
}

HRESULT ToolTable::GetFunction(const wchar_t* name, IGPFunction** function) {
  if (!function) return E_POINTER;
  const ToolEntry* const tool = find(name);
  *function = nullptr;
  // An unknown name gives S_FALSE, which passes SUCCEEDED, so callers have to test the pointer
  // too.
  return tool ? answer([&] { return tool->make().copyTo(function); }) : S_FALSE;
}

HRESULT ToolTable::GetFunctionName(const wchar_t* name, IGPName** functionName) {
  if (!functionName) return E_POINTER;
  const ToolEntry* const tool = find(name);
  *functionName = nullptr;
  if (!tool) return S_FALSE;
  const auto made = create<IGPName>(CLSID_GPFunctionName);
  if (!made) return E_FAIL;
  // The spelling comes from the table, not from the caller, who may have written it in another
  // case.
  made->put_Name(tool->name);
  made->put_DisplayName(tool->displayName);
  made->put_Description(tool->description);
  // The name refers back to this factory, so that the function can be made from it later.
  made->putref_Factory(this);
  return made.copyTo(functionName);
}

HRESULT ToolTable::GetFunctionNames(IArray** names) {
  const auto list = create<IArray>(CLSID_Array);
  if (!list) return E_FAIL;
  for (const ToolEntry& tool : tools_) {
    ComPtr<IGPName> name;
    // The first failure ends the listing, and names is then not written.
    RETURN_IF_FAILED(GetFunctionName(tool.name, name.out()));
    RETURN_IF_FAILED(list->Add(name.get()));
  }
  return list.copyTo(names);
}

}  // namespace qiro
