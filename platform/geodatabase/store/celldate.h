// Dates as text in cells: what a clock shows, and where it is known how far that clock is from Greenwich.
//   2024-05-31T10:20:30.000Z       a clock; nobody knows its zone
//   2024-05-31T10:20:30.000+02:00  a moment, as a clock two hours east of Greenwich shows it
// Callers see the clock. Copies keep both.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/com/writtendate.h"

namespace qiro::store {

constexpr std::string_view kGreenwich = "+00:00";

std::string formatDate(DATE date);
bool fitsInCells(std::int64_t clock);  // years have four digits there
// Also without the time, and with a blank in place of the T; nothing for any other text.
std::optional<DATE> parseDate(std::string_view text);
std::optional<std::int64_t> parseMoment(std::string_view text);  // in Greenwich, where the zone is known
std::optional<std::int64_t> parseClock(std::string_view text);   // what the clock shows, whatever its zone
std::string formatMoment(std::int64_t clock, std::string_view zone = "Z");
std::string clockIn(std::string_view text);  // the text without its zone
bool hasTimeOfDay(std::string_view text);    // other than midnight, where a day begins
// The same cell, so much later, but within the years 1 to 9999.
std::string laterBy(std::string_view text, std::int64_t milliseconds);
// The same moment, as a clock with another zone shows it.
std::string inZone(std::string_view text, std::string_view zone);

// Conditions and joins take a date whose year comes first. Unlike in cells, a Z is Greenwich there.
std::optional<WrittenDate> dateInCondition(std::string_view text);
// The same as a text, as cells have it: what a clock shows. Where hours from Greenwich were written it is a moment
// for all the world, as Greenwich's clock shows it.
std::optional<std::string> writtenMoment(std::string_view text);

}  // namespace qiro::store
