// The log that each process of a shared run keeps in the job folder: which partitions it did, when, in how
// many seconds, and what it had to say.
#pragma once

#include <chrono>
#include <vector>

#include "platform/gp/messages.h"
#include "platform/text/string.h"

namespace qiro {

class ResultLog {
 public:
  // The log of a run that begins now.
  ResultLog(const String& jobFolder, const String& jobName);

  void add(std::int32_t partition, std::int32_t milliseconds);
  // Writes all of it anew. E_FAIL when the file cannot be written.
  HRESULT write(IGPMessages* messages) const;
  // The same unless that would take more than a small part of the time: the log grows with each partition.
  void writeNowAndThen(IGPMessages* messages);
  void writeRest(IGPMessages* messages);

 private:
  struct Record {
    std::int32_t partition;
    std::int64_t end;  // seconds since 1970
    std::int32_t milliseconds;
  };
  String path_;
  std::vector<Record> records_;
  std::chrono::steady_clock::time_point next_;
  bool isBehind_ = false;
};

}  // namespace qiro
