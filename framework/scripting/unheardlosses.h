// What cursors of a script could not keep that ended where nobody hears of it: by "del", or with their function. The next
// call says so, or the script's end.
//
//   losses.noteAnswer(L"InsertCursor", cursor);   // of the geoprocessor
//   losses.noteRow(cursor, L"InsertRow");
//   losses.drop(cursor);                          // by "del"
//   losses.refuse();                              // the next call: throws what was lost
//
// Who holds a turn (scriptturn.h) may use them: other threads let go of their cursors in one.
#pragma once

#include <map>
#include <string>

#include "platform/os/forks.h"
#include "platform/text/string.h"
#include "platform/text/variantvalue.h"

namespace qiro {

class UnheardLosses {
 public:
  void noteAnswer(const std::wstring& member, const Variant& answer);
  void noteRow(IUnknown* cursor, const std::wstring& member);
  // The caller hears why his call has failed, and need not hear it again from his cursors.
  void noteHeard(const std::wstring& words);

  // Other objects have nothing to end. Throws what could not be kept.
  void end(IUnknown* cursor);
  // The same for who can do nothing about it.
  void drop(IUnknown* cursor);
  bool dropNext();  // of those that write; false when none is left

  String take();
  void refuse();

 private:
  struct Writer {
    bool hasWritten = false;  // since rows were last kept
    // What calls were refused for since, the last ones. A tool says what cursors have lost, and they say it again at their ends.
    String heard;
  };
  String& words() { return words_[forksSoFar()]; }

  std::map<IUnknown*, Writer> writers_;
  std::map<unsigned, String> words_;  // a child leaves its parent's to that one
};

}  // namespace qiro
