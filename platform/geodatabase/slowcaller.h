// Who has a row in hand between two calls of his own may do other work for hours, as scripts and notebooks do, and must not
// keep others from writing meanwhile: his reader gives him a copy, and takes along the rows that follow where they are few.
// What goes through rows within one call comes to its next row at once, and reads them where they lie. It says so:
//
//   const ReadsOn readsOn;                  // a tool's run, a copy, a sort: for all rows that the thread asks for
//   rows->NextRow(row.out());
//
// A script's cursor works in such a call, and its rows go to the script: there a SlowCaller stands around the same.
#pragma once

#include <cstdint>
#include <utility>

namespace qiro {

class SlowCaller {
 public:
  SlowCaller() : SlowCaller(Rows::forCaller) {}
  ~SlowCaller() { ofThread() = outer_; }
  SlowCaller(const SlowCaller&) = delete;
  SlowCaller& operator=(const SlowCaller&) = delete;
  // Whether the row that is just read goes out to one.
  static bool isHere() { return ofThread() == Rows::goOut; }

 protected:
  // What is read belongs to the library until a cursor hands it out.
  enum class Rows : std::uint8_t { forCaller, goOut, forThisCall };
  explicit SlowCaller(Rows rows) : outer_(std::exchange(ofThread(), rows)) {}
  static Rows next() { return ofThread() == Rows::forCaller ? Rows::goOut : ofThread(); }

 private:
  static Rows& ofThread();
  const Rows outer_;
};

class ReadsOn : SlowCaller {
 public:
  ReadsOn() : SlowCaller(Rows::forThisCall) {}
};

// Around a cursor's step: it hands out the row to which it comes.
class HandsOut : SlowCaller {
 public:
  HandsOut() : SlowCaller(next()) {}
};

}  // namespace qiro
