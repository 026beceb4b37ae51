// The places that runs of this process replace, or hold for their later steps (heldplace.h), each by one thread at a time.
// Other processes see a claim. Folders know none: there they see the files that step aside, and the name of what is held.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <mutex>
#include <thread>

#include "platform/com/runningtracker.h"
#include "platform/geodatabase/store/rowstore.h"
#include "platform/os/workingthread.h"
#include "platform/text/string.h"

namespace qiro {

class ClaimedPlaces {
 public:
  enum Use { replacing, holding };

  static ClaimedPlaces& all();

  void take(store::WorkspaceStore& store, const std::wstring& name) {
    waitFor(name, [&] { return tryToTake(store, name); });
  }
  // Asks until somebody has left the place of the name: so often that who has left it, and wants it again, does not come
  // before those who wait.
  template <class Question>
  static void waitFor(const std::wstring& name, Question isTaken) {
    constexpr auto kPatience = std::chrono::seconds(20);
    const auto end = std::chrono::steady_clock::now() + kPatience;
    while (!isTaken()) {
      if (RunningTracker::mustStop()) throw E_ABORT;
      if (std::chrono::steady_clock::now() > end) refuse(name);
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
  }
  [[noreturn]] static void refuse(const std::wstring& name);
  bool tryToTake(store::WorkspaceStore& store, const std::wstring& name, Use use = replacing);
  void giveBack(store::WorkspaceStore& store, const std::wstring& name, Use use = replacing);

  bool isOfThisThread(store::WorkspaceStore& store, const std::wstring& name);
  bool isOfOthers(store::WorkspaceStore& store, const std::wstring& name);
  // This thread has just taken it, and its run did not have it before.
  bool isNew(store::WorkspaceStore& store, const std::wstring& name);
  // By who replaces it: what a dead run has left in a place that is only held may go.
  bool isTaken(store::WorkspaceStore& store, const std::wstring& name);

 private:
  struct Owner {
    ThreadNumber thread;
    int times[2] = {};                      // by use
    std::shared_ptr<const void> name = {};  // of what is held in a folder
  };
  using Key = std::pair<store::WorkspaceStore*, String>;
  struct Less {
    bool operator()(const Key& a, const Key& b) const {
      return a.first != b.first ? a.first < b.first : LessNoCase{}(a.second, b.second);
    }
  };
  static Key keyOf(store::WorkspaceStore& store, const std::wstring& name);

  std::mutex mutex_;
  std::map<Key, Owner, Less> own_;
};

}  // namespace qiro
