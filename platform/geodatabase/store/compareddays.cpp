/*
 * Refuses comparisons and sorting that would take the letters of a written date for its day. One
 * date of the column serves as the sample from which dayFormOf tells how its days are written.
 * Functions here change nothing: they return quietly or end in words.refuse.
 */
#include "platform/geodatabase/store/compareddays.h"

#include "platform/geodatabase/store/celldate.h"
#include "platform/geodatabase/store/daysoftables.h"
#include "platform/os/utf8.h"

namespace qiro::store {
namespace {

std::wstring datesIn(const Expression& column, const std::wstring& date, const ConditionWords& words) {
  return words.written(column) + L" has dates like '" + date + L"' as texts";
}

}  // namespace

void compareDays(const std::wstring& date, const Expression& column, const Expression& other, By by,
                 const ConditionWords& words) {
  const bool isBlank =
      other.kind == Expression::Kind::text && other.text.find_first_not_of(L' ') == other.text.npos;
  if (isBlank) return;  // whoever compares with it asks whether there is a value
  const auto own = dayFormOf(toUtf8(date));
  const std::wstring has = datesIn(column, date, words);
  // Comes before the test for a text, because order is just as wrong against another column or a
  // calculated value.
  if (by == By::order && own && !own->hasOrder())
    words.refuse(has + L", and cannot be compared with " + words.written(other) +
                 L": their letters are not in the order of days.");
  if (other.kind != Expression::Kind::text) return;
  const std::string text = toUtf8(other.text);
  const auto form = dayFormOf(text);
  // A text in a known form is refused if the column's form is known and differs. One without such
  // a form is refused if it can still be read as a date.
  if (form ? own && form->isOther(*own) : dateInCondition(text).has_value())
    words.refuse(has + L": write " + words.written(other) + L" like them.");
}

void sortDays(const std::wstring& date, const Expression& column, const ConditionWords& words) {
  const auto own = dayFormOf(toUtf8(date));
  // Without a recognized form nothing is known against sorting, so it is let through.
  if (own && !own->hasOrder())
    words.refuse(datesIn(column, date, words) +
                 L", and rows cannot be sorted by them: their letters are not in the order of days.");
}

}  // namespace qiro::store
