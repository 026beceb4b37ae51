#include "platform/geodatabase/sqlite/fileusers.h"

#include <map>
#include <mutex>

#include "platform/com/runningtracker.h"
#include "platform/os/withoutwaiting.h"

namespace qiro::store {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Other processes wake nobody. Many that write in turn would mostly sleep if they asked less often.
constexpr auto kBetweenQuestions = 1ms, kLater = 20ms;
constexpr int kOften = 2000;
constexpr int kBetweenCancels = 16;  // questions

// Of the calling thread.
struct Wait {
  Clock::time_point end;
  std::uint64_t steps = 0;    // of the one that writes, when it was last seen to go on
  bool wasCancelled = false;  // before: what tidies up behind a cancel waits like others
};
thread_local Wait ownWait;

}  // namespace

struct FileUsers::All {
  std::mutex mutex = {};
  std::map<FileNumber, std::weak_ptr<FileUsers>> files = {};
  std::map<ThreadNumber, const FileUsers*> awaited = {};  // by those who wait
  const All* parents = nullptr;                           // of the process that forked this one
};

FileUsers::All*& FileUsers::all() {
  static All* all = new All;  // stays: connections may end after everything else
  return all;
}
// A thread of the parent may have had the old one's lock.
void FileUsers::leaveToParent() { all() = new All{.parents = all()}; }

std::shared_ptr<FileUsers> FileUsers::of(const FileNumber& file) {
  All& known = *all();
  const std::lock_guard lock(known.mutex);
  std::erase_if(known.files, [](const auto& each) { return each.second.expired(); });
  auto& users = known.files[file];
  auto found = users.lock();
  if (!found) users = found = std::make_shared<FileUsers>();
  return found;
}

void FileUsers::begins(Connection connection) {
  const std::lock_guard lock(all()->mutex);
  writer_ = connection, thread_ = workingThread();
}
void FileUsers::ends(Connection connection) {
  {
    const std::lock_guard lock(all()->mutex);
    if (writer_ != connection) return;
    writer_ = nullptr, thread_ = 0, comesToItsEnd_ = false;
  }
  freed_.notify_all();
}
void FileUsers::keepOut(Connection writer) {
  if (keepsOut_.exchange(writer) != writer && !writer) freed_.notify_all();
}
void FileUsers::leaves() {
  --readers_;
  if (waiting_ == 0) return;
  { const std::lock_guard lock(all()->mutex); }  // who has just asked waits by now
  freed_.notify_all();
}
// Itself, or for somebody who does.
bool FileUsers::isWaitingFor(ThreadNumber thread) const {
  const auto& awaited = all()->awaited;
  const FileUsers* file = this;
  for (std::size_t i = 0; file && i <= awaited.size(); ++i) {
    if (file->thread_ == thread) return true;
    const auto next = awaited.find(file->thread_);
    file = next == awaited.end() ? nullptr : next->second;
  }
  return false;
}

bool FileUsers::await(Connection connection, int times) {
  if (WithoutWaiting::isOn()) return false;
  const ThreadNumber self = workingThread();
  const auto now = Clock::now();
  const std::uint64_t steps = steps_;
  const bool isCancelled = times % kBetweenCancels == 0 && RunningTracker::isCancelled();
  if (times == 0) ownWait = {now + kPatience, steps, isCancelled};
  if (isCancelled && !ownWait.wasCancelled) return false;
  std::unique_lock lock(all()->mutex);
  const bool isOfThread = writer_ && writer_ != connection;  // of this process
  if (isOfThread && isWaitingFor(self)) return false;
  if (isOfThread && (comesToItsEnd_ || steps != ownWait.steps))
    ownWait.end = now + kPatience, ownWait.steps = steps;
  if (now > ownWait.end) return false;
  all()->awaited[self] = this;
  ++waiting_;
  const auto longest = isOfThread ? kBetweenLooks : times < kOften ? kBetweenQuestions : kLater;
  freed_.wait_for(lock, longest);
  --waiting_;
  all()->awaited.erase(self);
  return true;
}

std::wstring FileUsers::wordsAboutWriter(Connection connection) const {
  const std::lock_guard lock(all()->mutex);
  if (!writer_ || writer_ == connection) return {};
  if (thread_ == workingThread())
    return L"edited by the same part of this program, in a transaction of another object: end that first";
  return isWaitingFor(workingThread()) ? L"edited by another part of this program, which waits for this one"
                                       : L"edited by another part of this program";
}

}  // namespace qiro::store
