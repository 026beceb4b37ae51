// The clients of the sample service, one after the other: settings belong to a thread, so one does all that needs them.
//
//   turns.wait(Client(request), [&](ITrackCancel* cancel) { return answerOf(cancel); });   // threads that talk to clients
//   turns.serve();                                                                         // the one that works
#pragma once

#include <httplib.h>

#include <condition_variable>
#include <deque>
#include <functional>
#include <future>
#include <mutex>
#include <string>

#include "platform/com/trackcancel.h"

// The connection that a request came by. The HTTP library tells nobody when one ends, so it is found by the client's port.
class Client {
 public:
  explicit Client(const httplib::Request& request);
  bool hasGone() const;  // who has closed his end waits for nothing

 private:
  int socket_ = -1;
};

class Turns {
 public:
  using Work = std::function<std::string(qiro::ITrackCancel*)>;

  std::string wait(const Client& client, Work work);  // for one who has gone it ends, and does not begin
  [[noreturn]] void serve();

 private:
  std::mutex mutex_;
  std::condition_variable added_;
  std::deque<std::packaged_task<std::string()>> waiting_;
};
