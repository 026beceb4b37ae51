// Data as somebody has left it: the very table or raster, with what was in it then.
//
//   const LeftData made(place);   // what lies there now
//   …
//   made.remove();                // unless others have written there since
//
// In a geodatabase this thread's own changes do not count, and those of others do. Once there are any, the table's note of its
// last change decides whether they were here. In a folder every change counts. On servers and in memory nobody can tell
// (`isKnown`).
#pragma once

#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "platform/geodatabase/place.h"
#include "platform/geodatabase/replaceddata.h"
#include "platform/os/filestate.h"

namespace qiro {

class LeftData {
 public:
  explicit LeftData(const Place& place);
  const Place& place() const { return place_; }
  bool isKnown() const { return !files_.empty() || (recognises_ && writesOfOthers_); }
  void remove() const;  // throws when it cannot be deleted

 private:
  bool isAsLeft() const;

  Place place_;
  ComPtr<IWorkspace> workspace_;  // counts what others write as long as it is open
  RecognisesTable recognises_;    // null for files
  std::optional<std::int64_t> writesOfOthers_;
  std::string state_;
  std::vector<std::pair<std::wstring, FileState>> files_;
};

}  // namespace qiro
