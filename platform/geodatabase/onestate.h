// A look at data is many questions: which tables there are, what their fields are, where a search begins. While others make
// tables anew, all of them are answered for one state of a geodatabase in a file:
//
//   const OneState look;          // around the questions that belong together, as a script's call
//   const OneState none(false);   // within it, for who goes on for long, as a tool's run
//
// Others can commit nothing there meanwhile, and wait. So it also ends where its own thread begins to write, and goes on with a
// newer state once it has kept others waiting for two seconds.
#pragma once

#include <memory>
#include <vector>

#include "platform/geodatabase/store/onecall.h"

namespace qiro {

class OneState {
 public:
  explicit OneState(bool isKept = true);
  ~OneState();
  OneState(const OneState&) = delete;
  OneState& operator=(const OneState&) = delete;

  static bool isKept();
  // For who has just begun to hold a state: until the look ends.
  static void keep(std::shared_ptr<void> state);

 private:
  const store::OneCall call_;
  OneState* const outer_;
  const bool isKept_;
  std::vector<std::shared_ptr<void>> states_;
};

}  // namespace qiro
