// Who of this process works in a database file. Each thread has a connection of its own there, and waits for the others as
// processes wait for each other: SQLite asks until it gets the file. But who ends here wakes those who wait, and they know
// more: they wait for a thread that goes on as long as it takes, and never for one that waits for them.
//
// SQLite's files tell when they are locked and free again (logfiles.cpp), so nobody who writes can forget to say so.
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

struct WriteMark;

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
  // The same for who takes a log, for which he needs the file alone. He would wait for a thread that writes in any case, and
  // others read for a moment only. One thread at a time does so: the next one finds a log.
  void awaitOthersFor(Connection writer);
  [[nodiscard]] std::unique_lock<std::mutex> exchangeTurn() { return std::unique_lock(exchanging_); }
  bool isKeptOut(Connection reader) const { return keepsOut_ && keepsOut_ != reader; }

  // Who has a log open counts as a reader, and who waits here will have it.
  bool isWantedByOthers() const { return readers_ > 1 || waiting_ > 0; }
  std::atomic<bool> hasTakenLog = false;  // one of them, for a file that had none

  // Who closes a connection: one after the other, so that the last one knows that he is.
  [[nodiscard]] std::unique_lock<std::mutex> leavingTurn() { return std::unique_lock(leaving_); }
  // That a file was left with its folder on the disk, as long as nobody has written since.
  static void noteSaved(const FileNumber& file, const WriteMark& mark);
  static bool isSaved(const FileNumber& file, const WriteMark& mark);

  // For who writes: it goes on, which others wait for; or it comes to its end by itself, however long it does nothing.
  void goOn() { steps_.fetch_add(1, std::memory_order_relaxed); }
  void comesToItsEnd(bool does) { comesToItsEnd_ = does; }

  // For who was refused the file just now, the next time each time: whether it is to ask again. Waits for that.
  bool await(Connection connection, int times);
  // What a thread of this process does there, which keeps the calling one waiting; empty for nothing.
  std::wstring wordsAboutWriter(Connection connection) const;

 private:
  struct All;
  static All*& all();
  bool isWaitingFor(ThreadNumber thread) const;

  Connection writer_ = nullptr;
  ThreadNumber thread_ = 0;  // that writes
  std::condition_variable freed_;
  std::atomic<int> waiting_ = 0, readers_ = 0;
  std::mutex gate_, leaving_, exchanging_;
  std::atomic<Connection> keepsOut_ = nullptr;  // new readers
  std::atomic<std::uint64_t> steps_ = 0;
  std::atomic<bool> comesToItsEnd_ = false;
};

}  // namespace qiro::store
