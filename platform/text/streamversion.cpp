#include "platform/text/streamversion.h"

#include "platform/com/errorinfo.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {
constexpr std::uint16_t mark = 0xFFFF;
}

HRESULT writeLateVersion(IStream* stream, short version) {
  RETURN_IF_FAILED(KelStreamWrite(stream, version));
  return KelStreamWrite(stream, mark);
}

HRESULT readLateVersion(IStream* stream, short newest, short* version) {
  struct {
    short version;
    std::uint16_t mark;
  } head{};
  RETURN_IF_FAILED(KelStreamRead(stream, &head, sizeof head));
  *version = 0;
  if (head.mark != mark) return stream->Seek(-LARGE_INTEGER{sizeof head}, STREAM_SEEK_CUR, nullptr);
  if (head.version < 1 || head.version > newest) {
    return reportError(E_FAIL, L"The stored object comes from a newer release of this software.");
  }
  *version = head.version;
  return S_OK;
}

}  // namespace qiro
