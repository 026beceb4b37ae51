/*
 * Puts a 16-bit form number before a stored object and, on reading, refuses any other number with
 * a reported error; a failed read is passed on.
 */
#include "platform/text/streamversion.h"

#include "platform/com/errorinfo.h"
#include "platform/text/objectstream.h"

namespace qiro {
namespace {
constexpr short kVersion = 1;
}

HRESULT WriteVersion(IStream* stream) { return KelStreamWrite(stream, kVersion); }

HRESULT ReadVersion(IStream* stream) {
  short version = 0;
  RETURN_IF_FAILED(KelStreamRead(stream, &version));
  return version == kVersion
             ? S_OK
             : reportError(E_FAIL, L"The stored object comes from a newer release of this software.");
}

}  // namespace qiro
