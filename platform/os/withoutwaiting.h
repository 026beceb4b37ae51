// Work that is not worth a wait: what others have in use is refused at once.
//
//   const WithoutWaiting hurry;   // of this thread, until the end of the scope
#pragma once

namespace qiro {

class WithoutWaiting {
 public:
  WithoutWaiting();
  ~WithoutWaiting();
  WithoutWaiting(const WithoutWaiting&) = delete;
  WithoutWaiting& operator=(const WithoutWaiting&) = delete;

  static bool isOn();

 private:
  const bool before_;
};

}  // namespace qiro
