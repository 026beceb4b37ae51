// Whether anybody on this machine has written to a file since. Its time does not tell: `touch` changes that, too, and who copies
// a file may put it back.
//
//   WriteWatch watch("city.gpkg");
//   if (watch.hasSeenWrite()) …
#pragma once

namespace qiro {

class WriteWatch {
 public:
  explicit WriteWatch(const char* file);
  ~WriteWatch();
  WriteWatch(const WriteWatch&) = delete;
  WriteWatch& operator=(const WriteWatch&) = delete;
  bool hasSeenWrite();

 private:
  const int source_, file_;  // -1 for none
  const unsigned forks_;
  bool hasSeen_ = false;
};

}  // namespace qiro
