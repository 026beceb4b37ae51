// The log of a server: what its administrators read. No line has a secret in it.
//
//   ServerLogger::writeThrough([](std::int32_t level, std::int32_t code, const std::wstring& text) { … });
//   m_logger.LogMessage(ServerLogger::error, 500000, L"…");
//
// Lines go to whom the process has named; as long as it is nobody, to the standard error output.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

namespace qiro {

class ServerLogger {
 public:
  enum Level : std::int32_t { error = 1, warning = 2 };
  using Writer = std::function<void(std::int32_t level, std::int32_t code, const std::wstring& text)>;

  static void writeThrough(Writer writer);  // an empty one: nobody. Threads may call it at once

  void LogMessage(std::int32_t level, std::int32_t code, const wchar_t* text) const;
};

}  // namespace qiro
