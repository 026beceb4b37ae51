// Things that are called so for a while only: messages call them what they will be.
//
//   const ShownName shown(L"draft_0f3a", L"lots");   // as long as it lives: "'city.public.lots' has no field 'A'."
#pragma once

#include <string>

namespace qiro {

class ShownName {
 public:
  // `own` is a name that nothing else has. For all threads.
  ShownName(std::wstring own, std::wstring shown);
  ~ShownName();
  ShownName(const ShownName&) = delete;
  ShownName& operator=(const ShownName&) = delete;

  static std::wstring in(std::wstring words);  // with the names that are shown

 private:
  const std::wstring own_;
};

}  // namespace qiro
