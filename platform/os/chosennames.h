// Names for data that is still to be made. Whoever looks for a free one finds the same as others who look at
// this moment; here each gets one of its own.
#pragma once

#include <string_view>

namespace qiro {

// False when another process of this user, or another thread of this one, has chosen the name and is still
// there. Who has it may ask for it again. Nothing tells of it but a lock, which ends with the process. `name`
// says where it lies, too.
bool chooseName(std::wstring_view name);
// The same for what no other process sees.
bool chooseNameHere(std::wstring_view name);

// A name that this user has for a while: until the end of the object no other one gets it, in whatever process or thread.
class HeldName {
 public:
  HeldName() = default;
  ~HeldName();
  HeldName(const HeldName&) = delete;
  HeldName& operator=(const HeldName&) = delete;
  bool take(std::wstring_view name);

 private:
  int file_ = -1;
};

}  // namespace qiro
