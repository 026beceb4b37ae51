// The tables, rasters and whole geodatabases that a run has changed, and that stay so whatever becomes of it: what is
// committed is final.
//
//   const ChangedTables changed;        // from here on: by this thread, and by all that work for it
//   … run the tool …
//   changed.names();                    // "trees"
//
// A change counts for a run when the transactions have been kept that it has begun around it. Data that the run has made is
// none, and what it puts in place of old data is one when that cannot come back any more. What belongs to a run belongs to
// those around it, too.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/com/caller.h"
#include "platform/geodatabase/place.h"

namespace qiro {

class ChangedTables {
 public:
  ChangedTables();
  static bool isOn();  // for this thread
  // By its run. New tables need not be known.
  static bool isChanged(const Place& table);

  std::vector<std::wstring> names() const;
  // Nothing has been changed in any other place.
  bool areIn(const std::vector<Place>& places) const;

  struct Run;

 private:
  const std::shared_ptr<Run> run_;
  const OfCaller<Run>::Scope scope_;
};

// A geodatabase, a folder or a file that goes as a whole: a change for all runs that have begun since it was made.
class WholeRemoval {
 public:
  explicit WholeRemoval(std::wstring path);  // while it is there
  void done() const;

 private:
  std::wstring path_;
  std::int64_t madeAt_;
};

}  // namespace qiro
