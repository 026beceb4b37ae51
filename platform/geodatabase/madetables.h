// The tables that one piece of work has made in databases. Who takes the work back drops these and no others.
//
//   const MadeTables made;           // from here on: for this thread, and for all that work for it
//   … run the tool …
//   if (MadeTables::has(*table)) …   // the tool has made it, and it was not there before
//
// A table is known by the number that its server has for it: another one of its name is another one. Only this
// process is watched. A host whose tools run elsewhere notes by itself what they have made.
#pragma once

#include <mutex>
#include <set>
#include <string>

#include "platform/com/caller.h"
#include "platform/geodatabase/table.h"

namespace qiro {

class MadeTables {
 public:
  MadeTables();

  static void note(ITable& table);    // nothing happens where nobody keeps a record
  static bool has(ITable& table);     // false where the database has no such numbers
  static void forget(ITable& table);  // others have it now: it stays, whatever becomes of the work

  // What takes the place of another one's table is not for the work to drop: others may show what has that name.
  static void replacing(IWorkspace& workspace, const std::wstring& old);

  struct Record {
    std::mutex mutex;
    std::set<std::wstring> tables;
    std::set<std::wstring> othersNames;
  };

 private:
  const OfCaller<Record>::Scope record_;
};

}  // namespace qiro
