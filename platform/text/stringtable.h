// Tables of numbered texts in files: "ID = TEXT" a line, "#" begins a comment, and \n \t \r \\ \s
// (a blank at an end) are written with a backslash. A text may have a key beside its number: "ID KEY = TEXT".
//
// A module's own texts lie beside it, as resources/NAME.strings.LANGUAGE.txt; the user's language
// is chosen by the locale and falls back text by text to English.
#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "platform/os/module.h"

namespace qiro {

class StringTable {
 public:
  // Adds the texts of a file; those that are there already stay. False when it cannot be read.
  bool load(const std::wstring& path);
  const std::wstring* find(unsigned id) const;
  const std::wstring* find(std::wstring_view key) const;
  std::size_t size() const { return texts_.size(); }

 private:
  std::unordered_map<unsigned, std::wstring> texts_;
  std::unordered_map<std::wstring, unsigned> keys_;
};

// The table of a module, read once. An unknown module has an empty table.
const StringTable& stringTableOf(HINSTANCE module);

// The message catalogue, which belongs to no single module.
const StringTable& installedMessages();

}  // namespace qiro
