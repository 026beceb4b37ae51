#include "platform/server/serverlogger.h"

#include <cstdio>
#include <mutex>
#include <utility>

#include "platform/os/utf8.h"

namespace qiro {
namespace {

struct Log {
  std::mutex mutex;
  ServerLogger::Writer writer;
};
Log& log() {
  static auto& one = *new Log;  // lines may come until the very end
  return one;
}

}  // namespace

void ServerLogger::writeThrough(Writer writer) {
  const std::lock_guard lock(log().mutex);
  log().writer = std::move(writer);
}

void ServerLogger::LogMessage(std::int32_t level, std::int32_t code, const wchar_t* text) const {
  const std::lock_guard lock(log().mutex);
  if (log().writer) return log().writer(level, code, text);
  std::fprintf(stderr, "%s %d: %s\n", level == error ? "error" : "warning", code, toUtf8(text).c_str());
}

}  // namespace qiro
