// Who of this process works in a database file. Each thread has a connection of its own there, and waits for the others as
// processes wait for each other: SQLite asks until it gets the file. But who ends here wakes those who wait, and they know
// more: they wait for a thread that goes on as long as it takes, and never for one that waits for them.
//
// SQLite's files tell when they are locked and free again (databasefile.cpp), so nobody who writes can forget to say so.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <utility>

#include "platform/geodatabase/sqlite/filelocks.h"
#include "platform/os/workingthread.h"

namespace qiro::store {

class FileUsers {
 public:
  using Connection = const void*;

  // One for all connections of this process to a file.
  static std::shared_ptr<FileUsers> of(const FileNumber& file);
  // A forked child has none of its parent's connections.
  static void leaveToParent();

  // The calling thread has the file to write to it, and gives it back.
  void begins(Connection connection);
  void ends(Connection connection);
  // Somebody has read to his end.
  void leaves();

  // Readers of a file without a log. Who commits there needs it for himself.
  void enters() { ++readers_; }
  bool isReadBy(int others) const { return readers_ > others; }
  // Meanwhile nobody begins to read, nor finds that nobody does.
  [[nodiscard]] std::unique_lock<std::mutex> gate() { return std::unique_lock(gate_); }
  // Whether new ones have to wait, for who commits has waited long enough.
  void keepOut(Connection writer);  // null: they may come
  bool isKeptOut(Connection reader) const { return keepsOut_ && keepsOut_ != reader; }

  // The one that writes has done a step: those who wait for it go on waiting.
  void goOn() { steps_.fetch_add(1, std::memory_order_relaxed); }
  // Its transaction ends with its tool's run: others wait for that, however long it does nothing.
  void comesToItsEnd(bool does) { comesToItsEnd_ = does; }

  // For who was refused the file just now, the next time each time: whether it is to ask again. Waits for that.
  bool await(Connection connection, int times);
  // What a thread of this process does there, which keeps the calling one waiting; empty for nothing.
  std::wstring wordsAboutWriter(Connection connection) const;

  // So long does somebody wait for others who do nothing, or of whom nothing is known.
  static constexpr std::chrono::seconds kPatience{30};
  // Who waits for a thread is woken, and looks at times whether it goes on at all.
  static constexpr std::chrono::milliseconds kBetweenLooks{100};

 private:
  struct All;
  static All*& all();
  bool isWaitingFor(ThreadNumber thread) const;

  Connection writer_ = nullptr;
  ThreadNumber thread_ = 0;  // that writes
  std::condition_variable freed_;
  std::atomic<int> waiting_ = 0, readers_ = 0;
  std::mutex gate_;
  std::atomic<Connection> keepsOut_ = nullptr;  // new readers
  std::atomic<std::uint64_t> steps_ = 0;
  std::atomic<bool> comesToItsEnd_ = false;
};

}  // namespace qiro::store
