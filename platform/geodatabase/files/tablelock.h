// What keeps programs apart that use one shapefile or dBASE table at once: all may have it open, one at a
// time changes it, and whoever puts new files in place of the old ones must be alone with it.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "platform/os/lockedfile.h"

namespace qiro::store {

class TableLock {
 public:
  // Waits while another program replaces the file, and throws when that takes too long, as `share` does.
  explicit TableLock(const std::wstring& path);
  TableLock(const TableLock&) = delete;
  TableLock& operator=(const TableLock&) = delete;

  // Whether nobody else has the table open; nobody can open it then, until `share`.
  bool takeAlone();
  // A process that was forked has none of its parent's locks: one of its own, before it uses the table.
  void needOwn();
  void share();  // opens the file anew where it was replaced, and throws where it is gone
  // As `takeAlone`, until the end of the object or `release`: `share` keeps the others out meanwhile.
  bool keepAlone();
  void release();

  void moved(const std::wstring& path) { path_ = path; }

  void startWriting();  // waits for other writers, and throws when that takes too long
  void endWriting();

 private:
  TableLock() = default;
  void open();
  void await(std::int64_t place, LockedFor whom, std::chrono::seconds patience);

  std::wstring path_;
  LockedFile file_;
  bool staysAlone_ = false;
};

}  // namespace qiro::store
