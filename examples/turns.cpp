/*
 * Queues the work of many client threads for the one thread that runs serve. A caller of wait puts
 * a task into the shared queue and asks about ten times a second whether its client is still
 * there; serve takes the tasks in order of arrival and runs them, and the result or exception
 * comes back through the future.
 */
#include "turns.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>

#include "platform/com/createinstance.h"

using namespace qiro;

namespace {

int clientOf(int opened) {
  sockaddr_in address{};
  socklen_t size = sizeof address;
  const bool isKnown = ::getpeername(opened, reinterpret_cast<sockaddr*>(&address), &size) == 0;
  return isKnown && address.sin_family == AF_INET ? ntohs(address.sin_port) : 0;
}

}  // namespace

Client::Client(const httplib::Request& request) {
  for (const auto& file : std::filesystem::directory_iterator("/proc/self/fd")) {
    const int opened = std::atoi(file.path().filename().c_str());
    if (clientOf(opened) == request.remote_port) socket_ = opened;
  }
}

bool Client::hasGone() const {
  // poll passes over a negative descriptor, so a client whose socket was not found counts as
  // present.
  pollfd connection{socket_, POLLRDHUP, 0};
  return ::poll(&connection, 1, 0) > 0;
}

std::string Turns::wait(const Client& client, Work work) {
  const auto cancel = create<ITrackCancel>(CLSID_TrackCancel);
  std::packaged_task<std::string()> turn([cancel, work = std::move(work)] { return work(cancel.get()); });
  auto answer = turn.get_future();
  {
    const std::lock_guard lock(mutex_);
    waiting_.push_back(std::move(turn));
  }
  added_.notify_one();
  while (answer.wait_for(std::chrono::milliseconds(100)) != std::future_status::ready)
    if (client.hasGone()) cancel->Cancel();
  return answer.get();
}

void Turns::serve() {
  for (;;) {
    std::unique_lock lock(mutex_);
    added_.wait(lock, [&] { return !waiting_.empty(); });
    auto first = std::move(waiting_.front());
    waiting_.pop_front();
    // Unlocked before the task runs, so that others can queue up meanwhile.
    lock.unlock();
    first();
  }
}
