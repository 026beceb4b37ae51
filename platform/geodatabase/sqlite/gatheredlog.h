// SQLite writes and reads its log, the file "-wal", in pieces of 24 bytes and of a page. This one hands many pieces on at
// once, which saves a large copy a tenth of its time and more.
//
// What waits here never counts yet: the page that ends a transaction goes to the system with all before it, and its failure
// is SQLite's to tell.
#pragma once

#include <functional>

struct sqlite3_file;

namespace qiro::store {

class GatheredLog {
 public:
  // For a log that SQLite has just opened, which owns it. `isMade`: by this opening. `place` has it until it is closed.
  // `isUntouched`: no transaction has ever been written there.
  static void begin(sqlite3_file* opened, bool isMade, GatheredLog*& place,
                    std::function<bool()> isUntouched);

  // What is left of a transaction that was undone, while nobody else may write.
  virtual void drop() = 0;
  // While a checkpoint copies pages from here into the database they stay as they are.
  virtual void copies(bool begins) = 0;

 protected:
  ~GatheredLog() = default;
};

}  // namespace qiro::store
