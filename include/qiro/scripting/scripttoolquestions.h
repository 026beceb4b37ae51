// What the script of a tool asks its host about the tool: questions in the form of a property's name, with a
// number behind the words where a parameter is meant.
//
//   channel.describe(object, scripttool::question(scripttool::kGetText, 2), answer.out());
#pragma once

#include "platform/text/string.h"

namespace qiro::scripttool {

inline constexpr wchar_t kCount[] = L"ScriptTool.Count";
inline constexpr wchar_t kGetValue[] = L"ScriptTool.GetValue";
inline constexpr wchar_t kSetValue[] = L"ScriptTool.SetValue";  // the object that is asked about is the value
inline constexpr wchar_t kGetText[] = L"ScriptTool.GetText";
inline constexpr wchar_t kSetText[] = L"ScriptTool.SetText";
inline constexpr wchar_t kSettings[] = L"ScriptTool.Settings";
inline constexpr wchar_t kSource[] = L"ScriptTool.Source";  // of a script that has no file of its own

inline String question(const wchar_t* words, std::int32_t parameter) {
  return String::formatted(L"%s %d", words, parameter);
}

}  // namespace qiro::scripttool
