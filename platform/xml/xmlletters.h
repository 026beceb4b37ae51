// What no XML document can hold, however it is escaped: whoever reads one with it refuses the whole file.
#pragma once

namespace qiro {

constexpr bool isForbiddenInXml(wchar_t letter) {
  return (letter < L' ' && letter != L'\t' && letter != L'\n' && letter != L'\r') || letter == 0xFFFE ||
         letter == 0xFFFF;
}

}  // namespace qiro
