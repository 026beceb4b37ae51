// GPSwitchDir: makes a folder the process's working directory for as long as it stands.
//
//   const GPSwitchDir inPackage(folder);
//   …                                      // relative paths start at `folder`
//
// The working directory belongs to the whole process: other threads see the change.
#pragma once

#include "platform/text/string.h"

namespace qiro {

class GPSwitchDir {
 public:
  explicit GPSwitchDir(const String& folder) { ChangeDir(folder); }
  virtual ~GPSwitchDir() { ChangeBack(); }
  GPSwitchDir(const GPSwitchDir&) = delete;
  GPSwitchDir& operator=(const GPSwitchDir&) = delete;

  // Goes back first when it changed before. False, and the directory as it was, for a folder that
  // cannot be entered or an empty text.
  bool ChangeDir(const String& folder);
  bool ChangeBack();  // false when there is nothing to go back to, or it is gone

 private:
  String saved_;  // empty when nothing is changed
};

}  // namespace qiro
