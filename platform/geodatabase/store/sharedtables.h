// Kinds of geodatabases whose tables others use beside us, with views, rules and rights that only the
// server knows.
#pragma once

#include <memory>
#include <string>
#include <string_view>

namespace qiro::store {

class SharedTables {
 public:
  // Throws when the table could not be replaced in the end (WorkspaceStore::takePlace). Whoever makes
  // `draft` for that is told then if its fields speak against it.
  virtual void testReplacing(std::wstring_view name, std::wstring_view draft) = 0;
  // As long as the answer lives, the name means the table `draft` to this process, also when that is still to be
  // made. Others go on with what lies there.
  virtual std::shared_ptr<void> nameDraft(std::wstring_view draft, std::wstring_view name) = 0;
  // For an old table that comes back: `draft` has its name again, and the other one goes.
  virtual void takeName(std::wstring_view draft, std::wstring_view name) = 0;
  // Who is logged in, where others may see other rows of the table; empty where all see the same.
  virtual std::wstring readerOf(std::wstring_view name) = 0;
  // Whether somebody else changes the table's columns just now: who reads it waits for him.
  virtual bool isBeingChanged(std::wstring_view name) = 0;

 protected:
  ~SharedTables() = default;
};

}  // namespace qiro::store
