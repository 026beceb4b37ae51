// CancelOnInterrupt: while it lives, Ctrl+C cancels a tracker too. What the program does about Ctrl+C happens
// as before; a program that has no handler of its own is ended by it, and stays so.
//
//   const CancelOnInterrupt interruptible(tracker.get());
//   return tool->Execute(values, tracker.get(), …);
//
// One is in force at a time: others that are made meanwhile do nothing.
#pragma once

#include "platform/com/trackcancel.h"

namespace qiro {

class CancelOnInterrupt {
 public:
  explicit CancelOnInterrupt(ITrackCancel* cancel);
  ~CancelOnInterrupt();
  CancelOnInterrupt(const CancelOnInterrupt&) = delete;
  CancelOnInterrupt& operator=(const CancelOnInterrupt&) = delete;

 private:
  ComPtr<ITrackCancel> cancel_;  // null when another one is in force
};

}  // namespace qiro
