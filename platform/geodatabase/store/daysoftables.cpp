#include "platform/geodatabase/store/daysoftables.h"

#include <algorithm>

namespace qiro::store {

bool DayForm::isOther(const DayForm& than) const {
  const bool areZerosOpen = zeros == Zeros::open || than.zeros == Zeros::open;
  return between != than.between || isYearFirst != than.isYearFirst || isYearShort != than.isYearShort ||
         hasBlanks != than.hasBlanks || (!areZerosOpen && zeros != than.zeros);
}

std::optional<DayForm> dayFormOf(std::string_view text) {
  constexpr std::size_t aYear = 4, aDay = 2;
  constexpr int days = 31, months = 12;
  DayForm form{.between = 0, .isYearFirst = false, .isYearShort = false, .hasBlanks = false, .zeros = {}};
  int least = days;
  for (int part = 0; part < 3; ++part) {
    std::size_t digits = 0;
    int number = 0;
    for (; digits < text.size() && digits <= aYear && text[digits] >= '0' && text[digits] <= '9'; ++digits)
      number = 10 * number + text[digits] - '0';
    if (part == 0) form.isYearFirst = digits == aYear;
    if (part == (form.isYearFirst ? 0 : 2)) {
      if (digits != aYear && digits != aDay) return {};
      form.isYearShort = digits == aDay;
    } else {
      if (digits == 0 || digits > aDay || number < 1 || number > days) return {};
      least = std::min(least, number);
      if (digits == 1) form.zeros = DayForm::Zeros::none;
      if (text[0] == '0') form.zeros = DayForm::Zeros::written;
    }
    text.remove_prefix(digits);
    if (part == 2) break;
    if (text.empty() || (part > 0 && text[0] != form.between)) return {};
    form.between = text[0];
    text.remove_prefix(1);
    if (text.starts_with(' ')) form.hasBlanks = true, text.remove_prefix(1);
  }
  if (form.between != '.' && form.between != '/' && form.between != '-') return {};
  if (form.isYearFirst && text.starts_with('.')) text.remove_prefix(1);
  const bool isIso =
      form.between == '-' && form.isYearFirst && !form.hasBlanks && form.zeros != DayForm::Zeros::none;
  // 1.2.10 is a chapter.
  const bool isChapter = form.isYearShort && form.between != '/' && form.zeros == DayForm::Zeros::none;
  if (least > months || isIso || isChapter || (!text.empty() && text[0] != ' ')) return {};
  return form;
}

}  // namespace qiro::store
