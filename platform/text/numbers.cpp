#include "platform/text/numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "platform/com/varianttext.h"

namespace qiro {

String ToString(double value) { return variant::realText(value, L'.'); }

double GetRounded(double value, int digits) {
  if (!std::isfinite(value)) return value;
  // Through decimal text: the answer is the double that is nearest to the rounded number, 0.3 and
  // not 0.30000000000000004.
  char text[40];
  const auto end = std::to_chars(text, text + sizeof text, value, std::chars_format::scientific,
                                 std::clamp(digits, 1, 17) - 1);
  std::from_chars(text, end.ptr, value);
  return value;
}

}  // namespace qiro
