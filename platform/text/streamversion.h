// The version word before the stream of an object whose first streams had none. Those began with the length
// of a text, a count or a kind; the mark behind the word can stand in none of these, so both are told apart.
//
//   constexpr short newest = 1;
//   RETURN_IF_FAILED(writeLateVersion(stream, newest));
//   …
//   short version = 0;  // 0 for a stream without the word
//   RETURN_IF_FAILED(readLateVersion(stream, newest, &version));
//
// New classes need no mark: they begin with the word from the start (platform/objects/persistent.h).
#pragma once

#include "platform/com/stream.h"

namespace qiro {

HRESULT writeLateVersion(IStream* stream, short version);
// Refuses a stream of a newer release.
HRESULT readLateVersion(IStream* stream, short newest, short* version);

}  // namespace qiro
