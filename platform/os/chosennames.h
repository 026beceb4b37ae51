// Names for data that is still to be made. Whoever looks for a free one finds the same as others who look at
// this moment; here each gets one of its own.
#pragma once

#include <memory>
#include <string_view>

#include "platform/os/lockedfile.h"

namespace qiro {

// False when another process of this user, or another thread of this one, has chosen the name and is still
// there. Who has it may ask for it again. Nothing tells of it but a lock, which ends with the process. `name`
// says where it lies, too; its letters may be small or large.
bool chooseName(std::wstring_view name);
// The same for what no other process sees.
bool chooseNameHere(std::wstring_view name);

// Names for a while: nobody else of this user gets them as long as this lives, no other thread either.
class HeldNames {
 public:
  HeldNames();

  bool hold(std::wstring_view name);  // false when somebody else has it

 private:
  LockedFile file_;
};

// One alone; null when somebody has it.
std::shared_ptr<const void> holdName(std::wstring_view name);

}  // namespace qiro
