// Dates as text in cells: what a clock shows, and where it is known how far that clock is from Greenwich.
//   2024-05-31T10:20:30.000Z       a clock; nobody knows its zone
//   2024-05-31T10:20:30.000+02:00  a moment, as a clock two hours east of Greenwich shows it
// Callers see the clock. Copies keep both.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "platform/com/variant.h"

namespace qiro::store {

std::string formatDate(DATE date);
// Also without the time, and with a blank in place of the T; nothing for any other text.
std::optional<DATE> parseDate(std::string_view text);
// The same as milliseconds since day zero, which can be compared: before it the numbers of dates run
// backwards within a day.
std::optional<std::int64_t> parseMoment(std::string_view text);  // in Greenwich, where the zone is known
std::optional<std::int64_t> parseClock(std::string_view text);   // what the clock shows, whatever its zone
std::string formatMoment(std::int64_t clock, std::string_view zone = "Z");
// "+02:00" behind a whole date and time; empty for a clock of no known zone.
std::string_view zoneIn(std::string_view text);
std::string clockIn(std::string_view text);  // the text without its zone
// How many seconds a clock with this zone is before Greenwich's.
std::int64_t secondsOf(std::string_view zone);
// The same cell, so much later.
std::string laterBy(std::string_view text, std::int64_t milliseconds);
// The same moment, as a clock with another zone shows it.
std::string inZone(std::string_view text, std::string_view zone);
// A date as people write it, the year first: "2024-07-05", "2024/7/5", "20240705", then perhaps "8:30" or
// "08:30:15.5", and a zone.
std::optional<std::int64_t> parseWrittenMoment(std::string_view text);
std::optional<std::int64_t> parseWrittenClock(std::string_view text);  // whatever its zone
// Whether it says how far its clock is from Greenwich. Unlike in cells, a Z is Greenwich where people and other programs
// write it.
bool tellsZone(std::string_view written);
// The same as a text, as cells have it: what a clock shows. Where hours from Greenwich were written it is a moment
// for all the world, as Greenwich's clock shows it.
std::optional<std::string> writtenMoment(std::string_view text);
constexpr std::string_view kGreenwich = "+00:00";

}  // namespace qiro::store
