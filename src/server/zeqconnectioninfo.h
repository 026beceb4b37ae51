// A connection as the client of databases sees it: kind, connection text and instance, each from the others.
#pragma once

#include "platform/geodatabase/connectioninfo.h"
#include "platform/text/string.h"

namespace qiro {

struct ConnectionPropertyRecord;

class ZeqConnectionInfo {
 public:
  explicit ZeqConnectionInfo(const ConnectionPropertyRecord& record);
  virtual ~ZeqConnectionInfo();
  ZeqConnectionInfo(const ZeqConnectionInfo&) = delete;
  ZeqConnectionInfo& operator=(const ZeqConnectionInfo&) = delete;

  bool HasConnectionType() const;
  // The keyword in small letters ("postgresql"); empty for a kind without one.
  HRESULT GetConnectionType(String& keyword) const;
  HRESULT SetConnectionType(const String& keyword);          // E_FAIL for one that is unknown
  HRESULT GetProperty(std::int32_t id, String& text) const;  // S_FALSE for an empty one
  HRESULT SetProperty(std::int32_t id, const String& text);

 private:
  ZEQ_CONNECTIONINFO handle_ = nullptr;
};

// The result code for an error number of that client.
HRESULT MiddlewareErrorToHResult(std::int32_t code);

}  // namespace qiro
