// Who has sent a value, and what he may name instead of sending it. A client of a service must have no file of the
// server read, and see nothing through its eyes that he cannot see himself.
#pragma once

#include <vector>

#include "platform/gp/servicevalues.h"
#include "platform/server/messageconnection.h"
#include "platform/text/string.h"

namespace qiro {

class Sender {
 public:
  static Sender ourselves() { return Sender(true, {}, {}, kLongest); }
  static Sender service() { return Sender(false, {}, {}, kLongest); }  // no path, and any address
  static Sender client();  // as the thread's host has it: see GPServerUtil::ClientFolders

  bool mayName(const String& path) const;
  // Throws for what he may not have fetched.
  void download(IGDSData& data, const String& url, const String& target) const;

 private:
  static constexpr std::int32_t kLongest = 864000;  // seconds

  Sender(bool anyPath, std::vector<String> folders, DownloadLimits limits, std::int32_t seconds)
      : anyPath_(anyPath), folders_(std::move(folders)), limits_(std::move(limits)), seconds_(seconds) {}

  bool anyPath_;
  std::vector<String> folders_;
  DownloadLimits limits_;
  std::int32_t seconds_;
};

// What the process has published under an address comes back as the next tool's input: clients may name all below it.
void notePublished(const String& address);

}  // namespace qiro
