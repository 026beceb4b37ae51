// One thread of this process that looks after what its callers have left for a while. A script may stand at a row for days, and
// meanwhile others want to write there.
//
//   class GeoPackageStore : public Watched { … };
//   if (Watch::begin(*this)) …                 // from now on `look` is called, until it answers false
//   Watch::end(*this);                         // before it goes
//
// The thread begins with the first that is to be looked after. It has its turn at forks: a process is never forked while it has a
// file in hand.
#pragma once

namespace qiro {

class Watched {
 public:
  // On the other thread, every 50 ms. False when there is nothing more to look after.
  virtual bool look() noexcept = 0;

 protected:
  ~Watched() = default;
};

class Watch {
 public:
  static bool begin(Watched& watched);  // also when it has begun; false where no thread can be started
  static void end(Watched& watched);    // waits while it is being looked after
};

}  // namespace qiro
