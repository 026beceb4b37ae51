// The second form of storing an object, for those that keep no account of their changes. SaveObject and
// LoadObject (platform/text/objectstream.h) take it where there is no IPersistStream.
#pragma once

#include "platform/com/stream.h"

namespace qiro {

struct IPersistAlternative : IPersist {
  using Base = IPersist;
  static constexpr GUID iid = "{67A4D651-69E0-11D2-8500-0000F875B9C6}"_guid;
  virtual HRESULT Load(IStream* stream) = 0;
  virtual HRESULT Save(IStream* stream) = 0;
};

}  // namespace qiro
