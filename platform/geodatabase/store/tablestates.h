// Kinds of geodatabases that tell whether others have put something in a place, or changed what lies there.
#pragma once

#include <string>
#include <string_view>

namespace qiro::store {

// Of the objects that a geodatabase keeps, this kind names tables, each with a state that stateOf has answered:
// it follows what this process writes to the table.
inline constexpr const wchar_t* kMade = L"made";

class TableStates {
 public:
  // Another text when a table is another one; in files also when its rows have changed. Empty when
  // there is none.
  virtual std::string stateOf(std::wstring_view name) = 0;

 protected:
  ~TableStates() = default;
};

}  // namespace qiro::store
