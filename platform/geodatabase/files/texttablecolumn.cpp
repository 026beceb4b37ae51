/*
 * Gathers what the values of a column are like, to decide later whether all of them are numbers.
 * Each value is read by a point and, where that could differ, by a comma, and the traits of each
 * reading add up in one of two sets that never lose any. Beside them stand counts and a few
 * samples, from which a column that stays text gets its reason.
 */
#include "platform/geodatabase/files/texttablecolumn.h"

#include <algorithm>

#include "platform/geodatabase/store/daysoftables.h"

namespace qiro::store {
namespace {

using enum DecimalSign;
using enum WrittenNumber::Trait;

// In UTF-8 the bytes behind the first of a letter have the form 10xxxxxx.
bool beginsLetter(char c) { return (c & 0xC0) != 0x80; }

// To show: as much of it as a message has room for.
std::string shown(std::string_view value) {
  constexpr std::size_t most = 40;
  const auto isControl = [](char c) { return static_cast<unsigned char>(c) < ' ' || c == 0x7F; };
  const auto visible = static_cast<std::size_t>(std::ranges::find_if(value, isControl) - value.begin());
  const std::size_t end = std::min(visible, most);
  if (end >= value.size()) return std::string(value);
  // Goes back to where a letter begins, so that the cut leaves no half of one.
  std::size_t length = end;
  while (length > 0 && !beginsLetter(value[length])) --length;
  return std::string(value.substr(0, length)) + "\xE2\x80\xA6";
}

// "-", "..." and long dashes stand where there is no value.
bool saysNothing(std::string_view value) {
  const auto isSign = [](char c) { return c > ' ' && (c < '0' || (c > '9' && c < 'A')); };
  return std::ranges::all_of(value, isSign) || value == "\xE2\x80\x93" || value == "\xE2\x80\x94";
}

}  // namespace

qiroFieldType ColumnNumbers::type() const {
  // Many digits would not survive in a double, so such a column stays text. Large whole numbers
  // have the type of a double too, but their kind tells them apart.
  if (has(kReal)) return has(kManyDigits) ? qiroFieldTypeString : qiroFieldTypeDouble;
  return has(kLarge) ? qiroFieldTypeDouble : qiroFieldTypeInteger;
}
ColumnKind ColumnNumbers::kind() const {
  return has(kLarge) && !has(kReal) ? ColumnKind::bigInteger : ColumnKind::plain;
}

bool TextColumn::isOfNumbers(DecimalSign decimal) const {
  const ColumnNumbers& numbers = by(decimal);
  // Groups alone prove little: there must be an amount among them, or the other sign must fit all
  // values as well.
  return numbers.areNumbers() &&
         (!numbers.has(kGrouped) || numbers.has(kAmount) || by(decimal == point ? comma : point).fit());
}
bool TextColumn::hasCommas() const { return by(point).has(kGrouped) || by(comma).has(kFraction); }
bool TextColumn::hasSigns() const {
  return hasCommas() || by(point).has(kFraction) || by(comma).has(kGrouped);
}

std::string_view TextColumn::date() const {
  const bool areMost = likeDates_ > 0 && likeDates_ >= likeNumbers_ + others_;
  return areMost ? std::string_view(date_) : std::string_view();
}

void TextColumn::add(std::string_view value) {
  if (value.empty()) return;
  // A value never has more letters than bytes, so the letters of shorter ones need not be counted.
  if (value.size() > length_)
    length_ = std::max(length_, static_cast<std::size_t>(std::ranges::count_if(value, beginsLetter)));
  constexpr std::size_t enough = 10'000;  // to know what most texts look like
  // While a sign may still fit, every value has to be read, as a single text decides. After that
  // only the length needs all of them.
  if (!isOpen() && likeNumbers_ + likeDates_ + others_ >= enough) return;
  if (addNumber(value))
    ++likeNumbers_;
  else
    addText(value);
}

// Whether it is one by any sign, also by one that others do not have.
bool TextColumn::addNumber(std::string_view value) {
  const WrittenNumber byPoint = numberBy(point, value);
  const bool hasSign = byPoint.is(kText | kFraction | kGrouped);
  // A comma that has failed before is asked again only when the point fails too, to learn whether
  // the value is a number at all.
  const bool isAsked = hasSign && (byPoint.is(kText) || !by(comma).has(kText));
  const WrittenNumber byComma = isAsked ? numberBy(comma, value) : hasSign ? WrittenNumber() : byPoint;
  // Taken before the traits are added, as this very value may rule out the last sign.
  const bool wasOpen = isOpen();
  numbers_[0].add(byPoint), numbers_[1].add(byComma);
  if (byPoint.is(kText) && byComma.is(kText)) return false;
  if (!wasOpen) return true;
  if (sign_.empty() && (hasSign || byPoint.is(kMarked | kRoom | kManyDigits))) sign_ = shown(value);
  if (byPoint.is(kFraction)) noteFraction(value, byPoint);
  return true;
}

// By a point.
void TextColumn::noteFraction(std::string_view value, const WrittenNumber& number) {
  constexpr std::size_t few = 3;
  const std::size_t decimals = number.decimals;
  ++fractions_, shortFractions_ += decimals <= few ? 1 : 0;
  if (decimals == 0 || number.is(kPower)) return;
  if (decimals < shortest_.decimals) shortest_ = {decimals, shown(value)};
  // After 1.9 and 1.10 the shortest has one decimal and this one two, which is what isCounted()
  // looks for.
  if (value.back() == '0' && decimals > longestWithZero_.decimals)
    longestWithZero_ = {decimals, shown(value)};
}

void TextColumn::addText(std::string_view value) {
  if (other_.empty()) other_ = shown(value);
  if (const auto day = dayFormOf(value)) {
    ++likeDates_;
    // The sample is replaced until one shows how zeros are written, and then stays.
    if (!isDateClear_) date_ = shown(value), isDateClear_ = day->zeros != DayForm::Zeros::open;
  } else if (!saysNothing(value)) {
    ++others_;
  }
}

std::string TextColumn::reason(bool isTableOfCommas) const {
  constexpr std::size_t nearly = 9, all = 10;
  if (!date().empty())
    return date_ + " is not written like 2026-01-17: conditions on a copy compare letters, not days";
  // At least nine in ten must be numbers: 90 of 100 give a reason, 89 do not.
  if (all * likeNumbers_ < nearly * (likeNumbers_ + likeDates_ + others_)) return {};
  if (!other_.empty()) return "'" + other_ + "' is no number";
  if (sign_.empty()) return {};
  if (isTableOfCommas && hasShortFractions() && !by(comma).fit())
    return sign_ + " has a point, and the table has commas before decimals";
  if (isCounted()) return shortest_.text + " and " + longestWithZero_.text + " may have been counted";
  return sign_ + " may be another number, or none";
}

}  // namespace qiro::store
