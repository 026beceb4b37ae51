// What the tools of a server's request write, wherever that lies, is the request's until it has been answered: other
// requests that write there, also in other processes of this user, wait that long.
//
//   const RequestPlaces places;      // from here on: for this thread, and for all that work for it
//   … run the tool, and read what it has made …
#pragma once

#include "platform/com/caller.h"
#include "platform/geodatabase/place.h"
#include "platform/os/chosennames.h"

namespace qiro {

class RequestPlaces {
 public:
  RequestPlaces();

  // By whoever runs a tool, before that writes there. Nothing happens outside of requests.
  static void hold(const Place& place);
  static bool areHeld();

 private:
  const OfCaller<HeldNames>::Scope held_;
};

}  // namespace qiro
